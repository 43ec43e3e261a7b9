/*
 * Applies one element of a user interface request to a stored group and turns it into sync
 * records. Icon, flags and texts are handled in turn and share one change object, which gathers
 * the records in a queue and remembers whether the outcome matches what was asked. The queue is
 * processed once at the end, while a new name or description is stored in the group's row on the
 * way. A refused part does not stop the others.
 */
#include "groups/core/group/group_settings.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/log_prefix.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "runtime/text/utf.h"

namespace kgx::core {
namespace {

using database::Record;
using Event = metrics::Emitter::Event;
constexpr char logName[] = "KGX::core::GroupManager::changeGroup: ";

}  // namespace

// Lives for one call of changeGroup and refers to that call's element and group instead of copying
// them. A member that can't be read leaves isComplete alone, whereas a cut text clears it.
struct GroupSettings::Change {
  // A member that can't be read costs its own change only.
  template <class T>
  std::optional<T> read(const char* member, const char* complaint) const try {
    return element.get(member).as<T>();
  } catch (const yul::json::parser::access_exception&) {
    YUL_LOG(6) << logName << complaint;
    return {};
  }
  // One that is cut is shown as it was stored, not as it came.
  std::optional<std::string> readText(const char* member, const char* complaint) {
    auto text = read<std::string>(member, complaint);
    if (!text) return {};
    const std::size_t size = text->size();
    yul::string::utf8::truncate(*text, longestText);
    isComplete &= text->size() == size;
    return text;
  }
  void received(const auto&... what) const {
    YUL_LOG(5) << logName << "groupId=" << group.id() << " received "
               << yul::string::printed(what...);
  }
  // A flag is on when its record exists, so switching it off queues the bare key in place of a
  // record.
  void setFlag(const char* table, const char* key, bool isSet) {
    isSet ? queue.add(table, Record(key, "")) : queue.addKey(table, key);
  }

