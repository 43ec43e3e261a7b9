#include "channels/messenger/service/pushes.h"

#include "channels/messenger/comments/channel_notifications.h"
#include "channels/messenger/comments/moderation.h"
#include "channels/messenger/directory/channel_details.h"
#include "channels/messenger/directory/recommendations.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/membership/subscriptions.h"
#include "channels/messenger/owned/channel_editing.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"

namespace kmx::channels {
namespace {

bool isEdited(const JsonReader& object) {
  return object.getOptionalUint64("timeUpdated") > object.get("timePosted").asUint64();
}

}  // namespace

void Pushes::onPushMessage(const JsonReader& document) try {
  if (!document.size()) {
    YUL_LOG(4) << messengerName << ": Ignoring push message with empty JSON.";
    return;
  }
  const auto& [name, value] = *document.begin();  // others don't count
  const auto payload = value.asObject();
  YUL_LOG(5) << messengerName << ": Processing " << name << " push message";
  if (name == "Feed") {
    prv_onFeed(payload);
  } else if (name == "Channel") {
    prv_onChannel(payload);
  } else if (name == "ChannelRecommendation") {
    prv_onRecommendation(payload);
  } else if (name == "Comment") {
    if (!isEdited(payload)) owner_.notifications->onCommentPush(payload);
  } else if (name == "ReportedComment") {
    owner_.moderation->onFlaggedCommentPush(payload);
  } else if (name == "ReportedFeed") {
    owner_.moderation->onFlaggedPostPush(payload);
  } else {
    YUL_LOG(4) << messengerName << ": Ignoring push message with unknown name=\"" << name << '"';
  }
} catch (const json_error& e) {
  YUL_LOG(4) << messengerName << ": Can't parse push message name: " << e.what() << '\n'
             << sizeOf(document);
}

void Pushes::prv_onFeed(const JsonReader& post) {
  const bool edited = isEdited(post);
  if (post.getOptionalBool("deleted") == true) return owner_.posts->processDeletedPost(post);
  edited ? owner_.posts->processUpdatedPost(post) : owner_.posts->processNewPost(post, true);
}

void Pushes::prv_onChannel(const JsonReader& channel) {
  const auto type = channel.getOptionalString("notificationType");
  if (type == "deleted") {
    owner_.removal->onChannelDeletedPush(channel);
  } else if (type == "created") {
    owner_.editing->onNewOwnedChannelPush(channel);
  } else if (!owner_.restrictions->unsubscribeIfRestricted(channel)) {
    owner_.details->onChannelPush(channel);
  }
}

void Pushes::prv_onRecommendation(const JsonReader& recommendation) {
  const bool autoSubscribe = recommendation.get("autoSubscribe").asBool();
  const auto channel = recommendation.get("channel").asObject();
  const auto channelId = channel.get("id").asString();
  if (owner_.restrictions->isRestricted(channel)) {
    YUL_LOG(5) << messengerName << ": Ignoring recommended channelId=" << channelId
               << " since the channel is restricted by minAge";
  } else if (autoSubscribe) {
    owner_.subscriptions->subscribe({channelId, data::ChannelJoinReason::pushedChannel});
  } else {
    owner_.recommendations->onChannelRecommendationPush(channel);
  }
}

}  // namespace kmx::channels
