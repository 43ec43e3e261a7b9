#pragma once

#include "groups/core/chat/chat_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Stores and shows what the other members write.
class ChatReceiving : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  bool handleIncomingChatMessage(const sync::ReceivedRecord& in);  // false: couldn't be stored
};

}  // namespace kgx::core
