#pragma once

#include <boost/date_time/local_time/local_time.hpp>
#include <cstdint>
#include <optional>
#include <string>

// Dates and wall clocks in a time zone, between the years 1400 and 9999. Nothing here throws: what
// can't be computed is not-a-date-time, and so is all that is computed from it.
namespace kgx::calendar {

namespace data {
class TimeZoneConverter;
}

namespace detail {

using LocalTime = boost::local_time::local_date_time;  // an instant and its zone
using Date = boost::gregorian::date;
using Duration = boost::posix_time::time_duration;

LocalTime toValidLocalTime(const LocalTime& time);
Date dateOf(const LocalTime& time);  // by the wall clock
LocalTime addDuration(const LocalTime& time, const Duration& duration);

// These set the wall clock of another date. A time that the change to daylight-saving time skips
// comes out later by as much as is skipped; of one that comes twice, the first is meant.
LocalTime addDays(const LocalTime& time, std::int64_t days, const Duration& timeOfDay);
// A month that is shorter than the day has its last day instead.
LocalTime addMonths(const LocalTime& time, std::int64_t months, unsigned day,
                    const Duration& timeOfDay);
LocalTime addYears(const LocalTime& time, std::int64_t years, unsigned day,
                   const Duration& timeOfDay);

std::optional<std::int64_t> dayDifference(const LocalTime& a, const LocalTime& b);

}  // namespace detail

// Midnight UTC of the date that the timestamp has in the zone: how all-day events are shown.
std::optional<std::uint32_t> setMidnight(const data::TimeZoneConverter& zones,
                                         std::uint32_t timestamp, const std::string& zone);

}  // namespace kgx::calendar
