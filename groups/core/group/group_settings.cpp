#include "groups/core/group/group_settings.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/host/profile.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

using database::Record;
using Event = metrics::Emitter::Event;
constexpr char logName[] = "KGX::core::GroupManager::changeGroup: ";

// A member that can't be read costs its own change only.
template <class T>
std::optional<T> read(const JsonObject& element, const char* key, const char* what) try {
  return element.get(key).as<T>();
} catch (const yul::json::parser::access_exception&) {
  YUL_LOG(6) << logName << "Cannot parse " << what << ". Skipping change...";
  return {};
}

void setFlag(sync::SyncQueue& queue, const char* table, const char* key, bool isSet) {
  isSet ? queue.add(table, Record(key, "")) : queue.addKey(table, key);
}

}  // namespace

std::optional<data::Group> GroupSettings::changeGroup(const JsonObject& element,
                                                      bool& iconChanged) {
  iconChanged = false;
  const auto uri = read<std::string>(element, "uri", "uri");
  const auto group = uri ? core_.db.getGroupByUri(*uri) : std::nullopt;
  if (!group) {
    YUL_LOG(2) << logName << (uri ? "Cannot get group from URI= " + *uri : "Error parsing uri");
    return {};
  }
  auto queue = core_.syncSender.createSyncQueue(*group);
  iconChanged = prv_changeIcon(*group, element, queue);
  prv_changeFlags(*group, element, queue);
  prv_changeTexts(*group, element, queue);
  if (queue.isEmpty() && !iconChanged) return {};
  try {
    if (group->isAdmin()) queue.addAllMembers();
    queue.process();
  } catch (const sync::exception&) {
    YUL_LOG(2) << logName << "Cannot process records";
    iconChanged = true;  // so that the group is shown as it is, not as it was asked for
  }
  return core_.db.readGroup(group->id());
}

// Whether the picture is another one now.
bool GroupSettings::prv_changeIcon(const data::Group& group, const JsonObject& element,
                                   sync::SyncQueue& queue) {
  std::optional<std::uint16_t> index;
  if (const auto text = read<std::string>(element, "icon", "Icon")) {
    YUL_LOG(5) << logName << "groupId=" << group.id()
               << " received group icon change with value=" << *text;
    index = utils::toNumberOr<std::uint16_t>(*text, GroupIcons::maxIconIndex + 1);
    if (index > GroupIcons::maxIconIndex) {
      YUL_LOG(2) << logName << "Invalid icon index. Skipping change...";
      index.reset();
    } else {
      queue.add(tables::settings, Record(keys::groupIcon, std::to_string(*index)));
    }
  }
  const auto custom = read<std::string>(element, "customIcon", "CustomIcon").value_or("");
  if (!custom.empty()) {
    YUL_LOG(5) << logName << "groupId=" << group.id() << " received custom group icon change";
    return owner_.icons->replaceCustomIcon(group, queue, custom, false);
  }
  if (!index) return false;
  if (group.isAdmin()) {
    queue.add(tables::admin,
              Record::ofBytes(keys::icon, std::string(1, static_cast<char>(*index))));
  }
  const bool hadCustom = !group.getCustomIcon().empty();
  owner_.icons->deleteCustomAvatars(group.id(), false);
  return hadCustom;
}

void GroupSettings::prv_changeFlags(const data::Group& group, const JsonObject& element,
                                    sync::SyncQueue& queue) {
  constexpr std::pair<const char*, const char*> localFlags[] = {
      {"showThisGroupsChatMessagesInTheMessageApp", keys::showChatsInMessageApp},
      {"showThisGroupsPicturesInTheMessageApp", keys::showPicturesInMessageApp},
      {"deletePictureFromMessageAppInvoked", keys::deletePictureInvoked},
      {"ignoreUpdatesForThisGroup", keys::ignoreUpdates}};
  for (const auto& [member, key] : localFlags) {
    const auto wanted = read<bool>(element, member, member);
    if (!wanted) continue;
    YUL_LOG(5) << logName << "groupId=" << group.id() << " received change for " << member
               << " with value=" << *wanted;
    if (*wanted == core_.db.hasRecord(group.id(), tables::settings, key)) continue;
    setFlag(queue, tables::settings, key, *wanted);
    if (*wanted && key == keys::ignoreUpdates) core_.updates.clearSplatUpdates(group.uri());
  }

  const auto mayInvite = read<bool>(element, "allowNonAdminToInvite", "AllowAnyoneInvite");
  if (mayInvite && !group.isAdmin()) {
    YUL_LOG(3) << logName << "groupId=" << group.id()
               << " not a group admin - not allowed to change allowNonAdminToInvite";
  } else if (mayInvite && *mayInvite != group.allowNonAdminToInvite()) {
    setFlag(queue, tables::admin, keys::allowAnyoneInvite, *mayInvite);
  }
}

void GroupSettings::prv_changeTexts(const data::Group& group, const JsonObject& element,
                                    sync::SyncQueue& queue) {
  if (const auto name = read<std::string>(element, "name", "name")) {
    YUL_LOG(5) << logName << "groupId=" << group.id() << " received group name change";
    if (group.isAdmin() && *name != group.displayName()) {
      queue.add(tables::admin, Record(keys::groupName, *name));
      if (!updateGroupName(group, *name)) {
        YUL_LOG(2) << logName << "cannot update group in local GroupTable - " << group;
      }
    }
  }
  if (const auto description = read<std::string>(element, "description", "GroupDescription")) {
    YUL_LOG(5) << logName << "groupId=" << group.id() << " received group description change";
    if (!group.isAdmin()) return;
    queue.add(tables::admin, Record(keys::groupDescription, *description));
    if (!updateGroupDescription(group, *description)) {
      YUL_LOG(2) << logName << "cannot update group in local GroupTable - " << group;
    }
  }
}

bool GroupSettings::updateGroupName(const data::Group& group, const std::string& name,
                                    const std::optional<Pin>& author) {
  if (!core_.db.updateGroup(group.id(), {.displayName = name})) return false;
  core_.emitter.groupEvent(Event::GroupUpdate, author.value_or(core_.profile.pin).text(), name,
                           group.isProtected(), "", "");
  return true;
}

bool GroupSettings::updateGroupDescription(const data::Group& group, const std::string& description,
                                           const std::optional<Pin>& author) {
  if (!core_.db.updateGroup(group.id(), {.description = description})) return false;
  core_.emitter.groupEvent(Event::GroupUpdate, author.value_or(core_.profile.pin).text(),
                           group.displayName(), group.isProtected(), description, "");
  return true;
}

}  // namespace kgx::core
