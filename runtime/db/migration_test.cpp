#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/sqlite3.h"
#include "testing/temp_dir.h"

namespace yul::db {
namespace {

const Sqlite3 library{{}};

const std::vector<const char*> scripts = {
    "",
    "pragma user_version = -1;\npragma foreign_keys = 1;\n"
    "create table Chats (ChatId integer primary key, Subject text not null);\n"
    "create index ChatsBySubject on Chats (Subject);\n"
    "pragma user_version = 1;\n",
    "pragma user_version = -1;\npragma foreign_keys = 1;\n"
    "create table Messages (MessageId integer primary key, ChatId integer not null references "
    "Chats,"
    " Content text not null);\n"
    "insert into Messages (ChatId, Content) select ChatId, 'about ' || Subject from Chats;\n"
    "pragma user_version = 2;\n"};

TEST(Migration, UpgradesPlainAndEncryptedFiles) {
  testing_support::TempDir folder;
  for (const char* key : {"", "secret"}) {
    Database::Settings settings{.key = key};
    {
      Database database(library, folder / "a.db", Scripts(scripts).first(2), settings);
      Statement insert(database, "insert into Chats (Subject) values (@subject)");
      for (int i = 0; i < 10; ++i) Executor(insert).bind("@subject", "x").run();
      EXPECT_EQ(database.userVersion(), 1);
    }
    for (int i = 0; i < 2; ++i) {
      Database database(library, folder / "a.db", scripts, settings);
      EXPECT_EQ(database.userVersion(), 2);
      Statement count(database, "select count(*) from Messages");
      int n;
      Executor executor(count);
      executor.expectRow();
      executor >> n;
      EXPECT_EQ(n, 10);
    }
    std::filesystem::remove(folder / "a.db");
  }
}

}  // namespace
}  // namespace yul::db
