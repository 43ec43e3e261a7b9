#pragma once

#include "ads/data/shared_ad.h"
#include "ads/engine/engine.h"
#include "ads/fetching/ad_request.h"
#include "runtime/json/reader.h"

namespace kmxads::ads {

// The engine's side of the user interface, and of what the rest of the core has to say about ads.
// dispatch.cpp lists all that can be asked.
class AdsMessenger : public yul::Concern<Ads> {
 public:
  AdsMessenger(Ads& owner, const Ads::Neighbours& core);

  void onUiMessage(const std::string& from, const std::string& text);

  // The end of a request for ads. With ads, its answer waits for their completion.
  void onAdRequestFinished(const AdRequest& request, std::optional<Duration> backoff, bool gotAds);
  // Answers a request that has a sender: with an error if there is a flag, which lets him turn to
  // another provider. The caller says under which name and level that is logged.
  void respond(const AdRequest& request, std::optional<bool> allowClientRetrieveAd,
               const char* logName = name, int logLevel = 7);

  std::string getCellId() const { return owner_.settings->gsmCellId.value_or(""); }

  void sendHasNewInvite(bool value);
  // A protected account has no ads but those that contacts share.
  void onProtectionStateChanged(bool protectionEnabled);

  void onPushMessage(const JsonReader& document);
  // The context names the ad at which it began: {"adId", "context"}.
  void onSuccessfulSubscription(const std::string& channelId, const OptionalText& context);
  std::optional<data::SharedAd> lookUpAd(const std::string& listId);  // that is being shared

 private:
  static constexpr auto name = "kmxads::ads::AdsMessenger";

  struct AdAction {
    YUL_IM_VALUES(std::int32_t, Rendered, Viewed, Opened, Browsed, LoadedAndRemovable, Inserted);
  };
  // Its handler throws yul::json::parser::exception for one that is malformed.
  struct Request {
    const std::string& from;
    const JsonReader body;
    const OptionalText cookie;
  };
  // Why a request for ads doesn't go to the server.
  struct Refusal {
    bool allowClientRetrieveAd;
    std::string reason;
    int logLevel = 5;
  };

  void prv_dispatch(std::string_view message, const Request& request);

  // lists.cpp
  void prv_sendAllOffers(const Request& request);
  void prv_removeOffers(const Request& request);
  void prv_sendMatchingAds(const Request& request);
  void prv_sendAds(const Request& request);
  void prv_changeAds(const Request& request);
  void prv_removeAds(const Request& request);
  void prv_sendGlobals(const Request& request);
  void prv_changeGlobals(const Request& request);
  static void prv_forEachElement(const Request& request,
                                 const std::function<void(const JsonReader&)>& handle);

  // ad_requests.cpp
  void prv_handleDeviceProperties(const Request& request);
  void prv_updateClientHeader();
  void prv_handlePostAdRequest(const Request& request) { prv_requestAd(Kind::Post, request); }
  void prv_handleChatListAdRequest(const Request& request) {
    prv_requestAd(Kind::ChatList, request);
  }
  void prv_requestAd(Kind::type kind, const Request& request);
  std::optional<Refusal> prv_whyNotNow(Kind::type kind) const;
  std::optional<Refusal> prv_whyNot(Kind::type kind, bool prefetch);
  std::optional<Refusal> prv_whyNoPrefetch(Kind::type kind);
  void prv_notePostRequest();

  // ad_events.cpp
  void prv_trackAd(const Request& request);
  bool prv_track(const Ad& ad, AdAction::type action, Ad::AdContext::type context,
                 std::optional<bool> cachedAd, Ad::Update& changes);
  void prv_applyRenderExpiry(const Ad& ad, Ad::Update& changes);
  void prv_hideAd(const Request& request);
  void prv_blockSponsor(const Request& request);
  void prv_dismiss(const Request& request,
                   const std::function<Ad::Removed(const Ad&, const data::Panel*)>& remove);
  void prv_clearExpiredAds(const Request&) { Ad::removeRenderExpired(owner_.db); }

  // client_reports.cpp
  void prv_trackClientAdRequest(const Request& request);
  void prv_trackClientAdResponse(const Request& request);
  void prv_trackClientAd(const Request& request);
  void prv_trackAdOpportunityComplete(const Request& request);

  // host_events.cpp
  void prv_removeNonSharedAds();
  void prv_makeOffer(const std::string& context);

  bool queryInProgress_[Kind::InChat + 1] = {};
};

}  // namespace kmxads::ads
