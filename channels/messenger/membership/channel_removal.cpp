/*
 * Deletes a channel and what hangs on it from the local store, then tells the rest of the program.
 * remove() does the database work in one transaction and collects the keys of what went;
 * removeLocalChannel() sends these to the user interface after the commit and publishes the
 * channel again as a remote one. The 404 helpers lead to the same path: isGone() reads the error
 * code in the body and, for a channel that is gone, removes it as a side effect. Callers that
 * merely want an error text from failureCode() can therefore lose the local channel.
 */
#include "channels/messenger/membership/channel_removal.h"

#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/account/resync.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/chat.h"
#include "channels/store/conversation.h"
#include "channels/store/notification.h"
#include "channels/store/post.h"
#include "messaging/conversations/publisher.h"
#include "messaging/users/user_manager.h"
#include "store/files.h"
#include "store/query.h"

namespace kmx::channels {
namespace {

using data::Channel;
using data::ChannelData;

// What is still shown of a channel whose data is gone.
ChannelData remoteCopyOf(ChannelData data) {
  // The parameter is a copy, so the caller's channel stays as it was. What isn't reset here, such
  // as externalId, is kept and shown.
  data.id.reset();
  data.imagePath = data.imageJson = std::nullopt;
  data.searchable = data.isBlocked = data.isFlagged = false;
  data.privateChannelLimit = data.minAge = std::nullopt;
  data.flagCount = data.categoryId = data.subCategoryId = std::nullopt;
  data.officeHours = {};
  return data;
}

// All that went with a channel.
struct Removed : Channel::Removed {
  // Keys, not whole objects: the rows no longer exist when the user interface is told to drop
  // them.
  std::vector<kmx::data::ConversationUri> chats;
  std::vector<kmx::data::RemovedUser> chatUsers;
  std::vector<Emittable> notifications, threads, posts, pendingPosts;
};

// Fills removed as it goes, also on the way to a failure, so its contents count only if true is
// returned.
bool remove(db::MasterDb& db, const Channel& channel, Removed& removed) {
  const auto& id = channel.data.externalId;
  Transaction transaction(db.database());
  // Before the channel: its removal would take them along, but leave their keys and users.
  data::Chat::removeAll(db, *channel.channelId, removed.chats, removed.chatUsers);
  // The sequences have to be read while the posts are still stored; the user interface knows a
  // post by its sequence, under "id".
  std::vector<std::pair<std::string, std::string>> posts;
  // A channel without an external id skips these steps. Otherwise the first step that fails ends
  // the chain, and the return before commit() leaves the transaction uncommitted.
  if (id &&
      !(data::ChannelPost::loadSequences(db, *id, posts) &&
        data::ChannelNotification::removeMatching(db, removed.notifications, *id, {}) &&
        data::ChannelConversation::removeByChannel(db, ChannelExternalUri(*id), removed.threads))) {
    return false;
  }
  for (const auto& [externalId, sequence] : posts) removed.posts.emplace_back("id", sequence);
  if (id) {
    // The ids are collected before the delete below, which would leave nothing to read.
    db::Query rows(db, "select PendingPostId from PendingPosts where ChannelExternalId = @id");
    for (rows.bind("@id", *id); rows.next();) {
      std::int64_t pendingPost;
      rows >> pendingPost;
      removed.pendingPosts.emplace_back(pendingPost);
    }
    // With the channel's data they would go by themselves, but that of one that is featured stays.
    db::Query(db, "delete from PendingPosts where ChannelExternalId = @id").bind("@id", *id).run();
  }
  if (!Channel::remove(db, *channel.channelId, &removed)) return false;
  // The posts of one that is featured or recommended stay.
  if (id && !removed.data) data::ChannelPost::setIsNewForChannel(db, *id, false);
  transaction.commit();
  return true;
}

}  // namespace

// Nothing is sent until remove() has committed, so a failed removal leaves the user interface with
// the channel it still has. False is also the answer for a channel without a local id.
bool ChannelRemoval::removeLocalChannel(const Channel& channel, const SendArgs& args,
                                        bool restricted) {
  if (!channel.channelId) return false;
  Removed removed;
  try {
    if (!remove(core_.db, channel, removed)) {
      YUL_LOG(2) << messengerName << ": Failed to delete local channel. Uri=" << channel.uri;
      return false;
    }
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Failed to delete local channel. Uri=" << channel.uri << ": "
               << e.what();
    return false;
  }
  reportRemoved(removed);
  auto& ui = core_.ui;
  sendKeys(ui, listRemove, kmxds::list::conversation, "conversationUri", removed.chats);
  core_.users.publishRemoved(removed.chatUsers);
  if (removed.user) {
    sendOne(ui, listRemove, kmxds::list::user, Emittable("uri", *removed.user), args);
  }
  sendList(ui, listRemove, list::channelNotification, removed.notifications);
  sendList(ui, listRemove, list::channelConversation, removed.threads);
  core_.conversations.publisher->clearHasNewMessage();
  owner_.globals->clearHasNewChannelNotification();
  sendOne(ui, listRemove, list::localChannel, Emittable("uri", channel.uri), args);
  sendList(ui, listRemove, list::recentChannelPosts, removed.posts);
  sendList(ui, listRemove, list::pendingPost, removed.pendingPosts);
  owner_.globals->clearHasNewChannelUpdate();
  // Both steps go by the external id; a channel that has none is just taken off the lists.
  if (channel.data.externalId) {
    owner_.resync->onMembershipChanged(*channel.data.externalId);
    prv_publishAsRemote(channel, args, restricted);
  }
  return true;
}

// Needs an external id, which the caller has checked. If the channel's data outlived the removal,
// as with a featured one, the stored row is shown instead of the reduced copy.
void ChannelRemoval::prv_publishAsRemote(const Channel& channel, const SendArgs& args,
                                         bool restricted) {
  const auto& id = *channel.data.externalId;
  auto data = remoteCopyOf(channel.data);
  kmx::data::succeeds(messengerName,
                      ": Failed to reload removed channel as remote for channelId=" + id + ": ",
                      [&] {
                        if (ChannelData::exists(core_.db, id)) data = ChannelData(core_.db, id);
                      });
  // Set after the reload, which replaces the whole of data and would wipe the flag.
  data.isRestricted = restricted;
  sendOne(core_.ui, listElements, list::channel, Channel(core_.db, std::move(data)), args);
}

// The channel and its data are reported separately, so the host may be called twice for one
// removal, or not at all.
void ChannelRemoval::reportRemoved(const Channel::Removed& removed) const {
  if (removed.channel) prv_report(removed.channel->text());
  reportRemoved(removed.data);
}

void ChannelRemoval::reportRemoved(const std::optional<ChannelExternalUri>& data) const {
  if (data) prv_report(data->text());
}

void ChannelRemoval::prv_report(const std::string& uri) const {
  if (!core_.onChannelRemoved) return;
  // The call may be put off until the commit, so uri is captured by value.
  kmx::data::files::afterCommit(core_.db, [this, uri] { core_.onChannelRemoved(uri); });
}

void ChannelRemoval::onChannelDeletedPush(const JsonReader& push) {
  prv_removeGone(push.get("id").asString(), {});
}

// True means that the channel is not here any more, which includes one that was never stored. A
// failed removal or a database error gives false.
bool ChannelRemoval::prv_removeGone(const std::string& channelId, const Cookie& cookie) try {
  return !Channel::exists(core_.db, channelId) ||
         removeLocalChannel(Channel(core_.db, channelId), {.cookie = cookie});
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Failed to load channel with channelId=" << channelId
             << "; it will not be deleted: " << e.what();
  return false;
}

bool ChannelRemoval::handleChannelNotFound(const std::string& entity, const std::string& channelId,
                                           const Cookie& cookie) {
  const auto reason = notFoundCode(entity);
  // Of the codes in a 404 body only this one removes the channel; another code is logged, and a
  // body without one is passed over.
  if (reason == code::channelGone) return prv_removeGone(channelId, cookie);
  if (reason) {
    YUL_LOG(2) << messengerName << ": Received unknown error code=" << *reason
               << " in response body for 404 Not Found response; channelId=" << channelId
               << " will not be deleted.";
  }
  return false;
}

bool ChannelRemoval::isGone(const Response& response, const std::string& channelId,
                            const Cookie& cookie) {
  // The status is tested first, so the body of any other answer is not looked at.
  return response.status == 404 && handleChannelNotFound(response.entity, channelId, cookie);
}

bool ChannelRemoval::checkPostResponse(const std::string& channelId, const Response& response) {
  // isGone() comes first because of its side effect: a 404 has to remove the channel, not merely
  // fail the test for 200.
  return !isGone(response, channelId) && response.status == 200;
}

const char* ChannelRemoval::failureCode(const std::string& channelId, const Response& response) {
  // "ChannelNotFound" is told only if the channel is gone here as well; if its removal failed, the
  // general code is used.
  return isGone(response, channelId) ? "ChannelNotFound" : failureOf(response, "GeneralFailure");
}

}  // namespace kmx::channels
