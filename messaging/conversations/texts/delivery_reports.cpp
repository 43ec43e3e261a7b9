// What the relay says of the user's messages.

#include "channels/messenger/chats/channel_chats.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/receipts.h"
#include "ports/analytics/emitter.h"
#include "store/keys/user_key_exchange.h"
#include "store/messages/texts/recipient_state.h"

namespace kmx::core {

using namespace chat;
using data::RecipientState;
using data::TextMessage;
using yul::hvx::DeliveryInfo;

namespace {

// Whatever is neither Delivered nor Acked counts as an error here. A textual message that was
// NotSent returns to Pending to be tried again. Any other error, or the same one for a message
// that isn't textual, makes it Failed.
MessageState::type stateAfter(const DeliveryInfo& info, MessageType::type type) {
  if (info.status == DeliveryInfo::Status::Delivered) return MessageState::Delivered;
  if (info.status == DeliveryInfo::Status::Acked) return MessageState::Sent;
  const bool goesAgain = info.error == DeliveryInfo::Error::NotSent && TextMessage::isTextual(type);
  return goesAgain ? MessageState::Pending : MessageState::Failed;
}

}  // namespace

void Receipts::applyDeliveryInfo(const DeliveryInfo& info) try {
  // Reports arrive for all sorts of packets, so finding no message is the normal case for many of
  // them and no error.
  const auto message = ifFound([&] { return TextMessage::loadByPacketId(core_.db, info.id); });
  if (!message) {
    YUL_LOG(6) << owner_ << ": " << info
               << " does not correspond to an outbound text message; ignoring";
    return;
  }
  const auto state = stateAfter(info, message->type);
  // The recipients are updated inside the callback, so that changeStates can work out what their
  // new states mean for the message as a whole.
  if (const auto update = owner_.resending->changeStates(
          message->id, [&] { prv_applyToRecipients(info, *message, state); })) {
    YUL_LOG(5) << owner_ << ": Applied " << *update << " from " << info;
  }
  if (state == MessageState::Delivered && !message->channelChat) core_.counter.messageDelivered();
  // The rest concerns errors alone; Delivered and Acked are finished here.
  if (info.status != DeliveryInfo::Status::Error) return;

  if (info.error == DeliveryInfo::Error::Stale && !info.lastConnectedTimes.empty()) {
    // Caught on its own, so that trouble with the users' times doesn't keep the failure below from
    // being reported.
    try {
      markDestinationsStale(info, message->conversationId);
    } catch (const db_error& e) {
      YUL_LOG(2) << owner_ << ": Failed to mark users as stale for " << *message << " with " << info
                 << ": " << e.what() << "; ignoring";
    }
  }
  // A text that went back to Pending is left out, since it isn't lost yet.
  if (state == MessageState::Failed) {
    core_.emitter.deliveryFailed(std::to_string(info.id), printed(info));
    if (message->channelChat) core_.channels.chats->onTextFailed(message->conversationId);
  }
  // Depends on the error and not on the state, so a key exchange fails even when its message is
  // Pending again.
  if (message->userKeyExchangeId) prv_failKeyExchange(info, *message);
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Error checking for an outbound text message corresponding to " << info
             << ": " << e.what();
}

// A report without destinations is about all of its packet.
void Receipts::prv_applyToRecipients(const DeliveryInfo& info, const TextMessage& message,
                                     MessageState::type state) {
  // The update goes by packet id and so reaches each recipient the packet was for. The loop below
  // then has nothing to do.
  if (info.destinations.empty()) {
    try {
      RecipientState::updateForPacketId(core_.db, message.id, info.id, state);
    } catch (const db_error& e) {
      YUL_LOG(2) << owner_ << ": Failed to record state=" << state
                 << " update for all recipients of " << message << ": " << e.what();
    }
  }
  for (const auto& destination : info.destinations) {
    // The try block is inside the loop, so one bad pin or failed update doesn't cost the other
    // recipients theirs.
    try {
      RecipientState::updateForPin(core_.db, data::Pin(destination), message.id, state);
    } catch (const yul::pin::invalid_pin& e) {
      YUL_LOG(4) << owner_ << ": Ignoring state=" << state
                 << " update from recipient=" << destination << " for " << message << ": "
                 << e.what();
    } catch (const db_error& e) {
      YUL_LOG(2) << owner_ << ": Failed to record state=" << state
                 << " update for recipient=" << destination << " for " << message << ": "
                 << e.what();
    }
  }
}

// Only a bad pin or an unknown user is dealt with here, one destination at a time. Other database
// errors go to applyDeliveryInfo, which logs them and carries on.
void Receipts::markDestinationsStale(const DeliveryInfo& info, std::int64_t conversationId) {
  const auto conversation =
      ifFound([&] { return Conversation::loadById(core_.db, conversationId); });
  if (!conversation) {
    YUL_LOG(5) << owner_ << ": No conversation found with id=" << conversationId << " for " << info
               << "; no users will be marked as stale";
    return;
  }
  std::vector<data::User> changed;
  // The two lists belong together by position, and the shorter one sets the end. With three
  // destinations and two times, the third user is left as he is.
  for (std::size_t i = 0; i < std::min(info.destinations.size(), info.lastConnectedTimes.size());
       ++i) {
    const auto ignore = [&](const char* kind) {
      YUL_LOG(4) << owner_ << ": Error received while marking destinations as stale for " << info
                 << ", " << kind << " destination: " << info.destinations[i] << "; ignoring";
    };
    try {
      auto user = knownUser(core_.db, data::Pin(info.destinations[i]));
      // The result isn't used: the call is there to throw for a user who isn't in this
      // conversation, so that a report can't change the times of others.
      Participant::loadByConversationAndUser(core_.db, *conversation, user);
      // Only users whose time really changed are collected, so the user interface isn't told of
      // the rest.
      if (user.setLastConnectedTime(core_.db, info.lastConnectedTimes[i])) {
        changed.push_back(std::move(user));
      }
    } catch (const yul::pin::invalid_pin&) {
      ignore("invalid");
    } catch (const data::not_found&) {
      ignore("unknown");
    }
  }
  sendList(core_.ui, ListMessage::listChange, kmxds::list::user, changed);
}

void Receipts::prv_failKeyExchange(const DeliveryInfo& info, const TextMessage& message) try {
  using data::UserKeyExchange;
  UserKeyExchange::Update update;
  // The caller has checked that the message has a key exchange, so the id can be dereferenced. The
  // update is filled in and shown only if fail reports a change.
  if (UserKeyExchange::loadById(core_.db, *message.userKeyExchangeId)
          .fail(UserKeyExchange::State::FailedTimedOut, &update)) {
    sendList(core_.ui, ListMessage::listChange, kmxds::list::userKeyExchange,
             std::span(&update, 1));
  }
} catch (const db_error& e) {
  YUL_LOG(4) << owner_ << ": Unable to fail user key exchange for " << message << " with " << info
             << ": " << e.what() << "; ignoring";
}

void Receipts::getMessageStatus(const data::ConversationUri& conversation, std::uint64_t ordinal,
                                const std::optional<std::string>& cookie,
                                const std::string& source) {
  constexpr auto name = "getMessageStatusResult";
  std::vector<RecipientState> recipients;
  // The ordinal counts within the conversation, so both are needed to find the message.
  RecipientState::loadAll(core_.db, conversation, ordinal, recipients);
  std::string json;
  {
    // The JSON is closed by the destructors of these objects. That is why they live in a block of
    // their own, which ends before the string is sent.
    yul::json::Object reply(json);
    auto result = reply.addObject(name);
    auto details = result.addOptional("cookie", cookie).addArray("statusDetails");
    for (const auto& recipient : recipients) {
      details.addObject()
          .add("userUri", recipient.user.text())
          .add("status", data::nameOf(TextMessage::uiState(recipient.state)))
          .addNumber("timestamp", recipient.timestamp);
    }
  }
  core_.ui.sendMessage(json, name, source);
}

}  // namespace kmx::core
