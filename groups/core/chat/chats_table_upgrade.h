#pragma once

#include <cstdint>
#include <set>

#include "groups/core/chat/chat_manager.h"
#include "groups/storage/chats/chat_store.h"
#include "runtime/concern.h"

namespace kgx::core {

// Moves the messages that old versions kept as records into the table of chats.
class ChatsTableUpgrade : public yul::Concern<ChatManager> {
 public:
  using Concern::Concern;

  void upgradeChatsTable();         // at the start: the latest of each conversation
  bool startupUpgradeChatsTable();  // later, a batch; true when finished

 private:
  using Conversation = ChatManager::Conversation;
  using OldTables = database::ChatStore::OldTables;

  bool prv_upgradeChatTable(Conversation& conversation, bool firstBatch);  // whether any moved
  bool prv_moveRecords(const Conversation& conversation, const OldTables& old,
                       const database::ChatStore::OldChats& records);
  bool prv_storeRow(database::ChatRecord row);
  bool prv_deleteOldRecord(const OldTables& old, const database::Record& record);

  std::set<std::uint32_t> stuck_;  // conversations whose rest can't be moved in this run
};

}  // namespace kgx::core
