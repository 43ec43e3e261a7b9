#include "groups/core/tasks/task_items.h"

#include <algorithm>

#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/tasks/task_lists.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::TaskStatus;
using sync::OpType;
using Event = metrics::Emitter::Event;
using Item = data::GroupTaskItem;

constexpr auto& logName = TaskManager::logName;
constexpr auto toAll = sync::GroupSyncSender::To::AllMembers;

bool failed(int level, const char* text) {
  YUL_LOG(level) << logName << text;
  return false;
}

}  // namespace

// Reading

Item TaskItems::makeItem(const List& list, std::string itemId) const {
  return {&core_.contacts, &core_.db, list.groupId, list.uri(), std::move(itemId)};
}

std::optional<Item> TaskItems::getTaskItem(const Uri& uri, const std::string& itemId) const {
  if (const auto list = owner_.lists->getGroupTaskListByUri(uri.text()))
    return getTaskItem(*list, itemId);
  YUL_LOG(2) << logName << "::getTaskItem - can't find task list with uri";
  return {};
}

std::optional<Item> TaskItems::getTaskItem(const List& list, const std::string& itemId) const {
  const auto record = core_.db.getRecord(list.groupId, list.itemsTable(), itemId);
  if (!record) {
    YUL_LOG(2) << logName << "::getTaskItem - can't get record";
    return {};
  }
  Item item = makeItem(list, itemId);
  if (!item.fromRecord(*record)) return {};
  return item;
}

std::optional<TaskItems::Found> TaskItems::prv_find(const Uri& uri, const std::string& itemId,
                                                    const char* operation,
                                                    const char* lostList) const {
  auto list = owner_.lists->getGroupTaskListByUri(uri.text());
  auto item = list ? getTaskItem(*list, itemId) : std::nullopt;
  if (item) return Found{std::move(*list), std::move(*item)};
  YUL_LOG(2) << logName << operation << " - " << (list ? "Couldn't get item" : lostList);
  return {};
}

bool TaskItems::listGroupTaskItems(const List& list, std::vector<Item>& items,
                                   const std::vector<std::string>& ids) const {
  const auto table = core_.db.getTable(list.groupId, list.itemsTable());
  if (!table) {
    YUL_LOG(6) << logName << "::listGroupTaskItems: Cannot find taskList table";
    return false;
  }
  for (const auto* record : table->getRecords(ids)) {
    if (Item item = makeItem(list, record->key); item.fromRecord(*record))
      items.push_back(std::move(item));
  }
  YUL_LOG(6) << logName << "::listGroupTaskItems: Found " << items.size() << " messages";
  return true;
}

// The user's changes

bool TaskItems::prv_createTaskItem(const Uri& uri, const Item::Content& content,
                                   const Request& request) {
  const auto list = owner_.lists->getGroupTaskListByUri(uri.text());
  if (!list) return failed(3, "::prv_createTaskItem - Cannot find task list");
  const std::string table = list->itemsTable();
  const auto idAt = [this](auto time) {
    return std::to_string(time) + '/' + core_.profile.pin.text();
  };
  std::uint64_t time = utils::nowMs();
  while (core_.db.hasRecord(list->groupId, table, idAt(time))) ++time;
  Item item = makeItem(*list, idAt(time));
  item.content = content;
  item.lastUpdated = time;
  if (!core_.syncSender.processRecord(list->groupId, table, item.toRecord(), OpType::Update, toAll))
    return failed(3, "::prv_createTaskItem - Couldn't create item.");
  report(Event::ListItemCreate, core_.profile.pin, *list, item);
  send(ListKind::listAdd, *list, item, request);
  return true;
}

bool TaskItems::handleAddTaskItemRequest(const Uri& uri, const Item::Content& content,
                                         const Request& request) {
  return prv_createTaskItem(uri, content, request) ||
         failed(2, "::handleAddTaskItemRequest - Cannot find create item");
}

bool TaskItems::handleCopyTaskItemRequest(const Uri& from, const std::string& itemId, const Uri& to,
                                          const Request& request) {
  const auto item = getTaskItem(from, itemId);
  if (!item) return failed(2, "::handleCopyTaskItemRequest - Couldn't get item");
  return prv_createTaskItem(to, item->content, request) ||
         failed(2, "::handleCopyTaskItemRequest - Couldn't create item");
}

