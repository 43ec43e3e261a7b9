#include "ads/data/shared_ad.h"

#include "ads/data/ads_db.h"

namespace kmxads::data {
namespace {
constexpr std::string_view className = "kmxads::data::SharedAd";
}

std::int64_t SharedAd::insert(AdsDb& db) const {
  return Insert(db, "SharedAds")
      .put("Type", type)
      .put("PlacementId", placementId)
      .put("OrderId", orderId)
      .put("SharerUId", sharerUId)
      .put("Level", level)
      .run();
}

SharedAd SharedAd::load(AdsDb& db, std::int64_t id) {
  Query row(db,
            "select Type, PlacementId, OrderId, SharerUId, Level from SharedAds "
            "where SharedAdId = @id");
  if (!row.bind("@id", id).next())
    throw not_found("SharedAd id=" + std::to_string(id) + " not found");
  SharedAd ad{};
  row >> ad.type >> ad.placementId >> ad.orderId >> ad.sharerUId >> ad.level;
  return ad;
}

bool SharedAd::remove(AdsDb& db, std::int64_t id) {
  return succeeds(className, ": Error removing id=" + std::to_string(id) + ": ", [&] {
    Query(db, "delete from SharedAds where SharedAdId = @id").bind("@id", id).run();
  });
}

void SharedAd::removeAll(AdsDb& db) {
  succeeds(className, ": Error removing all SharedAds: ", [&] {
    std::vector<std::int64_t> ids;
    for (Query rows(db, "select SharedAdId from SharedAds"); rows.next();) {
      rows >> ids.emplace_back();
    }
    for (const std::int64_t id : ids) {
      // It may have come, and only its row have failed to go.
      if (!Ad::exists(db, key(id))) db.listeners.onAdRemoved(key(id));
      remove(db, id);
    }
  });
}

}  // namespace kmxads::data
