#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/rate_limiter.h"
#include "store/messages/texts/text_message.h"

namespace kmx::core {

// Follows messages that wait to be sent, and sends them again.
class MessageResending : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  void resendPendingMessages();  // of the last run

  // With a state only to the recipients in it, with a user only to him.
  void resendMessage(data::TextMessage& message, data::Conversation& conversation,
                     std::optional<std::int32_t> state = {}, const data::User* user = nullptr);

  // What was on its way to a user when his device was replaced goes to the new one. Call it before
  // the keys of the old one are given up.
  void followToNewDevice(const data::User& user);

  // A request of the user interface.
  void resendTextMessage(const data::JsonReader& body);  // conversationUri, id

  // The state of a message at some of its recipients; the packet's id when it has a new one.
  void updateRecipientStates(std::int64_t messageId,
                             const std::vector<data::Participant>& participants,
                             data::TextMessage::State::type state, std::uint32_t packetId = 0);

  // Pass it as SendOptions::onDequeue with every text: called when that has left the queue.
  void onMessageDequeued(std::int64_t messageId, const yul::hvx::MessageOut& packet,
                         yul::hvx::RateLimiter::DequeueReason::type reason);

  // Changes states of a message's recipients and with them its own, in one transaction; publishes
  // and answers that change, if there is one. Throws db_error.
  std::optional<data::TextMessage::StateUpdate> changeStates(std::int64_t messageId,
                                                             const std::function<void()>& change);

 private:
  void prv_takeBackUnconfirmed();
  void prv_giveUp(const data::TextMessage& message);
  bool prv_mayResend(const data::TextMessage& message, std::optional<std::int32_t> state) const;
  void prv_resend(data::TextMessage& message, data::Conversation& conversation,
                  const std::vector<data::Participant>& participants);
};

}  // namespace kmx::core
