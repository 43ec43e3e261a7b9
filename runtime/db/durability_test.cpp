#include <gtest/gtest.h>

#include <csignal>
#include <fstream>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "testing/child.h"
#include "testing/disk_faults.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

// Memory that was freed is soon used again: a small process has a copy of itself quickly.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=4"; }

// What was committed survives whatever stops the program while it changes a file's schema, moves it
// to an encrypted one or replaces a damaged one: here this happens at every single call that makes,
// writes, cuts or removes a file.
namespace yul::db {
namespace {

namespace fs = std::filesystem;
using testing_support::Child;
using testing_support::DiskFault;
using testing_support::sqlite;
using testing_support::TempDir;

constexpr int chats = 300;

const char* const scripts[] = {
    "",
    "pragma user_version = -1;\n"
    "create table Chats (ChatId integer primary key, Subject text not null);\n"
    "create index ChatsBySubject on Chats (Subject);\n"
    "pragma user_version = 1;\n",
    "pragma user_version = -1;\n"
    "create table Messages (ChatId integer not null references Chats, Content text not null);\n"
    "insert into Messages select ChatId, 'About ' || Subject from Chats;\n"
    "pragma user_version = 2;\n",
    "pragma user_version = -1;\n"
    "update Chats set Subject = substr(Subject, 2);\n"
    "pragma user_version = 3;\n"};

struct Start {
  const char* name;
  const char* firstKey;  // of the file that is there
  const char* key;       // of the program that upgrades it
  bool inMemory;
  bool upToDate = false;     // only the key is new
  bool interrupted = false;  // the file was left in the middle of a transaction
  bool damaged = false;      // an index was found so

  Database::Settings settings() const { return {.patchInMemory = inMemory, .key = key}; }
};

void makeFile(const fs::path& file, const Start& start) {
  const auto open = [&] {
    return std::make_unique<Database>(sqlite(), file, Scripts(scripts).first(2),
                                      Database::Settings{.key = start.firstKey});
  };
  {
    const auto database = open();
    Statement insert(*database, "insert into Chats (Subject) values (@subject)");
    Transaction transaction(*database);
    for (int i = 0; i < chats; ++i) {
      Executor(insert).bind("@subject", "-" + std::string(100, '.') + std::to_string(i)).run();
    }
    transaction.commit();
  }
  if (start.upToDate) Database(sqlite(), file, scripts, {.key = start.firstKey});
  if (start.damaged) {
    testing_support::damage(file, start.firstKey, "ChatsBySubject");
    std::ofstream(damageMark(file));
  }
  if (!start.interrupted) return;
  Child([&] {
    const auto database = open();
    for (const char* sql : {"pragma cache_size = 1", "begin", "delete from Chats"}) {
      Statement statement(*database, sql);
      Executor(statement).run();
    }
    return raise(SIGKILL);
  }).wait();
  ASSERT_GT(fs::file_size(file.native() + "-journal"), 0u);
}

void expectAllData(const fs::path& file, const Start& start) {
  Database database(sqlite(), file, scripts, {.key = start.key});
  EXPECT_FALSE(database.created());
  Statement statement(
      database,
      "select count(*), sum(Subject like '.%'), sum(Content = 'About -' || Subject) "
      "from Chats join Messages using (ChatId)");
  Executor executor(statement);
  executor.expectRow();
  int joined, cut, matching;
  executor >> joined >> cut >> matching;
  EXPECT_EQ(joined, chats);
  EXPECT_EQ(cut, chats);
  EXPECT_EQ(matching, chats);
  Statement check(database, "pragma integrity_check");
  Executor result(check);
  result.expectRow();
  EXPECT_EQ(result.getString(), "ok");
}

class Durability : public testing::TestWithParam<std::tuple<Start, DiskFault>> {};

TEST_P(Durability, KeepsAllDataWheneverAnUpgradeStops) {
  const Start start = std::get<0>(GetParam());
  const DiskFault fault = std::get<1>(GetParam());
  if (fault == DiskFault::NoMemory && *start.key) {
    GTEST_SKIP() << "SQLCipher itself may crash without memory for its key";
  }
  log::setThreshold(0);
  setenv("TMPDIR", "/dev/shm", 1);  // thousands of synchronised writes take their time on a disk
  const TempDir folder;
  fs::create_directory(folder / "first");
  makeFile(folder / "first/chats.db", start);

  // Answers how many calls there were in all, when none of them was the one.
  const auto upgradeUntil = [&](int call) {
    SCOPED_TRACE("until call " + std::to_string(call));
    fs::copy(folder / "first", folder / "next");
    const fs::path file = folder / "next/chats.db";
    const int calls = testing_support::withDiskFault(fault, call, [&] {
      try {
        Database(sqlite(), file, scripts, start.settings());
      } catch (const db_critical_error& e) {
        EXPECT_FALSE(e.blamesFile()) << "its owner would delete the file: " << e.what();
      }
    });
    expectAllData(file, start);
    EXPECT_LE(std::distance(fs::directory_iterator(folder / "next"), {}), 2) << "leftovers";
    fs::remove_all(folder / "next");
    return calls;
  };

  const int calls = upgradeUntil(std::numeric_limits<int>::max());
  ASSERT_GT(calls, 3);
  // All calls of a kind are alike in the long middle, so that fewer of them do.
  for (int call = 0; call < calls && !HasFailure(); call += 1 + std::min(call, calls - call) / 2) {
    upgradeUntil(call);
  }
}

constexpr const char* faultNames[] = {"Killed", "DiskFull", "NoDescriptors", "Unreadable",
                                      "NoMemory"};

INSTANTIATE_TEST_SUITE_P(
    , Durability,
    testing::Combine(
        testing::Values(Start{"PlainInMemory", "", "", true}, Start{"PlainOnDisk", "", "", false},
                        Start{"EncryptedInMemory", "key", "key", true},
                        Start{"EncryptedOnDisk", "key", "key", false},
                        Start{"ToBeEncrypted", "", "key", true, true},
                        Start{"Damaged", "", "", true, false, false, true},
                        Start{"DamagedEncrypted", "key", "key", false, false, false, true},
                        Start{"DamagedToBeEncrypted", "", "key", true, false, false, true},
                        Start{"Interrupted", "", "", false, false, true},
                        Start{"InterruptedToBeEncrypted", "", "key", true, false, true}),
        testing::Values(DiskFault::Kill, DiskFault::DiskFull, DiskFault::NoDescriptors,
                        DiskFault::Unreadable, DiskFault::NoMemory)),
    [](const auto& info) {
      return std::string(std::get<0>(info.param).name) +
             faultNames[static_cast<int>(std::get<1>(info.param))];
    });

}  // namespace
}  // namespace yul::db
