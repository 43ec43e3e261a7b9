#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/core/tasks/group_task_list.h"
#include "groups/core/tasks/task_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Finds, creates and deletes task lists, and keeps their comments.
class TaskLists : public yul::Concern<TaskManager> {
 public:
  using Concern::Concern;

  std::optional<data::GroupTaskList> getGroupTaskListByUri(const std::string& uri) const;
  // Those with these URIs, or all.
  bool readGroupTaskLists(std::uint32_t groupId, std::vector<data::GroupTaskList>& lists,
                          const std::vector<std::string>& uris = {}) const;
};

}  // namespace kgx::core
