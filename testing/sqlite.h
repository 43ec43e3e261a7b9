#pragma once

#include "runtime/db/sqlite3.h"

namespace testing_support {

// The SQLite library of the test program. It derives keys in no time.
const yul::db::Sqlite3& sqlite();

}  // namespace testing_support
