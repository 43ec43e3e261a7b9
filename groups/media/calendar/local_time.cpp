/*
 * Moves zoned times by days, months or years while keeping the wall-clock time, or by an exact
 * duration. addYears goes through addMonths, which like addDays finds the date first and leaves
 * the time of day to atWallClock. Bad input and results beyond the library's calendar come back as
 * not_a_date_time, so callers test the result instead of catching exceptions.
 */
#include "groups/media/calendar/local_time.h"

#include "groups/media/calendar/time_zone_converter.h"

namespace kgx::calendar {

namespace detail {
namespace {

namespace posix_time = boost::posix_time;
using boost::date_time::max_date_time;
using boost::date_time::min_date_time;
using boost::date_time::not_a_date_time;

// The library notices a year that it can't hold only when someone reads it.
template <typename Compute>
auto computed(Compute compute) {
  try {
    return compute();
  } catch (const std::out_of_range&) {
    return decltype(compute())(not_a_date_time);
  }
}

bool isTimeOfDay(const Duration& time) {
  // From midnight up to, but not including, 24 hours; a longer time would reach into another date.
  return !time.is_special() && !time.is_negative() && time < posix_time::hours(24);
}

LocalTime atWallClock(const Date& date, const Duration& timeOfDay, const LocalTime& zoned) {
  const auto exact = [&](const Date& day) {
    return toValidLocalTime(
        LocalTime(day, timeOfDay, zoned.zone(), LocalTime::NOT_DATE_TIME_ON_ERROR));
  };
  const LocalTime time = exact(date);
  // Special if the clocks skip this time or show it twice. If they jump from 2:00 to 3:00, 2:30
  // doesn't exist; 2:30 two days before plus 48 real hours is 3:30.
  if (!time.is_special()) return time;
  // The clocks change just then. Two days earlier they haven't yet.
  return addDuration(exact(date - boost::gregorian::days(2)), posix_time::hours(48));
}

}  // namespace

LocalTime toValidLocalTime(const LocalTime& time) {
  const posix_time::ptime utc = time.utc_time();
  const bool isValid = !utc.is_special() && utc >= posix_time::ptime(min_date_time) &&
                       utc <= posix_time::ptime(max_date_time);
  return isValid ? time : LocalTime(not_a_date_time);
}

Date dateOf(const LocalTime& time) {
  if (toValidLocalTime(time).is_special()) return Date(not_a_date_time);
  return computed([&] {
    const Date date = time.local_time().date();
    // Read for its exception alone: a year out of range then fails inside computed and not later
    // at the caller.
    date.year();
    return date;
  });
}

LocalTime addDuration(const LocalTime& time, const Duration& duration) {
  if (toValidLocalTime(time).is_special() || duration.is_special()) {
    return LocalTime(not_a_date_time);
  }
  const posix_time::ptime utc = time.utc_time();
  // Moves the limit instead of the time, so the sum is formed only once it is known to fit.
  const bool fits = duration.is_negative() ? posix_time::ptime(min_date_time) - duration <= utc
                                           : posix_time::ptime(max_date_time) - duration >= utc;
  return fits ? LocalTime(utc + duration, time.zone()) : LocalTime(not_a_date_time);
}

LocalTime addDays(const LocalTime& time, std::int64_t days, const Duration& timeOfDay) {
  const Date from = dateOf(time);
  // The distance to both ends of the calendar is checked while days still has 64 bits, before the
  // cast to long.
  if (from.is_special() || !isTimeOfDay(timeOfDay) || days < (Date(min_date_time) - from).days() ||
      days > (Date(max_date_time) - from).days()) {
    return LocalTime(not_a_date_time);
  }
  return computed([&] {
    return atWallClock(from + boost::gregorian::days(static_cast<long>(days)), timeOfDay, time);
  });
}

LocalTime addMonths(const LocalTime& time, std::int64_t months, unsigned day,
                    const Duration& timeOfDay) {
  const Date from = dateOf(time);
  if (from.is_special() || !isTimeOfDay(timeOfDay) || day < 1 || day > 31) {
    return LocalTime(not_a_date_time);
  }
  constexpr int kFirstYear = 1400, kLastYear = 9999;
  // Months since January 1400. For 31 January 2024 this is 7488; one month more is 7489, which is
  // year 624, month 2. Day 31 is past that February's end, so the result is the 29th.
  const std::int64_t since = 12 * (from.year() - kFirstYear) + from.month() - 1;
  // Keeps target from being negative, which the division and remainder below rely on, and small
  // enough for int.
  if (months < -since || months >= 12 * (kLastYear + 1 - kFirstYear) - since) {
    return LocalTime(not_a_date_time);
  }
  return computed([&] {
    const auto target = static_cast<int>(since + months);
    const Date first(kFirstYear + target / 12, target % 12 + 1, 1);
    const Date last = first.end_of_month();
    const Date date = day < last.day() ? first + boost::gregorian::days(day - 1) : last;
    return atWallClock(date, timeOfDay, time);
  });
}

LocalTime addYears(const LocalTime& time, std::int64_t years, unsigned day,
                   const Duration& timeOfDay) {
  constexpr std::int64_t kLimit = 178956971;  // beyond all calendars
  // Checked first so that 12 * years can't overflow.
  if (years <= -kLimit || years >= kLimit) return LocalTime(not_a_date_time);
  return addMonths(time, 12 * years, day, timeOfDay);
}

std::optional<std::int64_t> dayDifference(const LocalTime& a, const LocalTime& b) {
  const Date later = dateOf(a), earlier = dateOf(b);
  if (later.is_special() || earlier.is_special()) return std::nullopt;
  // Counts calendar dates, each in its own zone, not spans of 24 hours. It is negative if a has
  // the earlier date.
  return (later - earlier).days();
}

}  // namespace detail

// Gives midnight GMT of the date that the zone shows at the timestamp. At 82800, 23:00 GMT on 1
// January 1970, a zone two hours ahead already has 2 January; the difference is 1 day and the
// result 86400.
std::optional<std::uint32_t> setMidnight(const data::TimeZoneConverter& zones,
                                         std::uint32_t timestamp, const std::string& zone) {
  const detail::LocalTime utc = zones.toLocalTime(timestamp, "GMT");
  const auto days = detail::dayDifference(zones.toLocalTime(timestamp, zone), utc);
  if (!days) return std::nullopt;
  return zones.toTimestamp(detail::addDays(utc, *days, boost::posix_time::hours(0)));
}

}  // namespace kgx::calendar
