/*
 * Names the numbers that stored calendar events are made of: the kinds of property, and the values
 * that the enumerated ones may take. The stream operators let logs and errors show names in place
 * of numbers. An enum's underlying type is also the width of its payload, one byte or, for
 * WeekOfMonth, two. Events already stored hold these numbers, so renumbering a value would change
 * what they mean.
 */
#pragma once

#include <cstdint>
#include <ostream>

#include "protocol/enumeration.h"
#include "runtime/log/names.h"

// The values of calendar events, as their stored bytes hold them; those of recurrences are Exchange
// ActiveSync's.
namespace kgx::calendar::cical {

using yul::yul_im::nameOf;
using yul::yul_im::operator<<;
using yul::yul_im::operator>>;

struct Component {
  YUL_IM_VALUES(std::uint8_t, VEvent = 1);
};

struct Status {
  YUL_IM_VALUES(std::uint8_t, Free = 0, Tentative = 1, Busy = 2, OutOfOffice = 3);
};

struct Sensitivity {
  YUL_IM_VALUES(std::uint8_t, Public = 0, Personal = 1, Private = 2, Confidential = 3,
                SensitivityX = 4);
};

struct RecurrenceFrequency {
  YUL_IM_VALUES(std::uint8_t, Daily = 1, Weekly = 2, Monthly = 3, Yearly = 4);
};

struct DayOfWeek {  // flags
  enum type : std::uint8_t {
    Sunday = 1,
    Monday = 2,
    Tuesday = 4,
    Wednesday = 8,
    Thursday = 16,
    Friday = 32,
    Saturday = 64,
    // Sums of the days above: 62 is 2 + 4 + 8 + 16 + 32, 65 is 1 + 64, and 127 is both together.
    AnyWeekDay = 62,
    AnyWeekendDay = 65,
    AnyDay = 127,
  };
};

// The groups are not in the list, so 62 is shown by its five days.
inline std::ostream& operator<<(std::ostream& out, DayOfWeek::type days) {
  return yul::log::printFlags(out, days,
                              {{DayOfWeek::Sunday, "Sunday"},
                               {DayOfWeek::Monday, "Monday"},
                               {DayOfWeek::Tuesday, "Tuesday"},
                               {DayOfWeek::Wednesday, "Wednesday"},
                               {DayOfWeek::Thursday, "Thursday"},
                               {DayOfWeek::Friday, "Friday"},
                               {DayOfWeek::Saturday, "Saturday"}},
                              "");
}

// A day's number, not its flag: Monday is 1 here and 1 << 1 = 2 in DayOfWeek.
struct WeekDay {
  YUL_IM_VALUES(std::uint8_t, Sunday = 0, Monday = 1, Tuesday = 2, Wednesday = 3, Thursday = 4,
                Friday = 5, Saturday = 6);
};

// Both 5 and 65535 stand for the last week, so code that looks for it must accept either.
struct WeekOfMonth {
  YUL_IM_VALUES(std::uint16_t, First = 1, Second = 2, Third = 3, Fourth = 4, Last = 5,
                DeprecatedLast = 65535);
};

struct Month {
  YUL_IM_VALUES(std::uint8_t, January = 1, February = 2, March = 3, April = 4, May = 5, June = 6,
                July = 7, August = 8, September = 9, October = 10, November = 11, December = 12);
};

// The tags of an event's stored properties.
struct CalendarProperties {
  // Tags stay within 1 to 127: a zero ends the event, and the bit 0x80 marks a text with an
  // encoding byte, as in 13 + 128 = 141 for Summary.
  YUL_IM_VALUES(std::uint8_t, Component = 1, Uid = 2, RelatedTo = 5, StartTimestamp = 11,
                EndTimestamp = 12, Summary = 13, Location = 14, Trigger = 15,
                RecurrenceFrequency = 16, RecurrenceDayOfWeek = 17, RecurrenceMonth = 18,
                RecurrenceDayOfMonth = 19, RecurrenceCount = 20, RecurrenceInterval = 21,
                RecurrenceBySetPosition = 22, ExclusionTimestamp = 23, Description = 24,
                RecurrenceId = 25, Revision = 26, AllDay = 27, Status = 28, TimeZoneIndex = 31,
                RecurrenceUntil = 32, RecurrenceWeekStart = 46, Sensitivity = 49);
};

}  // namespace kgx::calendar::cical
