#pragma once

#include "ads/data/ad.h"

namespace kmxads::data {

// The link that an ad has promised for a subscription, until the user follows it.
struct Offer {
  static constexpr std::string_view listType = "offer";

  Offer(AdsDb& db, const Ad& ad, const Action& subscribe);  // a new one; it has a successUrl
  Offer(AdsDb& db, std::int64_t id);
  static bool loadAll(AdsDb& db, std::vector<Offer>& offers);  // appends
  static bool remove(AdsDb& db, std::int64_t id);

  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::string placementId, orderId, impressionId, channelId;
  std::string uri, trackingUrls;

 private:
  Offer() = default;
  void prv_read(yul::db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const Offer& offer);

}  // namespace kmxads::data
