/*
 * Completes an event once a constructor has read its fields, and tells when it next takes place.
 * prv_complete first has prv_createRecurrence tidy the recurrence fields and build the calculator
 * that suits them, then asks getNextEventTimes for the first occurrence. That order matters,
 * because a repeated event answers through recurrence_, while an event without a frequency answers
 * from start and end alone.
 */
#include "groups/media/calendar/event.h"

#include <sstream>
#include <utility>

#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/recurrences.h"
#include "runtime/log/log.h"

namespace kgx::calendar {
namespace {

constexpr char kName[] = "kgx::calendar::Event";

}  // namespace

// Defined here, where recurrences.h is included: the header only declares RecurrenceBase, and
// unique_ptr needs the whole type to delete it.
Event::~Event() = default;

// An end equal to start passes, so an event may last no time at all.
void Event::prv_checkTimes() const {
  if (end >= start) return;
  throw invalid_event("Event end=" + std::to_string(end) +
                      " is before start=" + std::to_string(start));
}

void Event::prv_complete(const char* source) {
  prv_createRecurrence();
  // Deleted occurrences count here, so firstStart stays the start of the series even if its first
  // occurrence is excluded. For a single event, 0 is never after end, so its own times come back.
  const auto first = getNextEventTimes(0, true);
  if (!first) throw invalid_event("Failed to calculate the first occurrence of the event");
  firstStart = first->start;
  firstEnd = first->end;
  YUL_LOG(7) << kName << ": Loaded event from " << source << ": uri=" << uri
             << "; start=" << firstStart << "; end=" << firstEnd << "; timezone=" << timeZone;
}

void Event::prv_createRecurrence() {
  using Frequency = cical::RecurrenceFrequency;
  // toCiCal writes each optional that is set, so leftovers without a frequency are cleared.
  // recurrenceId stays, as a child needs it.
  if (!recurrenceFrequency) {
    recurrenceDayOfWeek.reset();
    recurrenceMonth.reset();
    recurrenceDayOfMonth.reset();
    recurrenceCount.reset();
    recurrenceInterval.reset();
    recurrenceBySetPosition.reset();
    recurrenceUntil.reset();
    recurrenceWeekStart.reset();
    exclusions.clear();
    return;
  }
  if (recurrenceCount && recurrenceUntil) {
    throw invalid_event(
        "Ambiguous termination of recurrence; both RecurrenceCount and RecurrenceUntil fields are "
        "set");
  }
  if (!recurrenceInterval) recurrenceInterval = 1;
  if (!recurrenceWeekStart) recurrenceWeekStart = cical::WeekDay::Sunday;

  std::ostringstream frequency;
  frequency << *recurrenceFrequency;
  YUL_LOG(7) << kName << ": Verifying fields and creating recurrence calculator for frequency="
             << frequency.str();
  // Gives the value of a field that this kind of series can't do without, or throws with the
  // field's JSON-like name and the frequency.
  const auto required = [&](const auto& field, const char* name, const char* relative = "") {
    if (field) return *field;
    throw invalid_event(std::string(name) + " is required for " + relative +
                        "RecurrenceFrequency=" + frequency.str());
  };
  constexpr char kDays[] = "RecurrenceDayOfWeek", kDay[] = "RecurrenceDayOfMonth",
                 kMonth[] = "RecurrenceMonth", kRelative[] = "relative ";

  const detail::Series series{timeZoneConverter_, timeZone,        start,           end,
                              recurrenceInterval, recurrenceCount, recurrenceUntil, exclusions};
  // Only what the kind of series needs comes back.
  const auto days = std::exchange(recurrenceDayOfWeek, std::nullopt);
  const auto month = std::exchange(recurrenceMonth, std::nullopt);
  const auto day = std::exchange(recurrenceDayOfMonth, std::nullopt);
  const auto week = std::exchange(recurrenceBySetPosition, std::nullopt);
  try {
    switch (*recurrenceFrequency) {
      case Frequency::Daily:
        recurrence_ = std::make_unique<detail::DailyRecurrence>(series);
        break;
      case Frequency::Weekly:
        recurrenceDayOfWeek = required(days, kDays);
        recurrence_ = std::make_unique<detail::WeeklyRecurrence>(series, *recurrenceDayOfWeek,
                                                                 *recurrenceWeekStart);
        break;
      case Frequency::Monthly:
        // A week position is what makes a monthly or yearly series relative: it then needs days of
        // the week, such as the last Friday, instead of a day of the month.
        if (week) {
          recurrenceBySetPosition = week;
          recurrenceDayOfWeek = required(days, kDays, kRelative);
          recurrence_ = std::make_unique<detail::RelativeMonthlyRecurrence>(series, *week,
                                                                            *recurrenceDayOfWeek);
        } else {
          recurrenceDayOfMonth = required(day, kDay);
          recurrence_ = std::make_unique<detail::MonthlyRecurrence>(series, *recurrenceDayOfMonth);
        }
        break;
      case Frequency::Yearly:
        recurrenceMonth = required(month, kMonth, week ? kRelative : "");
        if (week) {
          recurrenceBySetPosition = week;
          recurrenceDayOfWeek = required(days, kDays, kRelative);
          recurrence_ = std::make_unique<detail::RelativeYearlyRecurrence>(
              series, *week, *recurrenceMonth, *recurrenceDayOfWeek);
        } else {
          recurrenceDayOfMonth = required(day, kDay);
          recurrence_ = std::make_unique<detail::YearlyRecurrence>(series, *recurrenceMonth,
                                                                   *recurrenceDayOfMonth);
        }
        break;
    }
  } catch (const invalid_recurrence& e) {
    // Callers thus see the same exception type as for a bad field; the calculator's message is
    // kept inside the new one.
    throw invalid_event(e.what());
  }

  // A count is turned into the end that it leads to, so a finished event carries at most an end
  // time.
  if (!recurrenceCount) return;
  recurrenceUntil = recurrence_->getSeriesEnd();
  if (!recurrenceUntil || *recurrenceUntil <= start) {  // as it would be when it is read again
    throw invalid_event("Failed to calculate the end of the recurrence");
  }
  // With both set, the stored event would fail the ambiguity check above at its next reading.
  recurrenceCount.reset();
}

std::optional<Occurrence> Event::getNextEventTimes(std::uint32_t now, bool ignoreExclusions) const {
  if (recurrence_) {
    YUL_LOG(7) << kName
               << ": Getting next event times for recurrence frequency=" << *recurrenceFrequency
               << "; now=" << now << "; ignoreExclusions=" << (ignoreExclusions ? "true" : "false");
    return recurrence_->getNextOccurrence(now, ignoreExclusions);
  }
  YUL_LOG(7) << kName << ": Getting next event times for now=" << now;
  // The end itself still counts: with start=100 and end=200, now=200 gives the event and now=201
  // gives nothing. Exclusions play no part here.
  return now > end ? std::nullopt : std::optional(Occurrence{start, end});
}

}  // namespace kgx::calendar
