/*
 * Limits how many appointments are shown to the user interface in a stretch of time. A history
 * holds the times of those shown, and the room left is the capacity minus its length. What finds
 * no room waits in a queue by group, and a timer task sends it in portions as old times drop out
 * of the history. The timer runs on until it finds the queue empty.
 */
#include "groups/media/appointments/appointment_limiter.h"

#include <algorithm>

#include "groups/common/text.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/records/group.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::Group;
using data::GroupCalendar;
using std::chrono::seconds;

constexpr auto& logName = GroupCalendarManager::logName;
// With a capacity above this, the history is already trimmed at this length and not only when the
// room is used up.
constexpr std::size_t longHistory = 50;

seconds now() { return std::chrono::floor<seconds>(yul::io::Clock::now().time_since_epoch()); }

}  // namespace

AppointmentLimiter::~AppointmentLimiter() {
  // The timer's callback holds `this`, so it must not fire after the limiter is gone.
  if (timer_) timer_->cancel();
}

std::size_t AppointmentLimiter::prv_room() const {
  const std::size_t capacity = owner_.options.sendCapacity;
  // Both numbers are unsigned, so min keeps the result at 0 where it would wrap around: capacity
  // 20 with a history of 25 gives 20 - 20 = 0.
  return capacity - std::min(capacity, history_.size());
}

// True also books a place in the history, so the caller should then show the appointment; on false
// it is queued already. A capacity of 0 means no limit, and nothing is booked.
bool AppointmentLimiter::admit(const GroupCalendar& appointment) {
  if (!owner_.options.sendCapacity) return true;
  if (!prv_room()) {
    prv_queueAppointment(appointment.groupId(), appointment.uri());
    return false;
  }
  history_.push_back(now());
  return true;
}

void AppointmentLimiter::sendOrQueueGroupCalendarAppointment(const GroupCalendar& appointment) {
  const bool isLimited = owner_.options.sendCapacity;
  // While a timer is pending, its task does the trimming. Without one, old times are dropped here
  // first, so that they don't push an appointment into the queue needlessly.
  if (isLimited && !timer_ && (!prv_room() || history_.size() == longHistory))
    prv_clearStaleAppointmentSentHistory();
  if (!admit(appointment)) return;
  core_.ui.sendList(ListKind::listAdd, appointment, Group::makeUri(appointment.groupId()));
  if (!isLimited) return;
  YUL_LOG(6) << logName << "::prv_sendOrQueueGroupCalendarAppointment: "
             << "sent, new history size=" << history_.size();
}

void AppointmentLimiter::prv_queueAppointment(std::uint32_t groupId, const std::string& uri) {
  const auto waiting = std::ranges::find(queue_, groupId, &Waiting::groupId);
  const bool isFirst = waiting == queue_.end();
  YUL_LOG(6) << logName << "::prv_queueAppointment: "
             << (isFirst ? "add to queue, groupUri=" : "update queued groupUri=")
             << Group::makeUri(groupId) << (isFirst ? " and appt uri=" : ", appt uri=")
             << utils::escape(uri);
  if (isFirst) {
    queue_.push_back({groupId, {uri}});
    // Only a new group needs to set the timer: a group already queued means that one is pending.
    prv_setSendQueuedAppointmentsTimer();
  } else if (!std::ranges::count(waiting->uris, uri)) {
    waiting->uris.push_back(uri);
  }
}

// The timer is left alone; its next run finds the queue shorter, or empty, and then stops.
void AppointmentLimiter::forgetGroup(std::uint32_t groupId) {
  std::erase_if(queue_, [&](const Waiting& waiting) { return waiting.groupId == groupId; });
}

// The more were shown, the longer they count.
void AppointmentLimiter::prv_clearStaleAppointmentSentHistory() {
  constexpr char here[] = "::prv_clearStaleAppointmentSentHistory: ";
  if (history_.empty()) {
    YUL_LOG(6) << logName << here << "send history is empty";
    return;
  }
  // The cutoff is worked out once, from the length before trimming. With an interval of 2 s and 10
  // entries, times 20 s old or older go. Entries are appended as time passes, so the loop can stop
  // at the first younger one.
  const seconds stale =
      now() - std::chrono::floor<seconds>(owner_.options.sendInterval * std::ssize(history_));
  YUL_LOG(5) << logName << here << "-> size=" << history_.size()
             << ", clear before=" << stale.count();
  while (!history_.empty() && history_.front() <= stale) history_.pop_front();
  YUL_LOG(5) << logName << here << "<- size=" << history_.size();
}

void AppointmentLimiter::prv_setSendQueuedAppointmentsTimer() {
  if (timer_) return;
  YUL_LOG(5) << logName
             << "::prv_setSendQueuedAppointmentsTimer: delay=" << owner_.options.sendDelay.count();
  timer_ = core_.loop.schedule(
      [this] { yul::guarded(logName, [this] { prv_sendQueuedAppointmentsTask(); }); },
      "GroupCalendarManager_sendQueuedAppointmentsTask", owner_.options.sendDelay);
}

void AppointmentLimiter::prv_sendQueuedAppointmentsTask() {
  constexpr char here[] = "::prv_sendQueuedAppointmentsTask: ";
  YUL_LOG(7) << logName << here << "start";
  // This timer has fired; unless it is cleared, setting the next one would return at once.
  timer_.reset();
  prv_clearStaleAppointmentSentHistory();
  if (queue_.empty()) {
    YUL_LOG(6) << logName << here << "empty calendar queue";
    return;
  }
  prv_setSendQueuedAppointmentsTimer();  // first, should one of them throw

  for (auto& [groupId, uris] : queue_) {
    if (!prv_room()) {
      YUL_LOG(6) << logName << here << "PIM queue full, reschedule";
      break;
    }
    YUL_LOG(6) << logName << here << "groupUri: " << Group::makeUri(groupId)
               << ", uri count=" << uris.size() << ", send capacity= " << prv_room();
    // The room is asked anew for each group, as the sending before has used some. With room for 5
    // and groups of 3 and 4, the first sends 3, the second 2, and 2 wait for the next run.
    const auto rest = uris.begin() + std::min(prv_room(), uris.size());
    const std::vector<std::string> portion(uris.begin(), rest);
    // Taken out before sending, so a portion that throws isn't tried again on each run.
    uris.erase(uris.begin(), rest);
    if (!portion.empty()) prv_sendAppointments(groupId, portion);
  }
  std::erase_if(queue_, [](const Waiting& waiting) { return waiting.uris.empty(); });
  YUL_LOG(6) << logName << here << "task rescheduled";
}

void AppointmentLimiter::prv_sendAppointments(std::uint32_t groupId,
                                              const std::vector<std::string>& uris) {
  YUL_LOG(6) << logName << "::prv_sendAppointments: "
             << "groupUri=" << Group::makeUri(groupId) << ", key set size=" << uris.size()
             << ", history size=" << history_.size();
  std::vector<GroupCalendar> appointments;
  // The queue holds only uris, so the contents are read now, as they stand at sending. The history
  // grows by the number read, not by the number asked for.
  owner_.getGroupCalendarAppointments(groupId, appointments, uris);
  core_.ui.sendList(ListKind::listAdd, appointments, Group::makeUri(groupId));
  history_.insert(history_.end(), appointments.size(), now());
}

}  // namespace kgx::core
