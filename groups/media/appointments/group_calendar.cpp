#include "groups/media/appointments/group_calendar.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

GroupCalendar::GroupCalendar(database::AccessInterface& db, std::uint32_t groupId,
                             const database::Record& record, std::string syncVersion) {
  yul::unbuilt("kgx::data::GroupCalendar::GroupCalendar", db, groupId, record, syncVersion);
}

bool GroupCalendar::hasUpcomingEvent(std::uint32_t now) const {
  yul::unbuilt("kgx::data::GroupCalendar::hasUpcomingEvent", now);
}

void GroupCalendar::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupCalendar::toJson", element);
}

void GroupEventUpcoming::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupEventUpcoming::toJson", element);
}

}  // namespace kgx::data
