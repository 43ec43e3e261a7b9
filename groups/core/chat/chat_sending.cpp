#include "groups/core/chat/chat_sending.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool ChatSending::handleAddChatMessageRequest(const std::string& conversationUri,
                                              const std::string& text, std::int64_t stickerId,
                                              const protocol::Request& request,
                                              const JsonObject* body) {
  yul::unbuilt("kgx::core::ChatSending::handleAddChatMessageRequest", conversationUri, text,
               stickerId, request, body);
}

}  // namespace kgx::core