  const JsonObject& element;
  const data::Group& group;
  sync::SyncQueue queue;
  bool iconChanged = false;
  bool isComplete = true;  // nothing was refused or cut, or has failed
};

std::optional<data::Group> GroupSettings::changeGroup(const JsonObject& element, bool& differs) {
  std::string uri;
  try {
    uri = element.get("uri").asString();
  } catch (const yul::json::parser::exception&) {
    YUL_LOG(2) << logName << "Error parsing uri";
    return {};
  }
  const auto group = core_.db.getGroupByUri(uri);
  if (!group) {
    YUL_LOG(2) << logName << "Cannot get group from URI= " << uri;
    return {};
  }
  Change change{element, *group, core_.syncSender.createSyncQueue(*group)};
  prv_changeIcon(change);
  prv_changeFlags(change);
  prv_changeTexts(change);
  // With nothing queued and no picture changed, no group is answered and differs stays unwritten,
  // even if something was refused. The caller must look at the result before reading differs.
  if (change.queue.isEmpty() && !change.iconChanged) return {};
  try {
    // Members are added for an admin only; another user's changes, such as ignoring updates, are
    // processed without adding any here.
    if (group->isAdmin()) change.queue.addAllMembers();
    change.queue.process();
  } catch (const sync::exception&) {
    YUL_LOG(6) << logName << "Cannot process records";
    change.isComplete = false;
  }
  differs = change.iconChanged || !change.isComplete;
  // Read anew, since the group from above still shows the state before the change.
  return core_.db.readGroup(group->id());
}

void GroupSettings::prv_changeIcon(Change& change) {
  const data::Group& group = change.group;
  std::optional<std::uint16_t> index;
  if (const auto text = change.read<std::string>("icon", "Cannot parse Icon. Skipping change...")) {
    change.received("group icon change with value=", *text);
    // Text that is no number becomes one more than the highest index, and so is refused by the
    // same check as an index that is too high.
    index = utils::toNumberOr<std::uint16_t>(*text, GroupIcons::maxIconIndex + 1);
    if (index > GroupIcons::maxIconIndex) {
      YUL_LOG(2) << logName << "Invalid icon index. Skipping change...";
      index.reset();
      change.isComplete = false;
    } else {
      change.queue.add(tables::settings, Record(keys::groupIcon, std::to_string(*index)));
    }
  }
  const auto custom =
      change.read<std::string>("customIcon", "Cannot parse CustomIcon. Skipping change...");
  if (custom) change.received("custom group icon change");
  // A custom picture wins over a stock index in the same element. An empty customIcon counts as
  // none, so the index then decides.
  if (custom && !custom->empty()) {
    change.iconChanged = owner_.icons->replaceCustomIcon(group, change.queue, *custom, false);
    change.isComplete &= change.iconChanged;
  } else if (index) {
    if (group.isAdmin()) change.queue.add(tables::admin, GroupIcons::stockIconRecord(*index));
    // Going from one stock icon to another leaves this false; it becomes true when a custom
    // picture has to give way.
    change.iconChanged = !group.getCustomIcon().empty();
    owner_.icons->deleteCustomAvatars(group.id(), false);
  }
}

// The flags in the table are the user's own and need no admin; the right to invite concerns the
// whole group and does.
void GroupSettings::prv_changeFlags(Change& change) {
  constexpr struct {
    const char *member, *key, *complaint;
  } localFlags[] = {{"showThisGroupsChatMessagesInTheMessageApp", keys::showChatsInMessageApp,
                     "Cannot parse showThisGroupsChatMessages. Skipping change..."},
                    {"showThisGroupsPicturesInTheMessageApp", keys::showPicturesInMessageApp,
                     "Cannot parse showThisGroupsPicturesInTheMessageApp. Skipping change..."},
                    {"deletePictureFromMessageAppInvoked", keys::deletePictureInvoked,
                     "Cannot parse deletePictureFromMessageAppInvoked. Skipping change..."},
                    {"ignoreUpdatesForThisGroup", keys::ignoreUpdates,
                     "Cannot parse ignoreUpdatesForThisGroup. Skipping change."}};
  const data::Group& group = change.group;
  for (const auto& [member, key, complaint] : localFlags) {
    const auto wanted = change.read<bool>(member, complaint);
    if (!wanted) continue;
    change.received("change for ", member, " with value=", *wanted);
    // The record's presence is the present value, so true with a record there, or false with none,
    // queues nothing.
    if (*wanted == core_.db.hasRecord(group.id(), tables::settings, key)) continue;
    change.setFlag(tables::settings, key, *wanted);
    if (*wanted && key == keys::ignoreUpdates) core_.updates.clearSplatUpdates(group.uri());
  }

  const auto mayInvite = change.read<bool>("allowNonAdminToInvite",
                                           "Cannot parse AllowAnyoneInvite. Skipping change.");
  if (!mayInvite) return;
  // A non-admin who sends the value in force has nothing refused; if he sends true while false
  // holds, the change counts as incomplete.
  const bool isAsWanted = *mayInvite == group.allowNonAdminToInvite();
  if (!group.isAdmin()) {
    YUL_LOG(3) << logName << "groupId=" << group.id()
               << " not a group admin - not allowed to change allowNonAdminToInvite";
    change.isComplete &= isAsWanted;
  } else if (!isAsWanted) {
    change.setFlag(tables::admin, keys::allowAnyoneInvite, *mayInvite);
  }
}

// An admin's name is queued and stored if it differs from the present one, his description in any
// case. For others the text is just compared: in a group called Team, Team passes and Mine makes
// the change incomplete.
void GroupSettings::prv_changeTexts(Change& change) {
  constexpr utils::LogPrefix unstored{logName, "cannot update group in local GroupTable - "};
  const data::Group& group = change.group;
  if (const auto name = change.readText("name", "Cannot parse name. Skipping change...")) {
    change.received("group name change");
    if (group.isAdmin() && *name != group.displayName()) {
      change.queue.add(tables::admin, Record(keys::groupName, *name));
      // The operator &= evaluates its right side even when isComplete is already false; with a
      // short-circuiting && the new name would not be stored after an earlier refusal.
      change.isComplete &= updateGroupName(group, *name) || unstored.fail(group);
    } else {
      change.isComplete &= *name == group.displayName();
    }
  }
  if (const auto description =
          change.readText("description", "Cannot parse GroupDescription. Skipping change.")) {
    change.received("group description change");
    if (group.isAdmin()) {
      change.queue.add(tables::admin, Record(keys::groupDescription, *description));
      change.isComplete &= updateGroupDescription(group, *description) ||
                           unstored.fail(group, ", description=", description->size(), " bytes");
    } else {
      change.isComplete &= *description == group.description();
    }
  }
}

// The event goes out after the row is stored, and not at all if storing fails. Without an author
// the user's own pin is given as the one who made the change.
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
