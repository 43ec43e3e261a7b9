#include "messaging/conversations/removal/message_removal.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void MessageRemoval::deleteMessage(const data::ConversationUri&, std::uint64_t) {
  yul::unbuilt("kmx::core::MessageRemoval::deleteMessage");
}

void MessageRemoval::deleteTransfer(std::optional<std::int64_t>, std::optional<std::int64_t>) {
  yul::unbuilt("kmx::core::MessageRemoval::deleteTransfer");
}

void MessageRemoval::clearMessageHistory(const data::JsonReader&) {
  yul::unbuilt("kmx::core::MessageRemoval::clearMessageHistory");
}

void MessageRemoval::stopConversation(const data::ConversationUri&, StopConversationAction::type) {
  yul::unbuilt("kmx::core::MessageRemoval::stopConversation");
}

bool MessageRemoval::deleteMessageContents(data::TextMessage&, bool) {
  yul::unbuilt("kmx::core::MessageRemoval::deleteMessageContents");
}

void MessageRemoval::markMessagesDeleted(std::vector<data::TextMessage>&) {
  yul::unbuilt("kmx::core::MessageRemoval::markMessagesDeleted");
}

void MessageRemoval::releaseDroppedMessages(const std::vector<data::TextMessage>&) {
  yul::unbuilt("kmx::core::MessageRemoval::releaseDroppedMessages");
}

void MessageRemoval::removeContactChats(const data::User&) {
  yul::unbuilt("kmx::core::MessageRemoval::removeContactChats");
}

void MessageRemoval::removeConversation(data::Conversation&, const RemoveOptions&) {
  yul::unbuilt("kmx::core::MessageRemoval::removeConversation");
}

}  // namespace kmx::core
