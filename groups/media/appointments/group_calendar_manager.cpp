/*
 * Loads the appointments of groups from the database and passes changes made by other members on
 * to the user interface, the metrics, the unread marks and the group's updates. Incoming records
 * pass through one reading step, which gives them a fresh sync version or deletes them when they
 * can't be read. The limiter then decides when an added appointment is shown, and the upcoming
 * events keep their own list beside it. Sync versions live in a table of their own under the same
 * key as the appointment, so whoever deletes one has to delete the other.
 */
#include "groups/media/appointments/group_calendar_manager.h"

#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/removed_element.h"
#include "groups/media/appointments/appointment_editing.h"
#include "groups/media/appointments/appointment_limiter.h"
#include "groups/media/appointments/upcoming_events.h"
#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/event.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/receiving/received_record.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::Group;
using data::GroupCalendar;
using database::Record;
using sync::ReceivedRecord;
using Event = metrics::Emitter::Event;
using To = sync::GroupSyncSender::To;

// Counted with 366 days, so that a leap year is covered in full: 31622400 seconds.
constexpr std::uint32_t oneYear = 366 * 24 * 60 * 60;

// Only logs; the appointment is used all the same.
void checkForInvalidUid(const GroupCalendar& appointment) {
  if (utils::hexToUint32(appointment.uri())) return;
  YUL_LOG(3) << GroupCalendarManager::logName
             << "::prv_checkForInvalidUid: Calendar appointment found with uri=0";
}

}  // namespace

// core_ is declared before the concerns and so is ready when they receive it. The manager itself
// is still under construction then, so their constructors must not call back into it.
GroupCalendarManager::GroupCalendarManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      editing(std::make_unique<AppointmentEditing>(*this, core_)),
      upcoming(std::make_unique<UpcomingEvents>(*this, core_)),
      limiter(std::make_unique<AppointmentLimiter>(*this, core_)) {}

// Defined here because the header only forward-declares the concerns, and unique_ptr needs their
// full types to delete them.
GroupCalendarManager::~GroupCalendarManager() = default;

// Drops what the limiter and the upcoming events hold for the group; the database isn't touched.
// The result of the second call merely picks the log line.
void GroupCalendarManager::clearCalendarDataForGroup(std::uint32_t groupId) {
  constexpr char here[] = "::clearCalendarDataForGroup: ";
  limiter->forgetGroup(groupId);
  if (upcoming->forgetGroup(groupId)) {
    YUL_LOG(6) << logName << here << "Group data erased successfully";
  } else {
    YUL_LOG(6) << logName << here << "No Group data exists for group id '" << groupId << "'";
  }
}

void GroupCalendarManager::emitCalendarMetric(Event event, const Pin& author,
                                              const GroupCalendar& appointment) {
  YUL_LOG(7) << logName << "::prv_emitCalendarMetric: ";
  // The group may be gone already; the event is then reported as not protected.
  const auto group = core_.db.readGroup(appointment.groupId());
  const calendar::Event& main = appointment.event();
  core_.emitter.calendarEvent(event, author.text(), appointment.groupId(),
                              group && group->isProtected(), main.summary, main.location, main.uri,
                              main.composeConferenceText(main.description, ' '));
}

// Sync versions

std::string GroupCalendarManager::prv_getSyncVersion(std::uint32_t groupId,
                                                     const std::string& uri) {
  const auto record = core_.db.getRecord(groupId, tables::calendarVersions, uri);
  // A record without text and a missing record both end in an empty version, told apart in the log
  // alone.
  if (record && record->text()) return *record->text();
  if (record) {
    YUL_LOG(3) << logName << "::getSyncVersion: syncVersion value does not exist for this Record";
  } else {
    YUL_LOG(3) << logName << "::getSyncVersion: #CAL:Record with uri=" << utils::escape(uri)
               << " does not exist";
  }
  return {};
}

// Stored with To::Nobody, as the version concerns this device's user interface. A failure is
// logged and not returned, so callers go on with an appointment whose version isn't in the table.
void GroupCalendarManager::storeSyncVersion(const GroupCalendar& appointment,
                                            const char* operation) {
  if (core_.syncSender.processRecord(appointment.groupId(), tables::calendarVersions,
                                     {appointment.uri(), appointment.syncVersion()},
                                     sync::OpType::Update, To::Nobody)) {
    return;
  }
  YUL_LOG(2) << logName << operation
             << "syncVersion for calendar appt with uri=" << utils::escape(appointment.uri())
             << " NOT added to the DB";
}

void GroupCalendarManager::deleteSyncVersion(std::uint32_t groupId, const std::string& uri,
                                             const char* operation) {
  if (prv_deleteHere(groupId, tables::calendarVersions, uri)) return;
  YUL_LOG(2) << logName << operation << "syncVersion for calendar appt with uri "
             << utils::escape(uri) << " not deleted from the DB";
}

