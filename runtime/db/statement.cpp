/*
 * Compiles SQL text into a statement handle and keeps a table of its parameter names, by which a
 * name is turned into the index SQLite binds to. The constructor refuses parameters without a
 * proper name, so each entry in the table has one. A separate function escapes text for LIKE
 * patterns.
 */
#include "runtime/db/statement.h"

#include <sqlite3.h>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/log/log.h"

namespace yul::db {

void Statement::Finalize::operator()(sqlite3_stmt* handle) const noexcept {
  sqlite3_finalize(handle);
}

Statement::Statement(Database& database, const char* sql) : database_(database) {
  sqlite3* const connection = database.connection();
  sqlite3_stmt* handle = nullptr;
  const int result = sqlite3_prepare_v2(connection, sql, -1, &handle, nullptr);
  // Owned before the check, so a throw from here on finalizes it. Blank text or a mere comment
  // gives no error but a null handle, with a parameter count of 0.
  handle_.reset(handle);
  if (result) {
    YUL_LOG(2) << "yul::db::Statement: Error preparing statement: " << database.errorMessage()
               << "; statement was:\n"
               << sql;
    throwError(result, connection, database.file(), "Error preparing statement");
  }

  const int count = sqlite3_bind_parameter_count(handle);
  parameters_.reserve(count);
  for (int i = 1; i <= count; ++i) {
    const char* name = sqlite3_bind_parameter_name(handle, i);
    // SQLite numbers from 1 and gives null for a plain "?"; entry i - 1 of the table belongs to
    // index i.
    if (!name) {
      YUL_LOG(2) << "yul::db::Statement: Encountered anonymous parameter at index " << i
                 << "; anonymous parameters are not allowed.";
      throw db_error("Anonymous parameter found");
    }
    if (!*name) {
      YUL_LOG(2) << "yul::db::Statement: Encountered invalid empty parameter name at index " << i;
      throw db_error("Invalid empty parameter name found");
    }
    if (*name == '?') {
      YUL_LOG(2) << "yul::db::Statement: Encountered numbered parameter at index " << i
                 << " with number=" << name << "; numbered parameters are not allowed.";
      throw db_error("Numbered parameter found");
    }
    parameters_.push_back({name});
  }
}

int Statement::parameterIndex(std::string_view name) const {
  // The name has to include its prefix: "@userId" matches, "userId" doesn't.
  for (std::size_t i = 0; i < parameters_.size(); ++i) {
    if (parameters_[i].name == name) return static_cast<int>(i) + 1;
  }
  YUL_LOG(2) << "yul::db::Statement: Unknown parameter \"" << name << '"';
  throw db_name_error(std::string(name));
}

const char* Statement::sql() const {
  return handle_ ? sqlite3_sql(handle_.get()) : "<null statement>";  // the text held no SQL
}

std::string escapeLike(std::string_view text) {
  std::string escaped;
  escaped.reserve(text.size());
  for (const char c : text) {
    if (c == '%' || c == '_' || c == '\\') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

}  // namespace yul::db
