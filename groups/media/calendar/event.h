#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "groups/media/calendar/cical.h"
#include "groups/media/calendar/text.h"

namespace yul::json {
class Object;
namespace parser {
class Object;
}
}  // namespace yul::json

namespace kgx::calendar {

namespace data {
class TimeZoneConverter;
}
namespace detail {
class RecurrenceBase;
}
struct Occurrence;

// An appointment of a group's calendar, or the change of one occurrence of a repeated appointment:
// its child. Both of its forms are read by a constructor, which throws `invalid_event`; after that
// it doesn't change. Times are seconds since 1970.
class Event {
 public:
  using List = std::vector<std::unique_ptr<Event>>;

  // As the user interface gives it.
  Event(const data::TimeZoneConverter& zones, const yul::json::parser::Object& json,
        std::string uri);
  // As a member's device has stored it. Moves pos behind it, unless it throws.
  Event(const data::TimeZoneConverter& zones, const std::uint8_t*& pos, const std::uint8_t* end);
  ~Event();

  // Adds the members. The children's URIs go with a repeated event only.
  void toJson(yul::json::Object& element, const List& children,
              const std::string& syncVersion) const;
  void toCiCal(std::string& output) const;  // appends

  // The first occurrence that ends now or later.
  std::optional<Occurrence> getNextEventTimes(std::uint32_t now, bool ignoreExclusions) const;

  // The text with the conference's phone numbers and access codes in front.
  std::string composeConferenceText(std::string_view text, char separator) const {
    return calendar::composeConferenceText(conference, text, separator);
  }

  cical::Component::type component = cical::Component::VEvent;
  std::uint32_t uid = 0;
  std::uint32_t start = 0;
  std::uint32_t end = 0;
  std::string summary;
  std::string location;
  std::optional<std::uint32_t> trigger;  // the user interface's reminder
  std::string description;
  std::uint32_t revision = 0;
  bool allDay = false;
  cical::Status::type status = cical::Status::Busy;
  std::uint16_t timeZoneIndex = 90;
  cical::Sensitivity::type sensitivity = cical::Sensitivity::Public;
  std::optional<std::uint32_t> relatedTo;  // a child's parent
  std::optional<cical::RecurrenceFrequency::type> recurrenceFrequency;
  std::optional<cical::DayOfWeek::type> recurrenceDayOfWeek;
  std::optional<cical::Month::type> recurrenceMonth;
  std::optional<std::uint8_t> recurrenceDayOfMonth;
  std::optional<std::uint32_t> recurrenceCount;  // becomes recurrenceUntil
  std::optional<std::uint32_t> recurrenceInterval;
  std::optional<cical::WeekOfMonth::type> recurrenceBySetPosition;
  std::optional<std::uint32_t> recurrenceUntil;
  std::optional<cical::WeekDay::type> recurrenceWeekStart;
  std::optional<std::uint32_t> recurrenceId;  // when the occurrence that a child replaces began
  std::set<std::uint32_t> exclusions;         // starts of deleted occurrences
  ConferenceInfo conference;
  std::string timeZone = "GMT";
  std::string uri;
  std::string parentUri;
  std::uint32_t firstStart = 0;  // of the first occurrence
  std::uint32_t firstEnd = 0;

 private:
  void prv_readJson(const yul::json::parser::Object& json);
  void prv_readRecurrence(const yul::json::parser::Object& json);
  void prv_readCiCal(const std::uint8_t*& pos, const std::uint8_t* end);
  void prv_checkTimes() const;
  void prv_complete(const char* source);
  void prv_createRecurrence();

  const data::TimeZoneConverter& timeZoneConverter_;
  std::unique_ptr<detail::RecurrenceBase> recurrence_;
};

}  // namespace kgx::calendar
