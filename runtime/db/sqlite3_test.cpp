/*
 * Follows one library object from set-up to shutdown, twice in one process, and tries to make a
 * second one while it lives. The second pass shows that the end of the first left SQLite ready to
 * be configured again.
 */
#include "runtime/db/sqlite3.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/statement.h"
#include "runtime/db/transaction.h"
#include "testing/captured_log.h"

namespace yul::db {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string errorOfSecond(const Sqlite3::Settings& settings) {
  try {
    Sqlite3 second(settings);
  } catch (const db_error& e) {
    return e.what();
  }
  return "no error";
}

TEST(Sqlite3, IsSetUpOnceAtATime) {
  const Sqlite3::Settings settings{
      .useTempDirectory = true, .tempDirectory = "/tmp", .mmapSizes = Sqlite3::MmapSizes{0, 4096}};
  // At 7 SQLite's own messages reach the log; at 6 they must not.
  for (const int threshold : {7, 6}) {
    testing_support::CapturedLog log(threshold);
    {
      const Sqlite3 library(settings);
      {
        const LargeCache cache;
        EXPECT_GT(library.softHeapLimit(), 1'000'000);
      }
      EXPECT_EQ(library.softHeapLimit(), 65536);
      EXPECT_STREQ(sqlite3_temp_directory, "/tmp");
      // The library is initialised by now, so sqlite3_config refuses the single-thread option.
      EXPECT_EQ(errorOfSecond({}), "yul::db::db_error: Error during configuration");
      // Initialising again succeeds without effect, so the directory check is what throws. The
      // failed object has no shutdown_, and the first one keeps working.
      EXPECT_EQ(errorOfSecond({.useTempDirectory = true, .skipConfiguration = true}),
                "yul::db::db_error: sqlite3 temp dir already set");

      Database database(library, ":memory:", Database::Settings());
      {
        const Transaction transaction(database);
        EXPECT_GT(library.softHeapLimit(), 1'000'000);
      }
      EXPECT_EQ(library.softHeapLimit(), 65536);
      log.clear();
      EXPECT_THROW(Statement(database, "nonsense"), db_error);
      EXPECT_EQ(log.text().find("yul::db::Sqlite3::yul_sqlite_log: near \"nonsense\": syntax error "
                                "(code=1)") != std::string::npos,
                threshold == 7);
    }
    EXPECT_EQ(sqlite3_temp_directory, nullptr);
    EXPECT_THAT(log.text(), HasSubstr("[5] yul::db::Sqlite3: Shutting down.\n"));
  }
}

}  // namespace
}  // namespace yul::db
