#include "groups/core/tasks/task_manager.h"

#include "groups/core/tasks/incoming_tasks.h"
#include "groups/core/tasks/task_items.h"
#include "groups/core/tasks/task_lists.h"

namespace kgx::core {

TaskManager::TaskManager(Neighbours neighbours)
    : core_(neighbours),
      lists(std::make_unique<TaskLists>(*this, core_)),
      items(std::make_unique<TaskItems>(*this, core_)),
      incoming(std::make_unique<IncomingTasks>(*this, core_)) {}

TaskManager::~TaskManager() = default;

}  // namespace kgx::core
