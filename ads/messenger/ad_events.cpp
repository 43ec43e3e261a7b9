#include "ads/messenger/ads_messenger.h"
#include "ads/tracking/ad_tags.h"
#include "ads/tracking/block_client.h"
#include "ports/ui/list_message.h"
#include "runtime/log/log.h"

// What the user does with an ad on the screen.
namespace kmxads::ads {

using ActionType = data::Action::Type;
using data::Panel;
using Tracking = TagClient::TrackingAction;

void AdsMessenger::prv_trackAd(const Request& request) {
  const auto listId = request.body.get("id").asString();
  const auto action = request.body.get("action").as<AdAction::type>();
  const auto context = request.body.get("context").as<Ad::AdContext::type>();
  const auto cachedAd = request.body.getOptionalBool("cachedAd");
  try {
    Ad ad(owner_.db, listId);
    Ad::Update changes{.listId = listId};
    if (!prv_track(ad, action, context, cachedAd, changes)) return;
    ad.update(owner_.db, changes);
    sendList(owner_.ui, kmx::kmxds::ListMessage::listChange, Ad::listType, std::array{changes},
             {.cookie = request.cookie});
  } catch (const data::not_found&) {
    YUL_LOG(4) << name << ": Ignoring trackAd for unknown Ad listId=" << listId;
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << name << ": Failed to update Ad listId=" << listId
               << " while handling trackAd: " << error.what();
  }
}

// Reports the action, and says whether it changes the ad.
bool AdsMessenger::prv_track(const Ad& ad, AdAction::type action, Ad::AdContext::type context,
                             std::optional<bool> cachedAd, Ad::Update& changes) {
  const auto report = [&](Tracking::type tracking, const Panel* panel) {
    if (panel) owner_.tags->trackAction(ad, tracking, *panel, cachedAd);
  };
  switch (action) {
    case AdAction::Rendered:
      changes.isRendered = true;
      prv_applyRenderExpiry(ad, changes);
      report(Tracking::Rendered, &ad.summaryPanel());
      break;
    case AdAction::Viewed:
      changes.isViewed = true;
      report(Tracking::Viewed, &ad.summaryPanel());
      break;
    case AdAction::Opened:
      changes.isOpened = true;
      report(Tracking::Opened, ad.fullPanel());
      break;
    case AdAction::Browsed:
      if (!ad.panel(context)) {
        YUL_LOG(4) << name << ": Ignoring trackAd for action=Browsed and listId=" << ad.listId
                   << " since the ad has no panel corresponding to context=" << context;
        return false;
      }
      if (!ad.panel(context)->action(ActionType::Browse)) {
        YUL_LOG(4) << name << ": Ignoring trackAd for listId=" << ad.listId
                   << "and context=" << context << " since the ad has no browse action";
        return false;
      }
      changes.isBrowsed = true;
      report(Tracking::Offered, ad.panel(context));
      break;
    case AdAction::LoadedAndRemovable:
      changes.isLoaded = true;
      break;
    case AdAction::Inserted:
      report(Tracking::Inserted, &ad.summaryPanel());
      return false;
  }
  return true;
}

// From its first rendering on, an ad in a list stays for its render time.
void AdsMessenger::prv_applyRenderExpiry(const Ad& ad, Ad::Update& changes) {
  if (ad.isRendered || ad.isInvite() || ad.wasShared) return;
  const std::int64_t time = now();
  if (ad.kind() == Kind::Post) {
    succeeds(name, ": Failed to update last post ad render time: ", [&] {
      owner_.settings.update({.lastPostAdRenderTime = time});
    });
  }
  const Duration stay = ad.maxRenderTime.value_or(owner_.settings->maxPostAdRenderTime);
  changes.renderExpiryTime = std::min<std::int64_t>(time + stay.count() / 1000, ad.expiryTime);
}

void AdsMessenger::prv_hideAd(const Request& request) {
  prv_dismiss(request, [this](const Ad& ad, const Panel* panel) -> Ad::Removed {
    if (!Ad::remove(owner_.db, ad.listId)) {
      YUL_LOG(2) << name << ": Failed to remove Ad listId=" << ad.listId;
      return {};
    }
    if (panel) owner_.tags->trackAction(ad, Tracking::Deleted, *panel);
    return std::vector{ad.listId};
  });
}

void AdsMessenger::prv_blockSponsor(const Request& request) {
  prv_dismiss(request, [this](const Ad& ad, const Panel* panel) {
    const auto removed = Ad::removeAllOfSameChannel(owner_.db, ad.listId);
    if (removed) {
      const auto urls = panel ? panel->trackingUrls(ActionType::Block) : data::noUrls;
      const bool hasUrls = !urls.empty() && urls != data::noUrls;
      owner_.blockClient->blockSponsor(ad, hasUrls ? OptionalText(urls) : std::nullopt);
    } else {
      YUL_LOG(2) << name << ": Failed to remove all Ads associated to the channelId of Ad listId="
                 << ad.listId << " while blocking sponsor";
    }
    return removed;
  });
}

// The function gets the ad that the user has had enough of, and the panel that he saw.
void AdsMessenger::prv_dismiss(const Request& request,
                               const std::function<Ad::Removed(const Ad&, const Panel*)>& remove) {
  const auto listId = request.body.get("id").asString();
  const auto context = request.body.get("context").as<Ad::AdContext::type>();
  Ad::Removed removed;
  try {
    const Ad ad(owner_.db, listId);
    removed = remove(ad, ad.panel(context));
  } catch (const data::not_found&) {
    YUL_LOG(4) << name << ": Ignoring request to remove Ad listId=" << listId
               << " that doesn't exist; treating as successful";
    removed = std::vector{listId};
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << name << ": Failed to remove Ad listId=" << listId << ": " << error.what();
  }
  if (removed) Ad::sendRemoval(owner_.ui, *removed, request.cookie);
}

}  // namespace kmxads::ads
