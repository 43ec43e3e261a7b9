#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <map>
#include <vector>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/replacement.h"
#include "runtime/db/sqlite3.h"
#include "runtime/log/log.h"

namespace yul::db {
namespace {

constexpr int cacheKiB = 32 << 10;  // encrypted pages take long to be written and read again
constexpr auto lowest = std::numeric_limits<std::int64_t>::min();
constexpr auto highest = std::numeric_limits<std::int64_t>::max();

// An encrypted page that doesn't match its checksum is an SQLITE_ERROR for whoever asks next.
bool isDamage(int result, bool isEncrypted) {
  return isCritical(result) || (isEncrypted && (result & 0xff) == SQLITE_ERROR);
}

struct Finalize {
  void operator()(sqlite3_stmt* handle) const noexcept { sqlite3_finalize(handle); }
};
using Handle = std::unique_ptr<sqlite3_stmt, Finalize>;

std::string identifier(const std::string& name) { return '"' + name + '"'; }

std::vector<std::string> column(Database& database, const std::string& sql, int index = 0) {
  std::vector<std::string> values;
  Statement statement(database, sql);
  Executor rows(statement);
  while (rows.nextRow()) {
    std::optional<std::string> value;
    for (int i = 0; i <= index; ++i) rows >> value;
    values.push_back(value.value_or(""));
  }
  rows.expectDone();
  return values;
}

// Copies what can be read of a table from a damaged file into a new one.
class TableCopy {
 public:
  TableCopy(sqlite3* damaged, bool isEncrypted, Database& target, const std::string& table)
      : damaged_(damaged), isEncrypted_(isEncrypted), target_(target), table_(identifier(table)) {
    std::string columns = "rowid", parameters = "?";
    for (const auto& name : column(target, "pragma table_info(" + table_ + ")", 1)) {
      columns += ", " + identifier(name);
      parameters += ", ?";
      ++columnCount_;
    }
    const std::string rows = "select " + columns + " from " + table_ +
                             " not indexed where rowid > ?1 and rowid <= ?2 order by rowid";
    ahead_ = prv_prepare(rows);
    back_ = prv_prepare(rows + " desc");
    sqlite3_stmt* insert = nullptr;
    const std::string sql =
        "insert or ignore into " + table_ + " (" + columns + ") values (" + parameters + ")";
    prv_expect(SQLITE_OK,
               sqlite3_prepare_v2(target.connection(), sql.c_str(), -1, &insert, nullptr));
    insert_.reset(insert);
  }

  // False: its first row is lost. Then those that the scripts have made stay.
  bool run() {
    if (!ahead_ || !back_) return false;
    const bool hasFirst = prv_canRead(lowest);
    if (hasFirst) {
      Statement clear(target_, "delete from " + table_);
      Executor(clear).run();
    }
    // Behind a row that can't be read, ever wider leaps find one that can; from there it goes back.
    for (std::int64_t last = lowest; !prv_copy(ahead_.get(), last, highest, &last);) {
      YUL_LOG(2) << target_ << ": Rows of " << table_ << " are lost";
      const std::int64_t start = std::max<std::int64_t>(last, 0);
      std::int64_t leap = 1;
      while (leap < highest - start && !prv_canRead(start + leap)) {
        leap = leap > highest / 2 ? highest : leap + leap / 4 + 1;
      }
      const std::int64_t behind = leap < highest - start ? start + leap : highest;
      prv_copy(back_.get(), last, behind);
      if (behind == highest) break;
      last = behind;
    }
    return hasFirst;
  }

 private:
  // Null: the damaged file doesn't know the table any more.
  Handle prv_prepare(const std::string& sql) const {
    sqlite3_stmt* statement = nullptr;
    const int result = sqlite3_prepare_v2(damaged_, sql.c_str(), -1, &statement, nullptr);
    if (result && !isDamage(result, true)) throw db_error(damaged_, "Can't read " + table_);
    return Handle(statement);
  }

  int prv_step(sqlite3_stmt* rows) const {
    const int result = sqlite3_step(rows);
    if (result == SQLITE_ROW || result == SQLITE_DONE || isDamage(result, isEncrypted_)) {
      return result;
    }
    throw db_error(damaged_, "Can't read " + table_);
  }

  void prv_expect(int expected, int result) const {
    if (result != expected) throw db_error(target_.connection(), "Can't save " + table_);
  }

  // Whether a row follows that can be read, or none.
  bool prv_canRead(std::int64_t after) const {
    sqlite3_reset(ahead_.get());
    sqlite3_bind_int64(ahead_.get(), 1, after);
    sqlite3_bind_int64(ahead_.get(), 2, highest);
    const int result = prv_step(ahead_.get());
    sqlite3_reset(ahead_.get());  // or an error would stay for all further pages
    return result == SQLITE_ROW || result == SQLITE_DONE;
  }

  // Copies the rows after one number, up to another. False: it ends at one that can't be read.
  bool prv_copy(sqlite3_stmt* rows, std::int64_t after, std::int64_t upTo,
                std::int64_t* last = nullptr) const {
    sqlite3_reset(rows);
    sqlite3_bind_int64(rows, 1, after);
    sqlite3_bind_int64(rows, 2, upTo);
    int result;
    while ((result = prv_step(rows)) == SQLITE_ROW) {
      for (int i = 0; i <= columnCount_; ++i) {
        prv_expect(SQLITE_OK,
                   sqlite3_bind_value(insert_.get(), i + 1, sqlite3_column_value(rows, i)));
      }
      prv_expect(SQLITE_DONE, sqlite3_step(insert_.get()));
      sqlite3_reset(insert_.get());
      if (last) *last = std::max<std::int64_t>(*last, sqlite3_column_int64(rows, 0));
    }
    sqlite3_reset(rows);
    return result == SQLITE_DONE;
  }

  sqlite3* const damaged_;
  const bool isEncrypted_;
  Database& target_;
  const std::string table_;
  int columnCount_ = 0;
  Handle ahead_, back_, insert_;
};

// What refers to a lost row fares as if that had been deleted.
void removeOrphans(Database& database) {
  struct Orphan {
    std::string table;
    std::int64_t row, key;
  };
  std::map<std::pair<std::string, std::int64_t>, Statement> cures;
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
      auto cure = cures.find({table, key});
      if (cure == cures.end()) {
        std::string sql = "delete from " + identifier(table);
        Statement keys(database, "pragma foreign_key_list(" + identifier(table) + ")");
        Executor columns(keys);
        while (columns.nextRow()) {
          std::int64_t id, part;
          std::string parent, from, onUpdate, onDelete;
          std::optional<std::string> to;
          columns >> id >> part >> parent >> from >> to >> onUpdate >> onDelete;
          if (id == key && onDelete == "SET NULL") {
            sql = "update " + identifier(table) + " set " + identifier(from) + " = null";
          }
        }
        columns.expectDone();
        cure = cures.try_emplace({table, key}, database, sql + " where rowid = @row").first;
      }
      Executor(cure->second).bind("@row", row).run();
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
  for (const auto& table : column(*this,
                                  "select name from sqlite_master where type = 'table'"
                                  " and name != '_schema_' order by rowid")) {
    const auto& vital = settings.vitalTables;
    if (!TableCopy(damaged.get(), !key.empty(), *this, table).run() &&
        std::find(vital.begin(), vital.end(), table) != vital.end()) {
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
