#include "groups/core/requests/lists/lists.h"

#include <algorithm>
#include <boost/algorithm/string/join.hpp>

#include "groups/core/contacts/contact_manager.h"
#include "groups/core/group/group_settings.h"
#include "groups/core/members/group_members.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/ui/group_uri_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/relay/inactive_member_checker.h"
#include "runtime/log/log.h"

namespace kgx::core::lists {
namespace {

// The group that the list's id names, 0 for none. Nothing when there is no id.
std::optional<std::uint32_t> groupIdIn(const ListRequest& in, const char* complaint) {
  if (in.id) return data::Group::getGroupIdFromUri(*in.id);
  in.at(complaint).fail();
  return {};
}

// Of a list that must be a group's.
std::optional<std::uint32_t> groupOf(const ListRequest& in, const char* operation,
                                     const char* complaint) {
  const auto groupId = groupIdIn(in, complaint);
  if (groupId == 0u) {
    YUL_LOG(3) << in.at(operation) << "no groupId with groupUri=" << *in.id;
    return {};
  }
  if (groupId) YUL_LOG(6) << in.at(operation) << "groupId=" << *groupId;
  return groupId;
}

// Leaves out the elements that are not what the test asks of them.
template <class Element>
void keep(std::vector<Element>& out, const utils::LogPrefix& at, const char* what, auto test) {
  std::erase_if(out, [&](const Element& element) {
    if (test(element)) return false;
    YUL_LOG(6) << at << element << " is not " << what << " and is being removed from the list.";
    return true;
  });
}

bool loadAvailable(const ListRequest& in, const utils::LogPrefix& at,
                   std::vector<data::Group>& out) {
  if (!in.core.db.readGroups(out)) return at.fail("cannot list groups");
  keep(out, at, "available", [](const data::Group& group) { return group.availability() == 0; });
  return true;
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<data::Group>& out) {
  const auto at = in.at("::loadAll: ");
  YUL_LOG(6) << at;
  if (!loadAvailable(in, at, out)) return false;
  YUL_LOG(6) << at << "Successfully loaded all groups.";
  return true;
}

bool elements(const ListRequest& in, std::vector<data::Group>& out) {
  YUL_LOG(6) << in.at("::elements: ");
  const auto uris = in.keys("uri");
  if (!loadAvailable(in, in.at(""), out)) return false;
  keep(out, in.at(""), "requested",
       [&](const data::Group& group) { return std::ranges::count(uris, group.uri()); });
  return true;
}

void changeGroup(const ListRequest& in, const JsonObject& element) {
  bool differs = false;
  const auto group = in.core.groups.settings->changeGroup(element, differs);
  if (!group) return;
  if (differs) return in.core.ui.sendList(ListKind::listChange, *group, {}, in.request);
  std::string echo;
  element.write(echo);
  in.core.ui.sendListMessage(data::Group::listType, ListKind::listChange, {echo}, in.id,
                             in.request);
}

bool loadAll(const ListRequest& in, std::vector<data::Contact>& out) {
  return in.core.db.getAllContacts(out);
}

bool elements(const ListRequest& in, std::vector<data::Contact>& out) {
  const auto uris = in.keys("uri");
  YUL_LOG(6) << in.at("::elements: ") << "URIs=" << boost::algorithm::join(uris, ",");
  for (const auto& uri : uris) {
    if (auto contact = in.core.contacts.getContact(utils::Uri::parseOrNone(uri)))
      out.push_back(std::move(*contact));
  }
  return true;
}

bool loadAll(const ListRequest& in, std::vector<data::GroupMember>& out) {
  const auto groupId =
      groupOf(in, "::loadAll() ", "::loadAll(): No listId found; cannot load group members");
  if (groupId) out = in.core.groups.members->listGroupMembers(*groupId);
  return groupId.has_value();
}

bool elements(const ListRequest& in, std::vector<data::GroupMember>& out) {
  const auto groupId =
      groupOf(in, "::elements: ", "::elements: no listId found; cannot load group members");
  if (!groupId) return false;
  utils::PinSet pins;
  for (const auto& uri : in.keys("uri"))
    pins.add(in.core.contacts.getPinFromUri(utils::Uri::parseOrNone(uri)));
  out = in.core.groups.members->listGroupMembers(*groupId, &pins);
  return true;
}

bool loadAll(const ListRequest& in, std::vector<data::GroupContactInactive>& out) {
  const auto groupId =
      groupOf(in, "::loadAll: ", "::loadAll: No listId found; cannot load Inactive group contacts");
  return groupId && in.core.db.listFormerGroupMembers(*groupId, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupContactInactive>& out) {
  const auto at = in.at("::elements: ");
  const auto groupId =
      groupOf(in, at.operation, "::elements: no listId found; cannot load Inactive group contacts");
  if (!groupId) return false;
  if (!in.core.db.listFormerGroupMembers(*groupId, out)) return at.fail("cannot list groups");
  const auto uris = in.keys("uri");
  keep(out, at, "requested",
       [&](const auto& contact) { return std::ranges::count(uris, contact.uri.text()); });
  return true;
}

bool removeInactiveContact(const ListRequest& in, const JsonObject& element) {
  const auto groupId = groupIdIn(in, "::remove: group uri not provided.");
  if (!groupId) return false;
  const auto contact = element.get("uri").as<utils::Uri>();
  return (*groupId && in.core.inactiveMembers.deleteInactiveGroupContact(*groupId, contact)) ||
         in.at("::remove: ").fail("error deleting GroupContactInactive.");
}

// The updates of all groups have an id that names none.
bool loadAll(const ListRequest& in, std::vector<data::GroupUpdateItem>& out) {
  const auto groupId = groupIdIn(in, "::loadAll(): No listId; cannot load group updates");
  if (!groupId) return false;
  YUL_LOG(6) << in.at("::loadAll() ") << "groupId=" << *groupId;
  return in.core.updates.getUpdates(*groupId, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupUpdateItem>& out) {
  const auto groupId = groupIdIn(in, "::elements: no listId; cannot load group updates");
  if (!groupId) return false;
  YUL_LOG(6) << in.at("::elements: ") << "groupId=" << *groupId;
  return in.core.updates.getUpdates(*groupId, in.keys("updateId"), out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupUri>& out) {
  YUL_LOG(6) << in.at("::loadAll");
  in.core.uris.loadAll(out);
  return true;
}

}  // namespace kgx::core::lists
