/*
 * Carries the chats between a channel's owner and a reader over the relay, with the user on either
 * side. A text to an owner whose PIN isn't stored is kept as PendingAddress while the service is
 * asked for the address. The answer comes to receiveChannelAddressUpdate, which stores the PIN and
 * resends what waits, or marks it Failed. The PIN on the owner's user record is the state that
 * both directions share: sending needs it, and what comes from an owner is compared with it.
 * Leaving a chat clears it.
 */
#include "channels/messenger/chats/channel_chats.h"

#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/chat.h"
#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/publisher.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/conversations/texts/typing.h"
#include "messaging/users/user_manager.h"
#include "ports/relay/not_delivered.h"
#include "ports/relay/yul_im_sender.h"
#include "ports/ui/transaction.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/text_message.h"
#include "protocol/contacts/notifications.h"
#include "runtime/json/logged_json.h"
#include "store/messages/texts/text_message.h"
#include "store/people/blocking.h"

namespace kmx::channels {

namespace im = yul::yul_im;
using data::Channel;
using data::ChannelData;
using data::Chat;
using kmx::data::Conversation;
using kmx::data::Participant;
using kmx::data::TextMessage;
using kmx::data::User;
using yul::pin::Pin;

bool ChannelChats::isChannelChat(const std::string& externalId) const {
  return Chat::isChannelChat(core_.db, externalId);
}

bool ChannelChats::isChatEnabled(std::int64_t channelId, std::int64_t conversationId,
                                 JsonWriter& element) const {
  return Chat::writeChannelFields(core_.db, channelId, conversationId, element);
}

// Beginning and end.

void ChannelChats::startChannelChat(const UiRequest& request) try {
  const auto uri = request.body.get("conversationUri").as<protocol::ConversationUri>();
  const auto owner = core_.conversations.conferences->userFromInvitee(request.body.get("invitee"));
  // Filled by the constructor below when the chat was listed under another URI. That entry is
  // taken off the list before the chat is added or changed.
  std::optional<protocol::ConversationUri> previous;
  const Chat chat(core_.db, *owner, uri, previous);
  if (previous) {
    sendOne(core_.ui, listRemove, kmxds::list::conversation,
            Emittable("conversationUri", *previous));
  }
  // A chat that is new to the list is sent as added, even if it has changed as well. One that is
  // listed already and hasn't changed causes no list message.
  if (chat.isNew || chat.isAdded) {
    sendOne(core_.ui, listAdd, kmxds::list::conversation, chat);
  } else if (chat.isChanged) {
    sendOne(core_.ui, listChange, kmxds::list::conversation, chat);
  }
  // Members follow the list messages. They are also sent when a previous URI was replaced, but not
  // for a mere change.
  if (previous || chat.isNew || chat.isAdded) core_.conversations.publisher->publishMembers(chat);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Error handling JSON startChannelChat object: "
             << yul::json::loggedJson(request.body) << ": " << e.what();
}

// Tells the other side that the user has left. A conversation without a channel is left alone, and
// a database error is only logged, so it doesn't stop the caller.
void ChannelChats::sendConversationStatus(Conversation& conversation) try {
  if (!conversation.channelId) return;
  const im::ConversationStatus status(
      im::ConversationStatus::Status::SenderLeftChannelChat, conversation.externalId,
      ChannelData::getExternalId(core_.db, *conversation.channelId));
  try {
    auto owner = prv_ownerOf(*conversation.channelId);
    // Without a PIN there is nowhere to send to, and the service isn't asked for an address just
    // to say goodbye.
    if (!owner.channelOwnerPin) return;
    core_.sender.send(status, im::RecipientAddress(owner.channelOwnerPin->text()));
    // Must come after the send, which needs the PIN. Once it is cleared, the next text to this
    // owner makes sendTextMessage ask the service for a fresh address.
    owner.clearChannelOwnerPin(core_.db);
  } catch (const not_found&) {  // the channel is the user's own
    std::vector<im::RecipientAddress> readers;
    // The chat of an own channel has a single reader. With no address, with several, or when
    // loading fails, nothing is sent.
    if (Participant::loadAddresses(core_.db, conversation.id, readers) && readers.size() == 1) {
      core_.sender.send(status, readers.front());
    }
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Failed to determine destination address for ConversationStatus "
             << "message on channel chat removal: " << e.what();
}

// Records that the other party has left. The message has to name a channel, carry the one status
// known here, belong to a channel chat of that same channel, and come from a participant; whatever
// fails a check is logged and dropped.
void ChannelChats::receiveConversationStatus(const core::EnvelopeIn& envelope,
                                             const im::ConversationStatus& message,
                                             const Pin& from) try {
  const auto ignore = [&](int level, const char* ignoring, const auto&... why) {
    YUL_LOG(level) << messengerName << ignoring << message << " from " << from << printed(why...);
  };
  if (!message.channelId) return ignore(4, ": Ignoring ", "; channelId missing");
  if (message.status != im::ConversationStatus::Status::SenderLeftChannelChat) {
    return ignore(4, ": Ignoring ", "; unrecognized ConversationStatusType");
  }
  // Covers the loads, the checks and the changes. Each ignored message returns before the commit.
  core::UiTransaction transaction(core_.db, core_.ui);
  auto chat = Conversation::loadByExternalId(core_.db, message.convId);
  if (!chat.channelId) return ignore(4, ": Ignoring ", "; ", chat, " is not a channel chat");
  const Channel channel(core_.db, *chat.channelId);
  // The message names both a conversation and a channel. They must agree, or a status about one
  // channel could end a chat that belongs to another.
  if (!channel.channelId || channel.data.externalId != message.channelId) {
    return ignore(4, " Ignoring ", "; channelId mismatch in ", chat);
  }
  // On an own channel the sender is a reader, found by his PIN. Otherwise the other party can only
  // be the owner, who is found through the channel.
  auto party =
      channel.isOwner() ? User::find(core_.db, {.pin = from}) : prv_ownerOf(*chat.channelId);
  Participant::loadByConversationAndUser(core_.db, chat, party);  // nobody else can leave
  if (!channel.isOwner()) {
    if (!prv_isOwnersPin(party, from)) return ignore(4, ": Ignoring ", "; not the channel's owner");
    // The owner has gone, so his PIN is dropped here too, and a later text to him waits for a new
    // address.
    party.clearChannelOwnerPin(core_.db);
  }
  // A subscriber who may start chats could open this one again, so no leaving is recorded for him.
  // In the other cases recordLeaving stores it, once.
  if (!channel.isOwner() && channel.canStartChat()) {
    ignore(5, ": Ignoring ", "; channelId=", *message.channelId,
           " allows starting chat and local user is a subscriber");
  } else if (!recordLeaving(chat, party, envelope.timestamp)) {
    ignore(5, " Ignoring ", "; participant already left");
  }
  // Reached even if no leaving was recorded, because the clearing of the owner's PIN above has to
  // be stored in those cases too.
  transaction.commit();
} catch (const not_found& e) {
  YUL_LOG(5) << messengerName << ": Ignoring " << message << " from " << from << ": " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Error handling " << message << " from " << from << ": "
             << e.what();
}

bool ChannelChats::recordLeaving(Conversation& chat, const User& party,
                                 std::optional<std::int64_t> time) {
  const auto participant = chat.addParticipant(party, Participant::State::Left);
  // Null means that the party had left before. Returning here keeps a repeated status from adding
  // a second note to the chat.
  if (!participant) return false;
  TextMessage note(core_.db, chat, participant.get(), TextMessage::Type::ChannelParticipantLeft,
                   {.timestamp = time});
  // Set before publishing, so that the chat reaches the publisher already marked as one whose
  // enabled state may have changed.
  chat.enabledChanged = true;
  core_.conversations.publisher->publishMessage(chat, note);
  return true;
}

void ChannelChats::onBlockedChanged(const std::string& channelId) try {
  // Throws not_found when there is no chat with this channel. That is an ordinary case with
  // nothing to show, so it is logged apart from real errors.
  Chat chat(core_.db, channelId);
  chat.enabledChanged = true;
  sendOne(core_.ui, listChange, kmxds::list::conversation, chat);
} catch (const not_found&) {
  YUL_LOG(4) << messengerName << ": channel blocked status changed; channel chat doesn't exist.";
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": channel blocked status changed; channel chat can't be loaded: " << e.what();
}

// Texts.

bool ChannelChats::sendTextMessage(Conversation& conversation,
                                   const std::vector<Participant>& participants,
                                   TextMessage& message) try {
  const auto refuse = [&](const auto&... why) {
    YUL_LOG(3) << messengerName << ": Can't send " << message << printed(why...);
    return false;
  };
  // These checks come before anything is sent or any state is changed. The code below relies on
  // them: it dereferences externalId and channelId and takes participants.front() without looking
  // again. An empty list of participants is refused just as two are.
  if (!message.externalId) return refuse(" as a TextMessage");
  if (!conversation.channelId) return refuse(" in ", conversation, ": channelId missing");
  if (participants.size() != 1) {
    return refuse(": expecting only 1 participant in a Channel conversation, got ",
                  participants.size());
  }
  if (conversation.has(Conversation::Conference)) return refuse(": conversation is a conference");
  YUL_LOG(6) << messengerName << ": Sending " << message << " in " << conversation << " to "
             << participants.front();

  const auto channelId = ChannelData::getExternalId(core_.db, *conversation.channelId);
  // A recipient with a channelId stands for the channel's owner. Without his PIN the text can't go
  // out yet. If the request to the service was sent, the text becomes PendingAddress and
  // receiveChannelAddressUpdate picks it up later. If not, no answer can be expected, so it
  // becomes Failed at once instead of waiting for good.
  if (const auto& user = participants.front().user; user.channelId && !user.channelOwnerPin) {
    const bool waits = prv_requestAddress(channelId);
    if (!waits) {
      YUL_LOG(4) << messengerName << ": Cannot send message to channel owner; failed to request "
                 << "the owner's address; channelId=" << channelId;
    }
    core_.conversations.resending->updateRecipientStates(
        message.id, participants,
        waits ? TextMessage::State::PendingAddress : TextMessage::State::Failed);
    return waits;
  }
  constexpr auto kind = im::TextMessage::ConversationType::ChannelChat;
  // Both the conversation's and the channel's external id must go along, since receiveTextMessage
  // ignores a text that lacks either.
  const im::TextMessage text(*message.externalId, message.content, message.senderDisplayName,
                             conversation.externalId, {}, {}, {}, message.externalId, {}, channelId,
                             nullptr, kind, {}, nullptr);
  YUL_LOG(7) << messengerName << ": Created an outgoing channel message:\n"
             << text.name() << " id=" << text.messageId << " size=" << text.message.size();
  return core_.conversations.sending->sendMessage(text, participants, conversation, message, kind,
                                                  true);
} catch (const im::invalid_address& e) {
  YUL_LOG(2) << messengerName << ": Can't send\n" << message << "\n" << e.what();
  return false;
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't send\n" << message << "\n" << e.what();
  return false;
}

// Stores an incoming text. Which side the user is on decides how the sender is found: on his own
// channel it is a reader, otherwise it has to be the channel's owner.
void ChannelChats::receiveTextMessage(const core::EnvelopeIn& envelope,
                                      const im::TextMessage& message, const Pin& from) try {
  if (!message.convId || !message.externalChannelId) {
    YUL_LOG(3) << messengerName << ": Ignoring TextMessage from " << from
               << " missing required convId or externalChannelId";
    return;
  }
  const auto& channelId = *message.externalChannelId;
  if (Channel::isOwner(core_.db, channelId)) {
    // Comes before the reader is looked up, so that nothing is fetched or stored for somebody who
    // is blocked.
    if (kmx::data::UserBlockedItem::isRefused(core_.db, from)) {
      throw hvx::not_delivered("Message from blocked user");
    }
    core::GetUserOptions options(&envelope);
    options.displayName = message.displayName;
    core::ScopedUser reader(core_.users, core_.users.getUser(from, options));
    core::UiTransaction transaction(core_.db, core_.ui);
    std::unique_ptr<Participant> sender;
    Chat chat(core_.db, *reader, *message.convId, channelId, sender);
    // A duplicate leaves without a commit but also without an exception, so its sender isn't told
    // that delivery failed.
    if (!prv_storeText(chat, *sender, envelope, message)) return;
    transaction.commit();
    // Called only after the commit. A duplicate or an exception leaves earlier, and then the
    // reader isn't kept for the sake of a text that wasn't stored.
    return reader.keep();
  }
  const auto owner = prv_ownerOf(Channel::getId(core_.db, channelId));
  core::UiTransaction transaction(core_.db, core_.ui);
  // On a subscriber's side the chat and the owner's place in it are only loaded, not made. An
  // owner can't open a chat with a reader by writing to him.
  auto chat = Conversation::loadByExternalId(core_.db, *message.convId);
  const auto sender = Participant::loadByConversationAndUser(core_.db, chat, owner);
  // A mismatch has also made prv_isOwnersPin ask the service for the address. Once the answer is
  // stored, texts from the owner's new handset pass this check.
  if (!prv_isOwnersPin(owner, from)) throw db_error("Not the channel's owner");
  if (prv_storeText(chat, sender, envelope, message)) transaction.commit();
} catch (const db_error& e) {
  YUL_LOG(3) << messengerName << ": Failed to process TextMessage from " << from << ": "
             << e.what();
  // Logging alone would let the text pass as delivered although it wasn't stored.
  throw hvx::not_delivered(e.what());
}

// The owner may have another handset by now: what is sent again goes there.
void ChannelChats::onTextFailed(std::int64_t conversationId) try {
  const auto chat = Conversation::loadById(core_.db, conversationId, true);
  // Asks only if a PIN is stored, which may now be out of date. Without one, sendTextMessage has
  // asked already when it put the text on hold.
  if (chat.channelId && prv_ownerOf(*chat.channelId).channelOwnerPin) {
    prv_requestAddress(ChannelData::getExternalId(core_.db, *chat.channelId));
  }
} catch (const not_found&) {  // the channel is the user's own
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't ask for the address of a channel's owner: " << e.what();
}

// False for one that has come before.
bool ChannelChats::prv_storeText(Conversation& chat, const Participant& sender,
                                 const core::EnvelopeIn& envelope, const im::TextMessage& message) {
  // An id counts as seen only within this chat and from this sender, so two readers may use the
  // same id and both texts are stored.
  if (TextMessage::exists(core_.db, message.messageId, chat.id, sender.id)) {
    YUL_LOG(4) << messengerName
               << ": Discarding duplicate incoming message with id=" << message.messageId
               << " for conversation " << chat << " from " << sender;
    return false;
  }
  // The text is dated by its envelope, not by the moment of storing. The caller holds the
  // transaction and must commit it after a true result.
  TextMessage text(core_.db, chat, sender, TextMessage::Type::Text,
                   {.content = message.message,
                    .externalId = message.messageId,
                    .timestamp = envelope.timestamp});
  core_.conversations.publisher->publishMessage(chat, text);
  return true;
}

// Shows that the other party is typing or has stopped. Unlike a text, a bad notification is
// dropped without not_delivered.
void ChannelChats::receiveNotificationDataBlob(const core::EnvelopeIn&,
                                               const im::NotificationDataBlob& message,
                                               const Pin& from) try {
  using Type = im::NotificationDataBlob::Type;
  if (!message.convId) {
    YUL_LOG(3) << messengerName << ": Ignoring NotificationBlob from " << from
               << " missing a convId";
    return;
  }
  if (message.type != Type::Typing && message.type != Type::NotTyping) return;
  const auto chat = Conversation::loadByExternalId(core_.db, *message.convId);
  if (!chat.channelId) {
    YUL_LOG(3) << messengerName << ": Ignoring NotificationBlob from " << from
               << " for conversation missing channelId";
    return;
  }
  const bool isOwner = Channel::isOwner(core_.db, *chat.channelId);
  const auto user = isOwner ? User::find(core_.db, {.pin = from}) : prv_ownerOf(*chat.channelId);
  Participant::loadByConversationAndUser(core_.db, chat, user);  // nobody else types here
  if (!isOwner && !prv_isOwnersPin(user, from)) return;
  // Just two types get this far, so false here means NotTyping.
  core_.conversations.typing->users.update({chat.uri, user.uri()}, message.type == Type::Typing);
} catch (const db_error& e) {
  YUL_LOG(3) << messengerName << ": Ignoring typing notification from " << from << ": " << e.what();
}

// The owner's address.

User ChannelChats::prv_ownerOf(std::int64_t channelId) const {
  // The owner's record is tied to the channel's numeric id and not to his PIN, which can change or
  // be absent. The user's own channel has no such record, and callers take the resulting not_found
  // as the sign of that.
  return User::find(core_.db, {.channelId = channelId});
}

// True says only that the request went to the relay service. The address itself arrives later, in
// receiveChannelAddressUpdate.
bool ChannelChats::prv_requestAddress(const std::string& channelId) {
  return bool(core_.sender.sendToRelayService(im::ChannelAddressRequest(channelId)));
}

// Another PIN may be an impostor's, or the owner's new handset: the service knows.
bool ChannelChats::prv_isOwnersPin(const User& owner, const Pin& from) {
  // With PIN A stored, a message from A passes; one from B gives false and sends a request, while
  // A stays stored until the service's answer replaces it. An owner without a PIN offers nothing
  // to compare, and passes.
  if (!owner.channelOwnerPin || owner.channelOwnerPin == from) return true;
  prv_requestAddress(ChannelData::getExternalId(core_.db, *owner.channelId));
  return false;
}

void ChannelChats::receiveChannelAddressUpdate(const core::EnvelopeIn&,
                                               const im::ChannelAddressUpdate& message,
                                               const yul::hvx::Endpoint&) try {
  using Result = im::ChannelAddressUpdate::ResultCode;
  constexpr char failing[] = "; marking outstanding messages as failed";
  std::unique_ptr<User> owner;
  // Finds the chat by its channel alone and hands back the owner's record with it. If there is no
  // such chat, not_found ends the matter below.
  Chat chat(core_.db, message.externalChannelId, std::nullopt, nullptr, &owner);
  if (message.resultCode != Result::Ok) {
    // NotAvailable fails the waiting messages without a log entry; other failures are logged
    // first.
    if (message.resultCode != Result::NotAvailable) {
      YUL_LOG(4) << messengerName
                 << ": ChannelAddressUpdate failure resultCode=" << message.resultCode << failing;
    }
    return prv_failPendingAddressMessages(chat);
  }
  try {
    // Thrown so that a missing PIN and one that Pin rejects share the handler below, where the
    // waiting messages fail.
    if (!message.pin) throw yul::pin::invalid_pin("Ignoring ChannelAddressUpdate with no PIN");
    owner->setChannelOwnerPin(core_.db, Pin(*message.pin));
  } catch (const yul::pin::invalid_pin& e) {
    YUL_LOG(4) << messengerName << ": Failed to process " << message << ": " << e.what() << failing;
    return prv_failPendingAddressMessages(chat);
  }
  // Must follow the storing of the PIN, because sendTextMessage puts a text back on hold while the
  // owner has none.
  prv_sendPendingAddressMessages(chat, message.externalChannelId);
} catch (const not_found& e) {
  YUL_LOG(4) << messengerName << ": Ignoring " << message << ": " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Failed to process " << message << ": " << e.what();
}

void ChannelChats::prv_sendPendingAddressMessages(Conversation& chat,
                                                  const std::string& channelId) {
  constexpr auto waiting = TextMessage::State::PendingAddress;
  std::vector<TextMessage> messages;
  // Limited to this chat by its id: texts that wait for the owners of other channels stay as they
  // are.
  if (!TextMessage::loadForResend(core_.db, waiting, messages, chat.id)) {
    YUL_LOG(2) << messengerName << ": Can't load PendingAddress messages to be sent to the channel "
               << "owner for channelId=" << channelId;
    return;
  }
  YUL_LOG(5) << messengerName << ": Sending " << messages.size() << " PendingAddress TextMessages";
  for (auto& message : messages) {
    core_.conversations.resending->resendMessage(message, chat, waiting);
  }
}

void ChannelChats::prv_failPendingAddressMessages(const Conversation& chat) {
  constexpr auto waiting = TextMessage::State::PendingAddress;
  if (chat.has(Conversation::Conference)) {
    YUL_LOG(3) << messengerName << ": Can't mark PendingAddress messages a Failed for " << chat
               << "; channel chats should never be conferences";
    return;
  }
  std::vector<TextMessage> messages;
  if (!TextMessage::loadForResend(core_.db, waiting, messages, chat.id)) {
    YUL_LOG(4) << messengerName << ": Failed to load PendingAddress channel chat messages for "
               << chat << "; cannot mark them as Failed";
    return;
  }
  for (const auto& message : messages) {
    std::vector<Participant> recipients;
    // Marks just those recipients who are still waiting. If they can't be loaded for one message,
    // it is skipped and the rest are still handled.
    if (Participant::loadResendable(core_.db, message.id, waiting, recipients)) {
      core_.conversations.resending->updateRecipientStates(message.id, recipients,
                                                           TextMessage::State::Failed);
    } else {
      YUL_LOG(4) << messengerName << ": Failed to load PendingAddress participants for " << message
                 << "; ignoring";
    }
  }
}

}  // namespace kmx::channels
