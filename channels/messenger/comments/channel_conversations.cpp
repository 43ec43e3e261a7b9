#include "channels/messenger/comments/channel_conversations.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelConversations::markChannelConversationRead(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelConversations::markChannelConversationRead");
}

void ChannelConversations::remove(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::channels::ChannelConversations::remove");
}

void ChannelConversations::disable(const std::string&) {
  yul::unbuilt("kmx::channels::ChannelConversations::disable");
}

}  // namespace kmx::channels
