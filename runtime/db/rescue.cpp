#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/query.h"
#include "runtime/db/replacement.h"
#include "runtime/db/sqlite3.h"
#include "runtime/log/log.h"

namespace yul::db {
namespace {

constexpr int cacheKiB = 32 << 10;  // encrypted pages take long to be written and read again
constexpr auto highest = std::numeric_limits<std::int64_t>::max();

// An encrypted page that doesn't match its checksum is an SQLITE_ERROR for whoever asks next.
bool isDamage(int result, bool isEncrypted) {
  return isCritical(result) || (isEncrypted && (result & 0xff) == SQLITE_ERROR);
}

struct Finalize {
  void operator()(sqlite3_stmt* handle) const noexcept { sqlite3_finalize(handle); }
};

// Copies what can be read of a table from a damaged file into a new one. False: its first row is
// lost. Then those that the scripts have made stay.
bool copyTable(sqlite3* damaged, bool isEncrypted, Database& target, const std::string& table) {
  const auto prepare = [&](sqlite3* connection, const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    const int result = sqlite3_prepare_v2(connection, sql.c_str(), -1, &statement, nullptr);
    if (result && !(connection == damaged && isDamage(result, true))) {
      throw db_error(connection, "Can't save " + table);
    }
    return std::unique_ptr<sqlite3_stmt, Finalize>(statement);
  };
  const auto from = prepare(
      damaged, "select rowid, * from " + table + " not indexed where rowid >= ? order by rowid");
  sqlite3_stmt* const rows = from.get();
  if (!rows) return false;  // the damaged file doesn't know the table any more
  const int count = sqlite3_column_count(rows);
  std::string columns = "rowid", values = "?";
  for (int i = 1; i < count; ++i) {
    columns += std::string(", ") + sqlite3_column_name(rows, i);
    values += ", ?";
  }
  const auto to = prepare(target.connection(), "insert or ignore into " + table + " (" + columns +
                                                   ") values (" + values + ")");

  const auto read = [&] {
    const int result = sqlite3_step(rows);
    if (result == SQLITE_ROW || result == SQLITE_DONE) return result;
    if (isDamage(result, isEncrypted)) return SQLITE_CORRUPT;
    throw db_error(damaged, "Can't read " + table);
  };
  const auto readFrom = [&](std::int64_t row) {
    sqlite3_reset(rows);  // or an error would stay for all further pages
    sqlite3_bind_int64(rows, 1, row);
    return read();
  };
  int result = readFrom(std::numeric_limits<std::int64_t>::min());
  const bool hasFirst = result != SQLITE_CORRUPT;
  if (hasFirst) {
    Statement clear(target, "delete from " + table);
    Executor(clear).run();
  }
  for (std::int64_t last = 0;;) {
    for (; result == SQLITE_ROW; result = read()) {
      for (int i = 0; i < count; ++i) {
        sqlite3_bind_value(to.get(), i + 1, sqlite3_column_value(rows, i));
      }
      sqlite3_step(to.get());
      if (sqlite3_reset(to.get())) throw db_error(target.connection(), "Can't save " + table);
      last = std::max<std::int64_t>(last, sqlite3_column_int64(rows, 0));
    }
    if (result == SQLITE_DONE) return hasFirst;

    // Ever wider leaps lead to a row behind the damage, and halves of the last one to the first.
    YUL_LOG(2) << target << ": Rows of " << table << " are lost";
    std::int64_t lost = last, found = last, leap = 1;
    do {
      if (leap > highest - found) return hasFirst;
      lost = std::exchange(found, found + leap);
      leap += leap / 4 + 1;
    } while (readFrom(found) == SQLITE_CORRUPT);
    while (found - lost > 1) {
      const std::int64_t middle = lost + (found - lost) / 2;
      (readFrom(middle) == SQLITE_CORRUPT ? lost : found) = middle;
    }
    result = readFrom(last = found);
  }
}

// What refers to a lost row fares as if that had been deleted.
void removeOrphans(Database& database) {
  struct Orphan {
    std::string table;
    std::int64_t row, key;
  };
  for (std::vector<Orphan> orphans;; orphans.clear()) {
    {
      Statement check(database, "pragma foreign_key_check");
      Executor rows(check);
      while (rows.nextRow()) {
        auto& orphan = orphans.emplace_back();
        std::string parent;
        rows >> orphan.table >> orphan.row >> parent >> orphan.key;
      }
      rows.expectDone();
    }
    if (orphans.empty()) return;
    for (const auto& [table, row, key] : orphans) {
      std::string cure = "delete from " + table;
      Statement keys(database, "pragma foreign_key_list(" + table + ")");
      Executor columns(keys);
      while (columns.nextRow()) {
        std::int64_t id, part;
        std::string parent, from, onUpdate, onDelete;
        std::optional<std::string> to;
        columns >> id >> part >> parent >> from >> to >> onUpdate >> onDelete;
        if (id == key && onDelete == "SET NULL")
          cure = "update " + table + " set " + from + " = null";
      }
      columns.expectDone();
      Statement statement(database, cure + " where rowid = @row");
      Executor(statement).bind("@row", row).run();
    }
  }
}

}  // namespace

bool Database::prv_rescue(Scripts scripts, const Settings& settings) {
  const bool moves = prv_isToMove();
  const std::filesystem::path file = moves ? requestedFile_ : file_;
  const std::string key = moves ? "" : settings.key;
  prv_connect(file, key);
  const auto readSchema = [&] {
    const int result =
        sqlite3_exec(connection(), "select count(*) from sqlite_master", nullptr, nullptr, nullptr);
    if (result && !isDamage(result, !key.empty())) {
      throw db_error(connection(), "Can't read the schema");
    }
    return result == SQLITE_OK;
  };
  if (!readSchema()) {
    prv_pragma("writable_schema", "1");  // and SQLite takes what comes before the damage
    readSchema();
  }
  prv_configure(settings);
  prv_lock();

  const std::int64_t version = userVersion();
  const auto isOwn = [&] {
    if (version <= 0 || version >= static_cast<std::int64_t>(scripts.size())) return false;
    try {
      return prv_storedHash() == schemaHash(scripts.first(version + 1));
    } catch (const db_error&) {
      return true;  // the damage may be there
    }
  };
  const bool isSaved = isOwn();
  unlink(damageMark(file).c_str());  // nobody has to try this twice for one alarm
  if (!isSaved) return false;

  YUL_LOG(2) << *this << ": Saving what can be read of database file=" << file;
  const LargeCache cache(cacheKiB << 10);
  Replacement replacement(file);
  const detail::Connection damaged = std::move(connection_);
  prv_open(replacement.path(), key);
  prv_pragma("journal_mode", "off");
  prv_pragma("synchronous", "off");  // the replacement is synchronised at its end
  prv_pragma("cache_size", std::to_string(-cacheKiB));
  prv_createSchema(scripts.first(version + 1), settings);
  prv_pragma("foreign_keys", "0");
  // The rows come with what triggers have made of them.
  sqlite3_db_config(connection(), SQLITE_DBCONFIG_ENABLE_TRIGGER, 0, nullptr);

  prv_execute("begin");
  const auto tables = [&] {
    StatementCache statements(*this);
    return Query(statements,
                 "select name from sqlite_master where type = 'table' and name != '_schema_'"
                 " order by rowid")
        .column<std::string>();
  }();
  for (const auto& table : tables) {
    const auto& vital = settings.vitalTables;
    if (!copyTable(damaged.get(), !key.empty(), *this, table) &&
        std::ranges::find(vital, table) != vital.end()) {
      YUL_LOG(2) << *this << ": Without the first row of " << table << " the rest is of no use";
      connection_.reset();
      return false;
    }
  }
  removeOrphans(*this);
  prv_execute(settings.afterRescue);
  prv_execute("commit");
  connection_.reset();
  replacement.commit();
  return true;
}

}  // namespace yul::db
