#include "testing/sqlite.h"

#include <sqlite3.h>

#include "runtime/db/database.h"

namespace testing_support {

const yul::db::Sqlite3& sqlite() {
  static const yul::db::Sqlite3 library{{}};
  static const bool quick = [] {
    const yul::db::Database database(library, ":memory:", yul::db::Database::Settings());
    return sqlite3_exec(database.connection(), "pragma cipher_default_kdf_iter = 1", nullptr,
                        nullptr, nullptr) == SQLITE_OK;
  }();
  static_cast<void>(quick);
  return library;
}

}  // namespace testing_support
