#include "groups/core/tasks/task_lists.h"

#include "groups/common/log_prefix.h"
#include "groups/core/requests/lists/lists.h"
#include "groups/core/tasks/task_items.h"
#include "runtime/log/log.h"

namespace kgx::core::lists {

namespace {

using Keys = std::vector<std::string>;

constexpr char ofLists[] = "KGX::data::GroupTaskList";
constexpr char ofItems[] = "KGX::data::GroupTaskItem";
constexpr char ofComments[] = "KGX::data::GroupTaskListComment";

// What a reader says in the log: before the group's id, and when the request names no list of its.
struct Lines {
  const char* found;
  const char* noId;
  const char* badId = nullptr;
  const char* noDash = nullptr;
};

bool readLists(const ListRequest& in, const Keys& uris, std::vector<data::GroupTaskList>& out,
               const Lines& lines) {
  if (!in.id) return utils::LogPrefix{ofLists, lines.noId}.fail();
  const auto groupId = data::Group::getGroupIdFromUri(*in.id);
  if (!groupId) {
    YUL_LOG(3) << ofLists << lines.found << "no groupId with groupUri=" << *in.id;
    return false;
  }
  YUL_LOG(6) << ofLists << lines.found << "groupId=" << groupId;
  return in.core.tasks.lists->readGroupTaskLists(groupId, out, uris);
}

bool readItems(const ListRequest& in, const Keys& ids, std::vector<data::GroupTaskItem>& out,
               const Lines& lines) {
  const char* fault = !in.id                                      ? lines.noId
                      : !in.id->starts_with("kgxpim://groupList") ? lines.badId
                      : in.id->find('-') == in.id->npos           ? lines.noDash
                                                                  : nullptr;
  if (fault) return utils::LogPrefix{ofItems, fault}.fail();
  const auto list = in.core.tasks.lists->getGroupTaskListByUri(*in.id);
  if (!list) return false;
  YUL_LOG(6) << ofItems << lines.found << "groupId=" << list->groupId;
  return in.core.tasks.items->listGroupTaskItems(*list, out, ids);
}

bool readComments(const ListRequest& in, const std::optional<Keys>& ids,
                  std::vector<data::GroupTaskListComment>& out, const Lines& lines) {
  const auto list = in.id ? in.core.tasks.lists->getGroupTaskListByUri(*in.id) : std::nullopt;
  if (!list) return utils::LogPrefix{ofComments, in.id ? lines.badId : lines.noId}.fail();
  YUL_LOG(6) << ofComments << lines.found << "groupId=" << list->groupId << '-' << list->name;
  return in.core.tasks.lists->listTaskListComments(*list, ids, out);
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskList>& out) {
  return readLists(
      in, {}, out,
      {.found = "::loadAll() ",
       .noId = "::loadAll(): No listId found in listContext; cannot load group tasks "});
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskList>& out) {
  return readLists(
      in, in.keys("uri"), out,
      {.found = "::elements() ",
       .noId = "::elements: no listId found in listContext; cannot load group tasks "});
}

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskItem>& out) {
  return readItems(in, {}, out,
                   {.found = "::loadAll() ",
                    .noId = "::loadAll(): No listId; cannot load group messages",
                    .badId = "::loadAll(): invalid groupListUri",
                    .noDash = "::loadAll(): No '-' in groupListUri"});
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskItem>& out) {
  return readItems(in, in.keys("itemId"), out,
                   {.found = "::elements: ",
                    .noId = "::elements: no listId; cannot load group messages",
                    .badId = "::elements: invalid groupListUri ",
                    .noDash = "::elements: no '-' in groupListUri"});
}

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskListComment>& out) {
  return readComments(
      in, {}, out,
      {.found = "::loadAll() ",
       .noId = "::loadAll(): No listId found in listContext. Cannot load group list comments.",
       .badId = "::loadAll(): Error: Unable to find task list from uri"});
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskListComment>& out) {
  return readComments(
      in, in.keys("messageId"), out,
      {.found = "::elements: ",
       .noId = "::elements: no listId found in listContext. Cannot load group list comments.",
       .badId = "::elements: unable to find task list from uri"});
}

}  // namespace kgx::core::lists
