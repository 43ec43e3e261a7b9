/*
 * Tests the executor against a real SQLite database in memory, which the fixture makes anew for
 * each test along with a table Numbers. The helpers read and store push a value through SQL and
 * back, and errorOf turns an exception into its text, so that wrong use can be compared as
 * strings. The tests go through conversions and their limits, misuse of parameters, the difference
 * between the end of the rows and an error, and what reaches the log.
 */
#include "runtime/db/executor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/function.h"
#include "runtime/pin/pin.h"
#include "testing/captured_log.h"
#include "testing/sqlite.h"

namespace yul::db {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing_support::CapturedLog;

class ExecutorTest : public testing::Test {
 protected:
  template <typename T>
  T read(const std::string& sql) {
    Statement statement(database, "select " + sql);
    Executor executor(statement);
    executor.expectRow();
    T value;
    executor >> value;
    return value;
  }

  // Through a column that keeps the type it is given.
  template <typename T>
  T store(const T& value) {
    // The column has no declared type, so SQLite stores the value as it was bound. The executor is
    // a temporary and has reset the insert before the read begins.
    Statement insert(database, "insert into Numbers values (@value)");
    Executor(insert).bind("@value", value).run();
    return read<T>("Value from Numbers order by rowid desc limit 1");
  }

  template <typename Action>
  std::string errorOf(Action action) {
    try {
      action();
    } catch (const db_error& e) {
      return e.what();
    }
    return "no error";
  }

  void run(const std::string& sql) {
    Statement statement(database, sql);
    Executor(statement).run();
  }

  Database database{testing_support::sqlite(), ":memory:", Database::Settings()};

