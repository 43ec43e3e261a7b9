/*
 * Times the same select and update three ways over one in-memory table: with bare SQLite calls,
 * with an Executor on a Statement, and with a Query on a StatementCache. The table is filled by
 * database() on first use. Statements and caches are made before the loops, so a timed round
 * covers binding, stepping, reading and reset. The variants move through the users by the same
 * steps, which keeps their work comparable.
 */
#include "runtime/db/executor.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "runtime/db/database.h"
#include "runtime/db/query.h"
#include "runtime/db/sqlite3.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"

// Each group does the same: through SQLite's own calls, through a statement, and through a query.
namespace yul::db {
namespace {

constexpr int users = 1000;
constexpr const char* insertSql = "insert into Users values (@userId, @name, @lastSeen, @isBusy)";
constexpr const char* selectSql = "select * from Users where UserId >= @first and UserId < @end";
constexpr const char* updateSql =
    "update Users set Name = @name, LastSeen = @lastSeen, IsBusy = @isBusy where UserId = @userId";

struct User {
  std::int64_t id = 0;
  std::string name;
  std::optional<std::int64_t> lastSeen{};
  bool isBusy = false;
};

Database& database() {
  // Keeps the level 7 lines that an executor would write for its statement and bindings out of the
  // timings.
  log::setThreshold(5);
  static const Sqlite3 library({});
  static Database database(library, ":memory:", Database::Settings());
  // A static's initializer runs once, so later calls find the table filled. The library is
  // declared before the database and is therefore destroyed after it.
  static const bool filled = [] {
    Statement create(database,
                     "create table Users (UserId integer primary key, Name text not null, "
                     "LastSeen integer, IsBusy integer not null)");
    Executor(create).run();
    Statement insert(database, insertSql);
    for (int id = 0; id < users; ++id) {
      Executor executor(insert);
      executor.bind("@userId", id).bind("@name", "a name of usual length " + std::to_string(id));
      // Ids divisible by 4 get NULL, which makes 250 of the 1000 users and exercises the optional
      // readers.
      executor.bindOptional("@lastSeen", id % 4 ? std::optional(1451606400000 + id) : std::nullopt);
      executor.bind("@isBusy", id % 2 == 0).run();
    }
    return true;
  }();
  benchmark::DoNotOptimize(filled);
  return database;
}

sqlite3_stmt* prepare(const char* sql) {
  sqlite3_stmt* statement = nullptr;
  sqlite3_prepare_v2(database().connection(), sql, -1, &statement, nullptr);
  return statement;
}

// Rows from a range of as many users as the argument says: one, or a list.
void selectBySqlite(benchmark::State& state) {
  sqlite3_stmt* const statement = prepare(selectSql);
  std::int64_t id = 0;
  User user;
  for (auto _ : state) {
    sqlite3_bind_int64(statement, 1, id);
    sqlite3_bind_int64(statement, 2, id + state.range(0));
    while (sqlite3_step(statement) == SQLITE_ROW) {
      user.id = sqlite3_column_int64(statement, 0);
      const void* name = sqlite3_column_text(statement, 1);
      user.name.assign(static_cast<const char*>(name), sqlite3_column_bytes(statement, 1));
      user.lastSeen.reset();
      // sqlite3_column_int64 would give 0 for NULL, so the type is asked first.
      if (sqlite3_column_type(statement, 2) != SQLITE_NULL) {
        user.lastSeen = sqlite3_column_int64(statement, 2);
      }
      user.isBusy = sqlite3_column_int(statement, 3);
      benchmark::DoNotOptimize(user);
    }
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    // As 7 and 1000 share no factor, the rounds reach each id before one repeats: 994 is followed
    // by 1. Near the end a range of 100 is cut short; from 994 it yields 6 rows.
    id = (id + 7) % users;
  }
  sqlite3_finalize(statement);
}

void select(benchmark::State& state) {
  Statement statement(database(), selectSql);
  std::int64_t id = 0;
  User user;
  for (auto _ : state) {
    // Made anew per round, as its destructor resets the statement; that cost belongs to the
    // measurement.
    Executor rows(statement);
    rows.bind("@first", id).bind("@end", id + state.range(0));
    while (rows.nextRow()) {
      rows >> user.id >> user.name >> user.lastSeen >> user.isBusy;
      benchmark::DoNotOptimize(user);
    }
    id = (id + 7) % users;
  }
}

void selectByQuery(benchmark::State& state) {
  StatementCache statements(database());
  std::int64_t id = 0;
  User user;
  for (auto _ : state) {
    Query rows(statements, selectSql);
    rows.bind("@first", id).bind("@end", id + state.range(0));
    while (rows.next()) {
      rows >> user.id >> user.name >> user.lastSeen >> user.isBusy;
      benchmark::DoNotOptimize(user);
    }
    id = (id + 7) % users;
  }
}

void updateBySqlite(benchmark::State& state) {
  sqlite3_stmt* const statement = prepare(updateSql);
  User user{.name = "another name of usual length"};
  // One transaction spans the loop; otherwise SQLite would commit after each update, and the
  // commit would be timed as well.
  const Transaction transaction(database());
  for (auto _ : state) {
    // Copies the name, as bind does in the variant with an executor. The indices follow the order
    // in updateSql, where @userId comes last and so is 4.
    sqlite3_bind_text(statement, 1, user.name.data(), static_cast<int>(user.name.size()),
                      SQLITE_TRANSIENT);
    sqlite3_bind_int64(statement, 2, user.id);
    sqlite3_bind_int(statement, 3, user.isBusy);
    sqlite3_bind_int64(statement, 4, user.id);
    sqlite3_step(statement);
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    user.id = (user.id + 7) % users;
  }
  sqlite3_finalize(statement);
}

void update(benchmark::State& state) {
  Statement statement(database(), updateSql);
  User user{.name = "another name of usual length"};
  const Transaction transaction(database());
  for (auto _ : state) {
    Executor executor(statement);
    // Bound in the order of updateSql, so prv_bind finds the indices without a lookup by name.
    executor.bind("@name", user.name).bind("@lastSeen", user.id).bind("@isBusy", user.isBusy);
    executor.bind("@userId", user.id).run();
    user.id = (user.id + 7) % users;
  }
}

void updateByQuery(benchmark::State& state) {
  StatementCache statements(database());
  User user{.name = "another name of usual length"};
  const Transaction transaction(database());
  for (auto _ : state) {
    Query query(statements, updateSql);
    query.bind("@name", user.name).bind("@lastSeen", user.id).bind("@isBusy", user.isBusy);
    query.bind("@userId", user.id).run();
    user.id = (user.id + 7) % users;
  }
}

// The argument is the width of the id range: a single row, or up to 100.
BENCHMARK(selectBySqlite)->Arg(1)->Arg(100);
BENCHMARK(select)->Arg(1)->Arg(100);
BENCHMARK(selectByQuery)->Arg(1)->Arg(100);
BENCHMARK(updateBySqlite);
BENCHMARK(update);
BENCHMARK(updateByQuery);

}  // namespace
}  // namespace yul::db
