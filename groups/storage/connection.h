#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "groups/common/profiler.h"
#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/query.h"
#include "runtime/log/log.h"

namespace kgx::database {

inline constexpr char managerName[] = "KGX::database::DatabaseManager";

// The connection to the groups database, on which the stores of the database manager run their
// statements: Query(db_, "select …").
class Connection {
 public:
  // Opens or creates the file and brings it up to date; throws yul::db::db_critical_error.
  Connection(const yul::db::Sqlite3& sqlite, const std::filesystem::path& file,
             yul::db::Database::Settings settings);

  // These throw yul::db::db_error while there is no file, after a restart that failed.
  yul::db::Database& database() const;  // for transactions
  operator yul::db::StatementCache&() const;
  Connection& connection() { return *this; }

 protected:
  ~Connection() = default;
  void prv_open();
  void prv_close();

  utils::ServiceProfiler profiler_{"DatabaseManager"};

 private:
  const yul::db::Sqlite3& sqlite_;
  const std::filesystem::path file_;
  yul::db::Database::Settings settings_;
  std::unique_ptr<yul::db::Database> database_;
  std::unique_ptr<yul::db::StatementCache> statements_;
};

// A level of the log, and the class whose line it is.
struct Level {
  constexpr Level(int level, const char* logName = managerName) : level(level), logName(logName) {}

  int level;
  const char* logName;
};

// How a failure of the database is logged: the level, and the text before that of the error.
template <class... Pieces>
class Failure {
 public:
  explicit Failure(Level level, const Pieces&... pieces) : level_(level), pieces_(pieces...) {}

  void log(const yul::db::db_error& error) const {
    if (!yul::log::passes(level_.level)) return;
    yul::log::Line line(level_.level);
    line << level_.logName;
    std::apply([&](const auto&... piece) { (line << ... << piece); }, pieces_);
    line << error.what();
  }

 private:
  const Level level_;
  const std::tuple<const Pieces&...> pieces_;
};

// The answer of the body, or the other one when the database failed.
template <class Answer, class... Pieces, class Body>
Answer orElse(Answer otherwise, const Failure<Pieces...>& failure, Body&& body) {
  try {
    return body();
  } catch (const yul::db::db_error& error) {
    failure.log(error);
    return otherwise;
  }
}

// Whether the body ran without a failure of the database.
template <class... Pieces, class Body>
bool succeeds(const Failure<Pieces...>& failure, Body&& body) {
  return orElse(false, failure, [&] {
    body();
    return true;
  });
}

// Has the reader read each row. One that it can't read is logged, and never stops a list.
template <class... Pieces, class Reader>
void forEachRow(yul::db::Query& rows, const Failure<Pieces...>& failure, Reader&& read) {
  while (rows.next()) succeeds(failure, read);
}

// The texts in their order, each once.
std::vector<std::string> distinct(const std::vector<std::string>& texts);

// What the reader makes of the first row, if there is one.
template <class Reader>
auto firstRow(yul::db::Query& row, Reader&& read) {
  return row.next() ? std::optional(read(row)) : std::nullopt;
}

// Answers whether something worked, and logs it when not.
template <class... Pieces>
bool check(bool worked, int level, const Pieces&... pieces) {
  if (!worked && yul::log::passes(level)) {
    yul::log::Line line(level);
    ((line << managerName) << ... << pieces);
  }
  return worked;
}

}  // namespace kgx::database