  void SetUp() override { run("create table Numbers (Value)"); }
};

TEST_F(ExecutorTest, GivesBackWhatWasBound) {
  const auto expectSame = [&](const auto& value) { EXPECT_EQ(store(value), value); };
  // Folds over values of different types. The last string holds a zero byte and two letters of two
  // bytes each in UTF-8, which makes 8 bytes, and shows that the text isn't cut at the zero.
  std::apply([&](const auto&... values) { (expectSame(values), ...); },
             std::tuple(true, false, std::uint8_t{255}, std::int8_t{-128}, std::uint16_t{65535},
                        std::int16_t{-32768}, INT32_MIN, INT32_MAX, UINT32_MAX, LONG_MIN, ULONG_MAX,
                        LLONG_MIN, ULLONG_MAX, 0.1, DBL_MAX, 1.5f, std::string(),
                        std::string("\0grüße", 8)));
  // UINT32_MAX, ULONG_MAX and ULLONG_MAX were bound bit for bit as signed values, thus as -1.
  EXPECT_EQ(read<std::int64_t>("Value from Numbers where Value < 0 and Value > -2"), -1)
      << "the bits of a large unsigned value";

  Statement echo(database, "select @blob, @none, @empty, @nothing, @pin");
  Executor row(echo);
  const std::string bytes("\0\xff\1", 3);
  // @empty is bound out of turn: at place 1 the statement has @none, so prv_bind looks up index 3.
  // An empty view has to arrive as an empty blob, not as NULL.
  row.bindBlob("@blob", bytes).bindBlob("@empty", {}).bindNull("@none");
  row.bindOptional("@nothing", std::optional<int>()).bindReference("@pin", bytes.c_str() + 2);
  row.expectRow();
  // The targets start with old values to show that an empty blob and NULL both replace them.
  std::string blobRead = "old", emptyRead = "old";
  std::optional<std::string> noneRead = "old";
  std::optional<int> nothingRead = 1;
  row >> blob(blobRead) >> blob(noneRead) >> blob(emptyRead) >> nothingRead;
  EXPECT_EQ(blobRead, bytes);
  EXPECT_EQ(noneRead, std::nullopt);
  EXPECT_EQ(emptyRead, "");
  EXPECT_EQ(nothingRead, std::nullopt);
  row.expectChanges(1);
}

TEST_F(ExecutorTest, RefusesWhatTheTargetCantHold) {
  // Just the type of value matters here; its content is discarded.
  const auto errorOfReading = [&](auto value, const char* sql) {
    return errorOf([&] { read<decltype(value)>(sql); });
  };
  const std::string range = "yul::db::db_value_error: Integral value out of range";
  EXPECT_EQ(errorOfReading(true, "2"), range);
  EXPECT_EQ(errorOfReading(std::uint8_t{}, "256"), range);
  EXPECT_EQ(errorOfReading(std::uint16_t{}, "-1"), range);
  EXPECT_EQ(errorOfReading(std::int16_t{}, "40000"), range);
  EXPECT_EQ(errorOfReading(std::optional<std::int8_t>{}, "-129"), range);
  // The largest float is about 3.4e38, so 1e39 fits a double but not a float.
  EXPECT_EQ(errorOfReading(0.0f, "1e39"),
            "yul::db::db_value_error: Floating point value out of range");
  EXPECT_EQ(errorOfReading(0.0, "null"), "yul::db::db_null_error: Encountered null float column");
  EXPECT_EQ(errorOfReading(0, "null"), "yul::db::db_null_error: Encountered null int column");
  EXPECT_EQ(errorOfReading(0ll, "null"), "yul::db::db_null_error: Encountered null int64 column");
  EXPECT_EQ(errorOfReading(std::string(), "null"),
            "yul::db::db_null_error: Encountered null string column");
  EXPECT_EQ(errorOfReading(pin::Pin(), "null"),
            "yul::db::db_null_error: Encountered null string column");
  EXPECT_EQ(errorOfReading(pin::Pin(), "'xyz'"), "yul::db::db_value_error: Invalid text PIN");
  EXPECT_EQ(errorOfReading(std::optional<pin::Pin>(), "'xyz'"),
            "yul::db::db_value_error: Invalid text PIN");

  EXPECT_EQ(read<pin::Pin>("'ABC'").text(), "00000abc");
  EXPECT_EQ(read<std::optional<pin::Pin>>("null"), std::nullopt);
  // Targets of 32 bits take the low half without a range check: 4294967297 is 2^32 + 1, which
  // leaves 1.
  EXPECT_EQ(read<int>("4294967297"), 1);
  EXPECT_EQ(read<double>("1e39"), 1e39);
  // SQLite parses a literal beyond the range of double as infinity, which a double can hold.
  EXPECT_EQ(read<double>("1e999"), HUGE_VAL);
  EXPECT_EQ(read<std::optional<float>>("null"), std::nullopt);
}

TEST_F(ExecutorTest, RefusesStatementsAndCallsThatAreWrong) {
  const auto errorOfPreparing = [&](const char* sql) {
    return errorOf([&] { Statement statement(database, sql); });
  };
  EXPECT_EQ(errorOfPreparing("select ?"), "yul::db::db_error: Anonymous parameter found");
  EXPECT_EQ(errorOfPreparing("select ?1"), "yul::db::db_error: Numbered parameter found");
  // SQL that is just a comment prepares without error but yields no statement, so the failure
  // comes when it runs.
  EXPECT_THAT(errorOf([&] { run("-- nothing"); }), HasSubstr("failed: <null statement>"));
  EXPECT_THAT(errorOfPreparing("select from"), HasSubstr("Error preparing statement; near"));

  Statement add(database, "insert into Numbers select @a + @b");
  // The calls share one statement. This works because the executor's destructor clears the bound
  // flags even when the call throws.
  const auto errorOfCalling = [&](auto call) {
    return errorOf([&] {
      Executor executor(add);
      call(executor);
    });
  };
  const std::string unbound = "yul::db::db_error: Un-bound parameter";
  EXPECT_EQ(errorOfCalling([](Executor& e) { e.bind("@a", 1).run(); }), unbound);
  EXPECT_EQ(errorOfCalling([](Executor& e) { e.bind("@b", 1).nextRow(); }), unbound);
  EXPECT_EQ(errorOfCalling([](Executor& e) { e.bind("@a", 1).bind("@a", 1); }),
            "yul::db::db_error: Value already bound");
  EXPECT_EQ(errorOfCalling([](Executor& e) { e.bind("a", 1); }), "yul::db::db_name_error: a");
  EXPECT_EQ(errorOfCalling([](Executor& e) { e.bind("@b", 1).bind("@a", 1).run(); }), "no error");
  EXPECT_EQ(read<int>("group_concat(Value) from Numbers"), 2) << "only the last one ran";

  CapturedLog log;
  // A returned row is an error to run, even though SQLite has no complaint.
  EXPECT_THAT(errorOf([&] { run("select 1"); }), HasSubstr("Statement execution failed: select 1"));
  EXPECT_THAT(log.text(), HasSubstr("did you call run() instead of nextRow()"));
}

TEST_F(ExecutorTest, TellsTheEndFromAnError) {
  // Fails at a row that a test chooses.
  static int failsAt;
  database.registerFunction(
      {.name = "checked", .argumentCount = 1, .function = [](auto* context, int, auto** arguments) {
         if (sqlite3_value_int(*arguments) == failsAt)
           return sqlite3_result_error(context, "no", -1);
         sqlite3_result_value(context, *arguments);
       }});
  run("insert into Numbers values (1), (2), (3)");
  Statement select(database, "select checked(Value) from Numbers");

  failsAt = 0;
  {
    Executor all(select);
    int rows = 0;
    EXPECT_EQ(errorOf([&] { all.expectDone(); }), "yul::db::db_error: Not done when expected");
    while (all.nextRow()) ++rows;
    EXPECT_EQ(rows, 3);
    // Another sqlite3_step here would start with the first row again.
    EXPECT_FALSE(all.nextRow()) << "and it doesn't begin again";
    all.expectDone();
    all.expectChanges(3);
    EXPECT_EQ(errorOf([&] { all.expectChanges(1); }),
              "yul::db::db_error: Done with row count mismatch; actual=3 expected=1");
    EXPECT_EQ(errorOf([&] { all.expectRow(); }), "yul::db::db_error: No row when expected");
  }
  {
    Executor first(select);
    first.expectRow();
    // The step inside expectChanges finds the second row, so the complaint is of not being done
    // rather than of a wrong count.
    EXPECT_EQ(errorOf([&] { first.expectChanges(1); }),
              "yul::db::db_error: Not done when expected");
  }
  failsAt = 2;
  // Meets the error in two ways: nextRow returns false and expectDone finds it afterwards, or
  // expectChanges takes the failing step itself. Code 1 is SQLITE_ERROR, from
  // sqlite3_result_error.
  for (const bool byCount : {false, true}) {
    Executor half(select);
    EXPECT_TRUE(half.nextRow());
    if (!byCount) EXPECT_FALSE(half.nextRow());
    EXPECT_EQ(errorOf([&] { byCount ? half.expectChanges(1) : half.expectDone(); }),
              "yul::db::db_error: Not done when expected; error=1, extended=1");
  }
}

TEST_F(ExecutorTest, NeverLogsValues) {
  CapturedLog log(8);
  Statement insert(database,
                   "insert into Numbers select @text union select @number union select @blob");
  Executor(insert).bind("@text", "secret").bind("@number", 4711).bindBlob("@blob", "secret").run();
  EXPECT_THAT(
      log.lines(),
      testing::IsSupersetOf(
          {"[7] yul::db::Executor: Binding parameter @text (index=1) with string value *sensitive*",
           "[7] yul::db::Executor: Binding parameter @number (index=2) with int32 value "
           "*sensitive*",
           "[7] yul::db::Executor: Binding parameter @blob (index=3) with blob; size=6"}));
  log.clear();
  // The throw ends the temporary executor, which frees @text for the next line.
  errorOf([&] { Executor(insert).bind("@text", "secret").bind("@text", "secret"); });
  errorOf([&] { Executor(insert).bindNull("@text").bindNull("@text"); });
  EXPECT_THAT(log.text(),
              HasSubstr("Error binding text value *sensitive* to parameter @text (index=1) "
                        "via copy; reason: value already bound.\n"));
  // A null has no content to hide and nothing to copy, so both phrases are absent.
  EXPECT_THAT(log.text(), HasSubstr("Error binding null value to parameter @text (index=1); "
                                    "value already bound.\n"));
  EXPECT_THAT(log.text(), Not(HasSubstr("secret")));
}

TEST_F(ExecutorTest, EscapesTextForLike) {
  // The leading '%' stays a wildcard and takes the 10, while the escaped pattern has to match
  // character by character. The doubled backslashes are single ones in SQL.
  Statement like(database,
                 "select '10%_o\\f' like '%' || @pattern escape '\\', "
                 "'10xxoyf' like '%' || @pattern escape '\\'");
  Executor executor(like);
  executor.bind("@pattern", escapeLike("%_o\\f")).expectRow();
  bool same, other;
  executor >> same >> other;
  EXPECT_TRUE(same);
  EXPECT_FALSE(other);
}

}  // namespace
}  // namespace yul::db
