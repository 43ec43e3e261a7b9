#include "groups/core/tasks/task_lists.h"

#include "groups/core/requests/lists/lists.h"
#include "groups/core/tasks/task_items.h"
#include "runtime/log/log.h"

namespace kgx::core::lists {

namespace {

using Keys = std::vector<std::string>;

bool readLists(const ListRequest& in, const Keys& uris, std::vector<data::GroupTaskList>& out) {
  constexpr char logName[] = "KGX::data::GroupTaskList";
  if (!in.id) {
    YUL_LOG(2) << logName << ": No listId found in listContext; cannot load group tasks ";
    return false;
  }
  if (const auto groupId = data::Group::getGroupIdFromUri(*in.id))
    return in.core.tasks.lists->readGroupTaskLists(groupId, out, uris);
  YUL_LOG(3) << logName << ": no groupId with groupUri=" << *in.id;
  return false;
}

// Whose items or comments are asked for.
std::optional<data::GroupTaskList> listOf(const ListRequest& in) {
  if (in.id) return in.core.tasks.lists->getGroupTaskListByUri(*in.id);
  YUL_LOG(2) << TaskManager::logName << ": No listId found in listContext.";
  return {};
}

bool readComments(const ListRequest& in, const std::optional<Keys>& ids,
                  std::vector<data::GroupTaskListComment>& out) {
  const auto list = listOf(in);
  if (list) in.core.tasks.lists->listTaskListComments(*list, ids, out);
  return list.has_value();
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskList>& out) {
  return readLists(in, {}, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskList>& out) {
  return readLists(in, in.keys("uri"), out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskItem>& out) {
  const auto list = listOf(in);
  return list && in.core.tasks.items->listGroupTaskItems(*list, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskItem>& out) {
  const auto list = listOf(in);
  return list && in.core.tasks.items->listGroupTaskItems(*list, out, in.keys("itemId"));
}

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskListComment>& out) {
  return readComments(in, {}, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskListComment>& out) {
  return readComments(in, in.keys("messageId"), out);
}

}  // namespace kgx::core::lists
