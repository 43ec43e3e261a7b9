// The built-in time zones and the wall-clock arithmetic on them.
#include <gmock/gmock.h>

#include <ctime>
#include <string>

#include "groups/media/calendar/built_in_zones.h"
#include "groups/media/calendar/time_zone_converter.h"
#include "groups/media/calendar/time_zone_ids.h"

namespace kgx::calendar {
namespace {

using namespace detail;
using testing::IsNull;

const data::TimeZoneConverter& zones() {
  static const data::TimeZoneConverter converter;
  return converter;
}

std::string text(const LocalTime& time) { return (std::ostringstream() << time).str(); }

// Compares the converter with the C library, whose zone is set by a POSIX rule. In these a
// positive offset lies west of Greenwich, and M3.2.0 is the second Sunday of March.
TEST(TimeZones, AgreeWithLibc) {
  constexpr struct {
    const char* name;
    const char* rules;
  } kCases[] = {
      {"America/New_York", "EST5EDT,M3.2.0,M11.1.0"},
      {"Europe/London", "GMT0BST,M3.5.0/1,M10.5.0"},
      {"Australia/Sydney", "EST-10EST,M10.5.0,M3.5.0/3"},
      {"Australia/Lord_Howe", "LHST-10:30LHST-11,M10.5.0,M3.5.0"},
      {"America/Godthab", "WGT3WGST,M3.5.6/22,M10.5.6/23"},
      {"Europe/Minsk", "EET-3EEST-3,M3.5.0,M10.5.0/3"},
      {"America/Indiana/Indianapolis", "EST5"},
      {"Asia/Kolkata", "IST-5:30"},
  };
  const auto isDaylight = [](std::time_t time) {
    std::tm local;
    return localtime_r(&time, &local)->tm_isdst;
  };
  for (const auto& [name, rules] : kCases) {
    setenv("TZ", rules, 1);
    // localtime_r need not look at TZ by itself, so the new rule has to be loaded here.
    tzset();
    // A signed 32-bit time_t ends in 2038, so the later year has to come before that.
    const std::int64_t farYear = sizeof(std::time_t) > 4 ? 4102444800 : 2082758400;  // 2100, 2036
    for (const std::time_t year : {std::time_t{1420070400}, static_cast<std::time_t>(farYear)}) {
      for (std::time_t time = year; time < year + 365 * 86400; time += 900) {
        // The two sides differ only if a change lies within two hours. There each quarter of an
        // hour is compared, elsewhere just midnight UTC, which keeps the comparisons few.
        const bool isNearChange = isDaylight(time - 7200) != isDaylight(time + 7200);
        if (!isNearChange && time % 86400 != 0) continue;
        std::tm local;
        char expected[40];
        std::strftime(expected, sizeof expected, "%Y-%b-%d %T %Z", localtime_r(&time, &local));
        ASSERT_EQ(text(zones().toLocalTime(time, name)), expected) << name;
      }
    }
  }
}

TEST(TimeZones, EveryNameIsKnown) {
  std::size_t count = 0;
  // 65536 is one beyond 16 bits: a lookup that cut it down would take it for 0.
  for (unsigned id = 0; id <= 65536; ++id) {
    const char* const name = getTimeZoneName(id);
    if (!name) continue;
    ++count;
    EXPECT_TRUE(zones().hasTimeZone(name)) << name;
  }
  EXPECT_EQ(count, 100);
  for (const auto& [zone, names] : data::builtInAliases()) {
    EXPECT_NE(getTimeZoneId(zone), kNoTimeZoneId);
    // These are pointers, so an alias has to lead to the very same zone object, not to an equal
    // one.
    for (const char* name : names) EXPECT_EQ(zones().getTimeZone(name), zones().getTimeZone(zone));
  }
  EXPECT_THAT(zones().getTimeZone("europe/paris"), IsNull());
  EXPECT_EQ(text(zones().toLocalTime(0, "Mars/Olympus")), "not-a-date-time");
}

// Names can share an id, as Asia/Riyadh and Antarctica/Syowa share 150, so the way back gives just
// one of them: UTC has 90, but 90 gives GMT. A name in the wrong case gets 65535, which is
// kNoTimeZoneId.
TEST(TimeZones, IdsOfNames) {
  constexpr struct {
    const char* name;
    unsigned id;
  } kCases[] = {{"Asia/Dhaka", 195},        {"Europe/Belgrade", 100},
                {"Europe/Berlin", 110},     {"America/Mexico_City", 16451},
                {"Asia/Tbilisi", 16455},    {"America/Chihuahua", 13},
                {"Pacific/Tongatapu", 300}, {"Asia/Riyadh", 150},
                {"Antarctica/Syowa", 150},  {"Asia/Karachi", 185},
                {"asia/karachi", 65535},    {"UTC", 90},
                {"Europe/Kyiv", 130},       {"Asia/Yangon", 203},
                {"America/Nuuk", 73},       {"Asia/Qostanay", 16462}};
  for (const auto& [name, id] : kCases) EXPECT_EQ(getTimeZoneId(name), id) << name;
  EXPECT_STREQ(getTimeZoneName(35), "America/New_York");
  EXPECT_STREQ(getTimeZoneName(90), "GMT");
}

TEST(TimeZones, TimestampsOf32Bits) {
  // The largest timestamp has to survive the way there and back; one second more, or one before 0,
  // has no timestamp.
  const LocalTime last = zones().toLocalTime(4294967295, "GMT");
  EXPECT_EQ(text(last), "2106-Feb-07 06:28:15 GMT");
  EXPECT_EQ(zones().toTimestamp(last), 4294967295);
  const auto second = boost::posix_time::seconds(1);
  EXPECT_EQ(zones().toTimestamp(last + second), std::nullopt);
  EXPECT_EQ(zones().toTimestamp(zones().toLocalTime(0, "GMT") - second), std::nullopt);
}

TEST(TimeZones, WallClockArithmetic) {
  using boost::posix_time::time_from_string;
  // A starting time must occur exactly once on the clock of its zone, as the last argument turns
  // others into not-a-date-time.
  const auto at = [](const char* time, const char* zone = "America/New_York") {
    const auto local = time_from_string(time);
    return LocalTime(local.date(), local.time_of_day(), zones().getTimeZone(zone),
                     LocalTime::NOT_DATE_TIME_ON_ERROR);
  };
  const auto clock = [](int hour, int minute = 0) {
    return boost::posix_time::time_duration(hour, minute, 0);
  };
  const LocalTime march7 = at("2015-03-07 02:30"), may = at("2015-05-31 09:00");
  const std::string none = "not-a-date-time";
  // A day that the month lacks becomes its last: nine months after May 2015 is February 2016,
  // where 31 turns into 29. A skipped clock time moves on by the hour, 02:30 to 03:30, and one
  // that comes twice means the first, still in EDT. Days 0 and 32 and the hours 24 and -1 are
  // refused.
  const std::pair<LocalTime, std::string> cases[] = {
      {addDays(march7, 1, clock(2, 30)), "2015-Mar-08 03:30:00 EDT"},  // skipped
      {addDays(march7, 2, clock(2, 30)), "2015-Mar-09 02:30:00 EDT"},
      {addMonths(may, 6, 1, clock(1, 30)), "2015-Nov-01 01:30:00 EDT"},  // comes twice
      {addDays(at("2015-09-01 00:00", "Australia/Sydney"), 54, clock(2, 30)),
       "2015-Oct-25 03:30:00 EST"},
      {addDays(at("2015-03-01 00:00", "Australia/Sydney"), 28, clock(2, 30)),
       "2015-Mar-29 02:30:00 EST"},
      {addMonths(may, -3, 31, clock(9)), "2015-Feb-28 09:00:00 EST"},
      {addMonths(may, 9, 31, clock(9)), "2016-Feb-29 09:00:00 EST"},
      {addMonths(may, -15, 15, clock(9)), "2014-Feb-15 09:00:00 EST"},
      {addYears(at("2016-02-29 09:00"), 1, 29, clock(9)), "2017-Feb-28 09:00:00 EST"},
      {addMonths(may, 1, 0, clock(9)), none},
      {addMonths(may, 1, 32, clock(9)), none},
      {addMonths(may, 1, 1, clock(24)), none},
      {addDays(may, 1, clock(-1)), none},
      {addDays(may, 2916310, clock(9)), "9999-Dec-31 09:00:00 EST"},
      {addDays(may, 2916311, clock(9)), none},
      {addDays(may, -224775, clock(9)), none},
      {addDays(may, 2147483647, clock(9)), none},
      {addMonths(may, std::int64_t{1} << 40, 1, clock(9)), none},
      {addYears(may, 7984, 31, clock(9)), "9999-May-31 09:00:00 EDT"},
      {addYears(may, 7985, 31, clock(9)), none},
      {addYears(may, 178956971, 31, clock(9)), none},
      {addDuration(at("9999-12-31 18:59"), clock(0, 1)), none},
      {addDays(LocalTime(boost::date_time::not_a_date_time), 1, clock(9)), none},
  };
  // The far cases sit at the limits of the date type, 1400-01-01 and 9999-12-31: 224774 days back
  // is the first day, 224775 is one too many. Others would slip through in 32 bits: 2^40 months
  // would become 0, and 178956971 years are 2147483652 months, just over 2147483647. 18:59 in New
  // York is 23:59 UTC, so a minute more leaves the year 9999.
  for (const auto& [time, expected] : cases) EXPECT_EQ(text(time), expected);
}

TEST(TimeZones, Midnight) {
  constexpr std::uint32_t kEvening = 1425252600, kDay = 86400;  // 2015-03-01 23:30 UTC
  constexpr std::uint32_t kMidnight = kEvening / kDay * kDay;
  // The result is midnight UTC of the date that the zone shows. At 23:30 UTC Paris already has 2
  // March, while New York, at 18:30, still has 1 March.
  EXPECT_EQ(setMidnight(zones(), kEvening, "Europe/Paris"), kMidnight + kDay);
  EXPECT_EQ(setMidnight(zones(), kEvening, "America/New_York"), kMidnight);
  EXPECT_EQ(setMidnight(zones(), kMidnight + 3600, "America/New_York"), kMidnight - kDay);
  EXPECT_EQ(setMidnight(zones(), kEvening, "Mars/Olympus"), std::nullopt);
}

}  // namespace
}  // namespace kgx::calendar
