/*
 * Turns what happens to an ad into a tag and hands it to the inherited queue. The public functions
 * pick the tag's name and pass a callback that writes the rest of its JSON content; for fetching,
 * a prv_track() overload first writes the members common to ads of that source. Every tag goes
 * through prv_queue(), which runs the callback at once and then calls recordAndSend(). The
 * callbacks capture their caller's arguments by reference, which works only because none of them
 * is kept after that call.
 */
#include "ads/tracking/ad_tags.h"

#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kmxads::ads {
namespace {

using ActionType = data::Action::Type;

constexpr auto name = "kmxads::ads::TagClient";

// By TrackingAction: its tag, and the panel's action whose URLs track it.
constexpr struct {
  const char* tag;
  std::optional<ActionType::type> action;
} actionTags[] = {{"RENDER", ActionType::Render}, {"SERVE", ActionType::View},
                  {"OPEN", ActionType::View},     {"DECLINE", ActionType::Hide},
                  {"OFFER", ActionType::Browse},  {"SHARE", ActionType::Share},
                  {"INSERT", std::nullopt}};

constexpr const char* downloadTags[] = {"SP_IMG_ERR", "IMG_ERR", "CH_ERR"};  // by ErrorKind

// Sharing changes the name of posts and invites only: a shared post gives "shPost", a shared chat
// list ad still "chatList". Any kind not tested here counts as "inChat".
const char* placementName(Kind::type kind, bool shared) {
  if (kind == Kind::Post) return shared ? "shPost" : "post";
  if (kind == Kind::Invite) return shared ? "shInvite" : "invite";
  return kind == Kind::ChatList ? "chatList" : "inChat";
}

}  // namespace

void TagClient::prv_queue(data::Tag tag, const Content& content) {
  {
    // The block ends the writer's life before the tag is recorded, so nothing is still to be
    // written to tag.content when the queue reads it.
    JsonWriter object(tag.content);
    content(object);
  }
  recordAndSend(tag);
}

void TagClient::trackAction(const Ad& ad, TrackingAction::type action, const data::Panel& panel,
                            std::optional<bool> cachedAd) {
  // Only these three actions are held to once per ad. Opening, deleting, sharing and inserting
  // make a tag each time.
  if ((action == TrackingAction::Rendered && ad.isRendered) ||
      (action == TrackingAction::Viewed && ad.isViewed) ||
      (action == TrackingAction::Offered && ad.isBrowsed)) {
    YUL_LOG(5) << name << ": Ignoring duplicate " << action << " for " << ad;
    return;
  }
  // The content below dereferences cachedAd for an insertion, so one without it has to stop here.
  if (action == TrackingAction::Inserted && !cachedAd) {
    YUL_LOG(3) << name << ": Ignore insert tag for " << ad
               << " since cachedAd parameter doesn't exist.";
    return;
  }
  // The action's number is the index, so the rows must stay in the order of TrackingAction:
  // Deleted is 3 and gives "DECLINE" with the URLs of the Hide action.
  const auto& [tag, tracked] = actionTags[action];
  const auto content = [&](JsonWriter& object) {
    if (action == TrackingAction::Inserted) {
      object.addOptional("adProvider", ad.adProvider)
          .addOptionalNumber("rqOrdinal", ad.requestOrdinal)
          .add("cachedAd", *cachedAd);
    }
    object.add("orderId", ad.orderId);
    if (action == TrackingAction::Opened) object.add("panelId", panel.name);
    // A panel may have no Browse action; an offer tag then goes out without "uri".
    const data::Action* const browse = panel.action(ActionType::Browse);
    if (action == TrackingAction::Offered && browse) object.addOptional("uri", browse->browseUrl);
  };
  // Opened and Viewed both map to the View action, so they carry the same tracking URLs. An
  // insertion maps to none and gets the empty list.
  prv_queue({.tag = tag,
             .tagId = ad.placementId,
             .opportunityId = ad.opportunityId,
             .impressionId = ad.impressionId,
             .parent = ad.channelId,
             .trackingUrls = tracked ? panel.trackingUrls(*tracked) : data::noUrls},
            content);
}

// Uses the same tag as an Offered action, but takes everything from the offer itself and has no
// check for duplicates.
void TagClient::trackOffer(const data::Offer& offer) {
  prv_queue(
      {.tag = "OFFER",
       .tagId = offer.placementId,
       .impressionId = offer.impressionId,
       .parent = offer.channelId,
       .trackingUrls = offer.trackingUrls},
      [&](JsonWriter& object) { object.add("orderId", offer.orderId).add("uri", offer.uri); });
}

void TagClient::trackTermination(const std::string& placementId, bool found) {
  prv_queue({.tag = "TERMINATE", .tagId = placementId},
            [&](JsonWriter& object) { object.add("found", found); });
}

// Ads of the ad server