bool TaskItems::handleMoveTaskItemRequest(const Uri& from, const std::string& itemId, const Uri& to,
                                          const Request& request) {
  const auto found = prv_find(from, itemId, "::handleMoveTaskItemRequest", "Couldn't get list");
  if (!found) return false;
  if (!prv_createTaskItem(to, found->item.content, request))
    return failed(2, "::handleMoveTaskItemRequest - Couldn't create item");
  return prv_deleteTaskItem(*found, request);
}

bool TaskItems::handleEditTaskItemRequest(const Uri& uri, const std::string& itemId,
                                          const Item::Changes& changes, const Request& request) {
  const auto found =
      prv_find(uri, itemId, "::handleEditTaskItemRequest", "can't find task list with uri");
  if (!found) return false;
  const auto& [list, item] = *found;
  if (core_.db.getNotification(item.uri(), list.groupId)) {
    if (const auto group = core_.db.readGroup(list.groupId))
      core_.notifications.removeListItemSplat(*group, list, itemId);
  }
  return prv_editTaskItem(*found, changes, request);
}

bool TaskItems::handleDeleteTaskItemRequest(const Uri& uri, const std::string& itemId, bool remove,
                                            const Request& request) {
  const auto found =
      prv_find(uri, itemId, "::handleDeleteTaskItemRequest", "unable to find task list");
  if (!found) return false;
  if (!remove) return prv_editTaskItem(*found, {.deleted = true}, request);
  report(Event::ListItemDelete, core_.profile.pin, found->list, found->item);
  return prv_deleteTaskItem(*found, request);
}

bool TaskItems::handleRestoreTaskItemRequest(const Uri& uri, const std::string& itemId,
                                             const Request& request) {
  auto list = owner_.lists->getGroupTaskListByUri(uri.text());
  if (!list) return failed(2, "TaskManager::handleRestoreTaskItemRequest - can't find task list");
  auto item = getTaskItem(*list, itemId);
  if (!item) return failed(2, "::handleRestoreTaskItemRequest - Couldn't get item");
  return prv_editTaskItem({std::move(*list), std::move(*item)}, {.deleted = false}, request);
}

bool TaskItems::prv_editTaskItem(Found found, const Item::Changes& changes,
                                 const Request& request) {
  auto& [list, item] = found;
  if (!item.applyChanges(changes)) return true;
  // The members only take what is newer than theirs, whatever this device's clock says.
  item.lastUpdated = std::max(utils::nowMs(), item.lastUpdated + 1);
  item.lastEditor = core_.profile.pin;
  if (!core_.syncSender.processRecord(list.groupId, list.itemsTable(), item.toRecord(),
                                      OpType::Update, toAll)) {
    return failed(3, "::prv_editTaskItem - Couldn't edit item.");
  }
  const bool isCompletion = item.content.status == TaskStatus::Completed &&
                            item.content.previousStatus != TaskStatus::Completed;
  report(isCompletion ? Event::ListItemMarkComplete : Event::ListItemUpdate, core_.profile.pin,
         list, item);
  send(ListKind::listChange, list, item, request);
  return true;
}

bool TaskItems::prv_deleteTaskItem(const Found& found, const Request& request) {
  const auto& [list, item] = found;
  const bool wasLatest = list.latestItem().id == item.itemId;
  if (!core_.syncSender.processRecord(list.groupId, list.itemsTable(),
                                      database::Record(item.itemId), OpType::Delete, toAll)) {
    return failed(3, "::prv_deleteTaskItem - Couldn't delete item.");
  }
  if (wasLatest) owner_.lists->send(ListKind::listChange, list);
  core_.ui.sendList(ListKind::listRemove, item, item.listUri, request);
  return true;
}

// Telling

// As it was stored: with its last editor, and members by the URIs that they have here.
void TaskItems::send(ListKind kind, const List& list, const Item& item,
                     const Request& request) const {
  core_.ui.sendList(kind, getTaskItem(list, item.itemId).value_or(item), item.listUri, request);
  owner_.lists->send(ListKind::listChange, list);
}

void TaskItems::report(Event event, const Pin& member, const List& list, const Item& item) const {
  core_.emitter.listItemEvent(event, member.text(), list.groupId, owner_.lists->isProtected(list),
                              list.name, item.content.name, item.itemId, item.content.category,
                              item.content.assignedToString);
}

}  // namespace kgx::core
