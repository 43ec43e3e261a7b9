#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct sqlite3_stmt;

namespace yul::db {

class Database;

// An SQL statement, prepared once and run any number of times, each time by one Executor. All its
// parameters have names: "select Name from Users where UserId = @userId". The database outlives it.
class Statement {
 public:
  Statement(Database& database, const char* sql);  // throws db_error
  Statement(Database& database, const std::string& sql) : Statement(database, sql.c_str()) {}
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  int parameterIndex(std::string_view name) const;  // from 1; throws db_name_error
  const char* sql() const;

 private:
  friend class Executor;

  struct Finalize {
    void operator()(sqlite3_stmt* handle) const noexcept;
  };
  struct Parameter {
    std::string name;
    bool bound = false;  // by the executor at work
  };

  Database& database_;
  std::unique_ptr<sqlite3_stmt, Finalize> handle_;
  std::vector<Parameter> parameters_;
};

// Text as a part of a pattern for "like @pattern escape '\'".
std::string escapeLike(std::string_view text);

}  // namespace yul::db
