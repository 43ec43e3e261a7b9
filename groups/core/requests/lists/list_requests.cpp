#include <algorithm>

#include "groups/core/conversations/group_conversation.h"
#include "groups/core/members/group_member.h"
#include "groups/core/messages/group_message.h"
#include "groups/core/requests/handle_request.h"
#include "groups/core/requests/handlers.h"
#include "groups/core/requests/lists/lists.h"
#include "groups/core/tasks/group_task_item.h"
#include "groups/core/tasks/group_task_list.h"
#include "groups/core/ui/global.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/core/ui/group_uri_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/appointments/group_calendar.h"
#include "groups/media/pictures/group_picture_comment.h"
#include "groups/storage/device/contact.h"
#include "groups/storage/device/group_invitation.h"
#include "groups/storage/device/group_restore.h"
#include "groups/storage/records/group.h"
#include "groups/storage/records/group_picture.h"
#include "groups/storage/records/group_update_item.h"
#include "runtime/db/errors.h"
#include "runtime/log/log.h"

namespace kgx::core::lists {

namespace {

using namespace data;

constexpr auto& logName = HandleRequest::logName;

bool loadAll(const ListRequest& in, std::vector<Global>& out) {
  in.core.globals.getGlobals(out);
  return true;
}

bool elements(const ListRequest& in, std::vector<Global>& out) {
  in.core.globals.getGlobals(in.keys("name"), out);
  return !out.empty();
}

// Whether the step ran without an error of the database or the request.
bool runs(const std::function<void()>& step) {
  try {
    step();
    return true;
  } catch (const yul::db::db_error& error) {
    YUL_LOG(3) << logName << ": Ignoring db error: " << error.what();
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(3) << logName << ": Ignoring json error: " << error.what();
  }
  return false;
}

template <class Element>
void listAll(const ListRequest& in) {
  std::vector<Element> out;
  bool loaded = false;
  runs([&] { loaded = loadAll(in, out); });
  if (loaded) return in.core.ui.sendList(ListKind::listAll, out, in.id, in.request);
  YUL_LOG(2) << logName << ": listAll(" << in.text("type") << ") handling error";
}

template <class Element>
void listElements(const ListRequest& in) {
  std::vector<Element> out;
  bool loaded = true;  // after an error, what came before it is sent
  runs([&] { loaded = elements(in, out); });
  if (loaded) return in.core.ui.sendList(ListKind::listElements, out, in.id, in.request);
  YUL_LOG(2) << logName << ": listElements(" << in.text("type") << ") handling error";
}

void forEachElement(const ListRequest& in, const std::function<void(const JsonObject&)>& step) {
  for (const auto element : in.elements()) runs([&] { step(element.asObject()); });
}

// Sends back, as they came, the elements that were applied.
template <ListKind kind, bool (*apply)(const ListRequest&, const JsonObject&)>
void echo(const ListRequest& in) {
  std::vector<std::string> applied;
  forEachElement(in, [&](const JsonObject& element) {
    if (apply(in, element)) element.write(applied.emplace_back());
  });
  in.core.ui.sendListMessage(in.text("type"), kind, applied, in.id, in.request);
}

void changeGroups(const ListRequest& in) {
  forEachElement(in, [&](const JsonObject& element) { changeGroup(in, element); });
}

template <ListKind kind,
          std::optional<GroupCalendar> (*apply)(const ListRequest&, const JsonObject&)>
void editAppointments(const ListRequest& in) {
  std::vector<GroupCalendar> edited;
  forEachElement(in, [&](const JsonObject& element) {
    if (auto appointment = apply(in, element)) return edited.push_back(std::move(*appointment));
    if (kind == ListKind::listAdd) YUL_LOG(2) << logName << ": Error doing add on DataObject";
  });
  in.core.ui.sendList(kind, edited, in.id, in.request);
}

using Operation = void (*)(const ListRequest&);
struct List {
  std::string_view type = {};
  const char* recordName = "";
  Operation all = nullptr, elements = nullptr, add = nullptr, change = nullptr, remove = nullptr;
};

template <class Element, class Held = Element>
constexpr List readable(const char* recordName, List list = {}) {
  list.type = Element::listType;
  list.recordName = recordName;
  list.all = listAll<Held>;
  list.elements = listElements<Held>;
  return list;
}

// All lists, and what can be done with each.
constexpr List table[] = {
    readable<Global>("KGX::data::Global"),
    {.type = GroupUri::listType, .recordName = "KGX::data::GroupUri", .all = listAll<GroupUri>},

    readable<Group>("KGX::data::Group", {.change = changeGroups}),
    readable<GroupMember>("KGX::data::GroupMember"),
    readable<Contact>("KGX::data::Contact"),
    readable<GroupContactInactive>("KGX::data::GroupContactInactive",
                                   {.remove = echo<ListKind::listRemove, removeInactiveContact>}),
    readable<GroupUpdateItem>("KGX::data::GroupUpdateItem"),

    readable<GroupInvitation>("KGX::data::GroupInvitation"),
    readable<GroupInvitationSent>("KGX::data::GroupInvitationSent"),
    readable<GroupRestore>("KGX::data::GroupRestore",
                           {.remove = echo<ListKind::listRemove, removeRestore>}),

    readable<GroupConversation>("KGX::data::GroupConversation"),
    readable<GroupMessage, std::unique_ptr<GroupMessage>>("KGX::data::GroupMessage"),
    {.type = GroupChat::listType,
     .recordName = "KGX::data::GroupChat",
     .elements = listElements<GroupChat>},

    readable<GroupTaskList>("KGX::data::GroupTaskList"),
    readable<GroupTaskItem>("KGX::data::GroupTaskItem"),
    readable<GroupTaskListComment>("KGX::data::GroupTaskListComment"),

    readable<GroupPicture>("KGX::data::GroupPicture"),
    readable<GroupPictureComment>("KGX::data::GroupPictureComment"),
    readable<GroupCalendar>("KGX::data::GroupCalendar",
                            {.add = editAppointments<ListKind::listAdd, addAppointment>,
                             .change = editAppointments<ListKind::listChange, changeAppointment>,
                             .remove = echo<ListKind::listRemove, removeAppointment>}),
    readable<GroupEventUpcoming>("KGX::data::GroupEventUpcoming"),
};

// Only a list that can't be read is worth a line in the log.
bool run(const HandleRequest& request, Operation List::*operation, const char* reading = nullptr) {
  ListRequest in{request, request.body.getOptionalString("id")};
  const std::string type = in.text("type");
  if (operation != &List::all) in.elements();  // throws without them
  const auto list = std::ranges::find(table, type, &List::type);
  if (list == std::end(table) || !(list->*operation)) {
    if (reading) YUL_LOG(2) << logName << ": " << reading << '(' << type << ") not supported";
    return false;
  }
  in.recordName = list->recordName;
  (list->*operation)(in);
  return true;
}

}  // namespace

std::vector<std::string> ListRequest::keys(std::string_view key) const {
  const JsonArray asked = elements();
  std::vector<std::string> found;
  for (const auto element : asked) {
    try {
      found.push_back(element.asObject().get(key).asString());
    } catch (const yul::json::parser::exception& error) {
      at("::elements: ")
          .fail(error.what(), "; element=", element.path(), " array=", asked.size(), " elements");
    }
  }
  return found;
}

}  // namespace kgx::core::lists

namespace kgx::core::requests {

using lists::List;
using lists::run;

bool requestListAll(const HandleRequest& in) { return run(in, &List::all, "listAll"); }
bool requestListElements(const HandleRequest& in) {
  return run(in, &List::elements, "listElements");
}
bool requestListAdd(const HandleRequest& in) { return run(in, &List::add); }
bool requestListChange(const HandleRequest& in) { return run(in, &List::change); }
bool requestListRemove(const HandleRequest& in) { return run(in, &List::remove); }

}  // namespace kgx::core::requests
