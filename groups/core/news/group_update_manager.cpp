/*
 * Keeps each group's list of entries in the database, along with the unread marks that go with
 * them. A new entry gets its time checked, is stored, goes to the list of its group and the one
 * for all groups, and raises the device-wide marks; then old records are trimmed. Marking as read
 * goes the other way: it rewrites records, tells the same two lists and lowers the shared count of
 * updates. That count lives behind the NotificationManager, so raising and lowering must leave out
 * the same entries.
 */
#include "groups/core/news/group_update_manager.h"

#include <map>
#include <span>
#include <utility>

#include "groups/common/log_prefix.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"
#include "runtime/os/random.h"

namespace kgx::core {
namespace {

using data::GroupUpdateItem;
using Type = data::GroupUpdateType;

constexpr char logName[] = "KGX::core::GroupUpdateManager";
// Trimming waits for 50 + 20 = 70 records, so that a full list isn't trimmed again for each new
// entry.
constexpr std::uint32_t maxRead = 50, slack = 20;
// 28 days are 2,419,200,000 ms, more than a 32-bit int holds, hence the 64-bit first factor.
constexpr std::uint64_t longestKept = std::uint64_t{28} * 86400 * 1000;

// Asked both on announcing and on marking as read, so that an entry which didn't raise the count
// can't lower it.
bool raisesMarks(const GroupUpdateItem& item) {
  return item.updateType != Type::SomebodyNewJoinsTheGroup;
}

// What the entry is about; its type allows one of these at most.
std::string referenceOf(const GroupUpdateItem& item) {
  return item.pictureUri.value_or(
      item.groupListUri.value_or(item.calendarAppointmentUri.value_or("")));
}

}  // namespace

GroupUpdateManager::GroupUpdateManager(Neighbours neighbours) : core_(neighbours) {}

// Two entries may come in the same millisecond, so a random number from 0 to 100 is appended and
// the key is drawn again while the group has a record under it. Keys are checked within one group
// only.
std::string GroupUpdateManager::prv_createUpdateKey(std::uint32_t groupId) const {
  std::string key;
  do {
    key = "Update-" + std::to_string(utils::nowMs()) +
          utils::toString(std::uniform_int_distribution(0, 100)(yul::random::generator()));
  } while (core_.db.hasRecord(groupId, tables::updates, key));
  return key;
}

// The resolver captures this, so it must not be called once the manager is gone.
GroupUpdateItem::NameResolver GroupUpdateManager::prv_nameResolver() const {
  return [this](std::uint32_t groupId, const Pin& member) {
    return core_.contacts.getContactNameFromPin(groupId, member);
  };
}

void GroupUpdateManager::sendUpdate(GroupUpdateItem item) {
  const std::uint64_t joinTime = core_.db.getSelfJoinTimeForGroup(item.groupId);
  // A time ahead of this device's clock is pulled back to now. This comes first, so that the join
  // test sees the time that gets stored.
  item.timestamp = std::min(item.timestamp, utils::nowMs());
  // With a join time of 0 nothing is stored. An entry from the very moment of joining still
  // passes.
  if (joinTime && item.timestamp >= joinTime) {
    item.updateId = prv_createUpdateKey(item.groupId);
    item.isUnread = true;
    item.nameResolver = prv_nameResolver();
    if (!core_.db.addUpdate(item.groupId, item)) {
      YUL_LOG(2) << logName << "::sendUpdate: failed to add update for group id=" << item.groupId;
      return;
    }
    prv_announce(item);
  }
  // Also reached by entries that were too old to store, but not after a failed write.
  prv_cleanUpdates(item.groupId);
}

// A group that ignores updates still raises the mark for groups, but leaves the count of updates
// alone; clearSplatUpdates skips such groups to match.
void GroupUpdateManager::prv_announce(const GroupUpdateItem& item) {
  const auto group = core_.db.readGroup(item.groupId);
  if (!group) return;
  core_.ui.sendList(ListKind::listAdd, item, group->uri());
  core_.ui.sendList(ListKind::listAdd, item, allGroups);
  core_.ui.sendList(ListKind::listChange, *group);
  if (!raisesMarks(item)) return;
  auto& marks = core_.notifications;
  if (!group->ignoreUpdatesForThisGroup()) {
    marks.addGlobalSplat(unread::updates, marks.getGlobalSplatCount(unread::updates) + 1);
  }
  marks.addGlobalSplat(unread::groups);
}

void GroupUpdateManager::prv_cleanUpdates(std::uint32_t groupId) {
  constexpr char operation[] = "::prv_cleanUpdates: ";
  if (core_.db.getUpdateCount(groupId) < maxRead + slack) return;
  Updates newest, all;
  const auto oldest = core_.db.getGroupUpdates(groupId, {.limit = maxRead}, newest);
  if (!oldest) {
    YUL_LOG(2) << logName << operation << "unable to get updates";
    return;
  }
  YUL_LOG(5) << logName << operation << "retrieved " << newest.size() << " updates.";
  // Read before the deletion, since the UI has to be told which entries went.
  core_.db.getGroupUpdates(groupId, {}, all);
  // The later of two times is the cutoff. If the read of 50 gives a time 10 days ago, that is
  // used; if it gives 40 days ago, the limit of 28 days wins.
  if (!core_.db.deleteExpiredRecords(groupId, tables::updates,
                                     std::max(*oldest, utils::certainNowMs() - longestKept))) {
    YUL_LOG(3) << logName << operation << "Unable to remove old updates from database";
    return;
  }
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(3) << logName << operation << "Unable to get Group for id=" << groupId;
    return;
  }
  // An entry that still has its record has survived, so what stays in the vector is what was
  // deleted.
  std::erase_if(all, [&](const auto& item) {
    return core_.db.hasRecord(groupId, tables::updates, item.updateId);
  });
  core_.ui.sendList(ListKind::listRemove, all, group->uri());
  core_.ui.sendList(ListKind::listRemove, all, allGroups);
}

