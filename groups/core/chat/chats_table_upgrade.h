#pragma once

#include "groups/core/chat/chat_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Moves the messages that old versions kept as records into the table of chats.
class ChatsTableUpgrade : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  void upgradeChatsTable();         // at the start: the latest of each conversation
  bool startupUpgradeChatsTable();  // later, a batch; true when finished
};

}  // namespace kgx::core
