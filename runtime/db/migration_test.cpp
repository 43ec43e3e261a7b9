/*
 * Opens real files in temporary folders with lists of scripts, and judges the outcome by the rows
 * found afterwards. The row 'mine', which no script writes, tells a file that was patched or
 * rescued from one that was built anew. The parameterized tests run once for each way of patching,
 * and the last test covers scripts that fail.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "testing/captured_log.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

namespace yul::db {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing_support::CapturedLog;
using testing_support::sqlite;
using testing_support::TempDir;

using Settings = Database::Settings;

// Each script after the first records what it saw: the start version and the branch of #if that
// was taken. The block for version 99 holds no valid SQL, so the patch fails unless it is dropped.
const char* const scripts[] = {
    "",
    "pragma user_version = -1;\n"
    "create table Steps (Step text);\n"
    "reindex;\n vacuum;\nanalyze;\n pragma user_version = 1;\n",
    "pragma user_version = -1;\n"
    "insert into Steps values ('2, from ' || _schema_get_start_version());\n"
    "#if sqlite3.version >= 3.8\n"
    "insert into Steps values ('new');\n"
    "#else\n"
    "insert into Steps values ('old');\n"
    "#endif\n"
    "#if sqlite3.version >= 99\n"
    "no SQL;\n"
    "#endif\n"
    "pragma user_version = 2;\n",
    "pragma user_version = -1;\n"
    "insert into Steps values ('3, from ' || _schema_get_start_version());\n"
    "pragma user_version = 3;\n"};

std::vector<std::string> steps(Database& database) {
  return testing_support::column(database, "select Step from Steps");
}

// Opens and closes the database at once; a test gets the text of the error, or "no error".
std::string errorOfOpening(const fs::path& file, Scripts scripts, const Settings& settings = {}) {
  try {
    Database database(sqlite(), file, scripts, settings);
  } catch (const db_error& e) {
    return e.what();
  }
  return "no error";
}

class MigrationTest : public testing::TestWithParam<Settings> {
 protected:
  // A file at version 1 with a row of its own.
  void makeOldFile() {
    // The first two scripts are the empty one and script 1, hence version 1.
    Database database(sqlite(), file, Scripts(scripts).first(2), GetParam());
    Statement insert(database, "insert into Steps values ('mine')");
    Executor(insert).run();
  }

  // Expects the old contents to be gone: created() is set, and the row 'mine' is missing.
  void expectNew(Scripts scripts) {
    Database database(sqlite(), file, scripts, GetParam());
    EXPECT_TRUE(database.created());
    EXPECT_EQ(database.userVersion(), scripts.size() - 1);
    EXPECT_THAT(steps(database), Not(testing::Contains("mine")));
  }

  const TempDir folder;
  const fs::path file = folder / "data.enc";
};

TEST_P(MigrationTest, RunsTheScriptsThatTheFileLacks) {
  makeOldFile();
  CapturedLog log;
  {
    Database database(sqlite(), file, scripts, GetParam());
    EXPECT_FALSE(database.created());
    EXPECT_EQ(database.userVersion(), 3);
    // Both later scripts report 1, the version at opening, though script 3 runs on a database that
    // is at 2 by then.
    EXPECT_THAT(steps(database), ElementsAre("mine", "2, from 1", "new", "3, from 1"));
  }
  EXPECT_THAT(log.text(), HasSubstr("Running maintenance commands on patched database\n"));
  log.clear();
  Database database(sqlite(), file, scripts, GetParam());
  // A second opening finds the file current and must run no script again, or the rows would be
  // doubled.
  EXPECT_THAT(log.text(),
              AllOf(HasSubstr("is current and schema hash"), Not(HasSubstr("Patching"))));
  EXPECT_THAT(steps(database), ElementsAre("mine", "2, from 1", "new", "3, from 1"));
}

TEST_P(MigrationTest, RebuildsWhatIsNotItsOwn) {
  std::vector<const char*> others(std::begin(scripts), std::end(scripts));
  // Only the text of script 1 differs, so the numbers fit and the hash alone gives the file away.
  others[1] = "create table Steps (Step);pragma user_version = 1;";
  makeOldFile();
  expectNew(others);
  expectNew(scripts);
  // Three scripts make the target 2, and the file is at 3: a downgrade.
  expectNew(Scripts(scripts).first(3));

  Database(sqlite(), file, GetParam()).markForDeletion(false);
  expectNew(scripts);

  // Not a database at all, so there is nothing to rescue.
  std::ofstream(file) << std::string(5000, 'x');
  expectNew(scripts);
}

TEST_P(MigrationTest, KeepsWhatIsLeftOfADamagedFile) {
  makeOldFile();
  {
    Database database(sqlite(), file, GetParam());
    testing_support::run(database, "create index I on Steps (Step)");
  }
  // The table itself stays whole, so its rows can be saved, and the scripts that are lacking still
  // run.
  testing_support::damage(file, GetParam().key, "I");  // which only the copy will read
  Database database(sqlite(), file, scripts, GetParam());
  EXPECT_FALSE(database.created());
  EXPECT_THAT(steps(database), ElementsAre("mine", "2, from 1", "new", "3, from 1"));
}

TEST_P(MigrationTest, LeavesABusyFileAlone) {
  makeOldFile();
  {
    Database other(sqlite(), file, GetParam());
    EXPECT_EQ(steps(other).size(), 1u);
    // Error 5 is SQLITE_BUSY, which must reach the caller without a rescue or a rebuild.
    EXPECT_THAT(errorOfOpening(file, scripts, GetParam()), HasSubstr("error=5"));
    Statement insert(other, "insert into Steps values ('meanwhile')");
    Executor(insert).run();
    const fs::path copy = file.native() + "-new";  // which the other may be building
    std::ofstream{copy};
    // The first list has scripts to run. The second is what the file already has, and would clear
    // away the copy as a leftover if it got past the other's lock.
    for (const Scripts version : {Scripts(scripts), Scripts(scripts).first(2)}) {
      EXPECT_THAT(errorOfOpening(file, version, GetParam()), HasSubstr("error=5"));
      EXPECT_TRUE(fs::exists(copy));
    }
  }
  Database database(sqlite(), file, scripts, GetParam());
  EXPECT_EQ(steps(database).at(1), "meanwhile");
}

// In memory; on disk; on disk because even a small database exceeds 1000 bytes; and on disk after
// a forced failure in memory.
INSTANTIATE_TEST_SUITE_P(, MigrationTest,
                         testing::Values(Settings{}, Settings{.patchInMemory = false},
                                         Settings{.maxSizeToPatchInMemory = 1000, .key = "key"},
                                         Settings{.failInMemoryPatching = true, .key = "key"}));

TEST(Migration, StopsAtScriptsThatFail) {
  const TempDir folder;
  // The outer name comes from prv_patch, which wraps the plain error thrown inside it.
  const std::string head = "yul::db::db_critical_error: yul::db::db_error: ";
  EXPECT_THAT(
      errorOfOpening(folder / "none", {}),
      AllOf(HasSubstr("yul::db::db_error: Patches for "), HasSubstr("has invalid count=0")));
  // One case for each check in prv_applyScript: SQL that fails, a version other than the expected
  // 1, and an #if that can't be read.
  const char* const cases[][2] = {
      {"nonsense",
       "Database patching failed; near \"nonsense\": syntax error, error=1, extended=1"},
      {"pragma user_version = 7", "Database patching failed"},
      {"#if sqlite3.version >= new\n#endif\n", "Database patching failed; invalid version in #if"}};
  for (const auto& [script, error] : cases) {
    const char* const broken[] = {"", script};
    EXPECT_EQ(errorOfOpening(folder / "data.db", broken), head + error);
    Database database(sqlite(), folder / "data.db", scripts, Settings());
    EXPECT_EQ(steps(database).size(), 3u) << "the next version of the program mends it";
  }
  EXPECT_EQ(errorOfOpening(folder / "data.db", scripts, {.simulateError = true}),
            "yul::db::db_critical_error: simulated database error");
}

}  // namespace
}  // namespace yul::db
