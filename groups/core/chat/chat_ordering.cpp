/*
 * Keeps the messages of a conversation in order and lists them for the user interface. There are
 * two kinds of sorting: a full one, requested by a record under keys::sort in the conversation's
 * local table, and a light one that places rows not sorted yet. The mark lives in the database, so
 * a request outlasts a restart until a full sort has succeeded. Listing sorts first and reads
 * afterwards, and a sort that changes what is shown sends the changes itself.
 */
#include "groups/core/chat/chat_ordering.h"

#include <algorithm>
#include <span>

#include "groups/common/text.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/conversations/message_expiry.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using Rows = database::ChatStore::Chats;

constexpr auto& logName = ChatManager::logName;

}  // namespace

// Sorting

bool ChatOrdering::markForResort(const Conversation& conversation, std::uint64_t time) {
  const std::uint32_t groupId = conversation.groupId();
  const std::string table = tables::localMessages + conversation.name();
  // A mark that is there already suffices and keeps its earlier time, so marking twice is
  // harmless. True means that a mark exists, not that anything was sorted.
  if (core_.db.hasRecord(groupId, table, keys::sort)) return true;
  if (!core_.db.tableExists(groupId, table)) core_.db.createTable(groupId, table);
  database::Record mark(keys::sort, "");
  mark.time = time;
  return core_.db.createRecord(groupId, table, mark);
}

// True only when a full sort was done. False covers a missing mark, an unknown conversation and a
// failed sort alike, so callers can't tell from it whether the mark is still there.
bool ChatOrdering::resortConversationIfNecessary(const std::string& conversationUri) {
  constexpr char operation[] = "::resortConversationIfNecessary: ";
  const auto [groupId, name] =
      utils::parseConversationUri(conversationUri, core_.db.makeIdGetter());
  const std::string table = tables::localMessages + name;
  if (!groupId || !core_.db.hasRecord(groupId, table, keys::sort)) return false;
  auto conversation = core_.conversations.getConversation(groupId, name);
  if (!conversation) {
    YUL_LOG(2) << logName << operation << "can't load conversation";
    return false;
  }
  // Both are filled by the call below and must not be read unless it succeeds.
  std::uint64_t firstChanged, placed;
  if (!core_.db.resortConversation(conversation->id(), firstChanged, placed)) {
    YUL_LOG(3) << logName << operation << "Error resorting conversation";
    return false;
  }
  // Deleted only after the sort has succeeded: the failures above leave the mark, and the next
  // call tries again.
  core_.db.deleteRecord(groupId, table, keys::sort);
  core_.conversations.loadLatestMsg(*conversation);
  core_.conversations.expiry->updateNextExpiry(*conversation);
  core_.conversations.saveConversationData(*conversation);
  // A firstChanged of 0 means that no place changed. prv_sendMoved reads the last order id from
  // this conversation object, so it comes after the steps that update and save the conversation.
  if (firstChanged) prv_sendMoved(*conversation, firstChanged, placed);
  core_.conversations.sendConversation(*conversation);
  return true;
}

// The last places are new to the user interface; those before them hold other messages now.
void ChatOrdering::prv_sendMoved(const Conversation& conversation, std::uint64_t firstChanged,
                                 std::uint64_t placed) {
  std::vector<std::uint64_t> orderIds;
  // With firstChanged 5, a latest order id of 9 and 2 placed, this collects 5 to 9; 8 and 9 are
  // then sent as added, and 5, 6 and 7 as changed. Without a latest order id nothing is collected.
  for (auto id = firstChanged; id <= conversation.row().latestOrderId.value_or(0); ++id)
    orderIds.push_back(id);
  std::vector<data::GroupChat> chats;
  listMessagesByOrderId(conversation, orderIds, chats);
  // Messages that can't be parsed are left out of chats, so there may be fewer than placed, and
  // last() must not be asked for more than there are. Counting from the end needs chats in
  // ascending order of their ids.
  const auto added = static_cast<std::size_t>(std::min<std::uint64_t>(placed, chats.size()));
  core_.ui.sendList(ListKind::listAdd, std::span(chats).last(added));
  core_.ui.sendList(ListKind::listChange, std::span(chats).first(chats.size() - added));
}

