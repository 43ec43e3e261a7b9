/*
 * Moves messages from the old tables of each conversation (messages, contexts and order) into rows
 * of the chats table. One entry point takes just the latest message of each conversation; the
 * other is called again and again, serves one conversation per call and returns true when this run
 * can do no more. A special record marks the upgrade as due and holds the id of the conversation
 * served last, so the work goes on after a restart. New rows and the deletion of their old records
 * share a transaction.
 */
#include "groups/core/chat/chats_table_upgrade.h"

#include <algorithm>

#include "groups/common/record_names.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/lazy_transaction.h"
#include "runtime/guarded.h"

namespace kgx::core {

namespace {

using data::MessageKind;
using database::Record;

constexpr auto& logName = ChatManager::logName;
constexpr char upgrading[] = "::upgradeChatTable: ";
constexpr auto& flag = special_records::upgradeChatsTable;  // holds the last conversation's id

}  // namespace

void ChatsTableUpgrade::upgradeChatsTable() {
  YUL_LOG(5) << logName << "::upgradeChatsTable: ";
  if (std::string last; !core_.db.getSpecialRecord(flag, last)) return;
  std::vector<Conversation> all;
  // An empty list counts only if the listing succeeded; after a failed read the flag must stay, or
  // the old messages would never be moved.
  if (core_.conversations.listAllConversations(all) && all.empty())
    core_.db.deleteSpecialRecord(flag);
  for (auto& conversation : all)
    yul::guarded(logName, [&] { prv_upgradeChatTable(conversation, true); });
}

// The conversations take turns.
bool ChatsTableUpgrade::startupUpgradeChatsTable() {
  constexpr char operation[] = "::startupUpgradeChatsTable: ";
  YUL_LOG(5) << logName << operation;
  std::string last;
  if (!core_.db.getSpecialRecord(flag, last)) return true;
  std::vector<Conversation> all;
  const bool isWhole = core_.conversations.listAllConversations(all);
  const auto previous =
      std::ranges::find(all, utils::toNumberOr<std::uint32_t>(last, 0), &Conversation::id);
  // With ids 3, 5, 8 and 5 served last, the order becomes 8, 3, 5, so a large conversation can't
  // hold up the others. An id that isn't found leaves the order as it is.
  if (previous != all.end()) std::rotate(all.begin(), previous + 1, all.end());
  const auto next = std::ranges::find_if(all, [this](const Conversation& each) {
    return !stuck_.contains(each.id()) &&
           core_.db.tableExists(each.groupId(), tables::messagesOf(each.name()));
  });
  if (next == all.end()) {
    // With a stuck conversation or a partial list the flag stays, and true then ends the work for
    // this run only, as stuck_ lives in memory.
    if (isWhole && stuck_.empty()) core_.db.deleteSpecialRecord(flag);
    return true;
  }
  YUL_LOG(5) << logName << operation << "Migrating conversationId=" << next->id();
  // Written before the move, so that a batch that fails halfway doesn't bring the same
  // conversation up first again.
  core_.db.setSpecialRecord(flag, std::to_string(next->id()));
  if (prv_upgradeChatTable(*next, false)) {
    core_.conversations.sendConversation(*next);
  } else if (core_.db.tableExists(next->groupId(), tables::messagesOf(next->name()))) {
    // Nothing moved though the old table is still there: without this entry the conversation would
    // be chosen for ever and the caller's loop would not end.
    stuck_.insert(next->id());
  }
  return false;
}

bool ChatsTableUpgrade::prv_upgradeChatTable(Conversation& conversation, bool firstBatch) {
  const std::uint32_t groupId = conversation.groupId();
  const auto idOf = [&](const char* prefix) {
    return core_.db.getTableId(groupId, prefix + conversation.name());
  };
  const OldTables old{groupId, idOf(tables::messages), idOf(tables::contexts),
                      idOf(tables::chatOrder)};
  // The first batch is looked up by the key of the latest message and needs one; later batches
  // pass no key.
  const auto key = firstBatch ? conversation.row().latestMessageId : std::nullopt;
  database::ChatStore::OldChats records;
  if ((firstBatch && !key) || !core_.db.getOldChatRecords(records, old, key)) return false;
  // An empty later batch means that the old tables are used up. The messages table goes first, and
  // a failure there leaves the other two alone, so the conversation is still found by its table.
  if (records.empty() && !firstBatch) {
    for (const std::uint32_t table : {old.messages, old.contexts, old.order}) {
      if (!table || core_.db.deleteGroupTable(groupId, table)) continue;
      YUL_LOG(3) << logName << upgrading << "unable to delete conversation in group " << groupId;
      break;
    }
  }
  if (records.empty() || !prv_moveRecords(conversation, old, records)) return false;
  conversation.refreshMessageCount();
  core_.conversations.saveConversationData(conversation);
  return true;
}

// All that can be read, or none.
bool ChatsTableUpgrade::prv_moveRecords(const Conversation& conversation, const OldTables& old,
                                        const database::ChatStore::OldChats& records) {
  // The time received of this record is really an order id: with 117, messages up to place 117
  // become hidden and 118 is shown.
  const auto hide =
      core_.db.getRecord(old.groupId, tables::localMessages + conversation.name(), keys::hide);
  const std::uint64_t lastHidden = hide ? hide->timeReceived : 0;
  bool moved = false;
  database::LazyTransaction transaction(core_.db.database());
  for (const auto& [record, orderId] : records) {
    const auto message = owner_.parseRecord(
        conversation, record, record.type() == Record::Type::ByteArray, {}, upgrading);
    // An unreadable record stays in its old table and doesn't stop the others.
    if (!message) continue;
    auto row = ChatManager::makeRow(conversation, record, *message);
    row.orderId = orderId;
    // Order id 0 means no place, so such a message isn't hidden, although 0 is below any limit.
    row.hidden = orderId && orderId <= lastHidden;
    transaction.begin();
    if (!prv_storeRow(std::move(row)) || !prv_deleteOldRecord(old, record)) return false;
    moved = true;
  }
  transaction.commit();
  return moved;
}

// A row that exists stays, unless it only stands in for this one's content.
bool ChatsTableUpgrade::prv_storeRow(database::ChatRecord row) {
  const auto stored = core_.db.getChatRecord(row.convId, row.key);
  if (!stored) return core_.db.writeChatRecord(row, false);
  if (row.type == MessageKind::Text || stored->type != MessageKind::Text ||
      !data::GroupContextMessage::isAlternateText(stored->message)) {
    // True without writing, so that the caller still deletes the old record of a message that is
    // already stored.
    return true;
  }
  // The real content must not bring back a message that was hidden while its text stood in for it.
  row.hidden = stored->hidden;
  return core_.db.writeChatRecord(row, true);
}

// Both tables can hold a record under the same key, a text and its content, so the whole record is
// compared to find the table it came from. A table id of 0 stands for a table that isn't there.
bool ChatsTableUpgrade::prv_deleteOldRecord(const OldTables& old, const Record& record) {
  const bool isText =
      old.messages && core_.db.getRecord(old.groupId, old.messages, record.key) == record;
  return core_.db.deleteRecord(old.groupId, isText ? old.messages : old.contexts, record.key) &&
         (!old.order || core_.db.deleteRecord(old.groupId, old.order, record.key));
}

}  // namespace kgx::core
