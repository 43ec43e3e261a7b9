#include "groups/core/chat/chat_state_changes.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool ChatStateChanges::handleStateChangeRequest(const std::string& conversationUri,
                                                const std::string& key, const std::string& text,
                                                database::Record::State::type state,
                                                const protocol::Request& request) {
  yul::unbuilt("kgx::core::ChatStateChanges::handleStateChangeRequest", conversationUri, key, text,
               state, request);
}

bool ChatStateChanges::handleClearConversationRequest(const std::string& conversationUri,
                                                      std::uint64_t before) {
  yul::unbuilt("kgx::core::ChatStateChanges::handleClearConversationRequest", conversationUri,
               before);
}

}  // namespace kgx::core
