#include "groups/media/appointments/upcoming_events.h"

#include "groups/core/group/group.h"
#include "groups/core/ui/removed_element.h"
#include "groups/core/ui/response_manager.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::Group;
using data::GroupCalendar;
using data::GroupEventUpcoming;

constexpr auto& logName = GroupCalendarManager::logName;
constexpr std::uint32_t longestWait = 86401;  // seconds

}  // namespace

UpcomingEvents::Shown::~Shown() {
  if (timer) timer->cancel();
}

bool UpcomingEvents::getUpcomingEvents(std::uint32_t groupId,
                                       std::vector<GroupEventUpcoming>& events,
                                       const std::vector<std::string>& uris) {
  std::vector<GroupCalendar> appointments;
  const bool loaded = owner_.getGroupCalendarAppointments(groupId, appointments, uris);
  const std::uint32_t now = GroupCalendar::now();
  for (auto& appointment : appointments) {
    if (prv_track(appointment, now)) events.push_back({std::move(appointment), now});
  }
  return loaded;
}

void UpcomingEvents::show(const GroupCalendar& appointment) {
  const std::uint32_t groupId = appointment.groupId(), now = GroupCalendar::now();
  const bool isShown = shown_.contains({groupId, appointment.uri()});
  if (prv_track(appointment, now)) {
    core_.ui.sendList(isShown ? ListKind::listChange : ListKind::listAdd,
                      GroupEventUpcoming{appointment, now}, Group::makeUri(groupId));
  } else if (isShown) {
    sendRemoved(groupId, appointment.uri());
  }
}

void UpcomingEvents::sendRemoved(std::uint32_t groupId, const std::string& uri) {
  shown_.erase({groupId, uri});
  core_.ui.sendList(ListKind::listRemove, data::RemovedElement<GroupEventUpcoming>{"uri", uri},
                    Group::makeUri(groupId));
}

void UpcomingEvents::forgetGroup(std::uint32_t groupId) {
  std::erase_if(shown_, [&](const auto& entry) { return entry.first.first == groupId; });
}

// False: it has no occurrence left.
bool UpcomingEvents::prv_track(const GroupCalendar& appointment, std::uint32_t now) {
  const Key key{appointment.groupId(), appointment.uri()};
  shown_.erase(key);
  const auto end = appointment.getUpcomingEventEnd(now);
  if (!end || *end < now) return false;

  Shown& shown = shown_[key];
  shown.end = *end;
  if (*end - now > longestWait) return true;
  YUL_LOG(6) << logName << "::prv_updateGroupEventMapItem: "
             << "Creating updateNextEvent callback dtNextEnd=" << *end << ", currentTime=" << now
             << ", duration=" << *end - now;
  shown.timer = core_.loop.schedule(
      [this] { yul::guarded(logName, [this] { prv_updateNextEvent(); }); },
      "GroupCalendarManager::updateNextEvent", std::chrono::seconds(*end - now + 1));
  return true;
}

void UpcomingEvents::prv_updateNextEvent() {
  YUL_LOG(5) << logName << "::updateNextEvent: Checking next events for update.";
  const std::uint32_t now = GroupCalendar::now();
  std::vector<Key> ended;
  for (const auto& [key, shown] : shown_) {
    if (shown.end <= now) ended.push_back(key);
  }
  for (const auto& [groupId, uri] : ended) {
    YUL_LOG(5) << logName << "::updateNextEvent: event '" << uri << "' has an expired event";
    const auto appointment = owner_.getGroupCalendarAppointment(groupId, uri);
    appointment ? show(*appointment) : sendRemoved(groupId, uri);
  }
}

}  // namespace kgx::core
