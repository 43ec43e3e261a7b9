/*
 * Finds group conversations whose group name, own name or messages match a text, and hands each
 * one to a callback. The public functions differ in their SQL alone; a shared helper binds the
 * pattern and the limit, runs the statement and turns each row into a conversation URI with an
 * optional message place. The name searches select null for that place, so only a message search
 * yields a position.
 */
#include "groups/core/conversations/conversation_search.h"

#include "groups/storage/database_manager.h"
#include "runtime/db/search.h"
#include "runtime/db/statement.h"

namespace kgx::data {

namespace {

using kmx::data::SearchConsumer;

// Rows of a group's id, a label and the place of a message.
void search(database::DatabaseManager& db, yul::db::Sql sql, const std::string& text,
            std::uint32_t limit, const SearchConsumer& found) {
  // Every statement passed in must name @search and @limit and select the group's id, the label
  // and the place in this order, as the columns are read by position.
  yul::db::Query rows(db.connection(), sql);
  rows.bind("@search", yul::db::searchPattern(text)).bind("@limit", limit);
  while (rows.next()) {
    std::uint32_t groupId;
    std::string label;
    std::optional<std::uint64_t> orderId;
    rows >> groupId >> label >> orderId;
    found(utils::makeConversationUri(groupId, label),
          orderId ? std::optional(std::to_string(*orderId)) : std::nullopt, {});
  }
}

}  // namespace

void searchByGroupName(database::DatabaseManager& db, const std::string& text, std::uint32_t limit,
                       const SearchConsumer& found) {
  search(db,
         "select C.GroupId, C.Label, null from Conversations C join Groups G on G.Id = C.GroupId "
         "where folded(G.DisplayName) like @search escape '\\' "
         "order by C.LatestMessageTime desc, C.GroupId desc limit @limit",
         text, limit, found);
}

void searchByConversationName(database::DatabaseManager& db, const std::string& text,
                              std::uint32_t limit, const SearchConsumer& found) {
  search(
      db,
      "select GroupId, Label, null from Conversations where folded(Name) like @search escape '\\' "
      "order by LatestMessageTime desc, GroupId desc limit @limit",
      text, limit, found);
}

// Grouping gives one row per conversation, so the limit counts conversations, not messages. A
// match whose OrderId is 0 wins over placed ones, and its place is computed: with 7 as the highest
// OrderId and unplaced messages at times 100, 200 and 300, a match at 200 gets 7 + 2 = 9.
void searchByMessage(database::DatabaseManager& db, const std::string& text, std::uint32_t limit,
                     const SearchConsumer& found) {
  // What no list has shown yet gets its place with the next, behind all others, by its time.
  search(db,
         "select GroupId, Label, case when Unplaced is null then Place else "
         "(select max(OrderId) from Chats where ConversationId = Id) + "
         "(select count(*) from Chats where ConversationId = Id and OrderId = 0 "
         "and +Time <= Unplaced) end from ("
         "select GroupId, Label, ConversationId as Id, max(OrderId) as Place, "
         "max(case OrderId when 0 then Time end) as Unplaced "
         "from Conversations join Chats using (ConversationId) "
         "where folded(Message) like @search escape '\\' and State = 0 and Hidden = 0 and Type = 1 "
         "group by GroupId, Label order by LatestMessageTime desc, GroupId desc limit @limit)",
         text, limit, found);
}

}  // namespace kgx::data
