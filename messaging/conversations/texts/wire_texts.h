#pragma once

#include <algorithm>
#include <limits>
#include <string_view>

#include "ports/analytics/emitter.h"
#include "protocol/chats/text_message.h"
#include "store/messages/conversations/conversation.h"

// What the senders and the receiver of texts agree on.
namespace kmx::core::chat {

inline constexpr std::string_view pingText = "PING!!!";
inline constexpr std::string_view olderPingText = "<ding>";
inline constexpr std::string_view emptySubject = "\xEF\xBF\xBC";  // U+FFFC

// A text with nothing optional but what every one has.
inline yul::yul_im::TextMessage wireText(std::int32_t id, std::string text, std::string author,
                                         data::Conversation::Type::type chat) {
  using yul::yul_im::TextMessage;
  return TextMessage(id, std::move(text), std::move(author), {}, {}, {}, {}, id, {}, {}, nullptr,
                     static_cast<TextMessage::ConversationType::type>(chat), {}, nullptr);
}

// The expiry of a protected chat, as a stored message takes it.
inline std::optional<std::int32_t> asLifetime(std::optional<std::uint32_t> seconds) {
  if (!seconds) return std::nullopt;
  return std::min<std::uint32_t>(*seconds, std::numeric_limits<std::int32_t>::max());
}

inline metrics::Emitter::MessageType::type metricsTypeOf(const data::Conversation& conversation) {
  using Type = metrics::Emitter::MessageType;
  return conversation.has(data::Conversation::Protected) ? Type::ProtectedText : Type::Text;
}

}  // namespace kmx::core::chat
