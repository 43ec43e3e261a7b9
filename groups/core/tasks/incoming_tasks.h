#pragma once

#include <cstdint>
#include <string>

#include "groups/core/tasks/task_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Shows what other members have done to task lists; it is stored already.
class IncomingTasks : public yul::Concern<TaskManager> {
 public:
  using Concern::Concern;

  bool handleIncomingCreateTaskListMessage(const Pin& author, const std::string& table,
                                           std::uint32_t groupId);
  bool handleIncomingDeleteTaskListMessage(const sync::ReceivedRecord& in);
  bool handleIncomingTaskItemMessage(const sync::ReceivedRecord& in);
  bool handleIncomingTaskListCommentMessage(const sync::ReceivedRecord& in);

 private:
  void prv_repairCompleter(const data::GroupTaskList& list, data::GroupTaskItem& item, bool isNew);
  bool prv_handleNewComment(const data::GroupTaskList& list, const sync::ReceivedRecord& in);
};

}  // namespace kgx::core
