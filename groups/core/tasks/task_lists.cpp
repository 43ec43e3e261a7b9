#include "groups/core/tasks/task_lists.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::GroupTaskList> TaskLists::getGroupTaskListByUri(const std::string& uri) const {
  yul::unbuilt("kgx::core::TaskLists::getGroupTaskListByUri", uri);
}

bool TaskLists::readGroupTaskLists(std::uint32_t groupId, std::vector<data::GroupTaskList>& lists,
                                   const std::vector<std::string>& uris) const {
  yul::unbuilt("kgx::core::TaskLists::readGroupTaskLists", groupId, lists, uris);
}

}  // namespace kgx::core
