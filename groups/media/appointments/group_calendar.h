#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"

namespace kgx::data {

// An appointment of a group, with its changed occurrences.
class GroupCalendar {
 public:
  static constexpr char listType[] = "groupCalendarAppointment";

  // Of its record; throws calendar::bad_data_error for bytes that are none.
  GroupCalendar(database::AccessInterface& db, std::uint32_t groupId,
                const database::Record& record, std::string syncVersion = {});

  const std::string& uri() const { return uri_; }  // the key of its record
  bool hasUpcomingEvent(std::uint32_t now) const;  // seconds since 1970
  void toJson(JsonWriter& element) const;

 private:
  std::string uri_;
};

// Its next occurrence after a time.
struct GroupEventUpcoming {
  static constexpr char listType[] = "groupEventsUpcoming";
  void toJson(JsonWriter& element) const;

  GroupCalendar appointment;
  std::uint32_t now;  // seconds since 1970
};

}  // namespace kgx::data
