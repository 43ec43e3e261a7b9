#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "groups/media/appointments/group_calendar_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Spares the device's own calendar, into which the user interface copies appointments: beyond the
// send capacity they wait, and are shown in portions. Without a capacity none waits.
class AppointmentLimiter : public yul::Concern<GroupCalendarManager> {
 public:
  using Concern::Concern;
  ~AppointmentLimiter();

  // True: it counts as shown, and the caller shows it. Else it waits.
  bool admit(const data::GroupCalendar& appointment);
  void sendOrQueueGroupCalendarAppointment(const data::GroupCalendar& appointment);
  void forgetGroup(std::uint32_t groupId);

 private:
  struct Waiting {
    std::uint32_t groupId;
    std::vector<std::string> uris;
  };

  std::size_t prv_room() const;
  void prv_queueAppointment(std::uint32_t groupId, const std::string& uri);
  void prv_clearStaleAppointmentSentHistory();
  void prv_setSendQueuedAppointmentsTimer();
  void prv_sendQueuedAppointmentsTask();
  void prv_sendAppointments(std::uint32_t groupId, const std::vector<std::string>& uris);

  std::deque<std::chrono::seconds> history_;  // when each was shown, by the monotonic clock
  std::vector<Waiting> queue_;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kgx::core
