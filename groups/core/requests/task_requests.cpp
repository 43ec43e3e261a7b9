#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/requests/handlers.h"
#include "groups/core/tasks/task_items.h"
#include "groups/core/tasks/task_lists.h"

namespace kgx::core::requests {

namespace {

using Item = data::GroupTaskItem;

// What the text of an optional member stands for.
template <class Convert>
auto converted(const HandleRequest& in, const char* key, Convert convert) {
  const auto text = in.body.getOptionalString(key);
  return text ? std::optional(convert(*text)) : std::nullopt;
}

template <class Convert>
auto namedIfAny(const HandleRequest& in, const char* key, Convert convert) {
  return in.body.getOptionalString(key) ? std::optional(in.named(key, convert)) : std::nullopt;
}

}  // namespace

bool groupListStartNew(const HandleRequest& in) {
  return in.core.tasks.lists->handleStartTaskList(in.uri("groupUri"), in.written("name"),
                                                  in.request);
}

bool groupListDelete(const HandleRequest& in) {
  return in.core.tasks.lists->handleDeleteTaskListRequest(in.uri("groupListUri"), in.request);
}

bool groupListDiscuss(const HandleRequest& in) {
  return in.core.tasks.lists->handleDiscussTaskListRequest(in.uri("groupListUri"),
                                                           in.written("message"), in.request);
}

bool groupListItemCreateNew(const HandleRequest& in) {
  const auto text = [&](const char* key) { return in.ifWritten(key).value_or(""); };
  return in.core.tasks.items->handleAddTaskItemRequest(
      in.uri("groupListUri"),
      {.creator = in.core.profile.uri,
       .status = in.named("status", Item::statusFromName),
       .priority = in.named("priority", Item::priorityFromName),
       .name = in.written("itemName"),
       .category = text("category"),
       .assignedToContact =
           in.body.getOptional<utils::Uri>("assignedToContactUri").value_or(utils::Uri()),
       .assignedToString = text("assignedToString"),
       .makeHighPriority = namedIfAny(in, "makeHighPriority", Item::makeHighPriorityFromName)
                               .value_or(data::MakeHighPriority::Never),
       .dueDate = utils::secondsStringToMs(text("dueDate"))},
      in.request);
}

bool groupListItemEdit(const HandleRequest& in) {
  Item::Changes changes{
      .status = namedIfAny(in, "status", Item::statusFromName),
      .priority = namedIfAny(in, "priority", Item::priorityFromName),
      .name = in.ifWritten("itemName"),
      .category = in.ifWritten("category"),
      .assignedToContact = converted(in, "assignedToContactUri", utils::Uri::parseOrNone),
      .assignedToString = in.ifWritten("assignedToString"),
      .makeHighPriority = namedIfAny(in, "makeHighPriority", Item::makeHighPriorityFromName),
      .dueDate = converted(in, "dueDate", utils::secondsStringToMs)};
  if (changes.status == data::TaskStatus::Completed) changes.completedBy = in.core.profile.uri;
  return in.core.tasks.items->handleEditTaskItemRequest(in.uri("groupListUri"), in.text("itemId"),
                                                        changes, in.request);
}

bool groupListItemCopy(const HandleRequest& in) {
  return in.core.tasks.items->handleCopyTaskItemRequest(
      in.uri("groupListUriSource"), in.text("itemId"), in.uri("groupListUriDestination"),
      in.request);
}

bool groupListItemMove(const HandleRequest& in) {
  return in.core.tasks.items->handleMoveTaskItemRequest(
      in.uri("groupListUriSource"), in.text("itemId"), in.uri("groupListUriDestination"),
      in.request);
}

bool groupListItemDelete(const HandleRequest& in) {
  return in.core.tasks.items->handleDeleteTaskItemRequest(in.uri("groupListUri"), in.text("itemId"),
                                                          in.body.get("removeDeletedItem").asBool(),
                                                          in.request);
}

bool groupListItemRestore(const HandleRequest& in) {
  return in.core.tasks.items->handleRestoreTaskItemRequest(in.uri("groupListUri"),
                                                           in.text("itemId"), in.request);
}

}  // namespace kgx::core::requests
