/*
 * Turns stored conversations, messages and participants into lists for the user interface and
 * sends them through core_.ui. A single stored message goes through publishMessage, which releases
 * what it displaced, sends it, then sends its conversation and participants, and for a new one
 * starts the timers and the effects of an inbound message. The smaller methods wrap sendList or
 * sendKeys for one kind of list, and some let the caller pick how the list is applied. The
 * "hasNewMessage" state is kept in the profile's event flags in the database, and the interface
 * hears of it only when the store call returns true.
 */
#include "messaging/conversations/publisher.h"

#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_expiry.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/typing.h"
#include "ports/device/notifier.h"
#include "store/messages/texts/recipient_state.h"
#include "store/messages/transfers/file_transfer.h"
#include "store/profile/event_flags.h"

namespace kmx::core {

using namespace chat;
using data::ProfileEventFlags;

namespace {

// The types whose arrival ends the sender's typing and marks earlier messages as read. One of
// another type, such as a picture transfer, does neither.
bool isTyped(MessageType::type type) {
  return type == MessageType::Text || type == MessageType::Ping || type == MessageType::Broadcast ||
         type == MessageType::TextWithContext;
}

}  // namespace

void Publisher::publishMessage(Conversation& conversation, data::TextMessage& message,
                               bool withConversation) {
  // The exchange empties the list, so publishing the same object again doesn't release these
  // messages twice.
  owner_.removal->releaseDroppedMessages(std::exchange(message.removedMessages, {}));
  publishMessages(message.isNew ? ListMessage::listAdd : ListMessage::listElements, {&message, 1},
                  {.id = conversation.uri.text()});
  if (withConversation) {
    // Unlike publishChanges, this sends the conversation even when none of its change flags is
    // set.
    publishConversation(conversation.isAdded ? ListMessage::listAdd : ListMessage::listChange,
                        conversation);
    prv_publishParticipantChanges(conversation);
  }
  // The rest is for arrivals only. A message published again, for instance because it expired,
  // must not restart the inactivity timer or raise the new message flag.
  if (!message.isNew) return;
  owner_.privateChats->restartPrivateInactivityTimer(conversation.id);
  if (message.expiryTimestamp) owner_.expiry->expect(*message.expiryTimestamp);
  if (message.isInbound()) prv_onInbound(conversation, message);
}

void Publisher::prv_onInbound(const Conversation& conversation, const data::TextMessage& message) {
  if (isTyped(message.type)) {
    owner_.typing->users.update({conversation.uri, message.senderUri}, false);
    std::vector<data::TextMessage::StateUpdate> updates;
    // Writing back shows that the sender has read what he got before. The updates hold what this
    // changed, and publishStateUpdates sends nothing when they are empty.
    data::RecipientState::markReadForParticipant(core_.db, core_.stats, message.participantId,
                                                 message.id, updates);
    publishStateUpdates(updates);
  }
  setHasNewMessage();
  if (message.type == MessageType::Ping) core_.notifier.pingReceived();
}

void Publisher::setHasNewMessage() {
  if (ProfileEventFlags::set(core_.db, ProfileEventFlags::Message, true)) {
    core_.ui.sendGlobalFlag("hasNewMessage", true);
  }
}

void Publisher::clearHasNewMessage() {
  if (ProfileEventFlags::clearIfNone(core_.db, ProfileEventFlags::Message)) {
    core_.ui.sendGlobalFlag("hasNewMessage", false);
  }
}

void Publisher::publishMessages(Kind kind, std::span<const data::TextMessage> messages,
                                const kmxds::SendArgs& args) {
  sendList(core_.ui, kind, kmxds::list::message, messages, args);
}

void Publisher::publishConversation(Kind kind, const Conversation& conversation,
                                    const kmxds::SendArgs& args) {
  sendList(core_.ui, kind, kmxds::list::conversation, std::span(&conversation, 1), args);
}

void Publisher::publishParticipants(Kind kind, const std::vector<Participant>& participants,
                                    const kmxds::SendArgs& args) {
  sendList(core_.ui, kind, kmxds::list::participant, participants, args);
}

void Publisher::publishMembers(const Conversation& conversation) {
  std::vector<Participant> members;
  if (!Participant::loadByConversation(core_.db, conversation.id, members)) return;
  publishParticipants(ListMessage::listAdd, members);
}

void Publisher::publishChanges(const Conversation& conversation) {
  // An added conversation goes out once as listAdd, even if it has changed too. New or changed
  // participants alone are enough for a listChange.
  if (conversation.isAdded) {
    publishConversation(ListMessage::listAdd, conversation);
  } else if (conversation.isChanged || conversation.becameConference ||
             !conversation.added->empty() || !conversation.changed->empty()) {
    publishConversation(ListMessage::listChange, conversation);
  }
  prv_publishParticipantChanges(conversation);
}

void Publisher::prv_publishParticipantChanges(const Conversation& conversation) {
  publishParticipants(ListMessage::listAdd, *conversation.added);
  publishParticipants(ListMessage::listChange, *conversation.changed);
  // Hiding a conversation takes its file transfers out of the interface while they stay stored, so
  // one that is shown again has to send them anew.
  if (std::vector<data::FileTransfer> files;
      conversation.isShownAgain &&
      data::FileTransfer::loadByConversation(core_.db, conversation.id, files)) {
    sendList(core_.ui, ListMessage::listAdd, kmxds::list::fileTransfer, files);
  }
}

// Needs only the URI, so it also works for a conversation that the database doesn't know.
void Publisher::publishRemoval(const data::ConversationUri& conversation) {
  sendKeys(core_.ui, ListMessage::listRemove, kmxds::list::conversation, "conversationUri",
           std::span(&conversation, 1));
}

void Publisher::republish(const data::TextMessage& message) {
  if (message.conversationUri.empty()) return;
  publishMessages(ListMessage::listElements, {&message, 1}, {.id = message.conversationUri.text()});
}

void Publisher::publishStateUpdates(std::span<const data::TextMessage::StateUpdate> updates) {
  // The first update's URI stands for the whole list, which is why all updates must be of one
  // conversation.
  if (updates.empty() || updates.front().conversationUri.empty()) return;
  sendList(core_.ui, ListMessage::listChange, kmxds::list::message, updates,
           {.id = updates.front().conversationUri.text()});
}

}  // namespace kmx::core
