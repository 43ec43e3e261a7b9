/*
 * Keeps one appointment of a group in memory, built from the stored bytes of a record or from the
 * JSON of the user interface, and writes it out again in either form. What concerns the event
 * itself is answered by the Calendar behind calendar_; both constructors leave it set or throw, so
 * the methods use it without a null check. Upcoming times are computed from it on request, while
 * the unread mark is looked up in the database, which must therefore outlive the appointment.
 */
#include "groups/media/appointments/group_calendar.h"

#include <ostream>

#include "groups/common/text.h"
#include "groups/media/calendar/calendar.h"
#include "groups/media/calendar/errors.h"
#include "groups/media/calendar/recurrence.h"
#include "groups/media/calendar/time_zone_converter.h"
#include "groups/storage/access_interface.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx::data {

namespace {

constexpr auto& logName = GroupCalendar::logName;

// Built on first use and then shared, so that reading many records sets up one converter.
const calendar::data::TimeZoneConverter& zones() {
  static const calendar::data::TimeZoneConverter converter;
  return converter;
}

// Null stands for failure, be it missing bytes, empty bytes or an invalid_calendar from the
// parser; the record constructor turns it into bad_data_error. Other exceptions pass through.
std::shared_ptr<calendar::Calendar> createCalendarFromRecord(const database::Record& record) {
  constexpr char here[] = "::prv_createCalendarFromRecord: ";
  YUL_LOG(6) << logName << here << "Starting processing.";
  const std::string* bytes = record.bytes();
  if (!bytes || bytes->empty()) {
    YUL_LOG(2) << logName << here << "Cannot create calendar from empty record!";
    return nullptr;
  }
  try {
    const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes->data());
    const auto* end = pos + bytes->size();
    auto calendar = std::make_shared<calendar::Calendar>(zones(), pos, end);
    YUL_LOG(6) << logName << here << "Finished processing.";
    return calendar;
  } catch (const calendar::invalid_calendar& error) {
    YUL_LOG(2) << logName << here << "Failed to create calendar from record: " << error.what();
    return nullptr;
  }
}

// An event of whole days is shown from midnight to midnight, wherever the member is.
std::uint32_t shownTime(const GroupCalendar& appointment, std::uint32_t time, const char* name) {
  constexpr char here[] = "::emitNextEvent: ";
  if (!appointment.event().allDay) return time;
  const auto midnight = calendar::setMidnight(zones(), time, appointment.event().timeZone);
  // A failed conversion is logged and the unadjusted time goes out, so the event is still shown.
  if (!midnight) {
    YUL_LOG(2) << logName << here << "Failed to adjust " << name << " to midnight; " << name << '='
               << time;
    return time;
  }
  YUL_LOG(7) << appointment << here << "Before midnight GMT adjustment; " << name << '=' << time;
  YUL_LOG(7) << appointment << here << "After midnight GMT adjustment; " << name << '='
             << *midnight;
  return *midnight;
}

}  // namespace

// The fraction is cut off, not rounded: 1999 ms is second 1.
std::uint32_t GroupCalendar::now() { return static_cast<std::uint32_t>(utils::nowMs() / 1000); }

GroupCalendar::GroupCalendar(database::AccessInterface& db, std::uint32_t groupId,
                             const database::Record& record, std::string syncVersion)
    : db_(&db),
      groupId_(groupId),
      uri_(record.key),
      syncVersion_(std::move(syncVersion)),
      calendar_(createCalendarFromRecord(record)) {
  // Throwing here keeps an appointment with a null calendar_ from existing, which event() and the
  // others would dereference.
  if (calendar_) return;
  YUL_LOG(2) << logName << "::GroupCalendar(): Could not create Calendar properly.";
  throw calendar::bad_data_error("Could not create Calendar");
}

