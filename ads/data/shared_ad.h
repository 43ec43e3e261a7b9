#pragma once

#include "ads/data/ad.h"

namespace kmxads::data {

// An ad as contacts pass it on. It is stored while the ad itself is being fetched, which takes its
// list id from the row's.
struct SharedAd {
  std::int64_t insert(AdsDb& db) const;  // answers an id that is never used again
  static SharedAd load(AdsDb& db, std::int64_t id);
  static bool remove(AdsDb& db, std::int64_t id);
  // Those that the last run was still fetching won't come: tells the database's listener.
  static void removeAll(AdsDb& db);
  static std::string key(std::int64_t id) { return "S_" + std::to_string(id); }

  Ad::ServerType::type type;
  std::string placementId, orderId;
  std::string sharerUId;
  std::int32_t level;  // how often it has been passed on
};

}  // namespace kmxads::data
