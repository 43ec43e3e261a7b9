#include "groups/core/chat/chat_receiving.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool ChatReceiving::handleIncomingChatMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::ChatReceiving::handleIncomingChatMessage", in);
}

}  // namespace kgx::core
