#include "groups/core/tasks/incoming_tasks.h"

#include "groups/common/errors.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/tasks/task_items.h"
#include "groups/core/tasks/task_lists.h"
#include "groups/core/ui/removed_element.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/receiving/received_record.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::GroupTaskListComment;
using data::GroupUpdateType;
using data::TaskStatus;
using sync::RecordOperation;
using Event = metrics::Emitter::Event;
using Item = data::GroupTaskItem;
using List = data::GroupTaskList;

constexpr auto& logName = TaskManager::logName;
constexpr char ofComments[] = "::handleIncomingTaskListCommentMessage: ";

std::string listNameFromTableName(const std::string& table) {
  for (const std::string_view prefix :
       {tables::lists, tables::listComments, tables::listsMetadata}) {
    if (table.starts_with(prefix)) return table.substr(prefix.size());
  }
  return table;
}

// For the list of updates, and for the records.
std::pair<GroupUpdateType::type, Event> whatHappened(const Item& item, bool isNew) {
  if (item.content.deleted) return {GroupUpdateType::ListItemDeleted, Event::ListItemDelete};
  if (isNew) return {GroupUpdateType::ListItemNew, Event::ListItemCreate};
  if (item.content.status == TaskStatus::Completed)
    return {GroupUpdateType::ListItemCompleted, Event::ListItemMarkComplete};
  return {GroupUpdateType::ListItemChange, Event::ListItemUpdate};
}

}  // namespace

bool IncomingTasks::handleIncomingCreateTaskListMessage(const Pin& author, const std::string& table,
                                                        std::uint32_t groupId) {
  const auto list = owner_.lists->getGroupTaskList(groupId, listNameFromTableName(table));
  if (!list) return false;
  owner_.lists->report(Event::ListCreate, author, *list);
  owner_.lists->send(ListKind::listAdd, *list);
  database::SharedDatabase::Records early;  // others may have spoken of it before it came
  core_.db.getRecordsInRange(groupId, list->commentsTable(), {.oldestFirst = true}, early);
  for (auto& comment : early) {
    prv_handleNewComment(*list, {.groupId = groupId, .record = std::move(comment)});
  }
  return true;
}

bool IncomingTasks::handleIncomingDeleteTaskListMessage(const sync::ReceivedRecord& in) {
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) return false;
  const auto list = owner_.lists->getGroupTaskList(in.groupId, listNameFromTableName(in.table));
  if (list) {
    core_.notifications.removeListSplat(*group, *list);
    core_.notifications.removeListCommentSplat(*group, *list);
  } else {
    // If the mark stayed, it would be passed on, and delete a later list of this name.
    core_.db.deleteGroupTable(in.groupId, in.table);
  }
  if (!list || !owner_.lists->deleteGroupTaskList(*list)) {
    YUL_LOG(2) << logName
               << "::handleIncomingDeleteTaskListMessage - unable to remove task list locally";
    return false;
  }
  core_.ui.sendEmptyList(GroupTaskListComment::listType, list->uri());
  owner_.lists->report(Event::ListDelete, in.record.pinAuthor, *list);
  return true;
}

bool IncomingTasks::handleIncomingTaskItemMessage(const sync::ReceivedRecord& in) {
  const auto& record = in.record;
  const auto group = core_.db.readGroup(in.groupId);
  const auto list = owner_.lists->getGroupTaskList(in.groupId, listNameFromTableName(in.table));
  if (!group || !list) return false;
  if (in.operation == RecordOperation::Deleted) {
    core_.notifications.removeListItemSplat(*group, *list, record.key);
    if (record.time > list->latestItem().time) owner_.lists->send(ListKind::listChange, *list);
    core_.ui.sendList(ListKind::listRemove, owner_.items->makeItem(*list, record.key), list->uri());
    return true;
  }
  if (in.tableCreated) handleIncomingCreateTaskListMessage(record.pinAuthor, in.table, in.groupId);
  auto item = owner_.items->getTaskItem(*list, record.key);
  if (!item) {
    YUL_LOG(2) << logName << "::handleIncomingTaskItemMessage(): Couldn't get task list item.";
    return false;
  }
  const bool isNew = in.operation == RecordOperation::Created;
  prv_repairCompleter(*list, *item, isNew);

  const auto [updateType, event] = whatHappened(*item, isNew);
  owner_.items->report(event, record.pinAuthor, *list, *item);
  if (item->content.deleted) {
    core_.notifications.removeListItemSplat(*group, *list, record.key);
  } else {
    core_.notifications.addListItemSplat(*group, item->uri(), item->listUri, record.time);
  }
  owner_.items->send(isNew ? ListKind::listAdd : ListKind::listChange, *list, *item);
  const auto sender = isNew ? core_.contacts.getContactURI(in.groupId, record)
                            : core_.contacts.getContactURI(in.groupId, record.pinAuthor);
  core_.updates.sendUpdate({.groupId = in.groupId,
                            .timestamp = record.time,
                            .updateType = updateType,
                            .contactUri = sender.text(),
                            .contactPin = record.pinAuthor,
                            .itemId = record.key,
                            .groupListUri = item->listUri,
                            .name = list->name,
                            .itemName = item->content.name});
  return true;
}

