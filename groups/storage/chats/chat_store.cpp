#include "groups/storage/chats/chat_store.h"

#include <algorithm>

#include "groups/common/text.h"
#include "groups/storage/connection.h"
#include "groups/storage/lazy_transaction.h"
#include "runtime/io/clock.h"

namespace kgx::database {

namespace {

using yul::db::Query;
using yul::db::Sql;
using yul::db::SqlText;

constexpr const char* logName = "KGX::database::SharedDatabase";
constexpr Level own(int level) { return {level, logName}; }

// In this file, "+" before a column keeps SQLite from choosing an index for the order's sake, with
// which it would visit the whole conversation.
constexpr Sql selectChats =
    "select ConversationId, Key, OrderId, Type, Message, Time, TimeReceived, PinAuthor, "
    "PinCreator, CreatorRegistrationId, State, Hidden, Expiry, Priority, Data "
    "from Chats left join ChatData using (ConversationId, Key) where ConversationId = @convId";

ChatRecord readChat(Query& row) {
  ChatRecord chat;
  row >> chat.convId >> chat.key >> chat.orderId >> chat.type >> chat.message >> chat.time >>
      chat.timeReceived >> chat.authorPin >> chat.creatorPin >> chat.creatorRegistrationId >>
      chat.state >> chat.hidden >> chat.expiry >> chat.priority >> yul::db::blob(chat.contextData);
  return chat;
}

void readChats(Query& rows, ChatStore::Chats& chats) {
  forEachRow(rows, Failure(own(3), "::getChatRecords: detected corrupted record: "),
             [&] { chats.push_back(readChat(rows)); });
}

struct Place {
  std::string key;
  std::uint64_t orderId;
};

std::vector<Place> readPlaces(Query& rows) {
  std::vector<Place> places;
  while (rows.next()) {
    auto& place = places.emplace_back();
    rows >> place.key >> place.orderId;
  }
  return places;
}

void logNoRecord(const char* operation, std::uint32_t convId) {
  YUL_LOG(7) << logName << operation << "Cannot find record with convId=" << convId;
}

// The earliest or the latest of a conversation; none when it is empty.
std::optional<std::uint64_t> findTime(Connection& db, const char* operation, Sql aggregate,
                                      std::uint32_t convId) {
  const auto time =
      Query(db, Sql("select ") + aggregate + " from Chats where ConversationId = @convId")
          .bind("@convId", convId)
          .value<std::optional<std::uint64_t>>();
  if (time) {
    YUL_LOG(7) << logName << operation << "Found time=" << *time;
  } else {
    logNoRecord(operation, convId);
  }
  return time;
}

// Of all, or of the hidden ones; 0 when there is none.
std::uint64_t highestPlace(Connection& db, std::uint32_t convId, bool hiddenOnly) {
  std::uint64_t place = 0;
  Query row(db, Sql("select OrderId from Chats where ConversationId = @convId") +
                    (hiddenOnly ? Sql(" and Hidden = 1") : Sql("")) +
                    " order by OrderId desc limit 1");
  if (row.bind("@convId", convId).next()) row >> place;
  return place;
}

std::uint64_t lowestVisiblePlace(Connection& db, std::uint32_t convId) {
  std::uint64_t place = 0;
  Query row(db,
            "select OrderId from Chats where ConversationId = @convId and OrderId > 0 "
            "and Hidden = 0 order by OrderId limit 1");
  if (row.bind("@convId", convId).next()) row >> place;
  return place;
}

void writePlaces(Connection& db, std::uint32_t convId, const std::vector<Place>& places) {
  LazyTransaction transaction(db.database());
  for (const auto& place : places) {
    transaction.begin();
    Query(db, "update Chats set OrderId = @orderId where Key = @key and ConversationId = @convId")
        .bind("@orderId", place.orderId)
        .bind("@key", place.key)
        .bind("@convId", convId)
        .run();
  }
  transaction.commit();
}

}  // namespace

bool ChatStore::writeChatRecord(const ChatRecord& chat, bool exists) {
  constexpr Sql columns =
      "Type = @type, Message = @message, Time = @time, TimeReceived = @timeReceived, PinAuthor = "
      "@pinA, PinCreator = @pinC, CreatorRegistrationId = @registrationId, State = @state, Hidden "
      "= @hidden, Expiry = @expiry, Priority = @priority";
  static const SqlText update =
      Sql("update Chats set ") + columns + " where ConversationId = @convId and Key = @key";
  constexpr Sql insert =
      "insert into Chats (ConversationId, Key, OrderId, Type, Message, Time, TimeReceived, "
      "PinAuthor, PinCreator, CreatorRegistrationId, State, Hidden, Expiry, Priority) values "
      "(@convId, @key, @orderId, @type, @message, @time, @timeReceived, @pinA, @pinC, "
      "@registrationId, @state, @hidden, @expiry, @priority)";
  return succeeds(Failure(own(3), "::writeChatRecord: "), [&] {
    yul::db::Transaction transaction(db_.database(), true);
    Query query(db_, exists ? update : SqlText(insert));
    query.bind("@convId", chat.convId).bind("@key", chat.key);
    if (!exists) query.bind("@orderId", chat.orderId);
    query.bind("@type", chat.type)
        .bind("@message", chat.message)
        .bind("@time", chat.time)
        .bind("@timeReceived", chat.timeReceived)
        .bind("@pinA", chat.authorPin)
        .bind("@pinC", chat.creatorPin)
        .bind("@registrationId", chat.creatorRegistrationId)
        .bind("@state", chat.state)
        .bind("@hidden", chat.hidden)
        .bind("@expiry", chat.expiry)
        .bind("@priority", chat.priority)
        .run();
    if (chat.contextData) {
      Query(db_,
            "insert or replace into ChatData (ConversationId, Key, Data) "
            "values (@convId, @key, @data)")
          .bind("@convId", chat.convId)
          .bind("@key", chat.key)
          .bind("@data", yul::db::Bytes{*chat.contextData})
          .run();
    } else if (exists) {
      Query(db_, "delete from ChatData where ConversationId = @convId and Key = @key")
          .bind("@convId", chat.convId)
          .bind("@key", chat.key)
          .run();
    }
    transaction.commit();
  });
}

std::optional<ChatRecord> ChatStore::getChatRecord(std::uint32_t convId, const std::string& key) {
  return orElse(std::optional<ChatRecord>(), Failure(own(2), "::getChatRecord: error: "), [&] {
    Query row(db_, selectChats + " and Key = @key");
    return firstRow(row.bind("@convId", convId).bind("@key", key), readChat);
  });
}

std::optional<ChatRecord> ChatStore::getLatestChatRecord(std::uint32_t convId,
                                                         std::uint64_t until) {
  return orElse(std::optional<ChatRecord>(), Failure(own(3), "::getLatestChatRecord: "), [&] {
    Query row(db_, selectChats + " and Hidden = 0 and Time <= @until order by Time desc limit 1");
    auto latest = firstRow(row.bind("@convId", convId).bind("@until", until), readChat);
    if (!latest) logNoRecord("::getLatestChatRecord: ", convId);
    return latest;
  });
}

std::optional<ChatRecord> ChatStore::getLowestChatOrderRecord(std::uint32_t convId) {
  Query row(db_, selectChats + " and OrderId > 0 order by OrderId limit 1");
  auto lowest = firstRow(row.bind("@convId", convId), readChat);
  if (!lowest) logNoRecord("::getLowestChatOrderRecord: ", convId);
  return lowest;
}

bool ChatStore::getChatRecordsAfter(Chats& chats, std::uint32_t convId, std::uint64_t time) {
  return succeeds(Failure(own(2), "::getChatRecordsAfter: error: "), [&] {
    Query rows(db_, selectChats + " and Time > @after order by +OrderId");
    readChats(rows.bind("@convId", convId).bind("@after", time), chats);
    YUL_LOG(6) << logName << "::getChatRecordsAfter: found " << chats.size() << " records";
  });
}

bool ChatStore::getChatRecords(Chats& chats, std::uint32_t convId, const Filter& filter) {
  return succeeds(Failure(own(2), "::getChatRecords: error: "), [&] {
    Query rows(db_, selectChats +
                        " and (@hiddenToo or Hidden = 0) and (not @contextOnly or Type != @text) "
                        "and (@until is null or Time <= @until) order by OrderId");
    rows.bind("@convId", convId).bind("@hiddenToo", filter.hiddenToo);
    rows.bind("@contextOnly", filter.contextOnly).bind("@text", ChatRecord::textType);
    readChats(rows.bind("@until", filter.until), chats);
    YUL_LOG(6) << logName << "::getChatRecords: found " << chats.size() << " records";
  });
}

bool ChatStore::getChatRecordsByKey(Chats& chats, std::uint32_t convId,
                                    const std::vector<std::string>& keys) {
  return succeeds(Failure(own(2), "::getChatRecords: error: "), [&] {
    for (const auto& key : distinct(keys)) {
      Query row(db_, selectChats + " and Hidden = 0 and Key = @key");
      readChats(row.bind("@convId", convId).bind("@key", key), chats);
    }
    YUL_LOG(6) << logName << "::getChatRecords: found " << chats.size() << " records";
  });
}

bool ChatStore::getChatRecordsByOrderId(Chats& chats, std::uint32_t convId,
                                        const std::vector<std::uint64_t>& orderIds) {
  return succeeds(Failure(own(2), "::getChatRecords: error: "), [&] {
    auto sorted = orderIds;
    std::ranges::sort(sorted);
    for (auto first = sorted.begin(); first != sorted.end();) {
      auto end = first + 1;  // of a row of numbers, such as a page's
      while (end != sorted.end() && *end <= end[-1] + 1) ++end;
      Query rows(db_, selectChats +
                          " and Hidden = 0 and OrderId between @first and @last order by OrderId");
      rows.bind("@convId", convId).bind("@first", *first).bind("@last", end[-1]);
      readChats(rows, chats);
      first = end;
    }
    YUL_LOG(6) << logName << "::getChatRecords: found " << chats.size() << " records";
  });
}

bool ChatStore::getChatRecordsByType(Chats& chats, std::uint32_t convId,
                                     const std::vector<std::uint32_t>& types,
                                     std::optional<std::uint64_t> until) {
  return succeeds(Failure(own(2), "::getChatRecords: error: "), [&] {
    std::uint64_t bits = 0;  // types are small numbers
    for (const auto type : types) bits |= std::uint64_t{type < 64} << (type & 63);
    Query rows(db_, selectChats +
                        " and Time <= @until and @types >> Type & 1 "
                        "order by +OrderId");
    rows.bind("@convId", convId).bind("@until", until.value_or(forever)).bind("@types", bits);
    readChats(rows, chats);
    YUL_LOG(6) << logName << "::getChatRecords: found " << chats.size() << " records";
  });
}

bool ChatStore::getOldChatRecords(OldChats& chats, const OldTables& tables,
                                  const std::optional<std::string>& key) {
  return succeeds(Failure(own(2), "::getOldChatRecords: "), [&] {
    Query rows(db_, Sql("select A.Time, A.TimeReceived, A.Deleted, A.PinAuthor, A.PinCreator, "
                        "A.CreatorRegistrationId, A.Expiry, A.Key, A.Value, B.TimeReceived "
                        "from KGXRecords A left join KGXRecords B on B.GroupId = A.GroupId "
                        "and B.TableId = @order and B.Key = A.Key "
                        "where A.GroupId = @groupId and A.TableId in (@messages, @contexts)") +
                        (key ? Sql(" and A.Key = @key") : Sql(" order by A.Time desc limit 100")));
    rows.bind("@groupId", tables.groupId)
        .bind("@messages", tables.messages)
        .bind("@contexts", tables.contexts)
        .bind("@order", tables.order);
    if (key) rows.bind("@key", *key);
    forEachRow(rows, Failure(own(2), "::getOldChatRecords: "), [&] {
      Record record = Record::read(rows);
      std::optional<std::uint64_t> orderId;
      rows >> orderId;
      chats.emplace_back(std::move(record), orderId.value_or(0));
    });
  });
}

std::uint64_t ChatStore::getChatOrderId(std::uint32_t convId, const std::string& key) {
  return orElse(
      std::uint64_t{0},
      Failure(own(7), "::getChatOrderId: Error getting chat order id from database: "), [&] {
        std::uint64_t orderId = 0;
        Query row(db_, "select OrderId from Chats where ConversationId = @convId and Key = @key");
        if (row.bind("@convId", convId).bind("@key", key).next()) {
          row >> orderId;
        } else {
          YUL_LOG(7) << logName << "::getChatOrderId: Cannot find record with convId=" << convId
                     << ", key=" << key;
        }
        return orderId;
      });
}

std::uint64_t ChatStore::getLatestChatRecordId(std::uint32_t convId, bool includeUnsorted,
                                               bool hiddenOnly) {
  const Failure failure(
      own(7), "::getLatestChatRecordId: Error getting latest chat record id from database: ");
  return orElse(std::uint64_t{0}, failure, [&] {
    std::uint64_t latest = highestPlace(db_, convId, hiddenOnly);
    if (includeUnsorted) {
      latest +=
          Query(db_, "select count(*) from Chats where ConversationId = @convId and OrderId = 0")
              .bind("@convId", convId)
              .value<std::uint64_t>();
    }
    if (!latest) logNoRecord("::getLatestChatRecordId: ", convId);
    return latest;
  });
}

std::uint64_t ChatStore::getLowestChatOrderId(std::uint32_t convId) {
  const Failure failure(
      own(7), "::getLowestChatOrderId: Error getting lowest chat record id from database: ");
  return orElse(std::uint64_t{0}, failure, [&] {
    const std::uint64_t lowest = lowestVisiblePlace(db_, convId);
    if (!lowest) logNoRecord("::getLowestChatOrderId: ", convId);
    return lowest;
  });
}

std::optional<std::uint64_t> ChatStore::sortUnsortedChatMessages(std::uint32_t convId) {
  return orElse(
      std::optional<std::uint64_t>(), Failure(own(2), "::sortUnsortedChatMessages: "), [&] {
        const std::uint64_t start = utils::nowMs();
        Query rows(db_,
                   "select Key, OrderId from Chats where ConversationId = @convId and OrderId = 0 "
                   "order by +Time");
        auto places = readPlaces(rows.bind("@convId", convId));
        const std::uint64_t found = utils::nowMs();
        YUL_LOG(7) << logName << "::sortUnsortedChatMessages: Finding took " << found - start
                   << "ms";
        if (places.empty()) return std::uint64_t{0};
        std::uint64_t last = highestPlace(db_, convId, false);
        for (auto& place : places) place.orderId = ++last;
        writePlaces(db_, convId, places);
        YUL_LOG(7) << logName << "::sortUnsortedChatMessages: Updating took "
                   << utils::nowMs() - found << "ms";
        return last;
      });
}

bool ChatStore::resortConversation(std::uint32_t convId, std::uint64_t& firstChanged,
                                   std::uint64_t& placed) {
  YUL_LOG(5) << logName << "::resortConversation: convId=" << convId;
  firstChanged = placed = 0;
  return succeeds(Failure(own(2), "::resortConversation: error: "), [&] {
    const std::uint64_t start = utils::nowMs();
    Query rows(db_,
               "select Key, OrderId from Chats where ConversationId = @convId and Hidden = 0 "
               "order by Time");
    auto places = readPlaces(rows.bind("@convId", convId));
    const std::uint64_t found = utils::nowMs();
    YUL_LOG(7) << logName << "::resortConversation: Finding took " << found - start << "ms";
    // Behind the hidden ones; without any, from the first number on.
    std::uint64_t next = highestPlace(db_, convId, true) + 1;
    if (next == 1) next = std::max<std::uint64_t>(lowestVisiblePlace(db_, convId), 1);
    std::vector<Place> moved;
    for (auto& place : places) {
      if (place.orderId != next) {
        if (!place.orderId) ++placed;
        moved.push_back({std::move(place.key), next});
      }
      ++next;
    }
    if (!moved.empty()) firstChanged = moved.front().orderId;
    writePlaces(db_, convId, moved);
    YUL_LOG(7) << logName << "::resortConversation: Updating took " << utils::nowMs() - found
               << "ms";
  });
}

bool ChatStore::hideChatRecords(std::uint32_t convId, std::uint64_t time) {
  return succeeds(Failure(own(2), "::hideChatRecords: error: "), [&] {
    Query(db_,
          "update Chats set Hidden = 1 where ConversationId = @convId and OrderId != 0 "
          "and Hidden = 0 and OrderId <= (select max(OrderId) from Chats "
          "where ConversationId = @convId "
          "and case when TimeReceived > 0 then TimeReceived else Time end <= @time)")
        .bind("@convId", convId)
        .bind("@time", time)
        .run();
  });
}

std::uint64_t ChatStore::getAvailableChatRecordCount(std::uint32_t convId) {
  const Failure failure(
      own(7), "::getAvailableChatRecordCount: Error getting chat record count from database: ");
  return orElse(std::uint64_t{0}, failure, [&] {
    return Query(db_, "select count(*) from Chats where ConversationId = @convId and Hidden = 0")
        .bind("@convId", convId)
        .value<std::uint64_t>();
  });
}

std::uint32_t ChatStore::getChatRecordCount(std::uint32_t convId) {
  const Failure failure(own(7),
                        "::getChatRecordCount: Error getting chat record count from database: ");
  return orElse(0u, failure, [&] {
    return Query(db_, "select count(*) from Chats where ConversationId = @convId")
        .bind("@convId", convId)
        .value<std::uint32_t>();
  });
}

std::uint64_t ChatStore::getLatestChatTime(std::uint32_t convId, const yul::pin::Pin& user) {
  constexpr std::uint64_t margin = 300000;  // milliseconds
  const Failure failure(own(2), "::getLatestChatTime: Error getting highest time from database: ");
  return orElse(std::uint64_t{0}, failure, [&] {
    std::uint64_t latest = 0;
    const auto now = yul::io::WallClock::network().value_or(yul::io::WallClock::now());
    Query row(db_,
              "select Time from Chats where ConversationId = @convId and Time <= @now "
              "and PinAuthor != @user order by Time desc limit 1");
    row.bind("@convId", convId).bind("@now", std::uint64_t(now.count())).bind("@user", user);
    if (row.next()) row >> latest;
    return std::max(latest, margin) - margin;
  });
}

std::optional<std::uint64_t> ChatStore::getEarliestChatTimestamp(std::uint32_t convId) {
  const Failure failure(
      own(2), "::getEarliestChatTimestamp: Error getting oldest chat record time from database: ");
  return orElse(std::optional<std::uint64_t>(), failure,
                [&] { return findTime(db_, "::getEarliestChatTimestamp: ", "min(Time)", convId); });
}

std::optional<std::uint64_t> ChatStore::getNextChatRecordExpiry(std::uint32_t convId) {
  const Failure failure(
      own(2), "::getNextChatRecordExpiry: Error getting next expiry time from database: ");
  return orElse(std::optional<std::uint64_t>(), failure, [&] {
    const auto expiry = Query(db_, "select min(Expiry) from Chats where ConversationId = @convId")
                            .bind("@convId", convId)
                            .value<std::optional<std::uint64_t>>();
    YUL_LOG(7) << logName << "::getNextChatRecordExpiry: "
               << (expiry ? "Found Expiry=" + std::to_string(*expiry) : "No Expiry found");
    return expiry;
  });
}

std::optional<std::uint64_t> ChatStore::getChatRecordExpiryBefore(std::uint32_t convId,
                                                                  std::uint64_t time) {
  const Failure failure(own(2), "::getChatRecordExpiryBefore: Error getting time from database: ");
  return orElse(std::optional<std::uint64_t>(), failure, [&] {
    const auto latest =
        Query(db_,
              "select max(Time) from Chats where ConversationId = @convId and Expiry < @before")
            .bind("@convId", convId)
            .bind("@before", time)
            .value<std::optional<std::uint64_t>>();
    if (latest) {
      YUL_LOG(7) << logName << "::getChatRecordExpiryBefore: expire from time=" << *latest;
    } else {
      YUL_LOG(7) << logName << "::getChatRecordExpiryBefore: no records for convId=" << convId
                 << " with expiry before=" << time;
    }
    return latest;
  });
}

std::uint32_t ChatStore::deleteExpiredChatRecords(std::uint32_t convId,
                                                  std::optional<std::uint64_t> until) {
  return orElse(0u, Failure(own(2), "::deleteExpiredChatRecords: error: "), [&] {
    return static_cast<std::uint32_t>(Query(db_,
                                            "delete from Chats where ConversationId = @convId "
                                            "and Time <= @until")
                                          .bind("@convId", convId)
                                          .bind("@until", until.value_or(forever))
                                          .run());
  });
}

std::uint32_t ChatStore::deleteChatRecordsExpiringBefore(std::uint32_t convId, std::uint64_t time) {
  return orElse(0u, Failure(own(2), "::deleteChatRecordsExpiringBefore: error: "), [&] {
    Query query(db_, "delete from Chats where ConversationId = @convId and Expiry < @before");
    return static_cast<std::uint32_t>(query.bind("@convId", convId).bind("@before", time).run());
  });
}

}  // namespace kgx::database
