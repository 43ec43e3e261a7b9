/*
 * Takes a JSON message from the user interface, picks the handler for its first member and calls
 * it before returning. onUiMessage parses and logs; prv_dispatch searches a table by message name
 * and, for lists, by the type in the body. Malformed input is signalled by a parser exception,
 * which ends in onUiMessage, so that a bad message is logged and dropped without reaching the
 * caller.
 */
#include "ads/messenger/ads_messenger.h"
#include "runtime/log/log.h"

namespace kmxads::ads {

AdsMessenger::AdsMessenger(Ads& owner, const Ads::Neighbours& core) : Concern(owner, core) {
  prv_updateClientHeader();
}

// Only the first member counts.
void AdsMessenger::onUiMessage(const std::string& from, const std::string& text) try {
  const JsonReader message(text);
  YUL_LOG(7) << name << ": Received JSON message: " << text.size() << " bytes";
  if (!message.size()) throw yul::json::parser::exception("The message is empty");
  // Taking the first member needs one to be there, which is why an empty message is turned away
  // above.
  const auto first = *message.begin();
  const JsonReader body = first.value.asObject();
  const auto cookie = body.getOptionalString("cookie"), type = body.getOptionalString("type");
  YUL_LOG(5) << name << ": Received from=" << from << ": \"" << first.key
             << (type ? "\" type=\"" + *type : "") << (cookie ? "\" cookie=\"" + *cookie : "")
             << '"';
  // Request keeps a reference to from, so a handler must not hold on to it after it returns.
  prv_dispatch(first.key, {from, body, cookie});
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(4) << name << ": Error parsing JSON message. Ignoring.  '" << error.what()
             << "' message: " << text.size() << " bytes";
}

void AdsMessenger::prv_dispatch(std::string_view message, const Request& request) {
  using M = AdsMessenger;
  static constexpr struct {
    std::string_view message, list;
    void (M::*handle)(const Request&);
  } routes[] = {
      {"requestListAll", "offer", &M::prv_sendAllOffers},
      {"requestListMatching", "ad", &M::prv_sendMatchingAds},
      {"requestListElements", "global", &M::prv_sendGlobals},
      {"requestListElements", "ad", &M::prv_sendAds},
      {"requestListChange", "global", &M::prv_changeGlobals},
      {"requestListChange", "ad", &M::prv_changeAds},
      {"requestListRemove", "offer", &M::prv_removeOffers},
      {"requestListRemove", "ad", &M::prv_removeAds},
      {"clearExpiredAds", {}, &M::prv_clearExpiredAds},
      {"deviceProperties", {}, &M::prv_handleDeviceProperties},
      {"requestPostAd", {}, &M::prv_handlePostAdRequest},
      {"requestChatListAd", {}, &M::prv_handleChatListAdRequest},
      {"blockSponsor", {}, &M::prv_blockSponsor},
      {"hideAd", {}, &M::prv_hideAd},
      {"trackAd", {}, &M::prv_trackAd},
      {"trackClientAdRequest", {}, &M::prv_trackClientAdRequest},
      {"trackClientAdResponse", {}, &M::prv_trackClientAdResponse},
      {"trackClientAd", {}, &M::prv_trackClientAd},
      {"trackAdOpportunityComplete", {}, &M::prv_trackAdOpportunityComplete},
  };

  // Stays empty for messages whose routes have no list; for those the first route with the name is
  // taken.
  OptionalText type;
  for (const auto& route : routes) {
    if (route.message != message) continue;
    // Throws if the type is missing, so a list message without one counts as malformed. For
    // requestListElements with type ad, the global route is passed over and the next one is
    // called.
    if (!route.list.empty()) type = request.body.get("type").asString();
    if (!type || type == route.list) return (this->*route.handle)(request);
  }
  // A type has been read only if some route has this message name; otherwise the name itself is
  // unknown.
  if (type) {
    // A malformed request is that first, whatever its type.
    if (message == "requestListMatching") {
      request.body.get("criteria").asObject();
    } else if (message != "requestListAll") {
      request.body.get("elements").asArray();
    }
    YUL_LOG(4) << name << ": Received " << message << " of unsupported type=" << *type
               << "; ignoring";
  } else {
    YUL_LOG(4) << name << ": Ignoring unknown message:\n" << message;
  }
}

}  // namespace kmxads::ads
