#include "groups/core/requests/lists/lists.h"

#include <algorithm>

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

// That the list's id names; 0 when there is none.
std::uint32_t groupIdOf(const ListRequest& in, const char* record) {
  const std::uint32_t id = data::Group::getGroupIdFromUri(in.id.value_or(""));
  if (!id)
    YUL_LOG(in.id ? 3 : 2) << "KGX::data::" << record
                           << ": no groupId with groupUri=" << in.id.value_or("");
  return id;
}

// Keeps the elements whose URIs are asked for.
template <class Element, class UriOf>
bool keepRequested(const ListRequest& in, std::vector<Element>& out, UriOf uriOf) {
  const auto uris = in.keys("uri");
  if (!loadAll(in, out)) return false;
  std::erase_if(out,
                [&](const Element& element) { return !std::ranges::count(uris, uriOf(element)); });
  return true;
}

// The updates of all groups have an id that names none.
std::optional<std::uint32_t> feedOf(const ListRequest& in) {
  if (in.id) return data::Group::getGroupIdFromUri(*in.id);
  YUL_LOG(2) << "KGX::data::GroupUpdateItem: No listId; cannot load group updates";
  return {};
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<data::Group>& out) {
  if (!in.core.db.readGroups(out)) {
    YUL_LOG(2) << "KGX::data::Group::loadAll: cannot list groups";
    return false;
  }
  std::erase_if(out, [](const data::Group& group) { return group.availability() != 0; });
  return true;
}

bool elements(const ListRequest& in, std::vector<data::Group>& out) {
  return keepRequested(in, out, [](const data::Group& group) { return group.uri(); });
}

void changeGroup(const ListRequest& in, const JsonObject& element) {
  bool iconChanged = false;
  const auto group = in.core.groups.settings->changeGroup(element, iconChanged);
  if (!group) return;
  if (iconChanged) return in.core.ui.sendList(ListKind::listChange, *group, in.id, in.request);
  std::string echo;
  element.write(echo);
  in.core.ui.sendListMessage(data::Group::listType, ListKind::listChange, {echo}, in.id,
                             in.request);
}

bool loadAll(const ListRequest& in, std::vector<data::Contact>& out) {
  return in.core.db.getAllContacts(out);
}

bool elements(const ListRequest& in, std::vector<data::Contact>& out) {
  for (const auto& uri : in.keys("uri")) {
    if (auto contact = in.core.contacts.getContact(utils::Uri::parseOrNone(uri)))
      out.push_back(std::move(*contact));
  }
  return true;
}

bool loadAll(const ListRequest& in, std::vector<data::GroupMember>& out) {
  const std::uint32_t groupId = groupIdOf(in, "GroupMember");
  if (groupId) out = in.core.groups.members->listGroupMembers(groupId);
  return groupId != 0;
}

bool elements(const ListRequest& in, std::vector<data::GroupMember>& out) {
  const std::uint32_t groupId = groupIdOf(in, "GroupMember");
  if (!groupId) return false;
  utils::PinSet pins;
  for (const auto& uri : in.keys("uri"))
    pins.add(in.core.contacts.getPinFromUri(utils::Uri::parseOrNone(uri)));
  out = in.core.groups.members->listGroupMembers(groupId, &pins);
  return true;
}

bool loadAll(const ListRequest& in, std::vector<data::GroupContactInactive>& out) {
  const std::uint32_t groupId = groupIdOf(in, "GroupContactInactive");
  return groupId && in.core.db.listFormerGroupMembers(groupId, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupContactInactive>& out) {
  return keepRequested(in, out, [](const auto& contact) { return contact.uri.text(); });
}

bool removeInactiveContact(const ListRequest& in, const JsonObject& element) {
  const std::uint32_t groupId = groupIdOf(in, "GroupContactInactive");
  const auto contact = element.get("uri").as<utils::Uri>();
  if (groupId && in.core.inactiveMembers.deleteInactiveGroupContact(groupId, contact)) return true;
  YUL_LOG(2) << "KGX::data::GroupContactInactive::remove: error deleting GroupContactInactive.";
  return false;
}

bool loadAll(const ListRequest& in, std::vector<data::GroupUpdateItem>& out) {
  const auto groupId = feedOf(in);
  return groupId && in.core.updates.getUpdates(*groupId, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupUpdateItem>& out) {
  const auto groupId = feedOf(in);
  return groupId && in.core.updates.getUpdates(*groupId, in.keys("updateId"), out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupUri>& out) {
  in.core.uris.loadAll(out);
  return true;
}

}  // namespace kgx::core::lists
