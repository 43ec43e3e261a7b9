#pragma once

#include "ads/data/ad.h"

namespace kmxads::data {

struct Globals {
  // An invitation is complete that the user hasn't seen. The database keeps this itself, and tells
  // its listener of every change.
  static bool hasNewInvite(AdsDb& db);
  static void setHasNewInvite(AdsDb& db, bool value);

  static std::int64_t lastPostRequestTime(AdsDb& db);
  static void setLastPostRequestTime(AdsDb& db, std::int64_t time);
};

// What the ad server has given to be sent back with the requests for one kind of ad.
class AdTypeGlobals {
 public:
  struct Cookie {
    std::string value, version;
    std::int64_t expiry;  // milliseconds since the epoch
  };

  AdTypeGlobals(AdsDb& db, Ad::KmxdsType::type kind);

  const std::optional<Cookie>& cookie() const { return cookie_; }
  void update(const std::optional<Cookie>& cookie);

 private:
  AdsDb& db_;
  const Ad::KmxdsType::type kind_;
  std::optional<Cookie> cookie_;
};

}  // namespace kmxads::data
