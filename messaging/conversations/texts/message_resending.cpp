#include "messaging/conversations/texts/message_resending.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void MessageResending::resendPendingMessages() {
  yul::unbuilt("kmx::core::MessageResending::resendPendingMessages");
}

void MessageResending::resendMessage(data::TextMessage&, data::Conversation&,
                                     std::optional<std::int32_t>, const data::User*) {
  yul::unbuilt("kmx::core::MessageResending::resendMessage");
}

void MessageResending::resendTextMessage(const data::JsonReader&) {
  yul::unbuilt("kmx::core::MessageResending::resendTextMessage");
}

void MessageResending::updateRecipientStates(std::int64_t, const std::vector<data::Participant>&,
                                             std::int32_t, std::uint32_t) {
  yul::unbuilt("kmx::core::MessageResending::updateRecipientStates");
}

void MessageResending::onMessageDequeued(std::int64_t, const yul::hvx::MessageOut&,
                                         yul::hvx::RateLimiter::DequeueReason::type) {
  yul::unbuilt("kmx::core::MessageResending::onMessageDequeued");
}

}  // namespace kmx::core
