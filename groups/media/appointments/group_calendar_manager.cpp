#include "groups/media/appointments/group_calendar_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

GroupCalendarManager::GroupCalendarManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

std::optional<data::GroupCalendar> GroupCalendarManager::getGroupCalendarAppointment(
    const std::string& groupUri, const std::string& uri, bool upcomingOnly) {
  yul::unbuilt("kgx::core::GroupCalendarManager::getGroupCalendarAppointment", groupUri, uri,
               upcomingOnly, core_);
}

void GroupCalendarManager::clearCalendarDataForGroup(std::uint32_t groupId) {
  groupEventMap_.erase(groupId);
}

bool GroupCalendarManager::handleIncomingCalendarAddMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::GroupCalendarManager::handleIncomingCalendarAddMessage", in);
}

bool GroupCalendarManager::handleIncomingCalendarChangeMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::GroupCalendarManager::handleIncomingCalendarChangeMessage", in);
}

bool GroupCalendarManager::handleIncomingCalendarRemoveMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::GroupCalendarManager::handleIncomingCalendarRemoveMessage", in);
}

}  // namespace kgx::core
