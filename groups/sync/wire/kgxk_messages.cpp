#include "groups/sync/wire/kgxk_messages.h"

#include "runtime/unbuilt.h"

namespace kgx::msg::kgxk {

std::optional<IncomingKgxkMessage> IncomingKgxkMessage::createInstance(utils::DataBuffer& in,
                                                                       bool isInvitation) {
  yul::unbuilt("kgx::msg::kgxk::IncomingKgxkMessage::createInstance", in, isInvitation);
}

}  // namespace kgx::msg::kgxk
