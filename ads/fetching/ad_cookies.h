#pragma once

#include "ads/data/globals.h"

namespace kmxads::ads {

// The header "X-Pavane-Cookie", which the ad server sets for each kind of ad and gets back until it
// expires: type="Post",value="abc",expires="3600",version="2". Errors are logged.
class AdCookies {
 public:
  using Kind = data::Ad::KmxdsType::type;

  explicit AdCookies(AdsDb& db);

  OptionalText cookieHeader(Kind kind);
  void storeCookie(const std::string& header, Kind kind);

 private:
  std::vector<data::AdTypeGlobals> byKind_;
};

}  // namespace kmxads::ads
