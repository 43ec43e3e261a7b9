#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "groups/media/appointments/group_calendar_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Stores and sends what the user does to appointments; the caller answers the request. To change a
// single occurrence, the user interface adds it as a child, and then changes the parent.
class AppointmentEditing : public yul::Concern<GroupCalendarManager> {
 public:
  using Concern::Concern;

  std::string generateNewAppointmentUidString(std::uint32_t groupId);  // empty: found no free one
  bool addAppointmentToDatabase(const data::GroupCalendar& appointment);
  bool changeAppointment(data::GroupCalendar appointment);
  bool removeGroupCalendarAppointment(std::uint32_t groupId, const std::string& uri);

 private:
  std::optional<std::string> prv_popParentChildUri(const std::string& parent);
  bool prv_consolidateChild(data::GroupCalendar& parent);
  bool prv_writeToDatabase(const data::GroupCalendar& appointment, const char* operation);

  std::map<std::string, std::string> parentChildUris_;  // the child waits for its parent's change
};

}  // namespace kgx::core
