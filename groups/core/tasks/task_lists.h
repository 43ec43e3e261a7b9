#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/analytics/group_emitter.h"
#include "groups/core/tasks/group_task_list.h"
#include "groups/core/tasks/task_manager.h"
#include "groups/core/ui/response_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Finds, creates and deletes task lists, and keeps their comments.
class TaskLists : public yul::Concern<TaskManager> {
 public:
  using Concern::Concern;

  using List = data::GroupTaskList;
  using Comments = std::vector<data::GroupTaskListComment>;
  using Request = protocol::Request;

  std::optional<List> createGroupTaskList(std::uint32_t groupId, std::string name);  // for all
  std::optional<List> getGroupTaskList(std::uint32_t groupId, std::string name) const;
  std::optional<List> getGroupTaskListByUri(const std::string& uri) const;
  // Those with these URIs, or all.
  bool readGroupTaskLists(std::uint32_t groupId, std::vector<List>& lists,
                          const std::vector<std::string>& uris = {}) const;
  // Those with these ids, or all, the oldest first.
  bool listTaskListComments(const List& list, const std::optional<std::vector<std::string>>& ids,
                            Comments& comments) const;

  bool handleStartTaskList(const utils::Uri& group, const std::string& name, const Request&);
  bool handleDeleteTaskListRequest(const utils::Uri& list, const Request& request);
  bool handleDiscussTaskListRequest(const utils::Uri& list, std::string message, const Request&);

  // From this device only.
  bool deleteGroupTaskList(const List& list);
  bool deleteCommentTables(const List& list);

  void send(ListKind kind, const List& list, const Request& request = {}) const;
  void report(metrics::Emitter::Event event, const Pin& member, const List& list,
              const data::GroupTaskListComment* comment = nullptr) const;
  bool isProtected(const List& list) const;

 private:
  bool prv_deleteTaskListComments(const List& list);
};

}  // namespace kgx::core
