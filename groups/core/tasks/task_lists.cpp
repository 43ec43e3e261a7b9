#include "groups/core/tasks/task_lists.h"

#include <algorithm>

#include "groups/common/errors.h"
#include "groups/common/log_prefix.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/tasks/group_task_item.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/uri.h"

namespace kgx::core {

namespace {

using data::GroupTaskListComment;
using Event = metrics::Emitter::Event;
using List = data::GroupTaskList;
using To = sync::GroupSyncSender::To;

constexpr auto& logName = TaskManager::logName;

}  // namespace

// Finding

std::optional<List> TaskLists::getGroupTaskList(std::uint32_t groupId, std::string name) const {
  List list{&core_.db, groupId, std::move(name)};
  if (core_.db.tableExists(groupId, list.itemsTable())) return list;
  YUL_LOG(2) << logName
             << "::getGroupTaskList - Unable to get task list table for groupId=" << groupId;
  return {};
}

std::optional<List> TaskLists::getGroupTaskListByUri(const std::string& uri) const {
  static const std::size_t start = utils::Uri(utils::Uri::Type::GroupList, "").text().size();
  if (uri.size() < start) {
    YUL_LOG(3) << logName << "::getGroupTaskListByUri - "
               << "exception in parsing the list uri:"
               << "it is too short";
  }
  const auto dash = uri.find('-', start);
  if (dash == uri.npos) return {};
  std::string name;
  yul::string::uri::decode(name, uri, dash + 1);
  return getGroupTaskList(utils::toNumberOr<std::uint32_t>(uri.substr(start, dash - start), 0),
                          name);
}

bool TaskLists::readGroupTaskLists(std::uint32_t groupId, std::vector<List>& lists,
                                   const std::vector<std::string>& uris) const {
  database::SharedDatabase::TableNames found;
  if (!core_.db.findTablesLike(groupId, tables::lists, found) || !core_.db.readGroup(groupId))
    return false;
  for (const auto& [table, id] : found) {
    if (!table.starts_with(tables::lists)) continue;  // the database ignores case
    List list{&core_.db, groupId, table.substr(sizeof tables::lists - 1)};
    if (uris.empty() || std::ranges::count(uris, list.uri())) lists.push_back(std::move(list));
  }
  return true;
}

// Creating and deleting

std::optional<List> TaskLists::createGroupTaskList(std::uint32_t groupId, std::string name) {
  List list{&core_.db, groupId, std::move(name)};
  if (core_.syncSender.createTable(groupId, list.itemsTable(), To::AllMembers)) return list;
  YUL_LOG(2) << logName << "::createGroupTaskList: could not create group task list with"
             << " groupId=" << groupId;
  return {};
}

bool TaskLists::handleStartTaskList(const utils::Uri& group, const std::string& name,
                                    const Request& request) {
  const auto list = createGroupTaskList(group.getNumber(), name);
  if (!list) {
    YUL_LOG(2) << logName << "TaskManager::handleStartTaskList - failed to create GroupTaskList";
    return false;
  }
  report(Event::ListCreate, core_.profile.pin, *list);
  send(ListKind::listAdd, *list, request);
  return true;
}

bool TaskLists::handleDeleteTaskListRequest(const utils::Uri& uri, const Request& request) {
  const auto list = getGroupTaskListByUri(uri.text());
  if (!list) return false;
  if (prv_deleteTaskListComments(*list)) {
    core_.ui.sendEmptyList(GroupTaskListComment::listType, list->uri(), request);
  } else {
    YUL_LOG(2) << logName
               << "::handleDeleteTaskListRequest: Error - Unable to delete list comments "
               << "for List";
  }
  if (!core_.syncSender.processRecord(list->groupId, tables::metadataOf(list->itemsTable()),
                                      {keys::epoch, utils::toString(utils::nowMs())},
                                      sync::OpType::Update, To::AllMembers) ||
      !deleteGroupTaskList(*list)) {
    YUL_LOG(2) << logName << ": Failed to delete groupTaskList";
    return false;
  }
  report(Event::ListDelete, core_.profile.pin, *list);
  return true;
}

bool TaskLists::deleteGroupTaskList(const List& list) {
  const auto failed = [&](const char* what) {
    YUL_LOG(2) << logName << "::deleteGroupTaskList: unable to delete task list " << what
               << " groupId=" << list.groupId;
    return false;
  };
  {
    yul::db::Transaction transaction(core_.db.database(), true);
    if (!core_.db.deleteGroupTable(list.groupId, list.itemsTable())) return failed("for");
    if (!core_.db.deleteGroupTable(list.groupId, tables::metadataOf(list.itemsTable())))
      return failed("metadata");
    transaction.commit();
  }
  core_.ui.sendEmptyList(data::GroupTaskItem::listType, list.uri());
  send(ListKind::listRemove, list);
  return true;
}

// Comments

bool TaskLists::listTaskListComments(const List& list,
                                     const std::optional<std::vector<std::string>>& ids,
                                     Comments& comments) const {
  constexpr char operation[] = "::getTaskListComments: ";
  database::SharedDatabase::Records records;
  const std::string table = list.commentsTable();
  if (!(ids ? core_.db.getRecords(list.groupId, table, *ids, records)
            : core_.db.getRecordsInRange(list.groupId, table, {.oldestFirst = true}, records))) {
    return false;
  }
  for (const auto& record : records) {
    try {
      comments.push_back(GroupTaskListComment::fromRecord(
          core_.contacts.getContactURI(list.groupId, record).text(), record));
    } catch (const utils::data_error& error) {
      YUL_LOG(2) << logName << operation
                 << "Error extracting task list comment from database record: " << error.what();
    }
  }
  YUL_LOG(5) << logName << operation << "Found " << comments.size() << " comments for list "
             << list.uri();
  return true;
}

bool TaskLists::handleDiscussTaskListRequest(const utils::Uri& uri, std::string message,
                                             const Request& request) {
  constexpr utils::LogPrefix at{logName, "::handleDiscussTaskListRequest: "};
  constexpr char blanks[] = " \t\n\v\f\r";
  message.erase(message.find_last_not_of(blanks) + 1).erase(0, message.find_first_not_of(blanks));
  if (message.empty())
    return at.fail("Received empty message string for groupListDiscuss. Ignoring...");
  const auto list = getGroupTaskListByUri(uri.text());
  if (!list)
    return at.fail("Unable to find task list.", "Cannot process groupListDiscuss message.");

  const Profile& user = core_.profile;
  const std::string table = list->commentsTable();
  std::uint64_t time = utils::nowMs();
  while (core_.db.hasRecord(list->groupId, table, keys::message(time, user.pin))) ++time;
  const GroupTaskListComment comment{keys::message(time, user.pin), time, user.uri.text(), message};
  if (!core_.syncSender.processRecord(list->groupId, table, comment.toRecord(),
                                      sync::OpType::Update, To::AllMembers)) {
    return at.fail("Unable to persist and send list comment for list");
  }
  report(Event::ListComment, user.pin, *list, &comment);
  core_.ui.sendList(ListKind::listAdd, comment, uri.text(), request);
  return true;
}

bool TaskLists::prv_deleteTaskListComments(const List& list) {
  constexpr char operation[] = "::prv_deleteTaskListComments: ";
  const auto table = core_.db.getTable(list.groupId, list.commentsTable());
  if (!table) {
    YUL_LOG(5) << logName << operation << "Cannot find task list comments table"
               << " with groupId=" << list.groupId << ". No comments to delete.";
    return true;
  }
  try {
    auto queue = core_.syncSender.createSyncQueue(list.groupId);
    for (auto& key : table->getKeys()) queue.addKey(table->name(), std::move(key));
    queue.addAllMembers();
    queue.process();
    if (deleteCommentTables(list)) return true;
    YUL_LOG(5) << logName << operation
               << "Failed to delete mete data tables for groupId=" << list.groupId;
  } catch (const yul::db::db_error& error) {
    YUL_LOG(5) << logName << operation << "Failed to delete: " << error.what();
  } catch (const sync::exception&) {
  }
  return false;
}

bool TaskLists::deleteCommentTables(const List& list) {
  yul::db::Transaction transaction(core_.db.database(), true);
  for (const auto& table : {list.commentsTable(), tables::metadataOf(list.commentsTable())}) {
    if (!core_.db.deleteGroupTable(list.groupId, table)) return false;
  }
  transaction.commit();
  return true;
}

// Telling

void TaskLists::send(ListKind kind, const List& list, const Request& request) const {
  core_.ui.sendList(kind, list, data::Group::makeUri(list.groupId), request);
}

void TaskLists::report(Event event, const Pin& member, const List& list,
                       const GroupTaskListComment* comment) const {
  core_.emitter.listEvent(event, member.text(), list.groupId, isProtected(list), list.name,
                          comment ? std::optional(comment->id) : std::nullopt,
                          comment ? std::optional(comment->message) : std::nullopt);
}

bool TaskLists::isProtected(const List& list) const {
  const auto group = core_.db.readGroup(list.groupId);
  return group && group->isProtected();
}

}  // namespace kgx::core
