// The last steps before the relay: what a chat forbids, how it is protected, what became of it.

#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/protection/protected_messages.h"
#include "protocol/chats/chat_messages.h"

namespace kmx::core {

using namespace chat;
using yul::yul_im::Message;

// False means that nothing was handed over. Except for an empty list, where there is nobody to
// mark, each such exit passes through fail(), so callers needn't record the failure themselves.
bool Sending::sendMessage(const yul::yul_im::MessageTle& message,
                          const std::vector<Participant>& participants, Conversation& conversation,
                          const data::TextMessage& tracked, std::uint32_t detail,
                          bool withPacketHeader) {
  if (participants.empty()) {
    YUL_LOG(4) << owner_ << ": Can't send " << tracked << "; no recipients specified";
    return false;
  }
  auto& resending = *owner_.resending;
  const auto fail = [&] {
    resending.updateRecipientStates(tracked.id, participants, MessageState::Failed);
    return false;
  };
  // Comes before the wrapping and the send, so a refused message doesn't reach the sender.
  if (prv_lacksProtection(message.type(), participants, conversation, tracked)) return fail();

  std::unique_ptr<yul::yul_im::EphemeralMessage> timed;
  if (tracked.ephemeralMetaDataId) {
    timed = owner_.ephemeral->wrap(message, participants, conversation, tracked);
    if (!timed) return fail();
  }
  // The callback can run after this method has returned, so it copies the message's id rather than
  // refer to `tracked`. It does refer to the MessageResending object, which must outlive whatever
  // is still queued.
  const hvx::SendOptions options{
      .onDequeue = [&resending, id = tracked.id](
                       const auto& packet,
                       auto reason) { resending.onMessageDequeued(id, packet, reason); },
      .detail = detail,
      .protection = core_.protection.messages->prepareProtectedSend(message.type(), conversation,
                                                                    tracked.externalId),
      .withPacketHeader = withPacketHeader,
      .kindFlag = conversation.has(Conversation::Private),
      .cause = hvx::Cause::User,
      .priority = tracked.priority};
  // The wrapper goes out if there is one, though the options above were made with the type of the
  // message inside it.
  const auto sent = core_.sender.send(timed ? *timed : message, addressesOf(participants), options);
  if (!sent) {
    YUL_LOG(3) << owner_ << ": Failed to send " << tracked;
    return fail();
  }
  // Once sent, the packet has an id by which the states can be tied to it. Otherwise it waits as
  // Pending without one, and onMessageDequeued sets the state and id when it leaves the queue.
  if (sent.result == hvx::YulImSender::Result::Sent) {
    resending.updateRecipientStates(tracked.id, participants, MessageState::Sending, sent.id);
  } else {
    resending.updateRecipientStates(tracked.id, participants, MessageState::Pending);
  }
  if (message.type() == Message::TextMessage) core_.counter.messageSent();
  YUL_LOG(5) << owner_ << ": Sent " << tracked;
  return true;
}

// True means refuse. The first test concerns the local user and holds for every message type; the
// second concerns the other side of a 1:1 text message.
bool Sending::prv_lacksProtection(Message::type type, const std::vector<Participant>& participants,
                                  const Conversation& conversation,
                                  const data::TextMessage& tracked) const {
  constexpr auto reason = " because protection should be enabled but isn't";
  if (owner_.options.isProtectionRequired &&
      !(core_.profile->clientCapabilities & Capabilities::ProtectionAllowed)) {
    YUL_LOG(4) << owner_ << ": Refusing to send " << tracked << reason;
    return true;
  }
  // Needs at least one participant; sendMessage has turned away empty lists by now.
  const auto& party = participants.front();
  // All of these must hold to refuse. A contact who supports protection but hasn't got it enabled
  // is refused a text in a ContactChat, while the same person in a group chat doesn't stop the
  // message here.
  if (type == Message::TextMessage && conversation.type() == Conversation::Type::ContactChat &&
      participants.size() == 1 && data::User::isProtectionSupported(party.user, core_.profile) &&
      !party.user.protectionEnabled) {
    YUL_LOG(4) << owner_ << ": Refusing to send " << tracked << " to " << party << reason;
    return true;
  }
  return false;
}

bool Sending::sendToActiveParticipants(const yul::yul_im::MessageTle& message,
                                       Conversation& conversation, const data::TextMessage& tracked,
                                       std::uint32_t detail, bool withPacketHeader) {
  std::vector<Participant> participants;
  // Without the list there are no recipients to mark, so this failure leaves their states as they
  // were, unlike one inside sendMessage.
  if (!Participant::loadAllActive(core_.db, conversation.id, participants)) {
    YUL_LOG(3) << owner_ << ": Failed to load active participants for " << conversation
               << "; cannot send " << message.name() << " and track as " << tracked;
    return false;
  }
  return sendMessage(message, participants, conversation, tracked, detail, withPacketHeader);
}

// For messages with no stored one behind them: there are no recipient states to keep and no
// onDequeue, so the returned bool is all that the caller learns.
bool Sending::sendUntracked(const yul::yul_im::MessageTle& message,
                            const std::vector<RecipientAddress>& to, Conversation& conversation) {
  if (to.empty()) return false;
  return static_cast<bool>(core_.sender.send(
      message, to,
      {.protection = core_.protection.messages->prepareProtectedSend(message.type(), conversation),
       .kindFlag = conversation.has(Conversation::Private)}));
}

}  // namespace kmx::core