// Also mends the times of those that lie in the future, since the clock was set back.
bool GroupUpdateManager::prv_setUpdateDisplayNames(Updates& items) {
  constexpr utils::LogPrefix at{logName, "::prv_setUpdateDisplayNames: "};
  const std::uint64_t now = utils::nowMs();
  // With 80 items, the last 30 keep their names and times as they were read. The span points into
  // the caller's vector, so changes land there.
  const auto newest = std::span(items).first(std::min<std::size_t>(items.size(), maxRead));
  std::map<Pin, std::string> names;
  std::size_t hits = 0;
  for (auto& item : newest) {
    std::string& name = names[item.contactPin];
    // Three entries from one named member make one miss and two hits. A name that wasn't found
    // stays empty in the map, so it is looked up again for the next entry.
    if (name.empty()) {
      name = core_.contacts.getContactNameFromPin(item.groupId, item.contactPin);
    } else {
      ++hits;
    }
    if (name.empty()) YUL_LOG(5) << at << "no name found for PIN=" << item.contactPin;
    item.contactName = name.empty() ? yul::pin::toUpper(item.contactPin.text()) : name;
    if (item.timestamp <= now) continue;
    item.timestamp = now;
    if (!core_.db.updateGroupUpdateItem(item.groupId, item))
      return at.fail("Failed to update record in database");
  }
  YUL_LOG(6) << at << "retrieved " << items.size() << " updates, " << hits << " hits, "
             << newest.size() - hits << " misses";
  return true;
}

// Fills in no display name, unlike getUpdates; the entry is handed the resolver instead.
std::optional<GroupUpdateItem> GroupUpdateManager::getUpdate(std::uint32_t groupId,
                                                             const std::string& updateId) {
  const auto record = core_.db.getRecord(groupId, tables::updates, updateId);
  if (!record) YUL_LOG(2) << logName << "::getUpdate: unable to find update record";
  if (!record || !record->bytes()) return {};
  return GroupUpdateItem::fromByteVector(groupId, prv_nameResolver(), *record->bytes(), updateId);
}

bool GroupUpdateManager::getUpdates(std::uint32_t groupId, Updates& items,
                                    database::SharedDatabase::Range range) {
  range.limit = range.limit.value_or(maxRead);
  if (!core_.db.getGroupUpdates(groupId, range, items)) {
    YUL_LOG(2) << logName << "::getUpdates: unable to get updates";
    return false;
  }
  YUL_LOG(6) << logName << "::getUpdates: retrieved " << items.size() << " updates.";
  // False may also mean that a mended time could not be stored; items is filled by then.
  return prv_setUpdateDisplayNames(items);
}

bool GroupUpdateManager::getUpdates(std::uint32_t groupId,
                                    const std::vector<std::string>& updateIds, Updates& items) {
  if (!core_.db.getGroupUpdatesById(groupId, updateIds, items)) {
    YUL_LOG(2) << logName << "::getUpdates: unable to get updates by id";
    return false;
  }
  YUL_LOG(5) << logName << "::getUpdates: retrieved " << items.size() << " updates by id.";
  return prv_setUpdateDisplayNames(items);
}

bool GroupUpdateManager::clearSplatUpdates(const std::optional<std::string>& groupUri,
                                           const std::optional<std::string>& updateId) {
  constexpr utils::LogPrefix at{logName, "::clearSplatUpdates: "};
  std::vector<data::Group> groups;
  if (groupUri) {
    const auto group = core_.db.getGroupByUri(*groupUri);
    if (!group) return at.fail("failed to find group - ", *groupUri);
    if (group->ignoreUpdatesForThisGroup())
      return at.fail("ignoring updates for group - ", *groupUri);
    groups.push_back(*group);
  } else if (!core_.db.readGroups(groups)) {
    return at.fail("failed to look up groups");
  }

  std::uint32_t total = 0;
  bool found = false, isStored = true;
  for (const auto& group : groups) {
    // One update id stands for one entry, so the search ends with the first group that has it.
    if (found || group.ignoreUpdatesForThisGroup()) continue;
    Updates items;
    if (!updateId) {
      getUpdates(group.id(), items);
    } else if (auto item = getUpdate(group.id(), *updateId)) {
      items.push_back(std::move(*item));
      found = true;
    }
    for (auto& item : items) {
      // Entries already read are skipped, which keeps a second call from lowering the count again.
      if (!std::exchange(item.isUnread, false)) continue;
      if (!core_.db.updateGroupUpdateItem(group.id(), item)) {
        isStored = at.fail("failed to update record in database");
        continue;
      }
      core_.ui.sendList(ListKind::listChange, item, group.uri());
      core_.ui.sendList(ListKind::listChange, item, allGroups);
      if (raisesMarks(item))
        total += core_.db.setUnseenUpdatesContributor(group.id(), referenceOf(item), false);
    }
  }
  if (updateId && !found) return at.fail("failed to find update - ", *updateId);
  // Only a full run without failed writes may drop the whole mark, which also clears the
  // contributor flags. Otherwise some entries may still be unread, and just the total collected
  // here is taken off.
  groupUri || updateId || !isStored
      ? core_.notifications.decrementGlobalSplatCount(unread::updates, total)
      : core_.notifications.removeGlobalSplat(unread::updates);
  return isStored;
}

}  // namespace kgx::core
