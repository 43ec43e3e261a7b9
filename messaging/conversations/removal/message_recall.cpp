/*
 * Recalls messages in both directions: the user's own, by asking the peers, and a peer's, when he
 * asks. recallMessage stores a state, shows it and sends the request, whose ID is kept in
 * requests_ with the message's ID. A request that waits ends either with a failed delivery in
 * applyDeliveryInfo or with the peer's answer in receiveMessageRecallResponse. Changes of state go
 * through prv_setState, which stores them, and then prv_publish, which shows them and deletes the
 * contents of what is recalled.
 */
#include "messaging/conversations/removal/message_recall.h"

#include "messaging/conversations/chats/early_messages.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/removal/removed.h"
#include "protocol/chats/chat_messages.h"
#include "store/messages/transfers/picture_transfer.h"

namespace kmx::core {

using namespace chat;
using data::TextMessage;
using RecallState = TextMessage::RecallState;
using yul::yul_im::MessageRecallRequest;
using yul::yul_im::MessageRecallResponse;

// In a chat of two the peer's answer decides. Nobody answers in a conference, and nobody is asked
// for what never left.
void MessageRecall::recallMessage(const data::JsonReader& body) try {
  const auto uri = conversationUriFromJson(body);
  Transaction transaction(core_.db);
  const auto message =
      TextMessage::loadByConversationUriAndOrdinal(core_.db, uri, ordinalFromJson(body));
  const auto conversation = Conversation::loadByUri(core_.db, uri);
  std::vector<Participant> participants;
  // Also fills participants, to whom the request goes below.
  if (!prv_mayRecall(message, conversation, participants)) return;

  // A message that still waits for an address or for keys was not sent. It is recalled at once and
  // no request follows.
  const bool hasLeft = message.state != MessageState::PendingAddress &&
                       message.state != MessageState::PendingKeyExchange;
  const bool isConference = conversation.has(Conversation::Conference);
  // A sent message in a chat of two becomes Pending and waits for the answer. The same message in
  // a conference becomes Recalled right away, and its request goes out without asking for a
  // response.
  const bool waits = hasLeft && !isConference;
  auto changed = prv_setState(message, waits ? RecallState::Pending : RecallState::Recalled);
  std::optional<data::PictureTransfer> picture;
  if (message.type == MessageType::PictureTransfer && message.pictureTransferId) {
    picture.emplace(core_.db, *message.pictureTransferId);
    // The picture is kept only if its offer was withdrawn here; otherwise there is nothing new to
    // show of it.
    if (!picture->withdrawLargeOffer(core_.db)) picture.reset();
  }
  // What follows shows the new state and sends the request, so it has to be stored first.
  transaction.commit();

  if (!waits) {
    YUL_LOG(5) << owner_ << ": Clearing contents of synchronously recalled messages";
  }
  prv_publish(changed, message.id);
  if (waits && picture) {
    sendList(core_.ui, ListMessage::listElements, kmxds::list::picture, std::span(&*picture, 1));
  }
  // While the answer is awaited the contents stay, but the transfer that belongs to the message is
  // stopped now. Without a wait, prv_publish has already had the contents deleted.
  if (const auto transfer = transferOf(message); waits && transfer) {
    core_.transfers.records->cancelAndRemoveUnreferenced(
        data::FileTransfer::AbortReason::LocalCancel, {.transfer = transfer});
  }
  if (!hasLeft) return;
  const auto sent = core_.sender.send(
      MessageRecallRequest(*message.externalId, conversation.externalId,
                           isConference ? std::optional(false) : std::nullopt),
      addressesOf(participants), {.kindFlag = conversation.has(Conversation::Private)});
  if (!waits) return;
  // The request's ID leads applyDeliveryInfo back to the message. If nothing could be sent, the
  // recall fails at once instead of staying Pending.
  sent ? requests_.add(sent.id, message.id) : prv_fail(message.id);
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to process KMXDS recallMessage: " << e.what();
}

bool MessageRecall::prv_mayRecall(const TextMessage& message, const Conversation& conversation,
                                  std::vector<Participant>& participants) {
  // The first condition that fails is logged and decides. A message whose recall is Pending or
  // Failed passes, so the user can ask again.
  constexpr auto ignoring = ": Ignoring KMXDS recallMessage for ";
  if (message.isInbound() || message.conversationExternalId.empty() || !message.externalId) {
    YUL_LOG(4) << owner_ << ignoring << message << "; not permitted to be recalled";
  } else if (message.recallState == RecallState::Recalled) {
    YUL_LOG(4) << owner_ << ignoring << "already recalled " << message;
  } else if (!Participant::loadAllActive(core_.db, conversation.id, participants) ||
             participants.empty()) {
    YUL_LOG(4) << owner_ << ignoring << message << "; error loading participants for conversation";
  } else if (const auto& party = participants.front().user;
             !conversation.has(Conversation::Conference) &&
             !(party.capabilities & Capabilities::MessageRecallSupported)) {
    YUL_LOG(4) << owner_ << ignoring << message << "; " << party << " does not support recall";
  } else {
    return true;
  }
  return false;
}

// A picture of the user's is recalled from all chats to which it went. Answers the messages that
// changed, the given one last.
MessageRecall::Messages MessageRecall::prv_setState(const TextMessage& message,
                                                    RecallState::type state) {
  Transaction transaction(core_.db);
  Messages messages;
  // An inbound picture changes only in its own message; the wider search is for the user's own
  // pictures.
  if (const auto id = message.pictureTransferId; id && !message.isInbound()) {
    YUL_LOG(5) << owner_
               << ": Finding other TextMessage references to recalled pictureTransferId=" << *id
               << " group";
    if (!TextMessage::loadByPictureTransfer(core_.db, messages, *id, message.id)) {
      throw db_error("Failed to load the messages of a picture");
    }
  }
  messages.push_back(message);
  Messages changed;
  for (auto& candidate : messages) {
    // Messages for which the update returns false are left out, so prv_publish doesn't show them
    // again.
    if (candidate.updateRecallState(core_.db, state)) changed.push_back(std::move(candidate));
  }
  transaction.commit();
  return changed;
}

// Shows their recall states, and the result for the one that was asked for. What is recalled loses
// its contents.
void MessageRecall::prv_publish(Messages& changed, std::int64_t namedId) {
  // Expects messages from prv_setState, each with its recall state set. A recalled one is sent
  // whole, since more of it changes than the state; for a pending or failed one the state is
  // enough.
  for (auto& message : changed) {
    const auto state = *message.recallState;
    const auto& uri = message.conversationUri;
    if (state == RecallState::Recalled) {
      owner_.publisher->republish(message);
      owner_.removal->deleteMessageContents(message, false);
    } else if (!uri.empty()) {
      sendList(core_.ui, ListMessage::listChange, kmxds::list::message,
               std::array{TextMessage::RecallUpdate{uri, message.ordinal, state}},
               {.id = uri.text()});
    }
    // Pending is no result yet, and a peer's message was not recalled by the user. When a picture
    // changes several messages, only the named one reports.
    if (message.id == namedId && !message.isInbound() && state != RecallState::Pending &&
        !uri.empty()) {
      prv_sendResult(message);
    }
  }
}

// Returns whether the delivery info belongs to a recall request, so that the caller can tell it
// from that of other messages.
bool MessageRecall::applyDeliveryInfo(const yul::hvx::DeliveryInfo& info) try {
  using Status = yul::hvx::DeliveryInfo::Status;
  // An acknowledged request stays in requests_, where a later error still finds it. Other states
  // take it out.
  if (info.status == Status::Acked) return requests_.contains(info.id);  // it may still fail
  const auto messageId = requests_.take(info.id);
  if (messageId && info.status == Status::Error) prv_fail(*messageId);
  return messageId.has_value();
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to record that a recall failed: " << e.what();
  // A database error can only come from prv_fail, after the ID was found in requests_, so the info
  // did belong here.
  return true;
}

// The user may try again. An answer that comes all the same still counts.
void MessageRecall::prv_fail(std::int64_t messageId) {
  const auto message = ifFound([&] { return TextMessage::loadById(core_.db, messageId); });
  // The peer's answer may have come before the delivery failed, and a decided state must not be
  // overwritten.
  if (!message || message->recallState != RecallState::Pending) return;
  auto changed = prv_setState(*message, RecallState::Failed);
  prv_publish(changed, messageId);
}

void MessageRecall::prv_sendResult(const TextMessage& message) {
  constexpr auto name = "messageRecallResult";
  std::string json;
  yul::json::Object(json)
      .addObject(name)
      .add("conversationUri", message.conversationUri.text())
      .addQuoted("id", message.ordinal)
      .add("recallStatus", data::nameOf(*message.recallState));
  core_.ui.sendMessage(json, name, "");
}

// Only what the sender has written himself is looked for.
void MessageRecall::receiveMessageRecallRequest(const EnvelopeIn& envelope,
                                                const MessageRecallRequest& request,
                                                const data::Pin& from) try {
  // When this returns true, nothing more is done with the request here, and no response is sent.
  if (owner_.early->keepBehind(envelope, request.convId)) return;
  const bool respond = request.responseRequested.value_or(true);
  const auto sender = knownUser(core_.db, from);
  // The author is part of the search, so a peer can't recall what somebody else wrote.
  const auto find = [&](const data::User& author) {
    return ifFound([&] {
      return TextMessage::loadInboundByExternalId(core_.db, request.messageId, request.convId,
                                                  author);
    });
  };
  auto message = find(sender);
  // The message may be stored under a former entry of the same sender, so those of his one-to-one
  // chats are tried in turn until one has it.
  if (!message) {
    for (const auto& chat : Conversation::loadOneToOneChats(core_.db, sender)) {
      for (const auto& entry : formerEntries(core_.db, chat, sender)) {
        if (!message) message = find(entry.user);
      }
    }
  }
  if (!message) {
    YUL_LOG(5) << owner_ << ": No record found for recalled message in any existing conversation"
               << (respond ? "; sending recall failed" : "");
  } else if (message->recallState == RecallState::Recalled) {
    YUL_LOG(5) << owner_ << ": Requested " << *message << " has already been recalled";
    // Unless the core has ended half-way, there are none; the relay repeats the request then.
    owner_.removal->deleteMessageContents(*message, false);
  } else {
    auto changed = prv_setState(*message, RecallState::Recalled);
    prv_publish(changed, message->id);
  }
  if (!respond) return;
  // Reports whether the message was found, not whether this request changed it: one that was
  // recalled before is confirmed again.
  core_.sender.send(MessageRecallResponse(request.messageId, request.convId, message.has_value()),
                    sender.address());
} catch (const db_error& e) {
  logUnhandled(owner_, request, e);
}

void MessageRecall::receiveMessageRecallResponse(const EnvelopeIn&,
                                                 const MessageRecallResponse& response,
                                                 const data::Pin& from) try {
  const auto state = response.wasRecalled ? RecallState::Recalled : RecallState::Failed;
  const auto sender = knownUser(core_.db, from);
  auto message =
      TextMessage::loadOutboundByExternalId(core_.db, response.messageId, &sender, response.convId);
  // A message without a recall state was not asked to be recalled, so an answer to it has no
  // effect.
  if (!message.recallState) {
    YUL_LOG(4) << owner_ << ": Ignoring " << response << "; message was not requested for recall";
  } else if (message.recallState == RecallState::Recalled || message.recallState == state) {
    YUL_LOG(5) << owner_ << ": No change required to the recall state for " << message;
    // Asks for the deletion once more, in case an earlier one did not complete.
    if (response.wasRecalled) owner_.removal->deleteMessageContents(message, false);
  } else {
    auto changed = prv_setState(message, state);
    prv_publish(changed, message.id);
  }
} catch (const db_error& e) {
  logUnhandled(owner_, response, e);
}

}  // namespace kmx::core
