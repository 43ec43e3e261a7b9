/*
 * Finds chats by a member's name, by subject or by message text, and hands each hit to a consumer.
 * All three searches skip conversations without a URI or with flag 16, and compare folded text
 * with an escaped pattern that is bound, not pasted into the SQL. Hits are gathered in memory
 * first, and the consumer is called once the queries are finished. Names and subjects share one
 * helper, while message search walks the chats itself so that it can stop early.
 */
#include "store/messages/conversations/conversation_search.h"

#include <map>

#include "protocol/uri.h"
#include "runtime/db/search.h"
#include "runtime/db/sqlite3.h"
#include "store/messages/conversations/conversation.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

// Messages whose text the user still sees.
constexpr Sql isReadable =
    " T.Type in (0, 2) and T.EphemeralMetaDataId is null"
    " and (T.RecallState is null or T.RecallState != 2) and not (T.Flags & 2)";

// Rows of a conversation's URI id, a message's ordinal and a user's id.
void search(MasterDb& db, const db::SqlText& sql, const std::string& text, std::uint32_t limit,
            const SearchConsumer& consumer) {
  struct Result {
    std::string uriId;
    std::optional<std::int64_t> ordinal, userId;
  };
  // Copied out so that the query and the cache setting are gone before the consumer runs, whatever
  // it does with the database.
  std::vector<Result> results;
  {
    const yul::db::LargeCache cache;
    Query rows(db, sql);
    rows.bind("@pattern", yul::db::searchPattern(text)).bind("@limit", limit);
    while (rows.next()) {
      auto& [uriId, ordinal, userId] = results.emplace_back();
      rows >> uriId >> ordinal >> userId;
    }
  }
  for (const auto& [uriId, ordinal, userId] : results) {
    consumer(ConversationUri(uriId).text(),
             ordinal ? std::optional(std::to_string(*ordinal)) : std::nullopt,
             userId ? std::optional(UserUri(*userId).text()) : std::nullopt);
  }
}

}  // namespace

// Gives one result for each membership, so a user in three chats yields three. The name compared
// is the first that isn't empty of nickname and display name, then the pins. The ordinal is that
// of the member's last readable message, or null if there is none, in which case the consumer gets
// no message id.
void searchDisplayName(MasterDb& db, const std::string& text, std::uint32_t limit,
                       const SearchConsumer& consumer) {
  search(db,
         Sql("select C.UriId, (select max(T.Ordinal) from TextMessages T"
             " where T.ParticipantId = P.ParticipantId and") +
             isReadable +
             "), U.UserId from Participants P"
             " join Conversations C on C.ConversationId = P.ConversationId"
             " join Users U on U.UserId = P.UserId left join Contacts K on K.UserId = U.UserId"
             " where P.UserId != 0 and C.UriId is not null and not (C.Flags & 16)"
             " and folded(coalesce(nullif(K.Nickname, ''), nullif(U.DisplayName, ''), U.VanityPin,"
             " U.Pin)) like @pattern escape '\\'"
             " order by P.State, C.MessageTimestamp desc limit @limit",
         text, limit, consumer);
}

void searchSubject(MasterDb& db, const std::string& text, std::uint32_t limit,
                   const SearchConsumer& consumer) {
  search(db,
         Sql("select C.UriId, null, null from Conversations C"
             " where C.UriId is not null and not (C.Flags & 16)"
             " and folded(C.Subject) like @pattern escape '\\'"
             " order by C.MessageTimestamp desc limit @limit"),
         text, limit, consumer);
}

// One result for each conversation, its newest match, the latest first. Reads no further back than
// it takes to know these: no match is newer than the newest message that its conversation has had,
// which needn't be the last one.
void searchMessage(MasterDb& db, const std::string& text, std::uint32_t limit,
                   const SearchConsumer& consumer) {
  struct Match {
    std::string uriId;
    std::int64_t ordinal;
  };
  // A multimap, since matches in two chats may have the same time. Descending order puts the
  // oldest match kept at the end.
  std::multimap<std::int64_t, Match, std::greater<>> matches;  // by time
  {
    const yul::db::LargeCache cache;
    const auto pattern = yul::db::searchPattern(text);
    Query chats(db,
                "select ConversationId, UriId, max(MessageTimestamp, MaxMessageTimestamp)"
                " from Conversations where UriId is not null and not (Flags & 16) order by 3 desc");
    // A limit of 0 has to end the loop here: below, the empty map's size would equal it, and there
    // is no last element to look at.
    while (limit && chats.next()) {
      std::int64_t id, latest, time;
      Match match;
      chats >> id >> match.uriId >> latest;
      // Later chats have bounds no higher than this one, so none can displace a kept match. With
      // limit 1 and a match at 30, a chat whose bound is 20 ends the search.
      if (matches.size() == limit && std::prev(matches.end())->first >= latest) break;

      Query newest(db, Sql("select T.Timestamp, T.Ordinal from TextMessages T"
                           " where T.ConversationId = @id"
                           " and folded(T.Content) like @pattern escape '\\' and") +
                           isReadable + " order by T.Ordinal desc limit 1");
      // The pattern is tried on the chat's messages from the highest ordinal down; the first hit
      // stands for the whole chat.
      if (!newest.bind("@id", id).bind("@pattern", pattern).next()) continue;
      newest >> time >> match.ordinal;
      matches.emplace(time, std::move(match));
      // One too many: the oldest goes, which keeps the size at the limit.
      if (matches.size() > limit) matches.erase(std::prev(matches.end()));
    }
  }
  for (const auto& [time, match] : matches) {
    consumer(ConversationUri(match.uriId).text(), std::to_string(match.ordinal), std::nullopt);
  }
}

}  // namespace kmx::data
