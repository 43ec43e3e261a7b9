#include "ads/data/shared_ad.h"

#include "ads/data/ads_db.h"

namespace kmxads::data {

std::int64_t SharedAd::insert(AdsDb& db) const {
  return Insert(db, "SharedAds")
      .put("Type", type)
      .put("PlacementId", placementId)
      .put("OrderId", orderId)
      .put("SharerUId", sharerUId)
      .put("Level", level)
      .run();
}

bool SharedAd::remove(AdsDb& db, std::int64_t id) {
  return succeeds(
      "kmxads::data::SharedAd", ": Error removing id=" + std::to_string(id) + ": ",
      [&] { Query(db, "delete from SharedAds where SharedAdId = @id").bind("@id", id).run(); });
}

}  // namespace kmxads::data
