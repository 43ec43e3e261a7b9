#include "groups/core/chat/chat_ordering.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool ChatOrdering::resortConversationIfNecessary(const std::string& conversationUri) {
  yul::unbuilt("kgx::core::ChatOrdering::resortConversationIfNecessary", conversationUri);
}

bool ChatOrdering::forceChatResort() { yul::unbuilt("kgx::core::ChatOrdering::forceChatResort"); }

bool ChatOrdering::startupResortConversations() {
  yul::unbuilt("kgx::core::ChatOrdering::startupResortConversations");
}

}  // namespace kgx::core
