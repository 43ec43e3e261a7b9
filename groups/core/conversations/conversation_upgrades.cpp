/*
 * Brings stored conversations up to date in two passes, each run only while its special record
 * exists in the database and deleting that record so that it isn't repeated. One pass fills in
 * missing summaries of the latest message; the other carries the time that messages stay from
 * metadata records into the conversations' rows.
 */
#include "groups/core/conversations/conversation_upgrades.h"

#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

constexpr auto& logName = ConversationManager::logName;

// Until then, messages stayed for three days unless somebody chose otherwise.
constexpr std::uint64_t endOfOldStandard = 1409529599999, oldStandardTtl = 259200000;

}  // namespace

void ConversationUpgrades::upgradeLatestMessageDetails() {
  constexpr char operation[] = "::upgradeLatestMessageDetails: ";
  std::string value;
  if (!core_.db.getSpecialRecord(special_records::upgradeConversationsMessages, value)) return;
  YUL_LOG(5) << logName << operation;
  std::vector<ConversationManager::Conversation> all;
  // An incomplete list keeps the marker, so that a later run can reach the conversations missing
  // now; those found are still handled below.
  if (owner_.listAllConversations(all))
    core_.db.deleteSpecialRecord(special_records::upgradeConversationsMessages);
  for (auto& conversation : all) {
    // Rows that already have a summary are skipped, which makes a repeated run harmless to them.
    if (conversation.row().latestMessage) continue;
    core_.db.sortUnsortedChatMessages(conversation.id());
    owner_.loadLatestMsg(conversation);
    // loadLatestMsg changes only the object in memory, so the row has to be written separately.
    if (!core_.db.updateConversation(conversation.row()))
      YUL_LOG(3) << logName << operation << "Can't write data to DB";
  }
}

void ConversationUpgrades::upgradeConvTtl() {
  constexpr char operation[] = "::upgradeConvTtl: ";
  std::string value;
  if (!core_.db.getSpecialRecord(special_records::upgradeConvTtl, value)) return;
  YUL_LOG(5) << logName << operation;
  std::vector<database::ConversationData> rows;
  if (!core_.db.readConversations(rows)) return;
  for (const auto& row : rows) {
    const auto record =
        core_.db.getRecord(row.groupId, tables::messagesMetadata + row.name, keys::ttl);
    auto ttl = record ? ConversationManager::prv_parseTtl(*record) : std::nullopt;
    if (!ttl) {
      YUL_LOG(3) << logName << operation
                 << (record ? "Empty ttlRecord found for convId="
                            : "Can't find ttlRecord for convId=")
                 << row.conversationId;
      continue;
    }
    // Both conditions must hold: a record of 259200000 ms stamped 1409529599999 gets the new
    // standard, but one stamped a millisecond later counts as a choice and keeps its three days.
    if (record->time <= endOfOldStandard && ttl == oldStandardTtl)
      ttl = database::ConversationData::standardTtl;
    if (!owner_.prv_updateTtl(row, *ttl, false))
      YUL_LOG(2) << logName << operation << "Couldn't write new ttl to db";
  }
  core_.db.deleteSpecialRecord(special_records::upgradeConvTtl);
}

}  // namespace kgx::core
