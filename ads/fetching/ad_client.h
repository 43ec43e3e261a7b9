#pragma once

#include "ads/data/shared_ad.h"
#include "ads/engine/engine.h"
#include "ads/fetching/ad_cookies.h"
#include "ads/fetching/ad_request.h"

namespace kmxads::ads {

// Fetches ads from the ad server, stores them, and hands them on to be completed.
class AdClient : public yul::Concern<Ads> {
 public:
  AdClient(Ads& owner, const Ads::Neighbours& core);

  // How the ad server knows the user. Nothing is fetched without it.
  void updateUid(const std::string& ecoId);
  const std::string& uid() const { return uid_; }

  // What this platform can show, as the server names it: "SIAU,DIAU". May be empty.
  static std::string_view supportedServerTypes(Kind::type kind);

  // Whether it was sent. Either way the messenger is told of its end, once.
  bool requestAd(const AdRequest& request);

  // Fetches one that a contact has shared, as he has it. False when that isn't allowed. The key is
  // the list id that it will have; none when it can't be fetched.
  bool recordSharedAd(data::SharedAd ad, OptionalText& key);

 private:
  static constexpr auto name = "kmxads::ads::AdClient";
  using Response = yul::http::Response;

  // What came of a request.
  struct Outcome {
    std::vector<Ad> ads = {};
    std::optional<Duration> backoff = {};
  };

  bool prv_isRequestAllowed(bool forSharedAd) const;
  std::string prv_adQuery(const AdRequest& request) const;
  void prv_appendLocation(std::string& query) const;
  bool prv_send(const AdRequest& request, std::string path, std::string query);

  void prv_onAdResponse(AdRequest request, const Response& response);
  Outcome prv_classify(const AdRequest& request, const Response& response);
  Outcome prv_readAds(const AdRequest& request, const Ad::AdTagDetails& details,
                      const std::string& body);
  std::optional<Ad> prv_recordAd(const AdRequest& request, const yul::json::parser::Node& element);

  yul::pavane::QaidDigestClient digest_;
  AdCookies cookies_;
  std::string uid_;
};

}  // namespace kmxads::ads
