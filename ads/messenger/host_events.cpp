/*
 * Handles what happens outside the user interface: protection switched on or off, a push that ends
 * an ad, a subscription that succeeded, an ad that is being shared. Database work comes before the
 * messages and tags that depend on it. Errors in parsing a document or finding an ad are caught
 * and logged here, so the callers see at most an empty result.
 */
#include "ads/fetching/ad_client.h"
#include "ads/messenger/ads_messenger.h"
#include "ads/tracking/ad_tags.h"
#include "ports/ui/list_message.h"
#include "runtime/log/log.h"

// What the rest of the core has to say about ads.
namespace kmxads::ads {

using ActionType = data::Action::Type;

void AdsMessenger::onProtectionStateChanged(bool protectionEnabled) {
  YUL_LOG(6) << name << ": Handling Protection state=" << int{protectionEnabled};
  // The new state is stored before isEnabledGlobal() is asked for the flag below. A repeated state
  // ends here, so it neither removes ads nor sends the flag again.
  if (std::exchange(owner_.settings.protectionEnabled, protectionEnabled) == protectionEnabled) {
    return;
  }
  if (protectionEnabled) prv_removeNonSharedAds();
  owner_.ui.sendGlobalFlag("adsEnabled", owner_.settings.isEnabledGlobal());
}

void AdsMessenger::prv_removeNonSharedAds() {
  // These calls get only the database, so no list of removals goes to the user interface from
  // here; it is told by the adsEnabled flag that the caller sends next.
  Ad::removeAll(owner_.db);
  Ad::removeExpired(owner_.db);
  YUL_LOG(4) << name << ": Removed all non-shared ads";
}

void AdsMessenger::onPushMessage(const JsonReader& document) try {
  if (!document.size()) {
    YUL_LOG(4) << name << ": Ignoring push message with empty JSON.";
    return;
  }
  const auto first = *document.begin();
  if (first.key != "adTermination") {
    YUL_LOG(4) << name << ": Ignoring unsupported push message name '" << first.key << '\'';
    return;
  }
  const auto placementId = first.value.asObject().get("id").asString();
  // An empty optional stops here, but an empty list still gets its tag, with false. So
  // {"adTermination":{"id":"p1"}} is reported even if no ad has placement p1.
  if (const auto removed = Ad::removeByPlacementId(owner_.db, placementId)) {
    Ad::sendRemoval(owner_.ui, *removed);
    owner_.tags->trackTermination(placementId, !removed->empty());
  }
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(4) << name << ": Can't parse placementId from message: " << error.what();
}

void AdsMessenger::onSuccessfulSubscription(const std::string& channelId,
                                            const OptionalText& context) {
  YUL_LOG(5) << name << ": Processing successful subscription for channelId=" << channelId;
  // Comes before the removal, which may take away the very ad that the offer is made from. Its
  // parsing and database errors are caught inside, so they don't keep the channel's ads from being
  // removed.
  if (context) prv_makeOffer(*context);
  if (const auto removed = Ad::removeByChannelId(owner_.db, channelId)) {
    Ad::sendRemoval(owner_.ui, *removed);
  }
}

void AdsMessenger::prv_makeOffer(const std::string& context) try {
  const JsonReader object(context);
  const Ad ad(owner_.db, object.get("adId").asString());
  const data::Panel* const panel = ad.panel(object.get("context").as<Ad::AdContext::type>());
  const data::Action* const subscribe = panel ? panel->action(ActionType::Subscribe) : nullptr;
  if (!subscribe || !subscribe->successUrl) {
    YUL_LOG(panel && !subscribe ? 3 : 4)
        << name << ": Unable to process successful subscription for context=" << context
        << (!panel       ? "; no matching panel found"
            : !subscribe ? "; no subscribe action found"
                         : "; no success url");
    return;
  }
  sendList(owner_.ui, kmx::kmxds::ListMessage::listAdd, data::Offer::listType,
           std::array{data::Offer(owner_.db, ad, *subscribe)});
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(3) << name << ": Error parsing context=" << context << ": " << error.what();
} catch (const data::not_found& error) {
  YUL_LOG(4) << name << ": Can't find ad with context=" << context << ": " << error.what();
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << name << ": Failed to look up ad with context=" << context << ": " << error.what();
}

std::optional<data::SharedAd> AdsMessenger::lookUpAd(const std::string& listId) try {
  YUL_LOG(5) << name << ": Looking up ad for listId=" << listId;
  const Ad ad(owner_.db, listId);
  // The lookup has a side effect: it is tracked as a share, but only if the summary panel has that
  // action. The ad is returned either way.
  if (ad.summaryPanel().action(ActionType::Share)) {
    owner_.tags->trackAction(ad, TagClient::TrackingAction::Shared, ad.summaryPanel());
  }
  return data::SharedAd{ad.serverType, ad.placementId, ad.orderId, owner_.adClient->uid(),
                        ad.shareLevel};
} catch (const data::not_found& error) {
  YUL_LOG(4) << name << ": Can't find ad with listId=" << listId << ": " << error.what();
  return {};
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << name << ": Failed to look up ad with listId=" << listId << ": " << error.what();
  return {};
}

}  // namespace kmxads::ads