void TagClient::prv_track(const char* tag, const Ad::AdTagDetails& ad, const Content& content) {
  // These values are positional, so they depend on the order of data::Tag's members. The tag names
  // the kind of placement, not the channel, which is why trackDownloadError() adds the channel's
  // ID itself.
  prv_queue({tag, ad.placementId.value_or("Unknown"), ad.opportunityId, ad.impressionId,
             placementName(ad.kind, ad.wasShared)},
            [&](JsonWriter& object) {
              content(object.addOptional("adProvider", ad.adProvider)
                          .addOptionalNumber("rqOrdinal", ad.requestOrdinal)
                          .addOptional("orderId", ad.orderId));
            });
}

void TagClient::trackRequestSuccess(const Ad& ad) {
  prv_track("RQ_SUCCESS", ad.tagDetails(), [](JsonWriter&) {});
}

// The request is taken by value because its placement and provider are overwritten for the tag;
// the caller's details stay as they were.
void TagClient::trackRequestError(Ad::AdTagDetails request, ProcessStatus::type result,
                                  std::uint32_t httpStatus) {
  request.placementId = request.adProvider = "server";
  prv_track("RQ_ERR", request, [&](JsonWriter& object) {
    // Zero means that there was no HTTP status, and the member is left out. Otherwise it is
    // written as text, like the errorCode of client ads.
    if (httpStatus) object.addQuoted("errorCode", httpStatus);
    object.add("errorType", nameOf(result));
  });
}

void TagClient::trackParseError(const Ad::AdTagDetails& ad, const std::string& error) {
  prv_track("PARSE_ERR", ad, [&](JsonWriter& object) { object.add("error", error); });
}

void TagClient::trackProcessError(const Ad::AdTagDetails& ad, ProcessStatus::type result,
                                  const OptionalText& error) {
  prv_track("PROCESS_ERR", ad, [&](JsonWriter& object) {
    object.add("errorType", nameOf(result)).addOptional("error", error);
  });
}

void TagClient::trackDownloadError(const Ad& ad, const DownloadError& failure) {
  // The kind is the index into downloadTags: Channel is 2 and gives "CH_ERR".
  prv_track(downloadTags[failure.kind], ad.tagDetails(), [&](JsonWriter& object) {
    if (failure.httpStatus) object.addNumber("httpStatusCode", failure.httpStatus);
    object.add("errorType", nameOf(failure.result))
        .addOptional("error", failure.error)
        .addOptional("uri", failure.uri);
    if (failure.kind == ErrorKind::Channel) object.add("chId", ad.channelId);
  });
}

// Ads of other providers

void TagClient::prv_track(const char* tag, const ClientAd& ad, const Content& content) {
  // The provider's name doubles as the tag's ID, and the placement is always an unshared post. The
  // opportunity ID is always set, so the tags that the queue lets wait are left for a batch.
  prv_queue(
      {tag, ad.adProvider, ad.opportunityId, ad.impressionId, placementName(Kind::Post, false)},
      [&](JsonWriter& object) {
        content(object.add("adProvider", ad.adProvider)
                    .add("publisherId", ad.publisherId)
                    .addNumber("rqOrdinal", ad.requestOrdinal));
      });
}

void TagClient::trackClientAdRequest(const ClientAd& ad, std::uint32_t batchSize, bool prefetch) {
  prv_track("REQUEST", ad, [&](JsonWriter& object) {
    object.addNumber("batchSize", batchSize).add("prefetch", prefetch);
  });
}

void TagClient::trackClientAdRequestSuccess(const ClientAd& ad) {
  prv_track("RQ_SUCCESS", ad, [](JsonWriter&) {});
}

void TagClient::trackClientAdRequestError(ClientAd ad, ProcessStatus::type result,
                                          const OptionalText& errorCode,
                                          const OptionalText& error) {
  // The error tag goes out without an impression ID. Only this function's own copy of the ad loses
  // it.
  ad.impressionId.reset();
  prv_track("RQ_ERR", ad, [&](JsonWriter& object) {
    object.add("errorType", nameOf(result))
        .addOptional("errorCode", errorCode)
        .addOptional("error", error);
  });
}

void TagClient::trackClientAdAssetError(const ClientAd& ad, const DownloadError& failure) {
  prv_track(downloadTags[failure.kind], ad, [&](JsonWriter& object) {
    object.add("errorType", nameOf(failure.result));
    if (failure.httpStatus) object.addNumber("httpStatusCode", failure.httpStatus);
    object.addOptional("error", failure.error).addOptional("uri", failure.uri);
  });
}

void TagClient::trackClientAdAction(const ClientAd& ad, std::optional<bool> cachedAd) {
  // As in trackAction(), an insertion is tracked only if the caller says whether the ad was
  // cached; the tag's content needs the value.
  if (!cachedAd) {
    YUL_LOG(3) << name << ": Missing cachedAd field; cannot track client ad  with oppId="
               << ad.opportunityId << ", impressionId=" << ad.impressionId.value_or("");
    return;
  }
  prv_track("INSERT", ad, [&](JsonWriter& object) { object.add("cachedAd", *cachedAd); });
}

}  // namespace kmxads::ads
