#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/function.h"
#include "runtime/log/log.h"
#include "runtime/text/files.h"
#include "testing/disk_faults.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

// Cheap storage loses a page now and then. That costs what was on it, and no more.
namespace yul::db {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::column;
using testing_support::run;
using testing_support::sqlite;

const char* const scripts[] = {
    "",
    "pragma user_version = -1;\n"
    "pragma foreign_keys = 1;\n"
    "create table Owner (Name text not null);\n"
    "create table Members (MemberId integer primary key autoincrement, Name text not null);\n"
    "create table Chats (ChatId integer primary key autoincrement, Subject text unique,\n"
    "  OwnerId integer references Members (MemberId) on delete set null);\n"
    "create table Texts (TextId integer primary key,\n"
    "  ChatId integer not null references Chats (ChatId) on delete cascade, Content text);\n"
    "create index Texts_FK1 on Texts (ChatId);\n"
    "create table Receipts (TextId integer not null references Texts (TextId), Place text,\n"
    "  primary key (TextId, Place));\n"
    "create table Counts (Texts integer not null);\n"
    "create trigger CountTexts after insert on Texts\n"
    "  begin update Counts set Texts = Texts + onlyTheProgramKnows(); end;\n"
    "insert into Owner values ('');\n"
    "insert into Counts values (0);\n"
    "pragma user_version = 1;\n",
    "pragma user_version = -1;\n"
    "alter table Chats add column IsMuted integer not null default 0;\n"
    "pragma user_version = 2;\n"};

constexpr int chats = 20, texts = 100;

int chatOf(int text) { return text % chats + 1; }

class Rescue : public testing::TestWithParam<const char*> {
 protected:
  Rescue() {
    log::setThreshold(0);
    const auto database = open(Scripts(scripts).first(2));
    run(*database, "begin; update Owner set Name = 'me'");
    const std::string shortText(90, 'x'), longText(5000, 'y');
    const auto insert = [&](const std::string& table, const std::string& values) {
      run(*database, "insert into " + table + " values (" + values + ")");
    };
    for (int i = 1; i <= chats; ++i) {
      const std::string id = std::to_string(i), name = "'" + shortText + id + "'";
      insert("Members", id + "," + name);
      insert("Chats", id + "," + name + "," + id);
    }
    for (int i = 1; i <= texts; ++i) {
      const std::string id = std::to_string(i), &text = i % 40 ? shortText : longText;
      insert("Texts", id + "," + std::to_string(chatOf(i)) + ",'" + text + "'");
      insert("Receipts", id + ",'here'");
    }
    run(*database, "commit; vacuum");
    pageSize = std::stoi(column(*database, "pragma page_size").at(0));
    pageCount = std::stoi(column(*database, "pragma page_count").at(0));
    string::readFile(file, whole);
  }

  std::unique_ptr<Database> open(Scripts versions = scripts) {
    auto database = std::make_unique<Database>(
        sqlite(), file, versions,
        Database::Settings{
            .key = GetParam(),
            .vitalTables = {"Owner"},
            .afterRescue = "update Counts set Texts = (select count(*) from Texts)"});
    database->registerFunction(
        {.name = "onlyTheProgramKnows",
         .function = [](auto context, int, auto) { sqlite3_result_int(context, 1); }});
    return database;
  }

  void damage(std::initializer_list<int> pages) {
    std::string bytes = whole;
    for (const int page : pages) {
      if (page < pageCount) std::fill_n(bytes.begin() + page * pageSize, pageSize, 'x');
    }
    std::ofstream(file, std::ios::binary) << bytes;
  }

  // The numbers of the rows that can be read, asked for one by one.
  static std::set<int> rowsOf(Database& database, const std::string& table) {
    std::set<int> rows;
    Statement statement(database, "select * from " + table + " not indexed where rowid = @row");
    for (int i = 1; i <= texts; ++i) {
      try {
        Executor row(statement);
        if (row.bind("@row", i).nextRow()) rows.insert(i);
      } catch (const db_critical_error&) {
      }
    }
    return rows;
  }

  const testing_support::TempDir folder;
  const fs::path file = folder / "data.enc";
  std::string whole;
  int pageSize, pageCount;
};

TEST_P(Rescue, LosesOnlyWhatCantBeRead) {
  int rescued = 0;
  for (int page = 1; page < pageCount; ++page) {
    for (const int further : {0, 7}) {
      SCOPED_TRACE("page " + std::to_string(page) + " and " + std::to_string(page + further));
      damage({page, page + further});
      std::set<int> owner, expectedChats, expectedTexts;
      bool hasSchema = true;
      try {
        Database database(sqlite(), file, {.key = GetParam()});
        owner = rowsOf(database, "Owner");
        expectedChats = rowsOf(database, "Chats");
        for (const int text : rowsOf(database, "Texts")) {
          if (expectedChats.contains(chatOf(text))) expectedTexts.insert(text);
        }
        column(database, "select Place from Receipts order by TextId");
        column(database, "select count(*) from Texts where ChatId > 0");
      } catch (const db_critical_error&) {  // the schema is hit, or an index
        hasSchema = !owner.empty();
      }
      if (!fs::exists(damageMark(file))) continue;  // nobody reads that page
      ++rescued;

      const auto database = open();
      EXPECT_FALSE(fs::exists(damageMark(file)));
      EXPECT_EQ(database->userVersion(), 2);
      EXPECT_THAT(column(*database, "pragma integrity_check"), ElementsAre("ok"));
      EXPECT_THAT(column(*database, "pragma foreign_key_check"), IsEmpty());
      run(*database, "insert into Chats (Subject) values ('new')");
      run(*database, "insert into Texts (ChatId) values (last_insert_rowid())");
      EXPECT_THAT(column(*database, "select Texts - (select count(*) from Texts) from Counts"),
                  ElementsAre("0"));
      if (!hasSchema) continue;
      EXPECT_EQ(database->created(), owner.empty());
      if (database->created()) continue;
      for (const int chat : rowsOf(*database, "Chats")) expectedChats.erase(chat);
      for (const int text : rowsOf(*database, "Texts")) expectedTexts.erase(text);
      EXPECT_THAT(expectedChats, IsEmpty());
      EXPECT_THAT(expectedTexts, IsEmpty());
    }
  }
  EXPECT_GT(rescued, pageCount / 2);
}

TEST_P(Rescue, ComesOnceThereIsRoom) {
  using testing_support::DiskFault;
  damage({pageCount - 1});
  std::ofstream{damageMark(file)};
  for (const int call : {0, 5, 20}) {
    testing_support::withDiskFault(DiskFault::DiskFull, call, [&] {
      try {
        open(Scripts(scripts).first(2));
      } catch (const db_critical_error&) {
      }
    });
    EXPECT_TRUE(fs::exists(damageMark(file))) << call;
  }
  EXPECT_THAT(column(*open(), "pragma integrity_check"), ElementsAre("ok"));
  EXPECT_FALSE(fs::exists(damageMark(file)));
}

TEST_P(Rescue, LeavesNoHalfCopyToTheNextStart) {
  const Scripts current = Scripts(scripts).first(2);
  const fs::path copy = file.native() + "-new";
  damage({pageCount - 1});
  std::ofstream{damageMark(file)};
  testing_support::withDiskFault(testing_support::DiskFault::Kill, 20, [&] { open(current); });
  ASSERT_GT(fs::file_size(copy), 0u);
  open(current);
  EXPECT_FALSE(fs::exists(copy));
}

INSTANTIATE_TEST_SUITE_P(, Rescue, testing::Values("", "key"));

}  // namespace
}  // namespace yul::db
