#include <functional>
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
using data::GroupEventUpcoming;
using utils::LogPrefix;

// These log what they miss.

bool hasId(const ListRequest& in, const LogPrefix& at, int level = 2,
           const char* received = "Received ") {
  if (in.id && !in.id->empty()) return true;
  YUL_LOG(level) << at << received << in.name << " with empty group uri";
  return false;
}

std::uint32_t calendarOf(const ListRequest& in, const LogPrefix& at) {
  const std::uint32_t groupId = data::Group::getGroupIdFromUri(*in.id);
  if (groupId) {
    YUL_LOG(6) << at << "groupId=" << groupId;
  } else {
    YUL_LOG(3) << at << "no groupId with groupUri=" << *in.id;
  }
  return groupId;
}

std::uint32_t getGroupIdFromListContext(const ListRequest& in) {
  const LogPrefix at = in.at("::getGroupIdFromListContext: ");
  if (!in.id || in.id->empty()) return at.fail("No listId; cannot load group pictures ");
  const std::uint32_t groupId = data::Group::getGroupIdFromUri(*in.id);
  if (!groupId) YUL_LOG(3) << at << "No groupId with groupUri=" << *in.id;
  return groupId;
}

bool getUpcomingEvents(const ListRequest& in, const LogPrefix& at,
                       const std::vector<std::string>& uris, std::vector<GroupEventUpcoming>& out) {
  YUL_LOG(6) << at;
  if (!hasId(in, at, 3)) return false;
  YUL_LOG(6) << at << "groupUri=" << *in.id;
  return in.core.calendar.upcoming->getUpcomingEvents(data::Group::getGroupIdFromUri(*in.id), out,
                                                      uris);
}

std::string sizeOf(const JsonObject& element) {
  std::string text;
  element.write(text);
  return std::to_string(text.size()) + " bytes";
}

// What the user does to an appointment, in the words of the log.
struct Edit {
  const char* operation;
  const char* badJson;
  const char* badEvent = "parse";
};

// The step is given the group's id; what it throws for a bad element ends here.
bool edit(const ListRequest& in, const JsonObject& element, const Edit& words,
          const std::function<bool(std::uint32_t)>& step) {
  const LogPrefix at = in.at(words.operation);
  YUL_LOG(6) << at << "input json: " << sizeOf(element);
  try {
    return hasId(in, at) && step(data::Group::getGroupIdFromUri(*in.id));
  } catch (const calendar::invalid_calendar& error) {
    return at.fail("Failed to ", words.badEvent, " Calendar event for groupUri=", *in.id, ": ",
                   error.what());
  } catch (const yul::json::parser::exception& error) {
    return at.fail("Failed to parse ", words.badJson, " json=", sizeOf(element), "; ",
                   error.what());
  }
}

// As it will be read. Its record names the time zone by its rules, and has values for what the
// request left out.
GroupCalendar asStored(const ListRequest& in, const GroupCalendar& appointment) {
  return {in.core.db, appointment.groupId(), appointment.convertToRecord(),
          appointment.syncVersion()};
}

}  // namespace

// Pictures

bool loadAll(const ListRequest& in, std::vector<data::GroupPicture>& out) {
  const LogPrefix at = in.at("::loadAll() ");
  const std::uint32_t groupId = getGroupIdFromListContext(in);
  if (!groupId) {
    YUL_LOG(3) << at << "couldn't extract groupId from listContext";
    return false;
  }
  YUL_LOG(6) << at << "groupId=" << groupId;
  return in.core.db.getAllPictures(groupId, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupPicture>& out) {
  std::map<std::uint32_t, std::vector<std::uint64_t>> byGroup;
  for (const auto& uri : in.keys("uri")) {
    if (const auto id = data::GroupPicture::parseUri(uri)) {
      byGroup[id->groupId].push_back(id->timestamp);
    } else {
      YUL_LOG(2) << in.at("::elements: ") << "bad uri=" << uri;
    }
  }
  for (const auto& [groupId, timestamps] : byGroup)
    in.core.db.getPictures(groupId, timestamps, out);
  return true;
}

bool loadAll(const ListRequest& in, std::vector<data::GroupPictureComment>& out) {
  if (!in.id) return in.at("::loadAll(): ").fail("No listId; cannot load group picture comments");
  return in.core.pictures.comments->findAllPictureComments(*in.id, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupPictureComment>& out) {
  if (!in.id) return in.at("::elements: ").fail("no listId; cannot load group picture comments");
  return in.core.pictures.comments->findPictureComments(*in.id, in.keys("messageId"), out);
}

// Appointments

bool loadAll(const ListRequest& in, std::vector<GroupCalendar>& out) {
  YUL_LOG(6) << in.at("::loadAll()");
  if (!hasId(in, in.at("::loadAll: "))) return false;
  const std::uint32_t groupId = calendarOf(in, in.at("::loadAll() "));
  return groupId && in.core.calendar.getGroupCalendarAppointments(groupId, out, {}, true);
}

bool elements(const ListRequest& in, std::vector<GroupCalendar>& out) {
  const LogPrefix at = in.at("::elements: ");
  if (!hasId(in, at, 2, "received ")) return false;
  const std::uint32_t groupId = calendarOf(in, at);
  return groupId && in.core.calendar.getGroupCalendarAppointments(groupId, out, in.keys("uri"));
}

bool loadAll(const ListRequest& in, std::vector<GroupEventUpcoming>& out) {
  return getUpcomingEvents(in, in.at("::loadAll: "), {}, out);
}

bool elements(const ListRequest& in, std::vector<GroupEventUpcoming>& out) {
  return getUpcomingEvents(in, in.at("::elements: "), in.keys("uri"), out);
}

std::optional<GroupCalendar> addAppointment(const ListRequest& in, const JsonObject& element) {
  auto& editing = *in.core.calendar.editing;
  std::optional<GroupCalendar> stored;
  edit(in, element, {"::add: ", "syncVersion from incoming", "create"}, [&](auto groupId) {
    const std::string uri = editing.generateNewAppointmentUidString(groupId);
    if (uri.empty()) return false;
    const GroupCalendar appointment(in.core.db, groupId, element, uri);
    if (editing.addAppointmentToDatabase(appointment)) stored = asStored(in, appointment);
    return stored.has_value();
  });
  return stored;
}

std::optional<GroupCalendar> changeAppointment(const ListRequest& in, const JsonObject& element) {
  std::optional<GroupCalendar> stored;
  edit(in, element, {"::change: ", "incoming change request"}, [&](auto groupId) {
    const GroupCalendar appointment(in.core.db, groupId, element, element.get("uri").asString());
    if (in.core.calendar.editing->changeAppointment(appointment))
      stored = asStored(in, appointment);
    return stored.has_value();
  });
  return stored;
}

bool removeAppointment(const ListRequest& in, const JsonObject& element) {
  return edit(in, element, {"::remove: ", "incoming remove request"}, [&](auto groupId) {
    return in.core.calendar.editing->removeGroupCalendarAppointment(groupId,
                                                                    element.get("uri").asString());
  });
}

}  // namespace kgx::core::lists
