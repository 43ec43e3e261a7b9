/*
 * Keeps the stored threads of replies and the lists of the user interface in step: the database is
 * changed first, and a list message follows only if that worked. A reply, whether posted or
 * pushed, begins a thread when its id isn't stored yet and is added to it otherwise. A thread
 * whose post or comment is gone is disabled and stays stored. Removal deletes disabled threads at
 * once, but for an enabled one it asks the service first and deletes when the answer comes.
 */
#include "channels/messenger/comments/channel_conversations.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/comments/comments.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/steps.h"
#include "channels/store/conversation.h"

namespace kmx::channels {

using data::ChannelConversation;

// Replies.

void ChannelConversations::prv_begin(const std::string& id, const Reply& reply,
                                     const std::string& postId) {
  // Constructing the object is what stores the thread, so a failure shows as an exception here,
  // before the list is told.
  const ChannelConversation thread(core_.db, id, reply.sequence, reply.channel,
                                   owner_.options.maxCachedConversations, postId,
                                   reply.parentSequence);
  sendOne(core_.ui, listAdd, list::channelConversation, thread);
  // Unlike prv_add, this method doesn't store the reply; the thread's replies come with the
  // response to this request.
  owner_.comments->requestNestedComments(reply);
}

// The thread's update and the new reply share one transaction, so neither is kept without the
// other. A pushed reply passes true for hasNewMessage, one just posted passes nothing.
void ChannelConversations::prv_add(const std::string& id, const Reply& reply,
                                   std::optional<bool> hasNewMessage) {
  const ChannelConversation::Changes changes{id, reply.sequence, hasNewMessage};
  Transaction transaction(core_.db.database());
  if (!ChannelConversation::update(core_.db, changes)) throw db_error("The thread wasn't updated");
  // A temporary made for its effect: the constructor stores the reply.
  data::ChannelComment(core_.db, reply, owner_.options.maxCachedPosts);
  transaction.commit();
  // Sent after the commit, so the list never shows a change that was rolled back.
  sendOne(core_.ui, listChange, list::channelConversation, changes);
}

void ChannelConversations::onReplyPosted(const Reply& reply, const std::string& postId) {
  const auto id = Comments::threadIdOf(reply);
  if (ChannelConversation::exists(core_.db, id)) return prv_add(id, reply, std::nullopt);
  kmx::data::succeeds(
      messengerName, ": Can't create conversation with id=\"" + id + " maximum cache reached. ",
      [&] { prv_begin(id, reply, postId); }, 3);
}

void ChannelConversations::onChannelConversationCommentPush(const Reply& reply,
                                                            const std::string& postId) {
  const auto id = Comments::threadIdOf(reply);
  const auto failure =
      ": Can't handle push message for comment in ChannelConversation=" + inQuotes(id) + ' ';
  // The messages to the user interface are part of the step: if storing throws, neither the
  // element nor the flag is sent.
  kmx::data::succeeds(messengerName, failure, [&] {
    if (ChannelConversation::exists(core_.db, id)) {
      prv_add(id, reply, true);
      // prv_add reports only the thread. The reply itself goes to the list of comments that has
      // the thread's id, placed at its own sequence.
      sendOne(core_.ui, sparseElements, list::channelPostComment, reply,
              at(reply.sequence, {.id = id}));
    } else {
      prv_begin(id, reply, postId);
    }
    // Both branches end here, so the first reply of a thread raises the flag just as a later one
    // does.
    core_.ui.sendGlobalFlag("hasNewMessage", true);
  });
}

void ChannelConversations::markChannelConversationRead(const UiRequest& request) {
  const auto id = request.body.get("id").asString();
  const auto failure = ": Can't mark channel conversation as read for id =" + id + ": ";
  kmx::data::succeeds(messengerName, failure, [&] {
    const ChannelConversation::Changes changes{.id = id, .hasNewMessage = false};
    if (!ChannelConversation::exists(core_.db, id)) {
      YUL_LOG(3) << messengerName << failure << "Channel Conversation does not exist.";
    } else if (ChannelConversation::update(core_.db, changes)) {
      // Addressed to the source of the request, while the other changes in these methods name no
      // destination.
      sendOne(core_.ui, listChange, list::channelConversation, changes,
              {.destination = request.source});
    }
  });
}

// Their end.

void ChannelConversations::disableChannelConversation(const std::string& id) {
  const ChannelConversation::Changes changes{.id = id, .isEnabled = false};
  // The first check makes a repeated call silent: the second one finds the thread disabled already
  // and sends nothing.
  if (ChannelConversation::isEnabledById(core_.db, id) &&
      ChannelConversation::update(core_.db, changes)) {
    sendOne(core_.ui, listChange, list::channelConversation, changes);
  }
}

void ChannelConversations::disableBelow(const std::string& postId,
                                        const std::optional<std::string>& commentId) {
  std::vector<ChannelConversation::Changes> changes;
  // disableByPost fills the changes, so all threads it disabled go out in one list message.
  if (ChannelConversation::disableByPost(core_.db, postId, commentId, changes)) {
    sendList(core_.ui, listChange, list::channelConversation, changes);
  }
}

void ChannelConversations::removeChannelConversations(const JsonArray& elements) {
  std::vector<Emittable> removed;
  forEachObject(elements, [&](const JsonReader& element) {
    const auto id = element.get("id").asString();
    YUL_LOG(5) << messengerName << ": Processing request to remove channelConversationId=" << id;
    std::string channelId, postExternalId;
    std::optional<std::string> parentId;
    // A list id without a parent names the comments of a post. Only one with a parent can be a
    // thread, so the others are refused before the database is asked.
    if (!data::ChannelComment::parseListId(id, channelId, postExternalId, parentId) || !parentId) {
      YUL_LOG(4) << messengerName
                 << ": Unable to remove ChannelConversation with invalid id=" << id;
    } else if (ChannelConversation::isEnabledById(core_.db, id)) {
      // An enabled thread isn't added to the removed ones; its own listRemove follows from the
      // response handler. Of three ids with one enabled, two can go out in the list below and the
      // third later.
      prv_requestEndChannelConversation(
          id, channelId, core_.client.postCommentsPath(channelId, postExternalId, parentId));
    } else if (ChannelConversation::remove(core_.db, id)) {
      removed.emplace_back("id", id);
    } else {
      YUL_LOG(2) << messengerName << ": Unable to remove ChannelConversation Id=" << inQuotes(id);
    }
  });
  sendList(core_.ui, listRemove, list::channelConversation, removed);
}

// The service would go on pushing its replies.
void ChannelConversations::prv_requestEndChannelConversation(const std::string& id,
                                                             const std::string& channelId,
                                                             const std::string& url) {
  // Captured by value, because id and channelId refer to locals of the caller that are gone when
  // the response comes.
  const auto onResponse = [=, this](const Response& response) {
    if (!owner_.removal->checkPostResponse(channelId, response)) {
      YUL_LOG(2) << messengerName << ": Error removing channel conversation id=" << inQuotes(id)
                 << ": " << response.status;
    } else if (ChannelConversation::exists(core_.db, id) &&
               ChannelConversation::remove(core_.db, id)) {
      sendOne(core_.ui, listRemove, list::channelConversation, Emittable("id", id));
    } else {
      YUL_LOG(3) << messengerName
                 << ": Skipping request to remove channel conversation with id=" << id;
    }
  };
  // The query is appended with "?", so url must come without one. If the request can't be started,
  // the thread stays stored and listed.
  if (!core_.client.put(url + "?conversation=false", {}, onResponse)) {
    YUL_LOG(2) << messengerName << ": Unable to remove ChannelConversation Id=" << inQuotes(id);
  }
}

}  // namespace kmx::channels
