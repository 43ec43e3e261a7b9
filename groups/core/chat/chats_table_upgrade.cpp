#include "groups/core/chat/chats_table_upgrade.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void ChatsTableUpgrade::upgradeChatsTable() {
  yul::unbuilt("kgx::core::ChatsTableUpgrade::upgradeChatsTable");
}

bool ChatsTableUpgrade::startupUpgradeChatsTable() {
  yul::unbuilt("kgx::core::ChatsTableUpgrade::startupUpgradeChatsTable");
}

}  // namespace kgx::core
