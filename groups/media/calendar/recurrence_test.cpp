// The occurrences of repeated events, against a plain walk over all days by the standard library's
// calendar and libc's clock.
#include <gmock/gmock.h>

#include <chrono>
#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "groups/media/calendar/calendar.h"
#include "groups/media/calendar/recurrence.h"
#include "groups/media/calendar/time_zone_converter.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"

namespace kgx::calendar {
namespace {

using namespace std::chrono;

// Made at the first call and kept until the program ends, as RecurrenceBase holds only a reference
// to its converter.
const data::TimeZoneConverter& zones() {
  static const data::TimeZoneConverter converter;
  return converter;
}

// The name goes to the code under test and the rules to libc, so both must mean the same clock
// changes or the expected times will differ.
struct Zone {
  const char* name;
  const char* rules;  // as POSIX writes them in TZ
};

// A field that is 0 isn't set: toJson leaves it out.
struct Rule {
  const char* frequency;
  int interval;
  // One bit for each weekday, from Sunday as bit 0: 0b0111110 is Monday to Friday.
  unsigned days = 0;
  unsigned weekStart = 0;
  unsigned dayInMonth = 0;
  // From 5 on this means the last one; 0 makes the rule go by dayInMonth.
  unsigned weekInMonth = 0;
  unsigned month = 0;

