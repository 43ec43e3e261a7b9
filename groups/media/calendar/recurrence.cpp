/*
 * Finds the next occurrence of a repeated event and the end of its series, whatever the kind of
 * repetition. The constructor checks the series and brings its start and `until` into the event's
 * zone; the queries after that change nothing and can come in any order. Occurrences are numbered,
 * and the derived classes turn dates into periods and periods back into local times. A search sets
 * a last date to look at, jumps by division to a number near `now` and steps on from there until a
 * candidate hasn't ended and isn't excluded. Candidates are compared in local time and become
 * timestamps only after that.
 */
#include "groups/media/calendar/recurrence.h"

#include <algorithm>
#include <limits>
#include <sstream>

#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/time_zone_converter.h"
#include "runtime/log/log.h"

namespace kgx::calendar::detail {
namespace {

using boost::date_time::not_a_date_time;

constexpr char kName[] = "kgx::calendar::detail::RecurrenceBase";
// Bounds the duration, the interval and the number of periods between the start and the last
// counted occurrence.
constexpr std::uint32_t kMax = std::numeric_limits<std::int32_t>::max();

template <typename... Parts>
[[noreturn]] void refuse(const Parts&... parts) {
  std::ostringstream text;
  (text << ... << parts);
  throw invalid_recurrence(text.str());
}

}  // namespace

// Derived constructors can rely on startDate_ and the other start members, which are set when this
// returns. The pro_ methods can't be called from here, as the derived object doesn't exist yet.
RecurrenceBase::RecurrenceBase(const Series& series, const Terms& terms,
                               unsigned occurrencesPerPeriod)
    : localStart_(not_a_date_time),
      terms_(terms),
      perPeriod_(occurrencesPerPeriod),
      timeZoneConverter_(series.timeZoneConverter),
      timeZone_(series.timeZone.empty() ? "GMT" : series.timeZone),
      exclusions_(series.exclusions),
      durationSeconds_(series.end - series.start),
      interval_(series.interval.value_or(1)),
      count_(series.count.value_or(0)) {
  // These optionals still tell a missing value from a given zero, which count_ no longer does.
  const auto& [zones, zone, start, end, interval, count, until, exclusions] = series;
  if (zone.empty()) YUL_LOG(4) << kName << ": Event timezone is not set, using GMT";
  // durationSeconds_ is already subtracted and has wrapped around if the end is earlier, so this
  // check must come before its use.
  if (end < start) refuse("Event ends before it begins; start=", start, "; end=", end);
  // The initializer list can't do this: localStart_ is declared before timeZone_ and would read it
  // unmade.
  localStart_ = zones.toLocalTime(start, timeZone_);
  startDate_ = dateOf(localStart_);
  if (startDate_.is_special()) {
    refuse("Failed to convert start=", start, " to local time for timezone=", timeZone_);
  }
  startTimeOfDay_ = localStart_.local_time().time_of_day();
  YUL_LOG(7) << kName << ": localStart=" << localStart_;
  if (durationSeconds_ > kMax) {
    refuse("Event duration exceeds max limit; duration=", durationSeconds_);
  }
  YUL_LOG(7) << kName << ": duration=" << durationSeconds_;
  // A missing interval isn't equal to 0 and counts as 1. A zero would become a divisor in
  // prv_getFirstFrom.
  if (interval == 0U) refuse("Invalid recurrenceInterval value=", 0);
  if (interval) YUL_LOG(7) << kName << ": interval=" << *interval;
  if (until) {
    if (*until <= start) refuse("recurrenceUntil value=", *until, " is before start=", start);
    // Only the date is kept, so an occurrence later on the day of `until` still belongs to the
    // series.
    untilDate_ = dateOf(zones.toLocalTime(*until, timeZone_));
    if (untilDate_.is_special()) {
      refuse("Failed to convert recurrenceUntil=", *until,
             " to local time for timezone=", timeZone_);
    }
  }
  // Zero can't be let through, because count_ == 0 stands for a series without a count.
  if (count == 0U) refuse("Invalid recurrenceCount value=", 0);
  if (count) YUL_LOG(7) << kName << ": recurrenceCount=" << *count;
  if (interval_ > kMax) {
    refuse("Event recurrenceInterval=", interval_, " exceeds max limit of '", terms.intervalType,
           "'");
  }
}

// Occurrences are numbered from the first of the start's period on, so some of that one may lie
// before the start.
LocalTime RecurrenceBase::prv_getOccurrence(std::uint64_t number) const {
  // With 2 occurrences per period and an interval of 4, number 5 is in period 5 / 2 * 4 = 8 and is
  // the second one there.
  return pro_getOccurrence(number / perPeriod_ * interval_, number % perPeriod_);
}

// The number of the first occurrence on the date or after it. The date must not be before
// startDate_, or the period would be negative and wrap around.
std::uint64_t RecurrenceBase::prv_getFirstFrom(const Date& date) const {
  const std::uint64_t period = pro_getPeriod(date);
  // Rounds up to an active period: with an interval of 4, period 5 gives (5 + 3) / 4 = 2, which is
  // period 8. The loop then passes over the days of that period before the date; not-a-date isn't
  // less than a date and ends it.
  std::uint64_t number = (period + interval_ - 1) / interval_ * perPeriod_;
  while (dateOf(prv_getOccurrence(number)) < date) ++number;
  return number;
}

Date RecurrenceBase::prv_getRecurrenceEndDate() const {
  // Counts from the first occurrence that isn't before the start's date. If number 0 is before it,
  // a count of 3 ends with number 1 + 3 - 1 = 3.
  const std::uint64_t last = prv_getFirstFrom(startDate_) + count_ - 1;
  const std::uint64_t intervals = last / perPeriod_;
  // Dividing instead of multiplying tests that intervals * interval_ stays within kMax without
  // computing a product that is too large.
  if (kMax / interval_ < intervals) {
    YUL_LOG(4) << terms_.name << ": Failed to calculate the number of " << terms_.units
               << " to complete the series; " << terms_.unitsLeft << '=' << intervals
               << "; recurrenceInterval=" << interval_ << "; failing";
    return Date(not_a_date_time);
  }
  const Date end = dateOf(prv_getOccurrence(last));
  if (end.is_special())
    YUL_LOG(4) << terms_.name << ": Failed to " << terms_.findEnd << "; failing";
  return end;
}

// Not-a-date for a series without end, nothing when it can't be calculated.
std::optional<Date> RecurrenceBase::prv_getSeriesEndDate() const {
  Date end = untilDate_;
  if (count_) {
    end = prv_getRecurrenceEndDate();
    if (end.is_special()) {
      YUL_LOG(4) << kName
                 << ": Failed to calculate series end date using recurrenceCount=" << count_;
      return std::nullopt;
    }
    // With both a count and an `until`, whichever ends the series first holds.
    if (!untilDate_.is_special()) end = std::min(end, untilDate_);
  }
  YUL_LOG(7) << kName << ": Event series end date=" << end;
  return end;
}

std::optional<std::uint32_t> RecurrenceBase::getSeriesEnd() const {
  const auto end = prv_getSeriesEndDate();
  if (!end || end->is_special()) return std::nullopt;
  const LocalTime last = addDays(localStart_, (*end - startDate_).days(),
                                 boost::posix_time::time_duration(23, 59, 59));
  if (last.is_special()) {
    YUL_LOG(4) << kName << ": Failed to get series end date/time using end date=" << *end
               << "; failing";
    return std::nullopt;
  }
  const auto timestamp = timeZoneConverter_.toTimestamp(last);
  if (timestamp) {
    YUL_LOG(7) << kName << ": Calculated series end date/time to be: " << *timestamp;
  } else {
    YUL_LOG(4) << kName << ": Failed to convert series end date/time to a timestamp; end=" << last
               << "; failing";
  }
  return timestamp;
}

// The last date to look at: one interval after whatever could keep an earlier occurrence from being
// the answer.
Date RecurrenceBase::prv_getSearchLimit(const LocalTime& from) const {
  const auto end = prv_getSeriesEndDate();
  if (!end) return Date(not_a_date_time);
  Date date = std::max(startDate_, dateOf(from));
  if (!exclusions_.empty()) {
    // The set is sorted, so this is the latest excluded start.
    const std::uint32_t last = *exclusions_.rbegin();
    date = std::max(date, dateOf(timeZoneConverter_.toLocalTime(last, timeZone_)));
  }
  // Among the `interval_` periods after that of `date` exactly one is active, and all its
  // occurrences are later than `date`. With an interval of 4 and `date` in period 5, looking up to
  // the end of period 9 takes in the active period 8.
  const Date limit = dateOf(pro_getOccurrence(pro_getPeriod(date) + interval_, perPeriod_ - 1));
  if (limit.is_special()) {
    YUL_LOG(4) << kName << ": Failed to get search limit";
    return limit;
  }
  return end->is_special() ? limit : std::min(limit, *end);
}

std::optional<Occurrence> RecurrenceBase::getNextOccurrence(std::uint32_t now,
                                                            bool ignoreExclusions) const {
  YUL_LOG(7) << kName << ": Searching for next occurrence from now=" << now;
  const LocalTime localNow = timeZoneConverter_.toLocalTime(now, timeZone_);
  YUL_LOG(7) << kName << ": localNow=" << localNow;
  const Date limit = prv_getSearchLimit(localNow);
  if (limit.is_special()) return std::nullopt;
  YUL_LOG(7) << kName << ": Search end date=" << limit;

  // One that began up to its duration ago is still in progress.
  const Duration duration = boost::posix_time::seconds(durationSeconds_);
  // Going back by the duration can reach the day before: at 00:10, an event of one hour that began
  // at 23:30 is still found. The start's date is the least that prv_getFirstFrom takes.
  const Date earliest = std::max(startDate_, dateOf(addDuration(localNow, -duration)));
  const std::uint64_t first = prv_getFirstFrom(earliest);
  for (std::uint64_t number = first;; ++number) {
    const LocalTime start = prv_getOccurrence(number);
    const LocalTime end = addDuration(start, duration);
    // An invalid start makes the end invalid too, so one check covers both.
    if (end.is_special()) {
      number == first
          ? YUL_LOG(4) << kName << ": Starting candidate is not a valid date/time; failing"
          : YUL_LOG(4) << kName << ": Failed to calculate next candidate occurrence from "
                       << prv_getOccurrence(number - 1) << "; failing";
      return std::nullopt;
    }
    // Dates grow with the number, so nothing after this one can be within the limit, and the loop
    // is sure to end.
    if (dateOf(start) > limit) {
      YUL_LOG(7) << kName << ": Next occurrence not found; localNextStart=" << start
                 << "; searchEndDate=" << limit;
      return std::nullopt;
    }
    YUL_LOG(7) << kName << ": Inspecting candidate occurrence localNextStart=" << start
               << "; localNextEnd=" << end << "; localNow=" << localNow;
    // An occurrence that ends exactly now is still returned.
    if (end < localNow) continue;
    const auto nextStart = timeZoneConverter_.toTimestamp(start);
    if (!nextStart) {
      YUL_LOG(4) << kName
                 << ": Failed to convert candidate occurrence to a timestamp; localNextStart="
                 << start << "; failing";
      return std::nullopt;
    }
    // Exclusions match by the exact second of the start, not by the day.
    if (!ignoreExclusions && exclusions_.contains(*nextStart)) {
      YUL_LOG(7) << kName << ": Occurrence with localNextStart=" << start
                 << "is in exclusion list; skipping";
      continue;
    }
    // Unsigned addition wraps around: 4294967000 + 1800 gives 1504, which is less than the start
    // and shows the overflow.
    const std::uint32_t nextEnd = *nextStart + durationSeconds_;
    if (nextEnd < *nextStart) {
      YUL_LOG(4) << kName << ": Event end is to large for std::uint32_t; nextStart=" << *nextStart
                 << "; duration=" << durationSeconds_ << "; failing";
      return std::nullopt;
    }
    YUL_LOG(6) << kName << ": Found next event occurrence; nextStart=" << *nextStart
               << "; nextEnd=" << nextEnd;
    return Occurrence{*nextStart, nextEnd};
  }
}

}  // namespace kgx::calendar::detail
