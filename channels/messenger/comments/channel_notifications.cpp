/*
 * Stores, counts, shows and removes the notifications about posts and comments. Raising loads the
 * notification for its target and counts the event on it, or creates one if none is found; publish
 * then turns the result into a change or an addition to the list. A pushed comment passes several
 * filters first, and with super chat a reply goes to the conversations instead. The stored rows
 * and the global flag for new notifications are shared state: a push sets the flag, and a
 * successful marking or removal clears it.
 */
#include "channels/messenger/comments/channel_notifications.h"

#include <charconv>

#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/comments/channel_conversations.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

using Type = data::ChannelNotification::Type;

// The user interface writes it as a number or as a text.
std::int64_t numberOf(const JsonReader& object, const char* key) {
  const auto value = object.get(key).asValue();
  // Both 42 and "42" give 42.
  return value.kind() == yul::json::parser::Kind::String ? value.asFromString<std::int64_t>()
                                                         : value.as<std::int64_t>();
}

// The digits, as in "kmx-channel://channelNotification?type=1&id=42".
std::optional<std::string_view> idOf(std::string_view syncId) {
  if (!syncId.starts_with("kmx-channel://channelNotification")) return std::nullopt;
  // Searches from the end, so the last well-formed id wins: "?id=5&id=7" gives 7, and "?id=5&id=x"
  // falls back to 5. The prefix holds no "id=", so a match always has a character before it and at
  // - 1 can't wrap around.
  for (auto at = syncId.rfind("id="); at != syncId.npos; at = syncId.rfind("id=", at - 1)) {
    const auto rest = syncId.substr(at + 3);
    // When the digits run to the end, find_first_not_of gives npos, and min turns that into the
    // length of the rest.
    const auto length = std::min(rest.find_first_not_of("0123456789"), rest.size());
    // The key must follow "?", "|" or "&", which rules out "?grid=7". At least one digit is
    // needed, and after the digits comes either the end or "&" with more text: "?id=42&type=1"
    // gives 42, but "?id=42&" is passed over.
    if (std::string_view("?|&").find(syncId[at - 1]) == syncId.npos || !length ||
        (length < rest.size() && (rest[length] != '&' || length + 1 == rest.size()))) {
      continue;
    }
    // A view into syncId, valid only while the caller's string lives.
    return rest.substr(0, length);
  }
  return std::nullopt;
}

}  // namespace

// Raising.

ChannelNotifications::Notification::Changes ChannelNotifications::prv_count(
    const Notification& notification, Notification::Changes event) {
  // The caller fills in what is peculiar to the event; the rest is set here. A notification
  // already read with a count of 3 becomes unread with a count of 4.
  event.id = notification.id;
  event.count = notification.count + 1;
  event.read = false;
  if (!Notification::update(core_.db, event)) throw db_error("The notification wasn't updated");
  return event;
}

ChannelNotifications::Raised ChannelNotifications::raiseForPost(const std::string& channelId,
                                                                const std::string& postId,
                                                                std::uint64_t timePosted) try {
  // Looked up by type and channel, so posts in one channel share a notification: after posts A and
  // B it names B as its trigger.
  return prv_count(Notification(core_.db, Type::FavoriteChannelPost, channelId),
                   {.triggerPostSequenceId = postId, .lastModifiedTime = timePosted});
} catch (const not_found&) {
  // Reached when the lookup finds nothing; the first post about a channel thus creates what later
  // ones count on.
  return Notification(core_.db, channelId, postId, owner_.options.maxChannelNotificationsPerType,
                      timePosted);
}