bool GroupCalendarManager::prv_deleteHere(std::uint32_t groupId, const char* table,
                                          const std::string& key) {
  return core_.syncSender.processRecord(groupId, table, Record(key), sync::OpType::Delete,
                                        To::Nobody);
}

// Reading

std::optional<GroupCalendar> GroupCalendarManager::read(std::uint32_t groupId, const Record& record,
                                                        std::string syncVersion) const try {
  // Bytes that can't be read become an empty result here, so that one bad record doesn't end a
  // loop over a whole table. Exceptions other than bad_data_error still reach the caller.
  return GroupCalendar(core_.db, groupId, record, std::move(syncVersion));
} catch (const calendar::bad_data_error& error) {
  YUL_LOG(2) << logName << "prv_createGroupCalendarFromDBRecord: "
             << "groupCalendarAppointment with uri=" << utils::escape(record.key)
             << " could not be created: " << error.what();
  return {};
}

std::optional<GroupCalendar> GroupCalendarManager::prv_readAsNew(std::uint32_t groupId,
                                                                 const Record& record,
                                                                 const char* operation) {
  // The version is the current second as text, such as "1700000000"; two reads within the same
  // second get the same one.
  auto appointment = read(groupId, record, std::to_string(GroupCalendar::now()));
  if (appointment) storeSyncVersion(*appointment, operation);
  return appointment;
}

// The new sync version is stored before upcomingOnly is checked, so even a call that returns
// nothing for a past event has replaced it.
std::optional<GroupCalendar> GroupCalendarManager::getGroupCalendarAppointment(
    std::uint32_t groupId, const std::string& uri, bool upcomingOnly) {
  constexpr char here[] = "::getGroupCalendarAppointment: ";
  const auto record = core_.db.getRecord(groupId, tables::calendar, uri);
  auto appointment = record ? prv_readAsNew(groupId, *record, here) : std::nullopt;
  if (!appointment) {
    YUL_LOG(2) << logName << here << "appointment with uri " << utils::escape(uri)
               << (record ? " wasn't created" : " doesn't exist.");
  } else if (upcomingOnly && !appointment->hasUpcomingEvent(GroupCalendar::now())) {
    return {};
  }
  return appointment;
}

// Appends to the vector without clearing it, so that a caller can gather several groups in one.
// False means that the table couldn't be loaded; single records that can't be read are skipped and
// the result stays true.
bool GroupCalendarManager::getGroupCalendarAppointments(std::uint32_t groupId,
                                                        std::vector<GroupCalendar>& appointments,
                                                        const std::vector<std::string>& uris,
                                                        bool limited) {
  constexpr char here[] = "::getGroupCalendarAppointments: ";
  const auto table = core_.db.getTable(groupId, tables::calendar);
  if (!table) {
    YUL_LOG(2) << logName << here << "error loading calendar table for group " << groupId;
    return false;
  }
  const auto records = table->getRecords(uris);
  if (!uris.empty() && records.size() != uris.size())
    YUL_LOG(5) << logName << here << "requested=" << uris.size()
               << ", retrieved=" << records.size();

  for (const Record* record : records) {
    auto appointment = read(groupId, *record, prv_getSyncVersion(groupId, record->key));
    // Old events go before the limiter is asked, so that a deleted one takes up none of the send
    // capacity.
    if (!appointment || prv_deleteOldEvent(*appointment)) continue;
    checkForInvalidUid(*appointment);
    // admit() counts or queues the appointment, so it must be called just for limited requests and
    // once for each. One that it refuses is missing from the result and comes later through the
    // queue.
    if (!limited || limiter->admit(*appointment)) appointments.push_back(std::move(*appointment));
  }
  return true;
}

// Each member's device does that for itself.
bool GroupCalendarManager::prv_deleteOldEvent(const GroupCalendar& appointment) {
  constexpr char here[] = "::prv_deleteOldEvent: ";
  const auto now = static_cast<std::uint32_t>(utils::certainNowMs() / 1000);
  // The first test guards the unsigned subtraction: a clock at 0 would give 4263344896, and nearly
  // any event would look long past and be deleted. With a clock at 1700000000, events are kept if
  // an occurrence ends at 1668377600 or later.
  if (now < oneYear || appointment.hasUpcomingEvent(now - oneYear)) return false;
  YUL_LOG(6) << logName << here << "removing event=" << appointment.uri()
             << " from database because its last event was more than one year ago.";
  if (!prv_deleteHere(appointment.groupId(), tables::calendar, appointment.uri()))
    YUL_LOG(2) << logName << here << "Could not remove event=" << appointment.uri() << " from db.";
  deleteSyncVersion(appointment.groupId(), appointment.uri(), here);
  // Sent even if a deletion failed above, and the caller hears true; the event is then tried again
  // when it is next read.
  core_.ui.sendList(ListKind::listRemove, appointment, Group::makeUri(appointment.groupId()));
  return true;
}

