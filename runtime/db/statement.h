#pragma once

#include <iosfwd>
#include <string>
#include <string_view>

struct sqlite3_stmt;

namespace yul::db {

class Database;

// An SQL statement, prepared once and run any number of times, each time by one Executor. All its
// parameters have names: "select Name from Users where UserId = @userId". The database outlives it.
class Statement {
 public:
  Statement(Database& database, const char* sql);  // throws db_error
  Statement(Database& database, const std::string& sql) : Statement(database, sql.c_str()) {}
  ~Statement();
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  int parameterIndex(const char* name) const;  // from 1; throws db_name_error
  int parameterCount() const { return parameterCount_; }
  const char* sql() const;

 private:
  friend class Executor;

  Database& database_;
  sqlite3_stmt* handle_ = nullptr;
  int parameterCount_ = 0;
};

std::ostream& operator<<(std::ostream& out, const Statement&);

// Text as a part of a pattern for "like @pattern escape '\'".
std::string escapeLike(std::string_view text);

}  // namespace yul::db
