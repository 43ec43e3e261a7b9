#pragma once

#include <string>

#include "groups/core/chat/chat_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Gives messages their places in a conversation, and lists them.
class ChatOrdering : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  bool resortConversationIfNecessary(const std::string& conversationUri);  // whether it did

  // After a start; true when finished.
  bool forceChatResort();
  bool startupResortConversations();
};

}  // namespace kgx::core
