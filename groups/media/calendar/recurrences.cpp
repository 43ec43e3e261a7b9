/*
 * Places the occurrences of each kind of series on the calendar. Each class gives the number of
 * the period that a date is in, counted from the start's, and the local time of an occurrence in a
 * given period; RecurrenceBase chooses the active periods and searches among them. Every
 * occurrence is computed from localStart_ and not from the one before, so a day cut to a short
 * month or a time moved by a clock change doesn't carry over to later ones. The base is
 * constructed first, so its start members are valid in the initializers here.
 */
#include "groups/media/calendar/recurrences.h"

#include <algorithm>
#include <bit>

#include "groups/media/calendar/errors.h"
#include "runtime/log/log.h"

namespace kgx::calendar::detail {
namespace {

using boost::date_time::not_a_date_time;

// Bit 0 is Sunday, as in Boost's day_of_week(): 0b0000100 lists Tuesday, weekday 2.
bool isListed(cical::DayOfWeek::type days, unsigned weekday) { return days >> weekday & 1; }

// Counts changes of the calendar year, so 31 December and the next day are 1 apart.
std::int64_t yearsBetween(const Date& from, const Date& to) { return to.year() - from.year(); }

// The day of the month plays no part. From November 2015 to February 2016 it is 12 * 1 + 2 - 11 =
// 3.
std::int64_t monthsBetween(const Date& from, const Date& to) {
  return 12 * yearsBetween(from, to) + to.month() - from.month();
}

// Refuses 0 but lowers what is above 31 to 31, which comes to the last day of any month.
std::uint8_t checkedDay(std::uint8_t dayOfMonth, const char* name) {
  if (dayOfMonth == 0) throw invalid_recurrence("Invalid recurrenceDayOfMonth value=0");
  if (dayOfMonth <= 31) return dayOfMonth;
  YUL_LOG(6) << name << ": Using 31; recurrenceDayOfMonth=" << unsigned{dayOfMonth};
  return 31;
}

}  // namespace

// Daily

DailyRecurrence::DailyRecurrence(const Series& series)
    : RecurrenceBase(series, {.name = "kgx::calendar::detail::DailyRecurrence",
                              .units = "days",
                              .intervalType = "long"}) {}

// A difference of dates, so days of 23 or 25 hours count as one.
std::int64_t DailyRecurrence::pro_getPeriod(const Date& date) const {
  return (date - startDate_).days();
}

LocalTime DailyRecurrence::pro_getOccurrence(std::int64_t day, unsigned) const {
  return addDays(localStart_, day, startTimeOfDay_);
}

// Weekly

WeeklyRecurrence::WeeklyRecurrence(const Series& series, cical::DayOfWeek::type days,
                                   cical::WeekDay::type first)
    : RecurrenceBase(series,
                     {.name = "kgx::calendar::detail::WeeklyRecurrence",
                      .units = "weeks",
                      .unitsLeft = "numIntervals",
                      .findEnd = "calculate the final week of the series"},
                     std::max(1, std::popcount(unsigned{days} & cical::DayOfWeek::AnyDay))),
      beforeStart_((startDate_.day_of_week() + 7 - first % 7) % 7) {
  // Goes through the week from its first day, so days_ is ascending, as the numbering of
  // occurrences needs. For Sunday and Wednesday in a week from Monday it is {2, 6}. If no day is
  // listed, days_ stays empty while the base is told 1, as it divides by that number.
  for (unsigned day = 0; day != 7; ++day) {
    if (isListed(days, (first + day) % 7)) days_.push_back(day);
  }
}

std::int64_t WeeklyRecurrence::pro_getPeriod(const Date& date) const {
  // Adding beforeStart_ counts from the first day of the start's week. From a Saturday to the next
  // day it is (1 + 6) / 7 = 1 if weeks begin on Sunday, but (1 + 5) / 7 = 0 if on Monday.
  return ((date - startDate_).days() + beforeStart_) / 7;
}

LocalTime WeeklyRecurrence::pro_getOccurrence(std::int64_t week, unsigned which) const {
  // Happens when no weekday is listed; the base then finds no occurrence.
  if (which >= days_.size()) return LocalTime(not_a_date_time);
  // Can be negative in week 0: with a start on Saturday and weeks from Sunday, Wednesday is 0 + 3
  // - 6 = -3, before the start. The base passes over such days.
  return addDays(localStart_, 7 * week + days_[which] - beforeStart_, startTimeOfDay_);
}

// Monthly

MonthlyRecurrence::MonthlyRecurrence(const Series& series, std::uint8_t dayOfMonth)
    : RecurrenceBase(series,
                     {.name = "kgx::calendar::detail::MonthlyRecurrence", .units = "months"}),
      dayOfMonth_(checkedDay(dayOfMonth, "kgx::calendar::detail::MonthlyRecurrence")) {}

std::int64_t MonthlyRecurrence::pro_getPeriod(const Date& date) const {
  return monthsBetween(startDate_, date);
}

LocalTime MonthlyRecurrence::pro_getOccurrence(std::int64_t month, unsigned) const {
  // dayOfMonth_ is given anew for each month, so day 31 is 28 or 29 in February and 31 again in
  // March.
  return addMonths(localStart_, month, dayOfMonth_, startTimeOfDay_);
}

// Yearly

YearlyRecurrence::YearlyRecurrence(const Series& series, cical::Month::type month,
                                   std::uint8_t dayOfMonth)
    : RecurrenceBase(series, {.name = "kgx::calendar::detail::YearlyRecurrence", .units = "years"}),
      month_(month),
      dayOfMonth_(checkedDay(dayOfMonth, "kgx::calendar::detail::YearlyRecurrence")) {}

std::int64_t YearlyRecurrence::pro_getPeriod(const Date& date) const {
  return yearsBetween(startDate_, date);
}

LocalTime YearlyRecurrence::pro_getOccurrence(std::int64_t year, unsigned) const {
  // The occurrence in the start's own year, which may be before the start: from November to a rule
  // for March it is 3 - 11 = -8 months.
  const LocalTime first =
      addMonths(localStart_, month_ - startDate_.month(), dayOfMonth_, startTimeOfDay_);
  // The day is given again since `first` may have a shortened one: 29 February is the 28th in 2015
  // but the 29th in 2016.
  return addYears(first, year, dayOfMonth_, startTimeOfDay_);
}

// Relative

RelativeRecurrenceBase::RelativeRecurrenceBase(const Series& series, const Terms& terms,
                                               cical::WeekOfMonth::type week,
                                               cical::DayOfWeek::type days)
    : RecurrenceBase(series, terms),
      weekOfMonth_(week == cical::WeekOfMonth::DeprecatedLast ? cical::WeekOfMonth::Last : week),
      days_(days) {}

// Needs the first day of the month, as the weekdays are counted from it.
LocalTime RelativeRecurrenceBase::pro_getOccurrenceForMonth(const LocalTime& firstOfMonth) const {
  const Date first = dateOf(firstOfMonth);
  if (first.is_special()) return firstOfMonth;
  const int length = first.end_of_month().day();
  const bool isLast = weekOfMonth_ == cical::WeekOfMonth::Last;
  // How many listed days are still to be found; the last one is the first found from the month's
  // end.
  int left = isLast ? 1 : weekOfMonth_;
  for (int seen = 0; seen != length; ++seen) {
    const int day = isLast ? length - 1 - seen : seen;
    // Only listed days lower `left`. For the second Tuesday of a month that begins on Sunday,
    // offset 2 leaves 1 and offset 9 leaves 0: the 10th.
    if (isListed(days_, (first.day_of_week() + day) % 7) && --left == 0) {
      // Sets the time of day again, because a clock change on the first of the month may have
      // moved it there.
      return addDays(firstOfMonth, day, startTimeOfDay_);
    }
  }
  // Reached if no weekday is listed or the month has too few of them.
  return LocalTime(not_a_date_time);
}

RelativeMonthlyRecurrence::RelativeMonthlyRecurrence(const Series& series,
                                                     cical::WeekOfMonth::type week,
                                                     cical::DayOfWeek::type days)
    : RelativeRecurrenceBase(series,
                             {.name = "kgx::calendar::detail::RelativeMonthlyRecurrence",
                              .units = "months",
                              .unitsLeft = "numIntervals",
                              .findEnd = "find start of final interval for series"},
                             week, days) {}

std::int64_t RelativeMonthlyRecurrence::pro_getPeriod(const Date& date) const {
  return monthsBetween(startDate_, date);
}

LocalTime RelativeMonthlyRecurrence::pro_getOccurrence(std::int64_t month, unsigned) const {
  // Day 1 is only the anchor for the search in that month; the start's own day doesn't matter.
  return pro_getOccurrenceForMonth(addMonths(localStart_, month, 1, startTimeOfDay_));
}

RelativeYearlyRecurrence::RelativeYearlyRecurrence(const Series& series,
                                                   cical::WeekOfMonth::type week,
                                                   cical::Month::type month,
                                                   cical::DayOfWeek::type days)
    : RelativeRecurrenceBase(series,
                             {.name = "kgx::calendar::detail::RelativeYearlyRecurrence",
                              .units = "years",
                              .unitsLeft = "numIntervals",
                              .findEnd = "find start of final interval for series"},
                             week, days),
      month_(month) {}

std::int64_t RelativeYearlyRecurrence::pro_getPeriod(const Date& date) const {
  return yearsBetween(startDate_, date);
}

LocalTime RelativeYearlyRecurrence::pro_getOccurrence(std::int64_t year, unsigned) const {
  // Moves to the first of the rule's month in the start's year, backwards if that month is
  // earlier; whole years are added after that.
  const LocalTime first = addMonths(localStart_, month_ - startDate_.month(), 1, startTimeOfDay_);
  return pro_getOccurrenceForMonth(addYears(first, year, 1, startTimeOfDay_));
}

}  // namespace kgx::calendar::detail