// Some programs leave it out of an item that is born completed, or in one that is so no more. Only
// this device's copy is changed, and stays its author's.
void IncomingTasks::prv_repairCompleter(const List& list, Item& item, bool isNew) {
  constexpr char operation[] = "::handleIncomingTaskItemMessage - ";
  const bool isCompleted = item.content.status == TaskStatus::Completed;
  const bool hasCompleter = item.content.completedBy.type();
  if (isNew ? !isCompleted || hasCompleter : isCompleted || !hasCompleter) return;
  YUL_LOG(7) << logName << operation << (isNew ? "Setting" : "Clearing")
             << " local completedByUri for " << item.uri();
  item.applyChanges({.completedBy = isNew ? item.content.creator : utils::Uri()});
  auto stored = core_.db.getRecord(list.groupId, list.itemsTable(), item.itemId);
  if (stored) stored->setBytes(*item.toRecord().bytes());
  if (stored && core_.db.updateRecord(list.groupId, list.itemsTable(), *stored)) return;
  YUL_LOG(3) << logName << operation << "Couldn't " << (isNew ? "set" : "clear")
             << " completer URI for new task item";
  YUL_LOG(6) << logName << operation << "uri: " << item.uri();
}

bool IncomingTasks::handleIncomingTaskListCommentMessage(const sync::ReceivedRecord& in) {
  const auto list = owner_.lists->getGroupTaskList(in.groupId, listNameFromTableName(in.table));
  if (!list) {
    YUL_LOG(2) << logName << ofComments
               << "Unable to find group task list for groupId=" << in.groupId;
    return false;
  }
  if (in.operation == RecordOperation::Created) return prv_handleNewComment(*list, in);
  if (in.operation != RecordOperation::Deleted) {
    YUL_LOG(2) << logName << ofComments
               << " Received unsupported record operation type for GroupTaskListComment."
               << " groupId=" << in.groupId << " record=" << in.record;
    return false;
  }
  // Comments only go all together, with their list.
  if (!owner_.lists->deleteCommentTables(*list)) {
    YUL_LOG(2) << logName << ofComments
               << "Unable to delete meta data tables for groupId=" << in.groupId;
    return false;
  }
  core_.ui.sendList(ListKind::listRemove,
                    data::RemovedElement<GroupTaskListComment>{"messageId", in.record.key},
                    list->uri());
  return true;
}

bool IncomingTasks::prv_handleNewComment(const List& list, const sync::ReceivedRecord& in) try {
  const auto& record = in.record;
  const auto comment = GroupTaskListComment::fromRecord(
      core_.contacts.getContactURI(in.groupId, record).text(), record);
  YUL_LOG(5) << logName << ofComments << " Assembled GroupTaskListComment from received record."
             << " groupId=" << in.groupId << " and record=" << record
             << ". Handing it off to ResponseManager.";
  const auto group = core_.db.readGroup(in.groupId);
  if (group && core_.notifications.addListCommentSplat(*group, list.uri(), record.time))
    owner_.lists->send(ListKind::listChange, list);
  core_.updates.sendUpdate(
      {.groupId = in.groupId,
       .timestamp = record.time,
       .updateType = GroupUpdateType::ListCommentPost,
       .contactUri = core_.contacts.getContactURI(in.groupId, record.pinAuthor).text(),
       .contactPin = record.pinAuthor,
       .messageId = comment.id,
       .groupListUri = list.uri(),
       .name = list.name});
  owner_.lists->report(Event::ListComment, record.pinAuthor, list, &comment);
  core_.ui.sendList(ListKind::listAdd, comment, list.uri());
  return true;
} catch (const utils::data_error&) {
  YUL_LOG(2) << logName << ofComments << " Problem extracting GroupTaskListComment from Record."
             << " groupId=" << in.groupId << " and record=" << in.record;
  return false;
}

}  // namespace kgx::core
