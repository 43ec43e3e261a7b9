#include "groups/core/tasks/incoming_tasks.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool IncomingTasks::handleIncomingCreateTaskListMessage(const Pin& author, const std::string& table,
                                                        std::uint32_t groupId) {
  yul::unbuilt("kgx::core::IncomingTasks::handleIncomingCreateTaskListMessage", author, table,
               groupId);
}

bool IncomingTasks::handleIncomingDeleteTaskListMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::IncomingTasks::handleIncomingDeleteTaskListMessage", in);
}

bool IncomingTasks::handleIncomingTaskItemMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::IncomingTasks::handleIncomingTaskItemMessage", in);
}

bool IncomingTasks::handleIncomingTaskListCommentMessage(const sync::ReceivedRecord& in) {
  yul::unbuilt("kgx::core::IncomingTasks::handleIncomingTaskListCommentMessage", in);
}

}  // namespace kgx::core
