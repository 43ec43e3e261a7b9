/*
 * Keeps, for each group, the end of the next occurrence of its appointments, and tells the user
 * interface when that list gains, changes or loses an entry. A timer per entry fires shortly after
 * its end; the check then looks through the whole map, reads ended appointments anew and sends
 * their next occurrence or their removal. The map decides whether a change is sent as an addition
 * or a change, so it has to be updated along with every message.
 */
#include "groups/media/appointments/upcoming_events.h"

#include "groups/common/text.h"
#include "groups/core/ui/removed_element.h"
#include "groups/media/calendar/recurrence.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::Group;
using data::GroupCalendar;
using data::GroupEventUpcoming;
using utils::escape;

constexpr auto& logName = GroupCalendarManager::logName;
constexpr char sending[] = "::prv_sendEventUpcomingListMessage: ";

}  // namespace

// Erasing an entry is thereby enough to stop its timer, whose callback holds a bare pointer to the
// owner of the map.
UpcomingEvents::Shown::~Shown() {
  if (timer) timer->cancel();
}

bool UpcomingEvents::getUpcomingEvents(std::uint32_t groupId,
                                       std::vector<GroupEventUpcoming>& events,
                                       const std::vector<std::string>& uris) {
  std::vector<GroupCalendar> appointments;
  const bool loaded = owner_.getGroupCalendarAppointments(groupId, appointments, uris);
  // Taken once, so that the events returned and the map filled below agree about what is still to
  // come.
  const std::uint32_t now = GroupCalendar::now();
  for (const auto& appointment : appointments) {
    if (appointment.hasUpcomingEvent(now)) events.push_back({appointment, now});
  }
  // Gets the past appointments as well, since this step also removes their entries.
  prv_populateGroupEventMap(appointments, now);
  // Asked for particular URIs, or after a failed load, an empty result says nothing about the rest
  // of the group, so the map is kept.
  if (loaded && uris.empty() && appointments.empty()) {
    YUL_LOG(7) << logName << "::prv_populateGroupEventMap: "
               << "Event vector is empty, erasing corresponding map.";
    forgetGroup(groupId);
  }
  return loaded;
}

void UpcomingEvents::sendAdded(const GroupCalendar& appointment) {
  prv_sendEventUpcomingListMessage(ListKind::listAdd, appointment, GroupCalendar::now());
}

void UpcomingEvents::sendChanged(const GroupCalendar& appointment) {
  constexpr char here[] = "::prv_createAndSendEventUpcomingChangeMessage: ";
  const std::uint32_t groupId = appointment.groupId(), now = GroupCalendar::now();
  const auto& shown = groupEventMap_[groupId];
  YUL_LOG(7) << logName << here << "groupId: " << groupId
             << ", apptUri: " << escape(appointment.uri())
             << ", m_groupEventMap size: " << groupEventMap_.size()
             << ", eventDateMap size: " << shown.size();
  for (const auto& entry : shown)
    YUL_LOG(7) << logName << here << "event uri: " << escape(entry.first);

  // An appointment unknown to the map is an addition even if it is past; the sending step then
  // drops it silently. One that is known and has no occurrence left is a removal.
  const ListKind kind = !shown.contains(appointment.uri())  ? ListKind::listAdd
                        : appointment.hasUpcomingEvent(now) ? ListKind::listChange
                                                            : ListKind::listRemove;
  YUL_LOG(7) << logName << here << "Sending messageType=" << kind;
  if (kind == ListKind::listRemove) return sendRemoved(groupId, appointment.uri());
  prv_sendEventUpcomingListMessage(kind, appointment, now);
}

// Sends the removal whether or not the map knew the URI, so a caller needn't check first.
void UpcomingEvents::sendRemoved(std::uint32_t groupId, const std::string& uri) {
  YUL_LOG(7) << logName << sending << "now=" << GroupCalendar::now();
  prv_removeGroupEventMapItem(groupId, uri);
  core_.ui.sendList(ListKind::listRemove, data::RemovedElement<GroupEventUpcoming>{"uri", uri},
                    Group::makeUri(groupId));
}

void UpcomingEvents::prv_sendEventUpcomingListMessage(ListKind kind,
                                                      const GroupCalendar& appointment,
                                                      std::uint32_t now) {
  YUL_LOG(7) << logName << sending << "now=" << now;
  // Past appointments leave neither a message nor an entry in the map.
  if (!appointment.hasUpcomingEvent(now)) return;
  prv_updateGroupEventMapItem(appointment, now);
  core_.ui.sendList(kind, GroupEventUpcoming{appointment, now},
                    Group::makeUri(appointment.groupId()));
}

// Also those that are known: an occurrence may have come within a day meanwhile.
void UpcomingEvents::prv_populateGroupEventMap(const std::vector<GroupCalendar>& appointments,
                                               std::uint32_t now) {
  YUL_LOG(7) << logName << "::prv_populateGroupEventMap: ";
  for (const auto& appointment : appointments) prv_updateGroupEventMapItem(appointment, now);
}

