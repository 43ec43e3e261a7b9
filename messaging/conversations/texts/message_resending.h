#pragma once

#include <optional>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/rate_limiter.h"
#include "store/record.h"

namespace kmx::data {
class Conversation;
class TextMessage;
class User;
struct Participant;
}  // namespace kmx::data

namespace kmx::core {

// Follows messages that wait to be sent, and sends them again.
class MessageResending : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  void resendPendingMessages();  // of the last run

  // With a state only to the recipients in it, with a user only to him.
  void resendMessage(data::TextMessage& message, data::Conversation& conversation,
                     std::optional<std::int32_t> state = {}, const data::User* user = nullptr);

  // A request of the user interface.
  void resendTextMessage(const data::JsonReader& body);  // conversationUri, id

  // The state of a message at some of its recipients; the packet's id when it has a new one.
  void updateRecipientStates(std::int64_t messageId,
                             const std::vector<data::Participant>& participants, std::int32_t state,
                             std::uint32_t packetId = 0);

  // Pass it as SendOptions::onDequeue with every text: called when that has left the queue.
  void onMessageDequeued(std::int64_t messageId, const yul::hvx::MessageOut& packet,
                         yul::hvx::RateLimiter::DequeueReason::type reason);
};

}  // namespace kmx::core
