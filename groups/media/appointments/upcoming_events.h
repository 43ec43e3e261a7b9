#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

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

  // A new or changed one: it joins the list, changes there or leaves it.
  void show(const data::GroupCalendar& appointment);
  void sendRemoved(std::uint32_t groupId, const std::string& uri);
  void forgetGroup(std::uint32_t groupId);

 private:
  using Key = std::pair<std::uint32_t, std::string>;  // the group, and the appointment's URI
  struct Shown {
    ~Shown();

    std::uint32_t end = 0;                      // of the occurrence
    std::shared_ptr<yul::io::TimerTask> timer;  // if that is within a day
  };

  bool prv_track(const data::GroupCalendar& appointment, std::uint32_t now);
  void prv_updateNextEvent();

  std::map<Key, Shown> shown_;
};

}  // namespace kgx::core