void UpcomingEvents::prv_updateGroupEventMapItem(const GroupCalendar& appointment,
                                                 std::uint32_t now) {
  constexpr char here[] = "::prv_updateGroupEventMapItem: ";
  const std::string& uri = appointment.uri();
  YUL_LOG(6) << logName << here << "apptUri: " << escape(uri);
  const auto next = appointment.getUpcomingEventTimes(now);
  if (!next || next->end < now) {
    YUL_LOG(2) << logName << here
               << "The next event time is before the current time, aborting; apptUri="
               << escape(uri);
    return prv_removeGroupEventMapItem(appointment.groupId(), uri);
  }

  // Creates the entry at first sight. A known one keeps its timer here, so that prv_awaitEnd can
  // judge whether it still fits.
  Shown& shown = groupEventMap_[appointment.groupId()][uri];
  shown.end = next->end;
  prv_awaitEnd(shown, now);
}

// The clock of the day may have been corrected: a timer only stays while it is right to a second.
void UpcomingEvents::prv_awaitEnd(Shown& shown, std::uint32_t now) {
  using std::chrono::seconds;
  constexpr char here[] = "::prv_updateGroupEventMapItem: ";
  // The subtraction is unsigned, so callers must make sure that the end isn't before now; both do.
  const auto duration = seconds(shown.end - now);
  // An occurrence still counts as upcoming in the very second of its end, so the check comes one
  // second later. With the end at 1000 and now at 940, the timer runs 61 seconds.
  const auto due = yul::io::Clock::now() + duration + seconds(1);
  if (shown.timer) {
    // Since now is cut to whole seconds, the same end gives a due time that varies by less than a
    // second between calls, and the timer stays. If the clock is set 10 seconds ahead, the due
    // time moves by 10 seconds and the timer is replaced.
    if (abs(shown.timer->due() - due) < seconds(1)) return;
    shown.timer->cancel();
  }
  YUL_LOG(6) << logName << here << "Creating updateNextEvent callback dtNextEnd=" << shown.end
             << ", currentTime=" << now << ", duration=" << duration.count();
  // The callback names no entry, because prv_updateNextEvent goes through them all; entries that
  // end together are settled by whichever timer comes first.
  shown.timer =
      core_.loop.schedule([this] { yul::guarded(logName, [this] { prv_updateNextEvent(); }); },
                          "GroupCalendarManager::updateNextEvent", duration + seconds(1));
}

void UpcomingEvents::prv_removeGroupEventMapItem(std::uint32_t groupId, const std::string& uri) {
  YUL_LOG(7) << logName << "::prv_removeGroupEventMapItem: apptUri: " << escape(uri);
  // Looks the group up without creating it. The group's own map stays, even when its last entry
  // goes.
  if (const auto ofGroup = groupEventMap_.find(groupId); ofGroup != groupEventMap_.end())
    ofGroup->second.erase(uri);
}

void UpcomingEvents::onTimeJumped() {
  const std::uint32_t now = GroupCalendar::now();
  std::vector<GroupCalendar> appointments;
  // Gathers the appointments first, because sendChanged alters the map that is walked here. Groups
  // without an entry in the map aren't visited.
  for (const auto& ofGroup : groupEventMap_)
    owner_.getGroupCalendarAppointments(ofGroup.first, appointments, {});
  for (const auto& appointment : appointments) {
    const auto& ofGroup = groupEventMap_[appointment.groupId()];
    const auto shown = ofGroup.find(appointment.uri());
    const auto next = appointment.getUpcomingEventTimes(now);
    // After a jump back an earlier occurrence can be the next one again: shown with an end of
    // 6000, but now due to end at 1000. It is sent anew, as is an event that had dropped out of
    // the map. Those with nothing ahead are left to the call below.
    if (next && (shown == ofGroup.end() || shown->second.end != next->end))
      sendChanged(appointment);
  }
  // Also sets the timers of unchanged entries right, as their remaining time has shifted with the
  // clock.
  prv_updateNextEvent();
}

void UpcomingEvents::prv_updateNextEvent() {
  constexpr char here[] = "::updateNextEvent: ";
  YUL_LOG(5) << logName << here << "Checking next events for update.";
  const std::uint32_t now = GroupCalendar::now();
  // Holds copies of the keys, since the messages sent below insert and erase entries and would
  // upset the loop over the map.
  std::vector<std::pair<std::uint32_t, std::string>> ended;
  for (auto& [groupId, ofGroup] : groupEventMap_) {
    YUL_LOG(5) << logName << here << "Checking group with id=" << groupId;
    for (auto& [uri, shown] : ofGroup) {
      YUL_LOG(6) << logName << here << "Checking event: " << escape(uri);
      // Not ended, so the timer came for another entry or the clock was changed; its own timer is
      // checked and the entry stays.
      if (shown.end > now) {
        prv_awaitEnd(shown, now);
        continue;
      }
      YUL_LOG(5) << logName << here << "event '" << escape(uri) << "' has an expired event";
      ended.emplace_back(groupId, uri);
    }
  }
  for (const auto& [groupId, uri] : ended) {
    YUL_LOG(6) << logName << here << "Sending Message for group with id=" << groupId;
    if (!core_.db.readGroup(groupId)) {
      YUL_LOG(2) << logName << here << "group does not exist. id=" << groupId;
    } else if (const auto appointment = owner_.getGroupCalendarAppointment(groupId, uri)) {
      // The entry is still in the map with its old end, so a weekly event that ended at 1000 is
      // sent as a change, with its next end at 605800, and a single one as a removal.
      sendChanged(*appointment);
    } else {
      YUL_LOG(2) << logName << here << "appointment does not exist. uri=" << escape(uri);
      // The record is gone or unreadable, so the key is what remains to tell the user interface.
      sendRemoved(groupId, uri);
    }
  }
}

}  // namespace kgx::core
