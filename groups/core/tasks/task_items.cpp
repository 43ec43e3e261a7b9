#include "groups/core/tasks/task_items.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::GroupTaskItem> TaskItems::getTaskItem(const utils::Uri& list,
                                                          const std::string& itemId) const {
  yul::unbuilt("kgx::core::TaskItems::getTaskItem", list, itemId);
}

}  // namespace kgx::core
