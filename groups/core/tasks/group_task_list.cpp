#include "groups/core/tasks/group_task_list.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

void GroupTaskList::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupTaskList::toJson", element);
}

std::string GroupTaskList::uri() const { yul::unbuilt("kgx::data::GroupTaskList::uri"); }

void GroupTaskListComment::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupTaskListComment::toJson", element);
}

}  // namespace kgx::data
