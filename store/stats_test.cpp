/*
 * Runs Stats against a test database and checks the reporting cycle, the naming of time classes
 * and the size of the written elements. Counts are compared as retrieve() returns them, with
 * values as JSON texts, and elements are parsed again after writing.
 */
#include "store/stats.h"

#include <gmock/gmock.h>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "testing/master_db.h"

namespace kmx::stats {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Stats, KeepsWhatWasCountedSinceTheReport) {
  testing_support::TestDb db;
  Stats stats(db);
  // The value has quotes of its own, so the stored JSON text must show them escaped within an
  // outer pair.
  stats.count("setup", "\"done\"");
  stats.count("setup", "\"done\"");
  stats.count("start");
  const std::string done = R"("\"done\"")";
  const Counts setup{"setup", {{done, 2}}}, start{"start", {{"null", 1}}};
  EXPECT_THAT(stats.retrieve(), ElementsAre(setup, start));

  // Comes after the report: Count is 2 and LastCount 1, so decrement() must leave one.
  stats.count("start");
  stats.decrement();
  EXPECT_THAT(stats.retrieve(), ElementsAre(start));
  EXPECT_THAT(stats.retrieve(), ElementsAre(start));  // until the report has arrived
  stats.decrement();
  EXPECT_THAT(stats.retrieve(), IsEmpty());
  EXPECT_EQ(db.value("select count(*) from StatsCounts"), "0");

  // Without the table each statement on it fails, yet no call may throw and the report must be
  // empty.
  db.run("drop table StatsCounts");  // errors stay here
  stats.count("start");
  stats.decrement();
  EXPECT_THAT(stats.retrieve(), IsEmpty());
}

TEST(Stats, CountsTimesInClasses) {
  testing_support::TestDb db;
  Stats stats(db);
  // The pairs lie around the bounds: 90 still fits hundredths of a second, 95 moves on to tenths,
  // and 1000000 is the last time with a class of its own before "1000+". The extreme integers
  // would show an overflow.
  const std::pair<std::int64_t, const char*> cases[] = {
      {INT64_MIN, "0"}, {0, "0"},       {1, "0.01"},       {10, "0.01"},       {11, "0.02"},
      {90, "0.09"},     {95, "0.1"},    {150, "0.2"},      {900, "0.9"},       {999, "1"},
      {20000, "20"},    {91000, "100"}, {1000000, "1000"}, {1000001, "1000+"}, {INT64_MAX, "1000+"},
  };
  for (const auto& [time, label] : cases) {
    stats.countTime("t", time);
    EXPECT_THAT(stats.retrieve(), ElementsAre(Counts{"t", {{'"' + std::string(label) + '"', 1}}}))
        << time;
    // Clears the count, or the next case would find this label in its report too.
    stats.decrement();
  }
}

TEST(Stats, WritesElementsOfBoundedSize) {
  const struct {
    std::map<std::string, std::uint32_t> values;
    std::string value;
  } cases[] = {
      {{{"null", 7}}, "7"},
      {{{"\"a\"", 1}}, "\"a\""},
      {{{"\"a\"", 2}}, "[\"a\",\"a\"]"},
      {{{"\"a\"", 1}, {"null", 2}}, "[\"a\",null,null]"},
  };
  for (const auto& [values, value] : cases) {
    std::string json;
    {
      yul::json::Object element(json);
      Counts{"n", values}.toJson(element);
    }
    const yul::json::parser::Object element(json);
    EXPECT_EQ(element.get("id").asString(), "n");
    EXPECT_EQ(element.get("value").asString(), value);
  }
  std::string json;
  {
    yul::json::Object element(json);
    Counts{"n", {{"1", 2500}, {"2", 2500}}}.toJson(element);
  }
  const auto list = yul::json::parser::Object(json).get("value").asString();
  // 5000 counts exceed the limit of 2000 and give the divisor 3, so each value appears 833 times,
  // 1666 in all.
  EXPECT_EQ(yul::json::parser::Array(list).size(), 2 * (2500 / 3));
}

}  // namespace
}  // namespace kmx::stats
