#pragma once

#include <optional>
#include <string>

#include "groups/core/tasks/group_task_item.h"
#include "groups/core/tasks/task_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Reads the items of a list, and changes them as the user asks.
class TaskItems : public yul::Concern<TaskManager> {
 public:
  using Concern::Concern;

  std::optional<data::GroupTaskItem> getTaskItem(const utils::Uri& list,
                                                 const std::string& itemId) const;
};

}  // namespace kgx::core
