#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "groups/common/log_prefix.h"
#include "groups/core/requests/handle_request.h"
#include "groups/forward.h"
#include "groups/media/appointments/group_calendar.h"

namespace kgx::core::lists {

// A request about one list.
struct ListRequest : HandleRequest {
  // Of the elements that are asked for, the member with this key. Those without are logged and left
  // out.
  std::vector<std::string> keys(std::string_view key) const;
  JsonArray elements() const { return body.get("elements").asArray(); }
  utils::LogPrefix at(const char* operation) const { return {recordName, operation}; }

  ListId id;  // whose list it is: the URI of a group, conversation, picture or task list
  const char* recordName = "";  // of its elements, in the log
};

// How each list is read, whole or by elements, and changed, by the files that hold them. False:
// nothing is sent.
// group_lists.cpp
bool loadAll(const ListRequest& in, std::vector<data::Group>& out);
bool elements(const ListRequest& in, std::vector<data::Group>& out);
bool loadAll(const ListRequest& in, std::vector<data::Contact>& out);
bool elements(const ListRequest& in, std::vector<data::Contact>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupMember>& out);
bool elements(const ListRequest& in, std::vector<data::GroupMember>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupContactInactive>& out);
bool elements(const ListRequest& in, std::vector<data::GroupContactInactive>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupUpdateItem>& out);
bool elements(const ListRequest& in, std::vector<data::GroupUpdateItem>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupUri>& out);
void changeGroup(const ListRequest& in, const JsonObject& element);  // and answers
bool removeInactiveContact(const ListRequest& in, const JsonObject& element);

// invitation_lists.cpp
bool loadAll(const ListRequest& in, std::vector<data::GroupInvitation>& out);
bool elements(const ListRequest& in, std::vector<data::GroupInvitation>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupInvitationSent>& out);
bool elements(const ListRequest& in, std::vector<data::GroupInvitationSent>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupRestore>& out);
bool elements(const ListRequest& in, std::vector<data::GroupRestore>& out);
bool removeRestore(const ListRequest& in, const JsonObject& element);

// chat_lists.cpp
bool loadAll(const ListRequest& in, std::vector<data::GroupConversation>& out);
bool elements(const ListRequest& in, std::vector<data::GroupConversation>& out);
bool loadAll(const ListRequest& in, std::vector<std::unique_ptr<data::GroupMessage>>& out);
bool elements(const ListRequest& in, std::vector<std::unique_ptr<data::GroupMessage>>& out);
bool elements(const ListRequest& in, std::vector<data::GroupChat>& out);

// task_lists.cpp
bool loadAll(const ListRequest& in, std::vector<data::GroupTaskList>& out);
bool elements(const ListRequest& in, std::vector<data::GroupTaskList>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupTaskItem>& out);
bool elements(const ListRequest& in, std::vector<data::GroupTaskItem>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupTaskListComment>& out);
bool elements(const ListRequest& in, std::vector<data::GroupTaskListComment>& out);

// media_lists.cpp
bool loadAll(const ListRequest& in, std::vector<data::GroupPicture>& out);
bool elements(const ListRequest& in, std::vector<data::GroupPicture>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupPictureComment>& out);
bool elements(const ListRequest& in, std::vector<data::GroupPictureComment>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupCalendar>& out);
bool elements(const ListRequest& in, std::vector<data::GroupCalendar>& out);
bool loadAll(const ListRequest& in, std::vector<data::GroupEventUpcoming>& out);
bool elements(const ListRequest& in, std::vector<data::GroupEventUpcoming>& out);
std::optional<data::GroupCalendar> addAppointment(const ListRequest& in, const JsonObject& element);
std::optional<data::GroupCalendar> changeAppointment(const ListRequest& in,
                                                     const JsonObject& element);
bool removeAppointment(const ListRequest& in, const JsonObject& element);

}  // namespace kgx::core::lists
