#include <map>

#include "groups/core/requests/lists/lists.h"
#include "groups/media/appointments/appointment_editing.h"
#include "groups/media/appointments/group_calendar_manager.h"
#include "groups/media/appointments/upcoming_events.h"
#include "groups/media/calendar/errors.h"
#include "groups/media/pictures/picture_comments.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core::lists {

namespace {

using data::GroupCalendar;

constexpr char pictureList[] = "KGX::data::GroupPicture";
constexpr char commentList[] = "KGX::data::GroupPictureComment";
constexpr char upcomingList[] = "KGX::data::GroupEventUpcoming";
constexpr auto& appointmentList = GroupCalendar::logName;

// Whose list it is; 0, and a line in the log, when the request doesn't say.
std::uint32_t groupOf(const ListRequest& in, const char* list) {
  if (!in.id || in.id->empty()) {
    YUL_LOG(2) << list << ": Received " << in.name << " with empty group uri";
    return 0;
  }
  const std::uint32_t groupId = data::Group::getGroupIdFromUri(*in.id);
  if (!groupId) YUL_LOG(3) << list << ": no groupId with groupUri=" << *in.id;
  return groupId;
}

bool namesPicture(const ListRequest& in) {
  if (!in.id) YUL_LOG(2) << commentList << ": No listId; cannot load group picture comments";
  return in.id.has_value();
}

std::optional<GroupCalendar> parseAppointment(const ListRequest& in, std::uint32_t groupId,
                                              const JsonObject& element,
                                              const std::string& uri) try {
  return GroupCalendar(in.core.db, groupId, element, uri);
} catch (const calendar::invalid_calendar& error) {
  YUL_LOG(2) << appointmentList << ": Failed to parse Calendar event for groupUri=" << *in.id
             << ": " << error.what();
  return {};
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<data::GroupPicture>& out) {
  const std::uint32_t groupId = groupOf(in, pictureList);
  return groupId && in.core.db.getAllPictures(groupId, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupPicture>& out) {
  std::map<std::uint32_t, std::vector<std::uint64_t>> byGroup;
  for (const auto& uri : in.keys("uri")) {
    if (const auto id = data::GroupPicture::parseUri(uri)) {
      byGroup[id->groupId].push_back(id->timestamp);
    } else {
      YUL_LOG(2) << pictureList << "::elements: bad uri=" << uri;
    }
  }
  for (const auto& [groupId, timestamps] : byGroup)
    in.core.db.getPictures(groupId, timestamps, out);
  return true;
}

bool loadAll(const ListRequest& in, std::vector<data::GroupPictureComment>& out) {
  return namesPicture(in) && in.core.pictures.comments->findAllPictureComments(*in.id, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupPictureComment>& out) {
  return namesPicture(in) &&
         in.core.pictures.comments->findPictureComments(*in.id, in.keys("messageId"), out);
}

bool loadAll(const ListRequest& in, std::vector<GroupCalendar>& out) {
  const std::uint32_t groupId = groupOf(in, appointmentList);
  return groupId && in.core.calendar.getGroupCalendarAppointments(groupId, out, {}, true);
}

bool elements(const ListRequest& in, std::vector<GroupCalendar>& out) {
  const std::uint32_t groupId = groupOf(in, appointmentList);
  return groupId && in.core.calendar.getGroupCalendarAppointments(groupId, out, in.keys("uri"));
}

bool loadAll(const ListRequest& in, std::vector<data::GroupEventUpcoming>& out) {
  const std::uint32_t groupId = groupOf(in, upcomingList);
  return groupId && in.core.calendar.upcoming->getUpcomingEvents(groupId, out, {});
}

bool elements(const ListRequest& in, std::vector<data::GroupEventUpcoming>& out) {
  const std::uint32_t groupId = groupOf(in, upcomingList);
  return groupId && in.core.calendar.upcoming->getUpcomingEvents(groupId, out, in.keys("uri"));
}

std::optional<GroupCalendar> addAppointment(const ListRequest& in, const JsonObject& element) {
  auto& editing = *in.core.calendar.editing;
  const std::uint32_t groupId = groupOf(in, appointmentList);
  const std::string uri = groupId ? editing.generateNewAppointmentUidString(groupId) : "";
  if (uri.empty()) return {};
  auto appointment = parseAppointment(in, groupId, element, uri);
  return appointment && editing.addAppointmentToDatabase(*appointment) ? appointment : std::nullopt;
}

bool changeAppointment(const ListRequest& in, const JsonObject& element) {
  const std::uint32_t groupId = groupOf(in, appointmentList);
  if (!groupId) return false;
  auto appointment = parseAppointment(in, groupId, element, element.get("uri").asString());
  return appointment && in.core.calendar.editing->changeAppointment(std::move(*appointment));
}

bool removeAppointment(const ListRequest& in, const JsonObject& element) {
  const std::uint32_t groupId = groupOf(in, appointmentList);
  return groupId && in.core.calendar.editing->removeGroupCalendarAppointment(
                        groupId, element.get("uri").asString());
}

}  // namespace kgx::core::lists
