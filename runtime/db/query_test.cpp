#include "runtime/db/query.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "testing/sqlite.h"

namespace yul::db {
namespace {

using testing::ElementsAre;
using testing_support::column;
using testing_support::run;

// What arrives at run time can't become a statement.
static_assert(!std::is_constructible_v<Query, StatementCache&, std::string>);
static_assert(!std::is_constructible_v<SqlText, std::string>);
static_assert(!std::is_constructible_v<Sql, std::string_view>);

class QueryTest : public testing::Test {
 protected:
  Database database{testing_support::sqlite(), ":memory:", Database::Settings()};
  StatementCache statements{database};

  void SetUp() override {
    run(database, "create table Apps (AppId integer primary key, Name text, Hash text)");
    run(database, "insert into Apps values (1, 'one', 'old'), (2, 'two', 'old')");
  }
};

TEST_F(QueryTest, NestsAndForgetsOnlyWhatDoesNotRun) {
  constexpr Sql sql = "select AppId from Apps where AppId >= @id order by AppId";
  std::vector<int> seen;
  Query outer(statements, sql);
  outer.bind("@id", 1);
  while (outer.next()) {
    int id;
    outer >> id;
    Query inner(statements, sql);  // the same text while the other runs
    inner.bind("@id", id);
    SqlText other = Sql("select 1");
    for (int i = 0; i < 300; ++i) {
      other += " ";
      EXPECT_EQ(Query(statements, other).value<int>(), 1);
    }
    std::ranges::copy(inner.column<int>(), std::back_inserter(seen));
  }
  EXPECT_THAT(seen, ElementsAre(1, 2, 2));
  EXPECT_LT(statements.recent().size(), 200u);
}

TEST_F(QueryTest, WritesTheColumnsThatAreGiven) {
  const auto update = [&](std::optional<std::optional<std::string>> hash) {
    return Update(statements, "Apps").set("Hash", hash).where("AppId", 1).run();
  };
  const auto hashes = [&] { return column(database, "select Hash from Apps order by AppId"); };
  EXPECT_EQ(update(std::nullopt), 1);  // kept, and the row was found
  EXPECT_THAT(hashes(), ElementsAre("old", "old"));
  EXPECT_EQ(update(std::optional<std::string>()), 1);
  EXPECT_THAT(hashes(), ElementsAre("NULL", "old"));
  EXPECT_EQ(update("'; drop table Apps; --"), 1);
  EXPECT_THAT(hashes(), ElementsAre("'; drop table Apps; --", "old"));

  const auto insert = [&] { return Insert(statements, "Apps").put("AppId", 7).put("Name", "x"); };
  EXPECT_EQ(insert().run(), 7);
  EXPECT_THROW(insert().run(), db_error);
  EXPECT_EQ(insert().put("Hash", "new").orReplace().run(), 7);
  EXPECT_THAT(hashes(), ElementsAre("'; drop table Apps; --", "old", "new"));
}

}  // namespace
}  // namespace yul::db