// Of other members

// What can't be read isn't kept.
std::optional<GroupCalendar> GroupCalendarManager::prv_readReceived(const ReceivedRecord& in,
                                                                    const char* operation) {
  // A record of another table isn't parsed at all and is treated like an unreadable one: it is
  // deleted from the table that it came in.
  auto appointment =
      in.table == tables::calendar ? prv_readAsNew(in.groupId, in.record, operation) : std::nullopt;
  if (appointment) {
    checkForInvalidUid(*appointment);
  } else {
    YUL_LOG(2) << logName << operation << "appointment with uri " << utils::escape(in.record.key)
               << " wasn't created";
    // The record was stored before this handler ran, so refusing it means deleting it again, on
    // this device alone.
    prv_deleteHere(in.groupId, in.table.c_str(), in.record.key);
  }
  return appointment;
}

// As an unread mark and an entry among the group's updates.
void GroupCalendarManager::prv_tellNews(const ReceivedRecord& in,
                                        const GroupCalendar& appointment) {
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) return;
  // An event with nothing ahead gets no unread mark, yet still its entry among the updates below.
  if (appointment.hasUpcomingEvent(GroupCalendar::now()))
    core_.notifications.addEventSplat(*group, appointment, in.record.time);

  const bool isNew = in.operation == sync::RecordOperation::Created;
  // For a new appointment the contact is looked up from the record itself, for a change from the
  // PIN of whoever made it. The PIN in the update is pinAuthor in both cases.
  const utils::Uri author = isNew ? core_.contacts.getContactURI(in.groupId, in.record)
                                  : core_.contacts.getContactURI(in.groupId, in.record.pinAuthor);
  core_.updates.sendUpdate({.groupId = in.groupId,
                            .timestamp = in.record.time,
                            .updateType = isNew ? data::GroupUpdateType::CalendarEventNew
                                                : data::GroupUpdateType::CalendarEventChange,
                            .contactUri = author.text(),
                            .contactPin = in.record.pinAuthor,
                            .calendarAppointmentUri = appointment.uri(),
                            .name = appointment.getAppointmentSubject()});
}

// False tells the caller that the record couldn't be read.
bool GroupCalendarManager::handleIncomingCalendarAddMessage(const ReceivedRecord& in) {
  constexpr char here[] = "::handleIncomingCalendarAddMessage: ";
  const auto appointment = prv_readReceived(in, here);
  if (!appointment) return false;
  YUL_LOG(6) << logName << here << "receiving calendar appt with uri "
             << utils::escape(appointment->uri()) << ", and subject *sensitive*";
  // Already deleted again, so it causes no metric, list message or news. It still counts as
  // handled, hence true.
  if (prv_deleteOldEvent(*appointment)) return true;

  emitCalendarMetric(Event::CalendarEventCreate, in.record.pinAuthor, *appointment);
  // May put the appointment off when the send capacity is used up, while the upcoming list below
  // is told at once.
  limiter->sendOrQueueGroupCalendarAppointment(*appointment);
  upcoming->sendAdded(*appointment);
  prv_tellNews(in, *appointment);
  return true;
}

// Unlike an added appointment, a changed one goes to the user interface directly, without the
// limiter, and its age isn't checked.
bool GroupCalendarManager::handleIncomingCalendarChangeMessage(const ReceivedRecord& in) {
  const auto appointment = prv_readReceived(in, "::handleIncomingCalendarChangeMessage: ");
  if (!appointment) return false;
  emitCalendarMetric(Event::CalendarEventUpdate, in.record.pinAuthor, *appointment);
  prv_tellNews(in, *appointment);
  core_.ui.sendList(ListKind::listChange, *appointment, Group::makeUri(in.groupId));
  upcoming->sendChanged(*appointment);
  return true;
}

bool GroupCalendarManager::handleIncomingCalendarRemoveMessage(const ReceivedRecord& in) {
  // Removals in other tables need nothing here and count as handled.
  if (in.table != tables::calendar) return true;
  deleteSyncVersion(in.groupId, in.record.key, "::handleIncomingCalendarRemoveMessage: ");
  // The record is gone by now, so the message is built from its key alone.
  core_.ui.sendList(ListKind::listRemove, data::RemovedElement<GroupCalendar>{"uri", in.record.key},
                    Group::makeUri(in.groupId));
  upcoming->sendRemoved(in.groupId, in.record.key);
  return true;
}

}  // namespace kgx::core
