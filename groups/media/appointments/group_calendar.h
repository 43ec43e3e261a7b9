#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>

#include "groups/forward.h"

namespace kgx::calendar {
class Calendar;
class Event;
struct Occurrence;
}  // namespace kgx::calendar

namespace kgx::data {

// An appointment of a group, with its changed occurrences. Times are seconds since 1970.
class GroupCalendar {
 public:
  static constexpr char listType[] = "groupCalendarAppointment";
  static constexpr char logName[] = "KGX::data::GroupCalendar";
  static std::uint32_t now();

  // Of its record; throws calendar::bad_data_error for bytes that are none.
  GroupCalendar(database::AccessInterface& db, std::uint32_t groupId,
                const database::Record& record, std::string syncVersion = {});
  // As the user interface gives it; throws calendar::invalid_calendar or a JSON error.
  GroupCalendar(database::AccessInterface& db, std::uint32_t groupId, const JsonObject& element,
                const std::string& uri);

  std::uint32_t groupId() const { return groupId_; }
  const std::string& uri() const { return uri_; }  // the key of its record
  // The user interface's own mark of the state that it has.
  const std::string& syncVersion() const { return syncVersion_; }
  const calendar::Event& event() const;
  const std::string& getAppointmentSubject() const;
  bool hasChildren() const;
  bool isUnread() const;

  // Takes in the change of one of its occurrences, which is of no more use then.
  bool addChild(GroupCalendar& child);

  // The first occurrence that ends then or later.
  std::optional<calendar::Occurrence> getUpcomingEventTimes(std::uint32_t time) const;
  bool hasUpcomingEvent(std::uint32_t time) const;

  database::Record convertToRecord() const;
  void toJson(JsonWriter& element) const;
  void emitNextEvent(JsonWriter& element, std::uint32_t time) const;

 private:
  database::AccessInterface* db_;
  std::uint32_t groupId_;
  std::string uri_;
  std::string syncVersion_;
  std::shared_ptr<calendar::Calendar> calendar_;
};
std::ostream& operator<<(std::ostream& out, const GroupCalendar& appointment);

// Its next occurrence after a time.
struct GroupEventUpcoming {
  static constexpr char listType[] = "groupEventsUpcoming";
  void toJson(JsonWriter& element) const;
  bool isUpcoming() const { return appointment.hasUpcomingEvent(GroupCalendar::now()); }

  GroupCalendar appointment;
  std::uint32_t now;
};

}  // namespace kgx::data