ChannelNotifications::Raised ChannelNotifications::prv_raiseForComment(
    const std::string& postId, const data::ChannelComment::Fields& comment) try {
  Notification::Changes event{.lastModifiedTime = comment.timePosted};
  event.setComment(postId, comment);
  // A parent marks a reply. Replies are counted per parent comment, so those to two comments below
  // one post stay apart, while direct comments on the post share one notification.
  const auto type = comment.parentSequence ? Type::CommentOnComments : Type::CommentOnPost;
  return prv_count(
      Notification(core_.db, type, comment.channel.value(), postId, comment.parentSequence), event);
} catch (const not_found& e) {
  YUL_LOG(4) << messengerName
             << ": Notification doesn't exist: creating a new notification: " << e.what();
  // Locals of the body, such as event, are out of reach in this handler, so the comment is passed
  // once more.
  return Notification(core_.db, comment.channel.value(), postId, comment,
                      owner_.options.maxChannelNotificationsPerType, comment.timePosted);
}

void ChannelNotifications::publish(const Raised& raised) {
  // Changes stand for a notification that was counted up, the other alternative for a new one. A
  // new one marked as trimmed is not announced.
  if (const auto* changes = std::get_if<Notification::Changes>(&raised)) {
    sendOne(core_.ui, listChange, list::channelNotification, *changes);
  } else if (const auto& created = std::get<Notification>(raised); !created.isTrimmed) {
    sendOne(core_.ui, listAdd, list::channelNotification, created);
  }
}

void ChannelNotifications::onCommentPush(const JsonReader& push) {
  const auto channelId = push.get("channelId").asString();
  try {
    // The settings are asked only for a channel that exists; the result of the first check is kept
    // to choose the log text.
    if (const bool exists = data::Channel::exists(core_.db, channelId);
        !exists || !data::Channel::areNotificationsEnabled(core_.db, channelId)) {
      YUL_LOG(5) << messengerName << ": The channel with channelId=" << channelId
                 << (exists ? " is configured to suppress notifications; ignoring"
                            : " doesn't exist; ignoring push of new comments.");
      return;
    }
    const auto feedTimePosted = push.get("feedTimePosted").asUint64();
    const auto regId = push.getOptionalInt64FromString("regId");
    // A push without a regId goes on: only one that is present and equal to the profile's counts
    // as the user's own comment.
    if (regId && regId == core_.profile->registrationId) {
      YUL_LOG(4) << messengerName
                 << ": RegistrationId of this push is same as local user: " << *regId
                 << "; ignoring this push.";
      return;
    }
    const auto comment = owner_.reader->parseComment(push);
    // A missing "pending" counts as not pending. The comment is parsed before this check because
    // the log names its external id.
    if (push.getOptionalBool("pending") == true) {
      YUL_LOG(4) << messengerName
                 << ": CommentExternalId is pending for approval: " << comment.externalId
                 << "; ignoring this push.";
      return;
    }
    // The post's sequence is made from the time of the post, not of the comment; with the
    // comment's time it would name another post.
    const auto postId = data::makeSequence(feedTimePosted, comment.postExternalId);
    // Returns past the flag at the end, since a conversation raises its own, hasNewMessage. With
    // super chat disabled a reply goes on and becomes a notification.
    if (comment.parentSequence && !owner_.options.disableSuperChat) {
      return owner_.conversations->onChannelConversationCommentPush(comment, postId);
    }
    publish(prv_raiseForComment(postId, comment));
  } catch (const unusable_id& e) {
    YUL_LOG(3) << messengerName << ": Can't parse comment: " << e.what()
               << "; ignoring this push.: ";
    return;
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Can't handle push message for comment: " << e.what();
  }
  // Reached after publishing and after a db_error. Ignored pushes, replies handed to the
  // conversations and unusable ids return earlier.
  owner_.globals->setHasNewChannelNotification();
}

// Reading.

void ChannelNotifications::channelMarkNotificationsAsRead(const UiRequest& request) {
  std::vector<Notification::Changes> changes;
  // A negative timestamp counts as 0. If the store reports false, neither the list nor the flag is
  // touched.
  if (!Notification::markReadUpTo(core_.db, atLeastZero(numberOf(request.body, "timestamp")),
                                  changes)) {
    return;
  }
  sendList(core_.ui, listChange, list::channelNotification, changes);
  owner_.globals->clearHasNewChannelNotification();
}