  // GoogleTest prints the parameter of a failed test with this.
  friend std::ostream& operator<<(std::ostream& out, const Rule& rule) {
    return out << rule.frequency << " every " << rule.interval;
  }
};

// The series starts on Saturday, 31 January 2015. That makes the two rules for Sunday and
// Wednesday differ: if weeks begin on Monday, Sunday 1 February is still in the start's week and
// comes first; if they begin on Sunday, the first is 22 February.
constexpr Rule kRules[] = {
    {"daily", 20},
    {"weekly", 9, 0b0111110},
    {"weekly", 1, 0b0000010},
    {"weekly", 4, 0b0001001, 0},  // Sunday is the week's first day,
    {"weekly", 4, 0b0001001, 1},  // or its last
    {"weekly", 5, 0b0000100, 3},
    {"monthly", 1, 0, 0, 31},
    {"monthly", 2, 0, 0, 15},
    {"monthly", 7, 0, 0, 30},
    {"yearly", 1, 0, 0, 29, 0, 2},
    {"yearly", 3, 0, 0, 8, 0, 3},
    {"monthly-relative", 1, 0b0000100, 0, 0, 2},
    {"monthly-relative", 1, 0b0111110, 0, 0, 5},
    {"monthly-relative", 3, 0b1000001, 0, 0, 4},
    {"monthly-relative", 5, 0b0100000, 0, 0, 65535},
    {"yearly-relative", 1, 0b0010000, 0, 0, 4, 11},
    {"yearly-relative", 2, 0b0000001, 0, 0, 5, 3},
};

unsigned lastDay(year_month_day date) {
  return unsigned((date.year() / date.month() / last).day());
}

// Unlike iCalendar's rules, which pass over months that are too short, these take the last day.
bool isDayOfMonth(const Rule& rule, year_month_day date) {
  // Day 31 matches 30 April, as min(31, 30) is 30.
  return unsigned(date.day()) == std::min(rule.dayInMonth, lastDay(date));
}

// The second of some weekdays is the second day that is any of them.
bool isWeekdayOfMonth(const Rule& rule, year_month_day date) {
  const auto isListed = [&](unsigned day) {
    return rule.days >> weekday(sys_days(date.year() / date.month() / day)).c_encoding() & 1;
  };
  if (!isListed(unsigned(date.day()))) return false;
  const bool isLast = rule.weekInMonth >= 5;
  unsigned others = 0;
  // Counts the listed days before this one, or after it when the last is wanted. For the second
  // Tuesday of February 2015, the 10th has one other before it, the 3rd, and 2 - 1 = 1.
  for (unsigned day = 1; day <= lastDay(date); ++day) {
    others += isListed(day) && (isLast ? day > unsigned(date.day()) : day < unsigned(date.day()));
  }
  return others == (isLast ? 0 : rule.weekInMonth - 1);
}

// Compares whole calendar periods, not elapsed time, with the start's. Days before the start
// aren't ruled out here; the caller walks from the start on.
bool matches(const Rule& rule, sys_days start, sys_days day) {
  const std::string_view frequency = rule.frequency;
  const year_month_day first = start, date = day;
  const auto week = [&](sys_days of) {
    // 1 January 1970 was a Thursday, so four days earlier is a Sunday. Counting from there,
    // shifted by weekStart, puts the days of one week under one number.
    const sys_days sunday{days(-4)};
    return (of - sunday - days(rule.weekStart)).count() / 7;
  };
  const int years = int(date.year()) - int(first.year());
  const int months = 12 * years + int(unsigned(date.month())) - int(unsigned(first.month()));
  if (frequency == "daily") return (day - start).count() % rule.interval == 0;
  if (frequency == "weekly") {
    return rule.days >> weekday(day).c_encoding() & 1 &&
           (week(day) - week(start)) % rule.interval == 0;
  }
  const bool isRightDay =
      rule.weekInMonth ? isWeekdayOfMonth(rule, date) : isDayOfMonth(rule, date);
  if (frequency.starts_with("monthly")) return isRightDay && months % rule.interval == 0;
  return isRightDay && unsigned(date.month()) == rule.month && years % rule.interval == 0;
}

// Of a time that the clock skips, the later reading; of one that it repeats, the first.
std::uint32_t timestamp(sys_days day, seconds timeOfDay) {
  // mktime reads the time in the zone of TZ and carries the surplus seconds over into hours and
  // minutes, so 2:30 can be passed as 9000 seconds.
  const auto at = [&](int isDaylight) {
    const year_month_day date = day;
    std::tm time{};
    time.tm_year = int(date.year()) - 1900;
    time.tm_mon = int(unsigned(date.month())) - 1;
    time.tm_mday = int(unsigned(date.day()));
    time.tm_sec = int(timeOfDay.count());
    time.tm_isdst = isDaylight;
    return std::mktime(&time);
  };
  // Where a time comes twice, the daylight reading is the first. Where the clock goes from 2:00 to
  // 3:00, 2:30 read as daylight time comes back as 1:30, so the standard reading is taken, which
  // the clock shows as 3:30.
  const std::time_t daylight = at(1);
  std::tm time;
  localtime_r(&daylight, &time);
  const bool isSame = time.tm_hour * 3600 + time.tm_min * 60 + time.tm_sec == timeOfDay.count();
  return std::uint32_t(isSame && time.tm_isdst ? daylight : at(0));
}

// Each occurrence lasts half an hour. `more` is put inside the recurrence object as it is, so it
// must begin with a comma.
std::string toJson(const Rule& rule, const Zone& zone, std::uint32_t start,
                   const std::string& more) {
  const auto member = [](const char* key, unsigned value) {
    return value ? ",\"" + std::string(key) + "\":" + std::to_string(value) : "";
  };
  return R"({"subject":"","start":)" + std::to_string(start) +
         ",\"end\":" + std::to_string(start + 1800) + ",\"timezone\":\"" + zone.name +
         R"(","recurrence":{"frequency":")" + rule.frequency + '"' +
         member("interval", rule.interval) + member("dayInWeek", rule.days) +
         member("weekStart", rule.weekStart) + member("dayInMonth", rule.dayInMonth) +
         member("weekInMonth", rule.weekInMonth) + member("monthInYear", rule.month) + more + "}}";
}

// Stops early when the series has no more, so a result shorter than `count` means that it ended.
std::vector<std::uint32_t> occurrences(const std::string& json, std::size_t count) {
  const Event event(zones(), yul::json::parser::Object(json), "1");
  std::vector<std::uint32_t> starts;
  std::uint32_t now = 0;
  while (starts.size() < count) {
    const auto next = event.getNextEventTimes(now, false);
    if (!next) break;
    starts.push_back(next->start);
    // An occurrence that ends at `now` is still returned, so without the extra second the same one
    // would come again.
    now = next->end + 1;
  }
  return starts;
}

class Recurrence : public testing::TestWithParam<Rule> {};

TEST_P(Recurrence, AgreesForTwentyYears) {
  static constexpr Zone kZones[] = {{"America/New_York", "EST5EDT,M3.2.0,M11.1.0"},
                                    {"Australia/Sydney", "AEST-10AEDT,M10.5.0,M3.5.0/3"},
                                    {"Asia/Kolkata", "IST-5:30"}};
  // Kept between the tests of one run, so the rules take the zones in turn. A rule that is run
  // alone gets the first zone.
  static unsigned next = 0;
  const Zone& zone = kZones[next++ % std::size(kZones)];
  // Must come before the first call of timestamp(), which depends on libc's zone.
  setenv("TZ", zone.rules, 1);
  tzset();
  yul::log::setThreshold(3);

  const Rule& rule = GetParam();
  // Many rules have no occurrence on this day, so their series start between two.
  const sys_days start = 2015y / January / 31;
  const seconds timeOfDay = hours(2) + minutes(30);  // when many clocks change
  std::vector<std::uint32_t> expected, lastSeconds;
  for (sys_days day = start; day < sys_days(2035y / January / 31); day += days(1)) {
    if (!matches(rule, start, day)) continue;
    expected.push_back(timestamp(day, timeOfDay));
    lastSeconds.push_back(timestamp(day, days(1) - seconds(1)));
  }
  const auto event = [&](const std::string& more) {
    return toJson(rule, zone, timestamp(start, timeOfDay), more);
  };
  // The series has no end here, so only as many as expected are asked for. What follows builds on
  // this list being right.
  ASSERT_EQ(occurrences(event(""), expected.size()), expected);

  // Deleted ones are passed over, though they may be all that there are. A number of occurrences
  // becomes the end of the last one's day.
  const std::size_t count = expected.size() / 2;
  // The loop below needs a count of at least 1. The shortest list, from the rule for every third
  // year, has 7 entries and gives 3.
  std::string deleted = ",\"exception\":[" + std::to_string(expected[0]);
  for (std::size_t i = 1; i != count; ++i) deleted += ',' + std::to_string(expected[i]);
  deleted += ']';
  const std::string limit = ",\"numOccurrences\":" + std::to_string(count);
  EXPECT_EQ(occurrences(event(deleted), 1), std::vector{expected[count]});
  // Deleted occurrences still use up the count, so nothing is left.
  EXPECT_THAT(occurrences(event(deleted + limit), 1), testing::IsEmpty());
  const Event limited(zones(), yul::json::parser::Object(event(limit)), "1");
  EXPECT_EQ(limited.recurrenceUntil, lastSeconds[count - 1]);
  EXPECT_FALSE(limited.recurrenceCount);
  expected.resize(count);
  // Asks for one more than there should be, to show a series that goes on too long.
  EXPECT_EQ(occurrences(event(limit), count + 1), expected);
}

INSTANTIATE_TEST_SUITE_P(, Recurrence, testing::ValuesIn(kRules));

}  // namespace
}  // namespace kgx::calendar
