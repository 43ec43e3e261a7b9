#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "groups/core/ui/response_manager.h"
#include "groups/media/appointments/group_calendar_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Keeps the user interface's list of what comes next: it holds the appointments that have an
// occurrence left, and changes when one of those ends.
class UpcomingEvents : public yul::Concern<GroupCalendarManager> {
 public:
  using Concern::Concern;

  // Of the appointments with these URIs, or all.
  bool getUpcomingEvents(std::uint32_t groupId, std::vector<data::GroupEventUpcoming>& events,
                         const std::vector<std::string>& uris);

  void sendAdded(const data::GroupCalendar& appointment);    // if it has an occurrence left
  void sendChanged(const data::GroupCalendar& appointment);  // it joins, changes or leaves
  void sendRemoved(std::uint32_t groupId, const std::string& uri);
  void onTimeJumped();  // what was shown by a wrong clock is shown anew
  bool forgetGroup(std::uint32_t groupId) { return groupEventMap_.erase(groupId); }

 private:
  struct Shown {
    ~Shown();

    std::uint32_t end = 0;  // of the occurrence
    std::shared_ptr<yul::io::TimerTask> timer;
  };

  void prv_sendEventUpcomingListMessage(ListKind kind, const data::GroupCalendar& appointment,
                                        std::uint32_t now);
  void prv_populateGroupEventMap(const std::vector<data::GroupCalendar>& appointments,
                                 std::uint32_t now);
  void prv_updateGroupEventMapItem(const data::GroupCalendar& appointment, std::uint32_t now);
  void prv_removeGroupEventMapItem(std::uint32_t groupId, const std::string& uri);
  void prv_awaitEnd(Shown& shown, std::uint32_t now);
  void prv_updateNextEvent();

  std::map<std::uint32_t, std::map<std::string, Shown>> groupEventMap_;  // by group, then by URI
};

}  // namespace kgx::core