// Needs no null check, since make_shared returns an object or the parser's exception leaves the
// constructor. A missing syncVersion becomes an empty string.
GroupCalendar::GroupCalendar(database::AccessInterface& db, std::uint32_t groupId,
                             const JsonObject& element, const std::string& uri)
    : db_(&db),
      groupId_(groupId),
      uri_(uri),
      syncVersion_(element.getOptionalString("syncVersion").value_or("")),
      calendar_(std::make_shared<calendar::Calendar>(zones(), element, uri)) {}

const calendar::Event& GroupCalendar::event() const { return calendar_->mainEvent(); }
const std::string& GroupCalendar::getAppointmentSubject() const { return event().summary; }
bool GroupCalendar::isUnread() const { return db_->getNotification(uri_, groupId_); }
bool GroupCalendar::hasChildren() const { return !calendar_->children().empty(); }
// Copies of an appointment share its Calendar, so a child added through one copy shows in the
// others too.
bool GroupCalendar::addChild(GroupCalendar& child) { return calendar_->addChild(*child.calendar_); }

std::optional<calendar::Occurrence> GroupCalendar::getUpcomingEventTimes(std::uint32_t time) const {
  constexpr char here[] = "::getUpcomingEventTimes: ";
  YUL_LOG(7) << logName << here << "Getting next event times.";
  const auto next = event().getNextEventTimes(time, false);
  if (next) {
    YUL_LOG(7) << logName << here << "Next event start=" << next->start;
  } else {
    YUL_LOG(6) << logName << here << "No next event found.";
  }
  return next;
}

bool GroupCalendar::hasUpcomingEvent(std::uint32_t time) const {
  YUL_LOG(7) << logName << "::hasUpcomingEvent";
  return getUpcomingEventTimes(time).has_value();
}

// The key comes from the calendar's own URI, not from uri_, which is the key or argument given at
// construction.
database::Record GroupCalendar::convertToRecord() const {
  std::string bytes;
  calendar_->toCiCal(bytes);
  YUL_LOG(7) << logName << "::convertToRecord(): serialized calendar=" << bytes.size() << " bytes";
  return database::Record::ofBytes(calendar_->getUri(), std::move(bytes));
}

void GroupCalendar::toJson(JsonWriter& element) const {
  event().toJson(element, calendar_->children(), syncVersion_);
}

void GroupCalendar::emitNextEvent(JsonWriter& element, std::uint32_t time) const {
  YUL_LOG(7) << logName << "::emitNextEvent: ";
  const calendar::Event& main = event();
  const auto next = main.getNextEventTimes(time, false);
  // Without a further occurrence the element gets the URI and nothing else, so a reader must not
  // count on the other fields.
  element.add("uri", next ? main.uri : uri_);
  if (!next) return;

  const bool recurring = main.recurrenceFrequency || main.relatedTo;
  element.add("parentUri", main.parentUri.empty() ? main.uri : main.parentUri)
      .add("subject", main.summary)
      .add("location", main.location)
      .add("allDayEvent", main.allDay)
      .addQuoted("start", shownTime(*this, next->start, "nextStart"))
      .addQuoted("end", shownTime(*this, next->end, "nextEnd"))
      .add("recurring", recurring)
      .add("isUnread", isUnread());
  // Zero means no id and is left out. A recurring event without an id of its own is identified by
  // the start of the occurrence: one starting at 1700000000 gets that number, taken before any
  // shift to midnight, so it can differ from the "start" above.
  if (const std::uint32_t id = recurring ? main.recurrenceId.value_or(next->start) : 0)
    element.addQuoted("recurrenceId", id);
}

std::ostream& operator<<(std::ostream& out, const GroupCalendar& appointment) {
  return out << "GroupCalendar(groupId=" << appointment.groupId()
             << " uri=" << utils::escape(appointment.uri()) << ')';
}

// Uses the time stored with the appointment, not the present one, so that the occurrence written
// fits the moment for which it was chosen.
void GroupEventUpcoming::toJson(JsonWriter& element) const {
  YUL_LOG(6) << "KGX::data::GroupEventUpcoming::emit:";
  appointment.emitNextEvent(element, now);
}

}  // namespace kgx::data
