#include "groups/media/appointments/group_calendar.h"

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

const calendar::data::TimeZoneConverter& zones() {
  static const calendar::data::TimeZoneConverter converter;
  return converter;
}

std::shared_ptr<calendar::Calendar> createCalendarFromRecord(const database::Record& record) {
  constexpr char here[] = "::prv_createCalendarFromRecord: ";
  const std::string* bytes = record.bytes();
  if (!bytes || bytes->empty()) {
    YUL_LOG(2) << logName << here << "Cannot create calendar from empty record!";
    return nullptr;
  }
  try {
    const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes->data());
    const auto* end = pos + bytes->size();
    return std::make_shared<calendar::Calendar>(zones(), pos, end);
  } catch (const calendar::invalid_calendar& error) {
    YUL_LOG(2) << logName << here << "Failed to create calendar from record: " << error.what();
    return nullptr;
  }
}

// An event of whole days is shown from midnight to midnight, wherever the member is.
std::uint32_t shownTime(const calendar::Event& event, std::uint32_t time, const char* name) {
  if (!event.allDay) return time;
  const auto midnight = calendar::setMidnight(zones(), time, event.timeZone);
  if (!midnight) {
    YUL_LOG(2) << logName << "::emitNextEvent: Failed to adjust " << name << " to midnight; "
               << name << '=' << time;
  }
  return midnight.value_or(time);
}

}  // namespace

std::uint32_t GroupCalendar::now() { return static_cast<std::uint32_t>(utils::nowMs() / 1000); }

GroupCalendar::GroupCalendar(database::AccessInterface& db, std::uint32_t groupId,
                             const database::Record& record, std::string syncVersion)
    : db_(&db),
      groupId_(groupId),
      uri_(record.key),
      syncVersion_(std::move(syncVersion)),
      calendar_(createCalendarFromRecord(record)) {
  if (calendar_) return;
  YUL_LOG(2) << logName << "::GroupCalendar(): Could not create Calendar properly.";
  throw calendar::bad_data_error("Could not create Calendar");
}

GroupCalendar::GroupCalendar(database::AccessInterface& db, std::uint32_t groupId,
                             const JsonObject& element, const std::string& uri)
    : db_(&db),
      groupId_(groupId),
      uri_(uri),
      syncVersion_(element.getOptionalString("syncVersion").value_or("")),
      calendar_(std::make_shared<calendar::Calendar>(zones(), element, uri)) {}

const calendar::Event& GroupCalendar::event() const { return calendar_->mainEvent(); }
bool GroupCalendar::hasChildren() const { return !calendar_->children().empty(); }
bool GroupCalendar::addChild(GroupCalendar& child) { return calendar_->addChild(*child.calendar_); }

std::optional<std::uint32_t> GroupCalendar::getUpcomingEventEnd(std::uint32_t time) const {
  const auto next = event().getNextEventTimes(time, false);
  return next ? std::optional(next->end) : std::nullopt;
}

database::Record GroupCalendar::convertToRecord() const {
  std::string bytes;
  calendar_->toCiCal(bytes);
  return database::Record::ofBytes(calendar_->getUri(), std::move(bytes));
}

void GroupCalendar::toJson(JsonWriter& element) const {
  event().toJson(element, calendar_->children(), syncVersion_);
}

void GroupCalendar::emitNextEvent(JsonWriter& element, std::uint32_t time) const {
  const calendar::Event& main = event();
  const auto next = main.getNextEventTimes(time, false);
  element.add("uri", next ? main.uri : uri_);
  if (!next) return;

  const bool recurring = main.recurrenceFrequency || main.relatedTo;
  element.add("parentUri", main.parentUri.empty() ? main.uri : main.parentUri)
      .add("subject", main.summary)
      .add("location", main.location)
      .add("allDayEvent", main.allDay)
      .addQuoted("start", shownTime(main, next->start, "nextStart"))
      .addQuoted("end", shownTime(main, next->end, "nextEnd"))
      .add("recurring", recurring)
      .add("isUnread", db_->getNotification(uri_, groupId_));
  if (const std::uint32_t id = recurring ? main.recurrenceId.value_or(next->start) : 0)
    element.addQuoted("recurrenceId", id);
}

}  // namespace kgx::data