void ChannelNotifications::channelMarkNotificationAsReadById(const UiRequest& request) {
  const Notification::Changes changes{.id = numberOf(request.body, "id"), .read = true};
  // The order matters: an unknown id is never loaded, and a notification already read isn't
  // written again. Either way the list and the flag stay as they are.
  if (!Notification::exists(core_.db, changes.id) || Notification(core_.db, changes.id).read ||
      !Notification::update(core_.db, changes)) {
    return;
  }
  sendOne(core_.ui, listChange, list::channelNotification, changes);
  owner_.globals->clearHasNewChannelNotification();
}

// Removing.

void ChannelNotifications::prv_publishRemoved(const std::vector<Emittable>& ids) {
  owner_.globals->clearHasNewChannelNotification();
  sendList(core_.ui, listRemove, list::channelNotification, ids);
}

void ChannelNotifications::removeChannelNotifications(const JsonArray& elements) try {
  std::vector<Emittable> removed;
  // One transaction for all elements: if the third of three can't be removed, the throw leaves the
  // first two stored as well, and the list hears nothing.
  Transaction transaction(core_.db.database());
  for (const auto& element : elements) {
    const auto id = numberOf(element.asObject(), "id");
    // An unknown id is skipped and doesn't fail the others.
    if (!Notification::exists(core_.db, id)) {
      YUL_LOG(3) << messengerName << ": Skipping request to remove channelNotificationId=\"" << id
                 << '"';
      continue;
    }
    if (!Notification::remove(core_.db, id)) throw db_error("The notification wasn't removed");
    YUL_LOG(5) << messengerName << ": Removed notification channelNotificationId=\"" << id << '"';
    removed.emplace_back(id);
  }
  transaction.commit();
  prv_publishRemoved(removed);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't remove channel notifications: " << e.what();
}

void ChannelNotifications::removeChannelNotification(const std::string& syncId) try {
  const auto digits = idOf(syncId);
  if (!digits) {
    YUL_LOG(2) << messengerName << ": Can't extract channel notification ID from syncId=" << syncId
               << " when removing the channel notification";
    return;
  }
  std::int64_t id;
  // idOf gives digits only, so the one possible error is a number out of range, such as
  // 9223372036854775808, one above the largest. The throw comes before id is used, as it has no
  // value then.
  if (std::from_chars(digits->data(), digits->data() + digits->size(), id).ec != std::errc()) {
    throw db_error("The id is too large");
  }
  // A second call for the same id finds nothing and sends nothing.
  if (Notification::exists(core_.db, id) && Notification::remove(core_.db, id)) {
    prv_publishRemoved({Emittable(id)});
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't remove channel notification with syncId=" << syncId
             << ": " << e.what();
}

void ChannelNotifications::channelClearNotifications(const UiRequest& request) {
  const auto channelId = channelIdOf(request.body);
  const auto type = request.body.get("type").asString();
  const auto postId = request.body.getOptionalString("postId");
  // A type other than these two does nothing. Neither clears notifications of the type
  // CommentOnComments.
  if (type == "Channel") {
    removeNotificationsForTarget(channelId, {Type::FavoriteChannelPost});
  } else if (type == "Post" && postId) {
    removeNotificationsForTarget(channelId, {Type::CommentOnPost}, postId);
  } else if (type == "Post") {
    YUL_LOG(3) << messengerName << ": Post type requires postId, but not found. Skipping "
               << "request to remove post notifications for channel uri="
               << inQuotes(uriOf(channelId));
  }
}

void ChannelNotifications::removeNotificationsForTarget(const std::string& channelId,
                                                        const std::vector<Type::type>& types,
                                                        const Text& postId, const Text& commentId) {
  std::vector<Emittable> removed;
  if (!Notification::removeMatching(core_.db, removed, channelId, types, postId, commentId)) {
    YUL_LOG(2) << messengerName
               << ": Can't remove channel notifications for channelId=" << inQuotes(channelId);
  } else if (!removed.empty()) {
    // Called only if something was removed, so a target without notifications leaves the flag
    // alone.
    prv_publishRemoved(removed);
  }
}

}  // namespace kmx::channels
