#pragma once

#include <cstdint>
#include <string>

#include "groups/core/chat/chat_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Stores, sends and shows what the user writes.
class ChatSending : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  // A sticker's id, or else the request's body, says of what kind it is; without both it is a text.
  bool handleAddChatMessageRequest(const std::string& conversationUri, const std::string& text,
                                   std::int64_t stickerId, const protocol::Request& request,
                                   const JsonObject* body);
};

}  // namespace kgx::core
