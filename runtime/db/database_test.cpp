/*
 * Opens real database files in a temporary folder, closes them by leaving a scope, and checks what
 * the next opening, the file names or the raw bytes then show. Because a Database does much of its
 * work in its constructor and destructor, the braces around one are part of the test. The program
 * defines sqlite3_open_v2 itself and passes the call on, so that a connection starts with a
 * setting that Database has to change.
 */
#include "runtime/db/database.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <fstream>

#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/transaction.h"
#include "testing/captured_log.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

// A library that leaves deleted rows in the file unless it is told otherwise, as not all do.
extern "C" int sqlite3_open_v2(const char* file, sqlite3** opened, int flags, const char* vfs) {
  // RTLD_NEXT finds the definition after this one in the search order, the library's own; a plain
  // call by name would end in this function again.
  static const auto open =
      reinterpret_cast<decltype(&sqlite3_open_v2)>(dlsym(RTLD_NEXT, "sqlite3_open_v2"));
  const int result = open(file, opened, flags, vfs);
  // Runs before the caller gets the connection, so that what Database sets later wins.
  // OverwritesWhatIsDeleted thus can't pass just because of the library's default.
  sqlite3_exec(*opened, "pragma secure_delete = 0", nullptr, nullptr, nullptr);
  return result;
}

