/*
 * Keeps the state of each recipient of an outgoing message, and sends again what hasn't arrived.
 * Changes of state run through changeStates, which writes them in a transaction and then publishes
 * their summary. The pending messages of an earlier run, a request from the UI and a contact's
 * move to a new device all lead to resendMessage, which checks the message, picks the recipients
 * and passes both to the sending code. The outcome comes back through updateRecipientStates, and
 * through onMessageDequeued for what had to queue.
 */
#include "messaging/conversations/texts/message_resending.h"

#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/conversations/texts/shared_ads.h"
#include "ports/ui/transaction.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/recipient_state.h"
#include "store/messages/texts/text_message_context.h"
#include "store/people/collateral_changes.h"

namespace kmx::core {

using namespace chat;
using data::RecipientState;
using data::TextMessage;

// Runs `change` and sums up its effect in one transaction. If `change` throws, the commit and the
// publishing are skipped and the exception reaches the caller.
std::optional<TextMessage::StateUpdate> MessageResending::changeStates(
    std::int64_t messageId, const std::function<void()>& change) {
  Transaction transaction(core_.db);
  change();
  // Summed up after the change and before the commit, so the summary matches exactly what is
  // written.
  const auto update = RecipientState::summarize(core_.db, core_.stats, messageId);
  transaction.commit();
  // Published after the commit, so that nobody is told of a state that then fails to be stored.
  if (update) owner_.publisher->publishStateUpdates({&*update, 1});
  return update;
}

// Database errors end here in the log, so callers can't tell whether the state was stored. A
// packetId of zero counts as none.
void MessageResending::updateRecipientStates(std::int64_t messageId,
                                             const std::vector<Participant>& participants,
                                             MessageState::type state, std::uint32_t packetId) {
  if (participants.empty()) return;
  // A packet reaches recipients by PIN. With Sending and packet 42, a participant with a PIN
  // becomes Sending and is tied to 42, while one without becomes Failed, as the packet can't have
  // gone to him. Sending without a packet sets the plain state for everyone.
  const bool isInPacket = state == MessageState::Sending && packetId;
  try {
    changeStates(messageId, [&] {
      for (const auto& participant : participants) {
        const auto& pin = relayPinOf(participant.user);
        RecipientState::updateForParticipant(core_.db, participant.id, messageId,
                                             isInPacket && !pin ? MessageState::Failed : state);
        if (isInPacket && pin) RecipientState::setPacketId(core_.db, *pin, messageId, packetId);
      }
    });
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Failed to update state for message id=" << messageId
               << " to state=" << state << ": " << e.what();
  }
}

// Works by PIN, as a packet names its destinations and not the participants. Any reason but Sent
// counts as a failure.
void MessageResending::onMessageDequeued(std::int64_t messageId, const yul::hvx::MessageOut& packet,
                                         yul::hvx::RateLimiter::DequeueReason::type reason) try {
  const bool isSent = reason == yul::hvx::RateLimiter::DequeueReason::Sent;
  TextMessage::loadById(core_.db, messageId);  // throws for one that is gone
  changeStates(messageId, [&] {
    for (const auto& destination : packet.qualifiers) {
      if (!yul::pin::isValid(destination)) {
        YUL_LOG(4) << owner_ << ": Cannot apply state change reason=" << reason
                   << " for recipient with invalid PIN=" << destination;
        // Skips this destination only; the others in the packet still get their new state.
        continue;
      }
      const data::Pin pin(destination);
      RecipientState::updateForPin(core_.db, pin, messageId,
                                   isSent ? MessageState::Sending : MessageState::Failed);
      if (isSent) RecipientState::setPacketId(core_.db, pin, messageId, packet.id);
    }
  });
  YUL_LOG(5) << owner_ << ": Updated text message id=" << messageId
             << " with dequeue reason=" << reason;
  if (isSent) core_.counter.messageSent();
} catch (const data::not_found&) {
  YUL_LOG(6) << owner_ << ": No text message found with id=" << messageId
             << " for dequeue reason=" << reason;
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Error looking for text message with id=" << messageId
             << " for dequeue reason=" << reason << ": " << e.what();
}

void MessageResending::resendPendingMessages() {
  // Has to come before the load below, so that what it turns back to Pending is resent in this
  // same pass. After the loop it would also catch messages that the loop had just sent.
  prv_takeBackUnconfirmed();
  std::vector<TextMessage> messages;
  if (!TextMessage::loadForResend(core_.db, MessageState::Pending, messages)) {
    YUL_LOG(2) << owner_
               << ": Can't load messages for resend; unsent messages from last session will not be "
                  "retransmitted now";
    return;
  }
  YUL_LOG(5) << owner_ << ": Resending " << messages.size() << " pending messages";
  // Each message has its own try, so one whose chat can't be loaded doesn't hold up the rest.
  for (auto& message : messages) {
    try {
      auto conversation = Conversation::loadById(core_.db, message.conversationId);
      resendMessage(message, conversation, MessageState::Pending);
    } catch (const db_error& e) {
      YUL_LOG(3) << owner_ << ": Can't load conversationId=" << message.conversationId << ": "
                 << e.what() << "; " << message << " will not be resent";
      // Only a chat that is gone is final. After another database error the message stays Pending
      // and can be tried again at a later call.
      if (dynamic_cast<const data::not_found*>(&e)) prv_giveUp(message);
    }
  }
}

// The user has hidden its chat; otherwise it would be tried at every start.
void MessageResending::prv_giveUp(const TextMessage& message) {
  // Takes just the recipients still Pending; those with another state keep it.
  std::vector<Participant> participants;
  if (Participant::loadResendable(core_.db, message.id, MessageState::Pending, participants)) {
    updateRecipientStates(message.id, participants, MessageState::Failed);
  }
}

// What the relay hadn't confirmed when the last run was killed may never have left: it waits again,
// as after a clean stop. A peer knows a second copy by its id, which a location doesn't have.
void MessageResending::prv_takeBackUnconfirmed() try {
  std::vector<TextMessage> messages;
  if (!TextMessage::loadForResend(core_.db, MessageState::Sending, messages)) return;
  // One outer transaction spans the whole batch. updateRecipientStates catches its own database
  // errors, so a message that fails there doesn't end the loop.
  UiTransaction transaction(core_.db, core_.ui);
  for (const auto& message : messages) {
    std::vector<Participant> participants;
    // Locations are left at Sending, so resendPendingMessages doesn't pick them up as Pending.
    if (message.type != MessageType::Location &&
        Participant::loadResendable(core_.db, message.id, MessageState::Sending, participants)) {
      updateRecipientStates(message.id, participants, MessageState::Pending);
    }
  }
  transaction.commit();
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Can't mark unconfirmed messages for resend: " << e.what();
}

// Not where another account had that device: its user may still be there. What was protected isn't
// sent in plain, and there are no keys yet.
void MessageResending::followToNewDevice(const data::User& user) {
  const auto& others = user.collateral().affectedUsers;
  // Another user counts as having had the device only with both a regId and a changed PIN; either
  // alone doesn't stop the resend.
  const auto hadDevice = [](const data::User& other) {
    return other.regId && (other.changes & data::User::PinChanged);
  };
  std::vector<TextMessage> messages;
  // The two cheap tests come first, so the database is read only if they let the user through.
  if (user.isNew || std::ranges::any_of(others, hadDevice) ||
      !TextMessage::loadUndelivered(core_.db, user.id, messages)) {
    return;
  }
  for (auto& message : messages) {
    data::succeeds([&] {
      auto conversation = Conversation::loadById(core_.db, message.conversationId);
      if (conversation.has(Conversation::Protected)) {
        std::vector<Participant> party;
        // Only the user with the new device is marked Failed; other members of the chat keep their
        // states.
        party.push_back(Participant::loadByConversationAndUser(core_.db, conversation, user));
        updateRecipientStates(message.id, party, MessageState::Failed);
      } else {
        // No state is given, so the choice isn't limited to Pending; the user narrows it to the
        // one whose device changed.
        resendMessage(message, conversation, {}, &user);
      }
    });
  }
}

void MessageResending::resendTextMessage(const data::JsonReader& body) try {
  const auto uri = conversationUriFromJson(body);
  auto message = TextMessage::loadByConversationUriAndOrdinal(core_.db, uri, ordinalFromJson(body));
  auto conversation = Conversation::loadById(core_.db, message.conversationId);
  // With neither state nor user, whoever loadResendable returns for this message gets it again.
  resendMessage(message, conversation);
} catch (const data::not_found& e) {
  YUL_LOG(4) << owner_ << ": Ignoring KMXDS resendTextMessage: " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to process KMXDS resendTextMessage: " << e.what();
}

// `state` limits the resend to recipients in that state, and `user` to one person; left out,
// neither limits it.
void MessageResending::resendMessage(TextMessage& message, Conversation& conversation,
                                     std::optional<std::int32_t> state, const data::User* user) {
  if (!prv_mayResend(message, state)) return;
  std::vector<Participant> participants;
  if (!Participant::loadResendable(core_.db, message.id, state, participants)) {
    YUL_LOG(3) << owner_ << ": Can't load participants for resend of " << message
               << "; cannot resend";
    return;
  }
  // For a group message that A, B and C could get again, a call for B leaves just B, so the others
  // don't receive a second copy.
  if (user) std::erase_if(participants, [&](const auto& p) { return p.user.id != user->id; });
  // Empty also when the user asked for wasn't among those loaded, which is no error.
  if (participants.empty()) {
    YUL_LOG(4) << owner_ << ": Ignoring resend for " << message
               << "; no participants required a re-send";
  } else if (message.type == MessageType::SharedAd) {
    owner_.sharedAds->resend(message, conversation, participants);
  } else {
    prv_resend(message, conversation, participants);
  }
}

// The first obstacle found is the one logged; a message passes only if none of them applies.
bool MessageResending::prv_mayResend(const TextMessage& message,
                                     std::optional<std::int32_t> state) const {
  if (message.isInbound()) {
    YUL_LOG(4) << owner_ << ": Ignoring resend for inbound " << message;
  } else if (!TextMessage::isTextual(message.type)) {
    YUL_LOG(4) << owner_ << ": Ignoring resend for " << message
               << "; message type does not support being resent";
  } else if (state == MessageState::Delivered || state == MessageState::Read) {
    // An empty `state` equals neither value, so calls without one get past this test, and here it
    // can be dereferenced.
    YUL_LOG(4) << owner_ << ": Ignoring resend for " << message
               << "; given state=" << static_cast<MessageState::type>(*state)
               << " does not support being resent";
  } else if (message.flags & TextMessage::Deleted) {
    YUL_LOG(4) << owner_ << ": Ignoring resend for deleted " << message;
  } else if (message.recallState) {
    YUL_LOG(4) << owner_ << ": Ignoring resend for recalled " << message;
  } else {
    return true;
  }
  return false;
}

void MessageResending::prv_resend(TextMessage& message, Conversation& conversation,
                                  const std::vector<Participant>& participants) {
  auto& sending = *owner_.sending;
  std::optional<data::Location> location;
  std::optional<data::TextMessageContext> context;
  // Everything the message refers to is loaded before any state changes, so a failure here leaves
  // the recipients as they were, Pending ones included.
  try {
    if (message.locationId) location.emplace(core_.db, *message.locationId);
    context = sending.contextOf(message);
  } catch (const db_error& e) {
    // Picks one id for the log, in the order location, sticker, context: with locationId 7 and
    // stickerId 9 it reports locationId=7.
    const auto [name, id] = message.locationId ? std::pair("locationId", *message.locationId)
                            : message.stickerId
                                ? std::pair("stickerId", *message.stickerId)
                                : std::pair("textMessageContextId", *message.textMessageContextId);
    YUL_LOG(3) << owner_ << ": Can't load " << name << '=' << id << ": " << e.what() << "; "
               << message << " will not be resent";
    return;
  }
  // Must come before the send, which then records the real outcome over it: Sending with a packet
  // id, Pending or Failed. Set afterwards, it would wipe out a failure.
  updateRecipientStates(message.id, participants, MessageState::Sending);
  if (location) {
    sending.sendLocation(*location, participants, conversation, message);
  } else {
    sending.sendTextMessage(conversation, participants, message, context ? &*context : nullptr);
  }
}

}  // namespace kmx::core
