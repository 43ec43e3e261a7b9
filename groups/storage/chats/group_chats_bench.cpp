// What a user does in a conversation of 10,000 messages, with so many groups of that size in the
// database, beside the same through SQLite's own calls.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <map>
#include <numeric>

#include "runtime/db/transaction.h"
#include "testing/groups_db.h"

namespace {

using kgx::database::ChatRecord;
using kgx::database::ChatStore;

// Messages are numbered from 1 to 10000. The pages asked for below stay within that range, so each
// one can be full.
constexpr std::uint64_t messages = 10000, page = 50;

// A database with count groups and one conversation in each. The benchmarks use the numbers 1 to
// count both as group ids and as conversation ids, so the rows must go into an empty database in
// the order of the groups.
struct Groups {
  explicit Groups(std::int64_t count) {
    for (std::int64_t i = 1; i <= count; ++i) db.addGroup("Group~" + std::to_string(i));
    yul::db::Transaction transaction(db->database());
    for (std::uint32_t id = 1; id <= count; ++id) {
      // The name may repeat because it belongs to its group, but a label is unique on the device,
      // so the group id serves as one.
      db->addConversation(id, "chat", std::to_string(id));
      for (int mark = 0; mark < 20; ++mark) db->addNotification(uri(id, mark), id, true);
    }
    // The join has no condition: every conversation is paired with every N, and the limit is what
    // ends the recursion. N makes the key, the order id and the time, so message 7 is key7 with
    // time 7000. The values go in by position and must follow the columns of Chats.
    db.run(
        "insert into Chats select ConversationId, 'key' || N, N, 1, "
        "'Shall we meet at the usual place tonight? I would be there at eight.', N * 1000, 0, "
        "'0000000b', '0000000b', 11, 0, 0, null, 0 from Conversations, "
        "(with recursive Numbers (N) as (select 1 union all select N + 1 from Numbers limit " +
        std::to_string(messages) + ") select N from Numbers)");
    transaction.commit();
    db->database().analyze();
  }
  static std::string uri(std::uint32_t group, int mark) {
    return "kgxpim://conversation/" + std::to_string(group) + '-' + std::to_string(mark);
  }

