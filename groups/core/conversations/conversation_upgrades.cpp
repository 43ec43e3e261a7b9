#include "groups/core/conversations/conversation_upgrades.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void ConversationUpgrades::upgradeLatestMessageDetails() {
  yul::unbuilt("kgx::core::ConversationUpgrades::upgradeLatestMessageDetails");
}

void ConversationUpgrades::upgradeConvTtl() {
  yul::unbuilt("kgx::core::ConversationUpgrades::upgradeConvTtl");
}

}  // namespace kgx::core