namespace yul::db {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing_support::CapturedLog;
using testing_support::run;
using testing_support::sqlite;
using testing_support::TempDir;

using Settings = Database::Settings;

std::string read(Database& database, const char* sql) {
  return testing_support::column(database, sql).at(0);
}

std::string content(const fs::path& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

// Sorted, because a directory_iterator promises no order while ElementsAre compares one. Empty
// files are left out, so the lists speak only of files with content.
std::vector<std::string> names(const fs::path& folder) {
  std::vector<std::string> names;
  for (const auto& entry : fs::directory_iterator(folder)) {
    if (entry.file_size()) names.push_back(entry.path().filename());
  }
  std::sort(names.begin(), names.end());
  return names;
}

TEST(Database, WithAKeyIsUnreadableForOthers) {
  const TempDir folder;
  CapturedLog log(8);
  // The length is given because the key has a zero byte inside, at which a plain C string would
  // end: 1 + 6 + 1 + 3 = 11 bytes.
  const std::string key("\1secret\0key", 11);
  {
    Database database(sqlite(), folder / "data.db", Settings{.key = key});
    EXPECT_EQ(database.file(), folder / "data.enc");
    EXPECT_TRUE(database.created());
    run(database, "create table Words (Word text)");
    run(database, "insert into Words values ('hello')");
    database.analyze();
  }
  EXPECT_THAT(content(folder / "data.enc"), Not(HasSubstr("hello")));
  EXPECT_THAT(content(folder / "data.enc"), Not(HasSubstr("SQLite")));
  // No key, and a part of the right one. Opening and first read share the try block, as either may
  // be what fails.
  for (const char* wrong : {"", "secret"}) {
    try {
      Database database(sqlite(), folder / "data.enc", Settings{.key = wrong});
      read(database, "select Word from Words");
      ADD_FAILURE() << "opened with the key " << wrong;
    } catch (const db_error& e) {
      EXPECT_EQ(e.code, 26) << e.what();
    }
  }
  Database database(sqlite(), folder / "data", Settings{.key = key});
  EXPECT_FALSE(database.created());
  EXPECT_EQ(read(database, "select Word from Words"), "hello");
  EXPECT_THAT(log.text(), Not(HasSubstr("secret")));
  EXPECT_THAT(log.text(), Not(HasSubstr("AXNlY3JldABrZXk"))) << "in Base64";
}

TEST(Database, OverwritesWhatIsDeleted) {
  const TempDir folder;
  Database database(sqlite(), folder / "data.db", Settings());
  run(database, "create table Words (Word text)");
  run(database, "insert into Words values ('hello')");
  // Shows that the row does reach the file in readable form; otherwise the last check would hold
  // without any overwriting.
  EXPECT_THAT(content(folder / "data.db"), HasSubstr("hello"));
  run(database, "delete from Words");
  EXPECT_THAT(content(folder / "data.db"), Not(HasSubstr("hello")));
}

TEST(Database, LocksItsFileWhenItIsPrivate) {
  const TempDir folder;
  // The second round finds the file of the first, hence "if not exists". The connection closes at
  // the end of a round and gives up its lock.
  for (const bool privateUse : {true, false}) {
    Database first(sqlite(), folder / "data.db", Settings{.privateUse = privateUse});
    run(first, "create table if not exists Words (Word text)");
    run(first, "insert into Words values ('hello')");
    const auto useToo = [&] {
      Database second(sqlite(), folder / "data.db", Settings{.privateUse = false});
      run(second, "insert into Words values ('and me')");
    };
    if (privateUse) {
      try {
        useToo();
        ADD_FAILURE() << "two used a private file";
      } catch (const db_critical_error& e) {
        // 5 is SQLITE_BUSY. The file must not be blamed for it, or a handler could delete one that
        // is in use.
        EXPECT_EQ(e.primaryCode(), 5) << e.what();
        EXPECT_FALSE(e.blamesFile());
      }
    } else {
      useToo();
    }
  }
}

TEST(Database, MovesIntoAnEncryptedFile) {
  const TempDir folder;
  const auto make = [&](const char* name, const char* word, const char* key) {
    Database database(sqlite(), folder / name, Settings{.key = key});
    run(database, "create table Words (Word text)");
    Statement insert(database, "insert into Words values (@word)");
    Executor(insert).bind("@word", word).run();
    run(database,
        "create table _schema_ as select 'da39a3ee5e6b4b0d3255bfef95601890afd80709' as hash");
  };
  const char* const scripts[] = {""};
  const auto open = [&] {
    return Database(sqlite(), folder / "data.db", scripts, Settings{.key = "key"});
  };

  make("data.db", "moved", "");
  // Neither leftover may get in the way: the empty data.enc must not pass for a finished move, and
  // data.db-new must be gone afterwards, which names() can show because it has content.
  std::ofstream(folder / "data.enc");  // as an interrupted move of old left it
  std::ofstream(folder / "data.db-new") << "half a replacement, not encrypted";
  {
    CapturedLog log;
    Database database = open();
    EXPECT_EQ(read(database, "select Word from Words"), "moved");
    EXPECT_THAT(log.text(),
                HasSubstr("[5] yul::db::Database: Migrating \"data.db\" to \"data.enc\"\n"));
    EXPECT_THAT(log.text(), HasSubstr(": Finished migrating \"data.db\" to \"data.enc\"\n"));
  }
  EXPECT_THAT(names(folder.path()), ElementsAre("data.enc"));

  make("data.db", "of no use any more", "");
  Database database = open();
  EXPECT_EQ(read(database, "select Word from Words"), "moved");
  EXPECT_THAT(names(folder.path()), ElementsAre("data.enc"));
}

// Neither a start without the key nor one with another key costs what can still be read.
TEST(Database, KeepsWhatWasWrittenWithoutItsKey) {
  const TempDir folder;
  const char* const scripts[] = {"", "create table Words (Word text);pragma user_version = 1;"};
  // One start of a program: opens with the key, adds a word and answers all words now in that
  // database. The connection is closed on return.
  const auto write = [&](const char* key, const char* word) {
    Database database(sqlite(), folder / "data.db", scripts, Settings{.key = key});
    Statement insert(database, "insert into Words values (@word)");
    Executor(insert).bind("@word", word).run();
    return read(database, "select group_concat(Word) from Words");
  };
  EXPECT_EQ(write("key", "one"), "one");
  EXPECT_EQ(write("", "two"), "two");
  EXPECT_EQ(write("key", "three"), "one,three");
  EXPECT_THAT(names(folder.path()), ElementsAre("data-unkeyed.enc", "data.enc"));
  {
    Database kept(sqlite(), folder / "data-unkeyed.enc", Settings{.key = "key"});
    EXPECT_EQ(read(kept, "select Word from Words"), "two");
  }
  EXPECT_EQ(write("", "four"), "four");
  // data.enc can't be read with the new key, so the data of data.db takes its place: "four" is
  // there, "one" and "three" are not.
  EXPECT_EQ(write("new key", "five"), "four,five");
  EXPECT_FALSE(fs::exists(folder / "data.db"));
}

TEST(Database, KeepsNoStaleCopyOfAMoveThatWasCutShort) {
  const TempDir folder;
  const char* const scripts[] = {"", "create table Words (Word text);pragma user_version = 1;"};
  Database(sqlite(), folder / "data.db", scripts, {});
  fs::copy_file(folder / "data.db", folder / "before");
  Database(sqlite(), folder / "data.db", scripts, {.key = "key"});
  // Brings back the state of a move that stopped after data.enc was made but before data.db was
  // removed. The next start must recognise data.db as the source of data.enc; otherwise
  // data-unkeyed.enc would appear in the list.
  fs::rename(folder / "before", folder / "data.db");
  Database(sqlite(), folder / "data.db", scripts, {.key = "key"});
  EXPECT_THAT(names(folder.path()), ElementsAre("data.enc"));
}

TEST(Database, IsNotBlamedForItsDiskOrItsPermissions) {
  // SQLITE_IOERR_READ is an extended code, 266 = 256 + 10, so this also checks that the low byte
  // alone decides, here 10 for SQLITE_IOERR.
  for (const int code : {SQLITE_IOERR_READ, SQLITE_CANTOPEN, SQLITE_READONLY, SQLITE_PERM}) {
    EXPECT_FALSE(db_critical_error(db_error("", code), "/").blamesFile()) << code;
  }
  EXPECT_TRUE(db_critical_error(db_error("", SQLITE_NOTADB), "/").blamesFile());
}

TEST(Database, GoesWithItsFilesWhenMarked) {
  const TempDir folder;
  for (const char* key : {"", "key"}) {
    for (const bool deletes : {true, false}) {
      {
        Database database(sqlite(), folder / "data.db", Settings{.key = key});
        // Files of an unfinished replacement, beside data.db or data.enc depending on the key;
        // they must go with the database too.
        for (const char* left : {"-new", "-new-journal"})
          std::ofstream(database.file().native() + left);
        if (*key) std::ofstream(folder / "data.db");  // there was no room for its encrypted copy
        EXPECT_THROW(database.lastInsertRowid(), db_error);
        run(database, "create table Words (Word text)");
        run(database, "insert into Words values ('hello')");
        EXPECT_EQ(database.lastInsertRowid(), 1);
        // The version reads -1 afterwards in both cases. Whether the files go shows only after the
        // destructor has run at the closing brace.
        database.markForDeletion(deletes);
        EXPECT_EQ(database.userVersion(), -1);
      }
      EXPECT_EQ(fs::is_empty(folder.path()), deletes);
      for (const auto& entry : fs::directory_iterator(folder.path())) fs::remove(entry);
    }
  }
}

// A plan that was right for a table of two rows would scan it when there are thousands.
TEST(Database, ChoosesIndexesForTablesThatWereSmall) {
  Database database(sqlite(), ":memory:", Settings());
  run(database, "create table Users (UserId integer primary key, Pin text)");
  run(database, "create index UsersByPin on Users (Pin)");
  run(database, "create table Messages (UserId integer, Content text)");
  run(database, "create index MessagesByUser on Messages (UserId)");
  run(database, "insert into Users values (1, 'a'), (2, 'b')");
  run(database, "insert into Messages values (1, 'a'), (2, 'b')");
  database.analyze();
  // A stat text begins with the row count, and the cast reads just that number. The tables have
  // two rows, so 1000 is not a real count but what analyze() leaves for small tables.
  EXPECT_EQ(read(database, "select min(cast(stat as integer)) from sqlite_stat1"), "1000");
  Statement plan(database,
                 "explain query plan select Content from Messages join Users using (UserId) "
                 "where Pin = 'a'");
  Executor executor(plan);
  while (executor.nextRow()) {
    // A row of the plan holds three numbers and then the text. SEARCH means that an index or key
    // finds the rows; a full pass would say SCAN.
    int ignored;
    executor >> ignored >> ignored >> ignored;
    EXPECT_THAT(executor.getString(), HasSubstr("SEARCH"));
  }
}

}  // namespace
}  // namespace yul::db
