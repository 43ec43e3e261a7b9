#include "groups/media/appointments/appointment_limiter.h"

#include <algorithm>

#include "groups/core/group/group.h"
#include "groups/core/ui/response_manager.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::GroupCalendar;
using std::chrono::seconds;

constexpr auto& logName = GroupCalendarManager::logName;
constexpr std::size_t longHistory = 50;

seconds now() { return std::chrono::floor<seconds>(yul::io::Clock::now().time_since_epoch()); }

}  // namespace

AppointmentLimiter::~AppointmentLimiter() {
  if (timer_) timer_->cancel();
}

std::size_t AppointmentLimiter::prv_room() const {
  const std::size_t capacity = owner_.options.sendCapacity;
  return capacity - std::min(capacity, history_.size());
}

bool AppointmentLimiter::admit(const GroupCalendar& appointment) {
  if (!owner_.options.sendCapacity) return true;
  if (prv_room()) {
    history_.push_back(now());
    return true;
  }
  YUL_LOG(6) << logName << "::prv_queueAppointment: add to queue, groupUri="
             << data::Group::makeUri(appointment.groupId())
             << " and appt uri=" << appointment.uri();
  auto waiting = std::ranges::find(queue_, appointment.groupId(), &Waiting::groupId);
  if (waiting == queue_.end()) waiting = queue_.insert(waiting, {appointment.groupId(), {}});
  if (!std::ranges::count(waiting->uris, appointment.uri()))
    waiting->uris.push_back(appointment.uri());
  prv_setSendQueuedAppointmentsTimer();
  return false;
}

void AppointmentLimiter::sendOrQueue(const GroupCalendar& appointment) {
  if (!timer_ && (!prv_room() || history_.size() == longHistory))
    prv_clearStaleAppointmentSentHistory();
  if (admit(appointment))
    core_.ui.sendList(ListKind::listAdd, appointment, data::Group::makeUri(appointment.groupId()));
}

void AppointmentLimiter::forgetGroup(std::uint32_t groupId) {
  std::erase_if(queue_, [&](const Waiting& waiting) { return waiting.groupId == groupId; });
}

// The more were shown, the longer they count.
void AppointmentLimiter::prv_clearStaleAppointmentSentHistory() {
  const seconds stale =
      now() - std::chrono::floor<seconds>(owner_.options.sendInterval * std::ssize(history_));
  while (!history_.empty() && history_.front() <= stale) history_.pop_front();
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
  timer_.reset();
  prv_clearStaleAppointmentSentHistory();
  if (queue_.empty()) return;
  prv_setSendQueuedAppointmentsTimer();

  for (auto& [groupId, uris] : queue_) {
    if (!prv_room()) {
      YUL_LOG(6) << logName << "::prv_sendQueuedAppointmentsTask: PIM queue full, reschedule";
      break;
    }
    const auto rest = uris.begin() + std::min(prv_room(), uris.size());
    std::vector<GroupCalendar> portion;
    owner_.getGroupCalendarAppointments(groupId, portion, {uris.begin(), rest});
    uris.erase(uris.begin(), rest);
    core_.ui.sendList(ListKind::listAdd, portion, data::Group::makeUri(groupId));
    history_.insert(history_.end(), portion.size(), now());
  }
  std::erase_if(queue_, [](const Waiting& waiting) { return waiting.uris.empty(); });
}

}  // namespace kgx::core
