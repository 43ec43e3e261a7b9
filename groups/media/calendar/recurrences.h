#pragma once

#include <cstdint>
#include <vector>

#include "groups/media/calendar/cical.h"
#include "groups/media/calendar/recurrence.h"

// The kinds of series that an event can have.
namespace kgx::calendar::detail {

class DailyRecurrence : public RecurrenceBase {
 public:
  explicit DailyRecurrence(const Series& series);

 private:
  std::int64_t pro_getPeriod(const Date& date) const override;
  LocalTime pro_getOccurrence(std::int64_t day, unsigned) const override;
};

// On days of every so many weeks. The first day of the week decides which days are in one week.
class WeeklyRecurrence : public RecurrenceBase {
 public:
  WeeklyRecurrence(const Series& series, cical::DayOfWeek::type days, cical::WeekDay::type first);

 private:
  std::int64_t pro_getPeriod(const Date& date) const override;
  LocalTime pro_getOccurrence(std::int64_t week, unsigned which) const override;

  std::int64_t beforeStart_;        // days of the first week
  std::vector<std::int64_t> days_;  // since the first of the week
};

// On a day of the month, or the last one of a month that is too short for it.
class MonthlyRecurrence : public RecurrenceBase {
 public:
  MonthlyRecurrence(const Series& series, std::uint8_t dayOfMonth);

 private:
  std::int64_t pro_getPeriod(const Date& date) const override;
  LocalTime pro_getOccurrence(std::int64_t month, unsigned) const override;

  const std::uint8_t dayOfMonth_;
};

class YearlyRecurrence : public RecurrenceBase {
 public:
  YearlyRecurrence(const Series& series, cical::Month::type month, std::uint8_t dayOfMonth);

 private:
  std::int64_t pro_getPeriod(const Date& date) const override;
  LocalTime pro_getOccurrence(std::int64_t year, unsigned) const override;

  const cical::Month::type month_;
  const std::uint8_t dayOfMonth_;
};

// On the first, second, third, fourth or last of some weekdays in a month, such as the second
// Tuesday or the last working day.
class RelativeRecurrenceBase : public RecurrenceBase {
 protected:
  RelativeRecurrenceBase(const Series& series, const Terms& terms, cical::WeekOfMonth::type week,
                         cical::DayOfWeek::type days);
  LocalTime pro_getOccurrenceForMonth(const LocalTime& firstOfMonth) const;

 private:
  const cical::WeekOfMonth::type weekOfMonth_;
  const cical::DayOfWeek::type days_;
};

class RelativeMonthlyRecurrence : public RelativeRecurrenceBase {
 public:
  RelativeMonthlyRecurrence(const Series& series, cical::WeekOfMonth::type week,
                            cical::DayOfWeek::type days);

 private:
  std::int64_t pro_getPeriod(const Date& date) const override;
  LocalTime pro_getOccurrence(std::int64_t month, unsigned) const override;
};

class RelativeYearlyRecurrence : public RelativeRecurrenceBase {
 public:
  RelativeYearlyRecurrence(const Series& series, cical::WeekOfMonth::type week,
                           cical::Month::type month, cical::DayOfWeek::type days);

 private:
  std::int64_t pro_getPeriod(const Date& date) const override;
  LocalTime pro_getOccurrence(std::int64_t year, unsigned) const override;

  const cical::Month::type month_;
};

}  // namespace kgx::calendar::detail