void ChatOrdering::prv_sortUnsortedChatMessages(const Conversation& conversation) {
  constexpr char operation[] = "::sortUnsortedChatMessages: ";
  // The highest order id after sorting, or 0 when there was nothing to sort; that is the usual way
  // out when a list is asked for again.
  const std::uint64_t last = core_.db.sortUnsortedChatMessages(conversation.id()).value_or(0);
  if (!last) {
    YUL_LOG(6) << logName << operation << "No sort needed convId=" << conversation.id();
    return;
  }
  Rows rows;
  core_.db.getChatRecordsByOrderId(rows, conversation.id(), {last});
  if (rows.empty()) {
    YUL_LOG(2) << logName << operation << "No records found";
    return;
  }
  // The row at the last place becomes the conversation's latest message in the database. The
  // caller's conversation object is const and keeps its old values.
  if (!core_.db.updateConversation(
          {.groupId = conversation.groupId(),
           .name = conversation.name(),
           .latestMessage = rows[0].message,
           .latestMessageTime = rows[0].time,
           .latestMessageId = rows[0].key,
           .latestOrderId = last,
           .availableMessageCount = core_.db.getAvailableChatRecordCount(conversation.id())})) {
    YUL_LOG(3) << logName << operation << "Can't write data to DB";
  } else if (rows[0].key != conversation.row().latestMessageId) {
    // Read again, because the object at hand still names the former latest message. If the latest
    // key is the same, the user interface isn't told.
    if (const auto changed = core_.conversations.getConversation(conversation.uri()))
      core_.conversations.sendConversation(*changed);
  }
}

// Puts a sort mark on all conversations when the special record is present; its value isn't used.
// The sorting itself is left to resortConversationIfNecessary. The result is true in any case, and
// a mark that can't be written shows in the log alone.
bool ChatOrdering::forceChatResort() {
  constexpr char operation[] = "::forceChatResort: ";
  YUL_LOG(5) << logName << operation;
  std::string value;
  if (!core_.db.getSpecialRecord(special_records::forceChatResort, value)) return true;
  std::vector<Conversation> all;
  // After an incomplete listing the request stays for the next run, which passes over
  // conversations marked before.
  if (core_.conversations.listAllConversations(all))
    core_.db.deleteSpecialRecord(special_records::forceChatResort);
  for (const auto& conversation : all) {
    if (markForResort(conversation, utils::nowMs())) continue;
    YUL_LOG(2) << logName << operation
               << "Couldn't write Sort record to db for conversation for groupId"
               << conversation.groupId();
  }
  return true;
}

// One at a time.
bool ChatOrdering::startupResortConversations() {
  YUL_LOG(5) << logName << "::startupResortConversations: ";
  std::vector<Conversation> all;
  core_.conversations.listAllConversations(all);
  // none_of stops at the first conversation that was sorted, so a call does one full sort at most
  // and returns false after it. With two marked conversations that sort well, the third call
  // returns true. A failed sort counts as none, so true doesn't prove that all marks are gone.
  return std::ranges::none_of(
      all, [this](const Conversation& each) { return resortConversationIfNecessary(each.uri()); });
}

// Listing

void ChatOrdering::prv_parse(const Conversation& conversation, const Rows& rows, Messages& out) {
  // Appends to what out holds already and skips rows that can't be parsed, so the messages can't
  // be matched with rows or keys by position.
  for (const auto& row : rows) {
    if (auto message = owner_.parseChatMessage(conversation, row))
      out.push_back(std::move(message));
  }
}

bool ChatOrdering::listConversationMessages(const Conversation& conversation, Messages& out) {
  // The light sort runs when no full one was done, be it for want of a mark or after a failure.
  if (!resortConversationIfNecessary(conversation.uri()))
    prv_sortUnsortedChatMessages(conversation);
  Rows rows;
  const bool read = core_.db.getChatRecords(rows, conversation.id(), {});
  prv_parse(conversation, rows, out);
  return read;
}

bool ChatOrdering::listMessagesByKey(const Conversation& conversation,
                                     const std::vector<std::string>& keys, Messages& out) {
  // Does the light sort alone; a mark for a full one stays until the whole conversation is listed
  // or the startup sort comes to it.
  prv_sortUnsortedChatMessages(conversation);
  Rows rows;
  const bool read = core_.db.getChatRecordsByKey(rows, conversation.id(), keys);
  prv_parse(conversation, rows, out);
  return read;
}

bool ChatOrdering::listMessagesByOrderId(const Conversation& conversation,
                                         const std::vector<std::uint64_t>& orderIds,
                                         std::vector<data::GroupChat>& out) {
  // No full sort here, for prv_sendMoved calls this method from within one.
  prv_sortUnsortedChatMessages(conversation);
  Rows rows;
  const bool read = core_.db.getChatRecordsByOrderId(rows, conversation.id(), orderIds);
  const std::string tag = conversation.tag();
  for (const auto& row : rows) {
    // Asks for the order id in the message, which the other two lists leave out, and adds the
    // conversation's tag to each entry.
    if (auto message = owner_.parseChatMessage(conversation, row, true))
      out.push_back({std::move(message), tag});
  }
  return read;
}

void ChatOrdering::sendGroupMessageListAll(const Conversation& conversation) {
  // Sends nothing if reading failed, so that a failure doesn't look like an empty conversation.
  // Messages that merely couldn't be parsed don't stop the list.
  if (Messages messages; listConversationMessages(conversation, messages))
    return core_.ui.sendList(ListKind::listAll, messages, conversation.uri());
  YUL_LOG(7) << logName << "::sendGroupMessageListAll couldn't load messages "
             << "for conversation " << conversation.uri();
}

}  // namespace kgx::core
