#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>

#include "groups/media/calendar/local_time.h"

namespace kgx::calendar {

struct Occurrence {
  std::uint32_t start;  // seconds since 1970, as all times of the calendar
  std::uint32_t end;
};

namespace detail {

// What all kinds of series have.
struct Series {
  const data::TimeZoneConverter& timeZoneConverter;
  std::string timeZone;  // "GMT" when empty
  std::uint32_t start;   // the series begins here, maybe between two occurrences
  std::uint32_t end;     // after the duration of an occurrence
  std::optional<std::uint32_t> interval;
  std::optional<std::uint32_t> count;
  std::optional<std::uint32_t> until;
  const std::set<std::uint32_t>& exclusions;  // starts; must outlive the calculator
};

// Calculates the occurrences of a repeated event. Each starts at the same wall-clock time of the
// event's zone. A series that can't be calculated throws `invalid_recurrence` when it is made; what
// can't be answered later is logged and nothing.
//
// Time is divided into the periods of the recurrence: days, weeks, months or years, from the one
// with the start, which has number 0. One in every `interval` periods is active and has the same
// number of occurrences as any other active one.
class RecurrenceBase {
 public:
  virtual ~RecurrenceBase() = default;
  RecurrenceBase(const RecurrenceBase&) = delete;
  RecurrenceBase& operator=(const RecurrenceBase&) = delete;

  // The last second of the last day; nothing for a series without end.
  std::optional<std::uint32_t> getSeriesEnd() const;

  // The first occurrence that ends now or later.
  std::optional<Occurrence> getNextOccurrence(std::uint32_t now, bool ignoreExclusions) const;

 protected:
  struct Terms {  // for the log
    const char* name;
    const char* units;
    const char* unitsLeft = "occurrencesLeft";
    const char* findEnd = "calculate end date for series";
    const char* intervalType = "int";
  };

  RecurrenceBase(const Series& series, const Terms& terms, unsigned occurrencesPerPeriod = 1);

  virtual std::int64_t pro_getPeriod(const Date& date) const = 0;
  // Which of the period's occurrences, in their order, counts from 0.
  virtual LocalTime pro_getOccurrence(std::int64_t period, unsigned which) const = 0;

  LocalTime localStart_;
  Date startDate_;
  Duration startTimeOfDay_;

 private:
  LocalTime prv_getOccurrence(std::uint64_t number) const;
  std::uint64_t prv_getFirstFrom(const Date& date) const;
  Date prv_getRecurrenceEndDate() const;
  std::optional<Date> prv_getSeriesEndDate() const;
  Date prv_getSearchLimit(const LocalTime& from) const;

  const Terms terms_;
  const unsigned perPeriod_;
  const data::TimeZoneConverter& timeZoneConverter_;
  const std::string timeZone_;
  const std::set<std::uint32_t>& exclusions_;
  const std::uint32_t durationSeconds_;
  const std::uint32_t interval_;
  const std::uint32_t count_;  // 0 for none
  Date untilDate_;             // not-a-date for none
};

}  // namespace detail
}  // namespace kgx::calendar