  testing_support::TestGroupsDb db;
};

// Builds the database for a count once and keeps it. The library may call a benchmark function
// several times to settle the number of iterations, and those calls and the other benchmarks with
// the same count share the data.
Groups& groups(std::int64_t count) {
  static std::map<std::int64_t, std::unique_ptr<Groups>> all;
  auto& found = all[count];
  if (!found) found = std::make_unique<Groups>(count);
  return *found;
}

struct Statement {
  Statement(Groups& groups, const char* sql) {
    sqlite3_prepare_v2(groups.db->database().connection(), sql, -1, &handle, nullptr);
  }
  ~Statement() { sqlite3_finalize(handle); }
  sqlite3_stmt* handle = nullptr;
};

// The conversation, and its last page.
void open(benchmark::State& state) {
  auto& db = groups(state.range(0)).db;
  std::uint32_t group = 1;
  for (auto _ : state) {
    // Goes round the groups: with 10 of them, 2, 3 and so on to 10, then 1.
    group = group % state.range(0) + 1;
    const auto conversation = db->getConversationData(group, "chat");
    const auto last = db->getLatestChatRecordId(conversation->conversationId, true, false);
    std::vector<std::uint64_t> orderIds(page);
    // With 10000 as the last id, the page is 9951 to 10000.
    std::iota(orderIds.begin(), orderIds.end(), last - page + 1);
    ChatStore::Chats chats;
    db->getChatRecordsByOrderId(chats, conversation->conversationId, orderIds);
    if (chats.size() != page) state.SkipWithError("messages are missing");
  }
}

void pageBack(benchmark::State& state) {
  auto& db = groups(state.range(0)).db;
  std::uint64_t first = messages;
  for (auto _ : state) {
    // Pages start at 9950, 9900 and so on down to 50, then at 9950 again.
    first = first > page ? first - page : messages - page;
    std::vector<std::uint64_t> orderIds(page);
    std::iota(orderIds.begin(), orderIds.end(), first);
    ChatStore::Chats chats;
    db->getChatRecordsByOrderId(chats, state.range(0), orderIds);
    benchmark::DoNotOptimize(chats);
  }
}

void pageBackBySqlite(benchmark::State& state) {
  const Statement select(groups(state.range(0)),
                         "select ConversationId, Key, OrderId, Type, Message, Time, TimeReceived, "
                         "PinAuthor, PinCreator, CreatorRegistrationId, State, Hidden, Expiry, "
                         "Priority, Data from Chats left join ChatData using (ConversationId, Key) "
                         "where ConversationId = ?1 and Hidden = 0 and OrderId between ?2 and ?3");
  std::uint64_t first = messages;
  for (auto _ : state) {
    first = first > page ? first - page : messages - page;
    sqlite3_bind_int64(select.handle, 1, state.range(0));
    sqlite3_bind_int64(select.handle, 2, first);
    sqlite3_bind_int64(select.handle, 3, first + page - 1);
    ChatStore::Chats chats;
    while (sqlite3_step(select.handle) == SQLITE_ROW) {
      // SQLite's text is valid only until the next step, so it is copied. The four columns read
      // this way are filled for every row by the insert in Groups, so there is no null to handle.
      const auto text = [&](int column) {
        return std::string(
            reinterpret_cast<const char*>(sqlite3_column_text(select.handle, column)));
      };
      ChatRecord& chat = chats.emplace_back();
      chat.key = text(1);
      chat.orderId = sqlite3_column_int64(select.handle, 2);
      chat.message = text(4);
      chat.time = sqlite3_column_int64(select.handle, 5);
      chat.authorPin = yul::pin::Pin(text(7));
      chat.creatorPin = yul::pin::Pin(text(8));
    }
    // A statement that was stepped must be reset before it takes new parameters.
    sqlite3_reset(select.handle);
    benchmark::DoNotOptimize(chats);
  }
}

void markAsRead(benchmark::State& state) {
  auto& db = groups(state.range(0)).db;
  // Open around the whole loop and never committed here, so no pass pays for a commit of its own.
  const yul::db::Transaction transaction(db->database());
  std::uint32_t group = 1;
  for (auto _ : state) {
    group = group % state.range(0) + 1;
    db->markNotificationsSeen(group, Groups::uri(group, 7), false, true);
  }
}

void markAsReadBySqlite(benchmark::State& state) {
  auto& all = groups(state.range(0));
  const yul::db::Transaction transaction(all.db->database());
  // Declared after the transaction, and so finalized before it ends. The condition doesn't ask
  // whether Deleted is set, so later rounds write the same rows again.
  const Statement update(all,
                         "update KGXRecords set Deleted = 1 "
                         "where GroupId = ?1 and TableId = 5 and Key = ?2");
  std::uint32_t group = 1;
  for (auto _ : state) {
    group = group % state.range(0) + 1;
    const auto uri = Groups::uri(group, 7);
    sqlite3_bind_int64(update.handle, 1, group);
    // SQLITE_STATIC makes SQLite read the string in place. It outlives the step, and the next pass
    // binds a new one before it steps.
    sqlite3_bind_text(update.handle, 2, uri.data(), static_cast<int>(uri.size()), SQLITE_STATIC);
    sqlite3_step(update.handle);
    sqlite3_reset(update.handle);
  }
}

// What the conversation looks like after each message: its newest one, and how many there are.
void summarize(benchmark::State& state) {
  auto& db = groups(state.range(0)).db;
  for (auto _ : state) {
    benchmark::DoNotOptimize(db->getLatestChatTime(state.range(0), {}));
    benchmark::DoNotOptimize(db->getLatestChatRecord(state.range(0)));
    benchmark::DoNotOptimize(db->getAvailableChatRecordCount(state.range(0)));
  }
}

// The argument is the number of groups: 100,000 messages in all with 10, a million with 100.
BENCHMARK(summarize)->Arg(10)->Arg(100);
BENCHMARK(open)->Arg(10)->Arg(100);
BENCHMARK(pageBack)->Arg(10)->Arg(100);
BENCHMARK(pageBackBySqlite)->Arg(10)->Arg(100);
BENCHMARK(markAsRead)->Arg(10)->Arg(100);
BENCHMARK(markAsReadBySqlite)->Arg(10)->Arg(100);

}  // namespace
