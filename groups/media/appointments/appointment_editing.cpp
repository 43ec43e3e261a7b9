/*
 * Carries out the user's additions, changes and removals of appointments. Each becomes a record
 * operation handed to the sync sender for all members, and only when that succeeds are the sync
 * version and the list of upcoming events brought up to date. Addition and change share one write
 * path. They are also tied by a map in memory: adding a child notes it under its parent's uri, and
 * the next change of that parent takes the note and merges the child in, so the child has to be
 * added first.
 */
#include "groups/media/appointments/appointment_editing.h"

#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/media/appointments/upcoming_events.h"
#include "groups/media/calendar/event.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"
#include "runtime/os/random.h"

namespace kgx::core {

namespace {

using data::GroupCalendar;
using Event = metrics::Emitter::Event;
using To = sync::GroupSyncSender::To;

constexpr auto& logName = GroupCalendarManager::logName;

}  // namespace

// Draws a number from 0 to 2147483647 and returns it as text if the group's calendar table has no
// record of that name. Nothing is reserved: the id counts as taken only once an appointment is
// stored under it. Callers must check for the empty string.
std::string AppointmentEditing::generateNewAppointmentUidString(std::uint32_t groupId) {
  constexpr int attempts = 10;
  std::uniform_int_distribution<std::uint32_t> draw(0, 0x7fffffff);
  for (int i = 0; i < attempts; ++i) {
    std::string uri = utils::toString(draw(yul::random::generator()));
    if (!core_.db.hasRecord(groupId, tables::calendar, uri)) return uri;
  }
  YUL_LOG(2) << logName
             << "::generateNewAppointmentUidString: Could not create a unique appointment id in "
             << attempts << " attempts";
  return {};
}

// With its sync version. The queue gives the record a later time than the stored one has.
bool AppointmentEditing::prv_writeToDatabase(const GroupCalendar& appointment,
                                             const char* operation) {
  // Update serves for new records as well as for changed ones, so this call doesn't tell whether
  // the record was there before. The sync version follows only after success, so a refused record
  // leaves none behind.
  if (!core_.syncSender.processRecord(appointment.groupId(), tables::calendar,
                                      appointment.convertToRecord(), sync::OpType::Update,
                                      To::AllMembers)) {
    YUL_LOG(2) << logName << "::prv_writeToDatabase: vCalendar NOT added to the DB.";
    YUL_LOG(2) << logName << operation << "with uri=" << appointment.uri()
               << " NOT added to the DB.";
    return false;
  }
  owner_.storeSyncVersion(appointment, operation);
  return true;
}

// The metric, the upcoming events and the note for the parent all wait for the write, so a failed
// addition leaves no trace in them.
bool AppointmentEditing::addAppointmentToDatabase(const GroupCalendar& appointment) {
  constexpr char here[] = "::addAppointmentToDatabase: ";
  YUL_LOG(5) << logName << here;
  if (!prv_writeToDatabase(appointment, here)) return false;
  YUL_LOG(6) << logName << ": groupCalendarAppointment with uri=" << appointment.uri()
             << " added to the DB";
  owner_.emitCalendarMetric(Event::CalendarEventCreate, core_.profile.pin, appointment);
  owner_.upcoming->sendAdded(appointment);

  const std::string& parent = appointment.event().parentUri;
  // With parent "7" and child "12" the map holds "7" -> "12" until appointment "7" is changed. An
  // appointment that names itself as parent isn't noted, as it would later be merged into itself.
  // A second child of the same parent takes the place of one still waiting.
  if (!parent.empty() && parent != appointment.uri()) parentChildUris_[parent] = appointment.uri();
  return true;
}

std::optional<std::string> AppointmentEditing::prv_popParentChildUri(const std::string& parent) {
  // extract finds and removes in one step, so a note is used once and a later change of the same
  // parent doesn't merge the child again.
  const auto waiting = parentChildUris_.extract(parent);
  YUL_LOG(waiting ? 6 : 3) << logName << "::popParentChildUri: Parent uri=" << parent
                           << (waiting ? " found!" : " not found!");
  return waiting ? std::optional(waiting.mapped()) : std::nullopt;
}

// False: there is a child, and it can't be this one's.
bool AppointmentEditing::prv_consolidateChild(GroupCalendar& parent) {
  constexpr char here[] = "KGX::data::GroupCalendar::change: ";
  const auto waiting = prv_popParentChildUri(parent.uri());
  if (!waiting) return true;
  const std::string& uri = *waiting;
  YUL_LOG(6) << here << "Consolidating childUri=" << uri << " with parent uri=" << parent.uri();

  auto child = owner_.getGroupCalendarAppointment(parent.groupId(), uri);
  // A child that is gone, or that has children of its own, is passed over and the parent's change
  // goes on without it. Only a failed addChild stops the change.
  if (!child) {
    YUL_LOG(6) << here << "Child event with uri=" << uri << " does not exist";
  } else if (child->hasChildren()) {
    YUL_LOG(4) << here << "Refusing to consolidate child event uri=" << uri
               << " with parent uri=" << parent.uri()
               << "; child already has consolidated children";
  } else if (!parent.addChild(*child)) {
    YUL_LOG(2) << here << "Failed to consolidate child event uri=" << uri
               << " with parent uri=" << parent.uri() << "; failing";
    return false;
  }
  return true;
}

// Takes the appointment by value because the merge adds the child to it; the caller's object stays
// as it was.
bool AppointmentEditing::changeAppointment(GroupCalendar appointment) {
  constexpr char here[] = "::changeAppointment: ";
  if (!prv_consolidateChild(appointment)) return false;
  YUL_LOG(5) << logName << here;
  // The write would accept an unknown uri as a new record, so a change of something that doesn't
  // exist has to be stopped here.
  if (!core_.db.hasRecord(appointment.groupId(), tables::calendar, appointment.uri())) {
    YUL_LOG(2) << logName << here
               << "record does not exist for calendar appt with uri=" << appointment.uri();
    return false;
  }
  if (!prv_writeToDatabase(appointment, here)) return false;
  owner_.emitCalendarMetric(Event::CalendarEventUpdate, core_.profile.pin, appointment);
  owner_.upcoming->sendChanged(appointment);
  return true;
}

bool AppointmentEditing::removeGroupCalendarAppointment(std::uint32_t groupId,
                                                        const std::string& uri) {
  constexpr char here[] = "::removeGroupCalendarAppointment: ";
  YUL_LOG(5) << logName << here;
  const auto record = core_.db.getRecord(groupId, tables::calendar, uri);
  if (!record) {
    YUL_LOG(6) << logName << here << "Calendar with uri=" << uri << " doesn't exist";
    return false;
  }
  // Read before the deletion, since the metric needs the contents. A record that can't be read
  // costs only the metric; the removal goes on.
  if (const auto appointment = owner_.read(groupId, *record))
    owner_.emitCalendarMetric(Event::CalendarEventDelete, core_.profile.pin, *appointment);
  // A deletion needs no contents, so the record carries just its uri.
  if (!core_.syncSender.processRecord(groupId, tables::calendar, database::Record(uri),
                                      sync::OpType::Delete, To::AllMembers)) {
    return false;
  }
  owner_.deleteSyncVersion(groupId, uri, here);
  owner_.upcoming->sendRemoved(groupId, uri);
  return true;
}

}  // namespace kgx::core
