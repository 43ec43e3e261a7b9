
#include "channels/client/channels_client.h"
#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/comments/channel_conversations.h"
#include "channels/messenger/comments/channel_notifications.h"
#include "channels/messenger/comments/moderation.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/flagged.h"

namespace kmx::channels {

using data::Channel;

// By id.

std::optional<data::PostKey> Posts::keyOfRequested(const std::string& postId) {
  auto key = data::parseSequence(postId);
  if (!key) YUL_LOG(3) << messengerName << ": Can't request channel post invalid postId=" << postId;
  return key;
}

void Posts::listElementsPost(const SendArgs& args, const JsonArray& elements) {
  const auto batch = std::make_shared<ElementBatch>(core_.ui, list::post, args);
  std::vector<Post> found;
  forEachObject(elements, [&](const JsonReader& element) {
    const auto postId = element.get("id").asString();
    const auto channelId = channelIdOf(element);
    const auto key = keyOfRequested(postId);
    if (!key) return;
    if (Post::exists(core_.db, key->externalId)) {
      found.emplace_back(core_.db, key->externalId);
      return;
    }
    YUL_LOG(7) << messengerName << ": Post with postId=" << postId
               << " does not eixstin the cache; "
               << "Continue loading the details from channel server.";
    if (core_.client.get(core_.client.feedPath(channelId, key->externalId) + "?includeStats=true",
                         [=, this](const Response& response) {
                           if (!prv_onGetPostResponse(channelId, postId, *batch, response)) {
                             batch->onFailed();
                           }
                         })) {
      return batch->onRequested();
    }
    YUL_LOG(2) << messengerName << ": Can't request channel post with postId=" << postId
               << " and channelUri=" << uriOf(channelId);
  });
  batch->send(found);
}

bool Posts::prv_onGetPostResponse(const std::string& channelId, const std::string& postId,
                                  const ElementBatch& batch, const Response& response) try {
  if (!owner_.removal->checkPostResponse(channelId, response)) {
    YUL_LOG(2) << messengerName << ": Can't get channel post with postId=" << postId
               << " and channelId=" << channelId << ": " << response.status;
    return false;
  }
  const JsonReader object(response.entity);
  if (object.getOptionalBool("deleted") == true) {
    YUL_LOG(5) << messengerName << ": Ignoring post with postId=" << postId
               << " and channelId=" << channelId << ": the post is marked as deleted";
    return false;
  }
  const auto post = readPost(channelId, object, {.isOlderPage = true});
  processNewPost(object, false);
  batch.send(std::span(&post, 1));
  return true;
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse invalid get post response; " << e.what();
  return false;
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't store post with postId=" << postId << ": " << e.what();
  return false;
}

// Pushed.

void Posts::processNewPost(const Object& object, bool isPush) {
  auto channelId = object.get("channelId").asString();
  try {
    if (!data::ChannelData::exists(core_.db, channelId)) {
      YUL_LOG(2) << messengerName
                 << ": Refusing to process post for unknown channelId=" << channelId;
      return;
    }
    const Channel channel(core_.db, channelId);
    channelId = *channel.data.externalId;  // as the screen knows it
    if (isPush && !channel.channelId) {
      YUL_LOG(4) << messengerName
                 << ": Can't process new push for post with channelId=" << inQuotes(channelId)
                 << "; channel no longer in database.";
      return;
    }
    Transaction transaction(core_.db.database());
    const auto newestBefore = Post::latestSequence(core_.db, channelId);
    Post::Removed trimmed;
    const auto post =
        readPost(channelId, object, {.newestBefore = newestBefore, .trimmed = &trimmed});
    std::optional<ChannelNotifications::Raised> notification;
    if (isPush && channel.notificationsEnabled && channel.isFavourite && !channel.isOwner()) {
      notification = owner_.notifications->raiseForPost(channelId, post.sequence, post.timePosted);
    }
    transaction.commit();
    noteChange(post.externalId);

    publishPost(post);
    if (!channel.channelId) return;
    publishRecent(channelId, std::span(&post, 1), trimmed);
    if (notification) owner_.notifications->publish(*notification);
    owner_.globals->setHasNewChannelUpdate();
    if (post.sequence > newestBefore && !channel.hasNewPost) setHasNewPost(channelId, true);
    if (notification) owner_.globals->setHasNewChannelNotification();
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName
               << ": Can't process push request for new post with channelId=" << inQuotes(channelId)
               << ": " << e.what();
  }
}

void Posts::processUpdatedPost(const Object& object) {
  auto channelId = object.get("channelId").asString();
  const auto failure =
      ": Can't process push request for updated post with channelId=" + inQuotes(channelId);
  kmx::data::succeeds(messengerName, failure + ": ", [&] {
    if (!Channel::exists(core_.db, channelId)) {
      YUL_LOG(2) << messengerName << failure << " since the channel doesn't exist";
      return;
    }
    auto changes = ServiceReader::readPostUpdate(object);
    channelId = changes.channelExternalId = *Channel(core_.db, channelId).data.externalId;
    if (Post::exists(core_.db, changes.externalId) &&
        Post(core_.db, changes.externalId).timeUpdated > changes.timeUpdated) {
      return;  // an older edit that was overtaken
    }
    if (update(changes)) return publishChanges(channelId, std::span(&changes, 1), {});
    YUL_LOG(6) << messengerName << ": Pushed update post is empty.";
  });
}

void Posts::processDeletedPost(const Object& object) {
  const auto channelId = object.get("channelId").asString();
  const auto postId =
      data::makeSequence(object.get("timePosted").asUint64(), object.get("id").asString());
  const auto failure =
      ": Can't process push request for deleted post with channelId=" + inQuotes(channelId);
  kmx::data::succeeds(messengerName, failure + ": ", [&] {
    if (Channel::exists(core_.db, channelId)) {
      return removePostLocally(*Channel(core_.db, channelId).data.externalId, postId);
    }
    YUL_LOG(2) << messengerName << failure << " that doesn't exist";
  });
}

void Posts::removePostLocally(const std::string& channelId, const std::string& postId,
                              const std::optional<std::string>& cookie) {
  const auto key = data::parseSequence(postId);
  if (!key) {
    YUL_LOG(3) << messengerName
               << ": Unable to delete post; Can't parse sequence =" << inQuotes(postId);
    return;
  }
  noteChange(key->externalId, true);
  Post::remove(core_.db, key->externalId);  // else it goes with the next page
  const SendArgs ofChannel{.id = uriOf(channelId)};
  const Post::Removed removed{Emittable("id", postId)};
  sendNone(core_.ui, sparseElements, list::channelPost,
           at(postId, {.id = ofChannel.id, .cookie = cookie}));
  publishRecent(channelId, {}, removed);
  sendList(core_.ui, listRemove, list::post, removed);
  owner_.globals->clearHasNewChannelUpdate();

  using Type = data::ChannelNotification::Type;
  owner_.notifications->removeNotificationsForTarget(
      channelId, {Type::CommentOnPost, Type::CommentOnComments}, postId);
  if (Channel::isOwner(core_.db, channelId)) owner_.publisher->refreshStats(channelId);
  owner_.conversations->disableBelow(postId);
  const auto failure =
      ": Could not refresh flagged posts for channelId=" + inQuotes(channelId) + ": ";
  kmx::data::succeeds(messengerName, failure, [&] {
    if (data::FlaggedChannelPost::exists(core_.db, postId)) {
      owner_.moderation->requestFlaggedPosts(ofChannel, Moderation::Purpose::Refresh);
    }
  });
}

}  // namespace kmx::channels
