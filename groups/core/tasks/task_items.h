#pragma once

#include <optional>
#include <string>
#include <vector>

#include "groups/analytics/group_emitter.h"
#include "groups/core/tasks/group_task_item.h"
#include "groups/core/tasks/group_task_list.h"
#include "groups/core/tasks/task_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Reads the items of a list, and changes them as the user asks.
class TaskItems : public yul::Concern<TaskManager> {
 public:
  using Concern::Concern;

  using Item = data::GroupTaskItem;
  using List = data::GroupTaskList;
  using Request = protocol::Request;
  using Uri = utils::Uri;

  Item makeItem(const List& list, std::string itemId) const;  // without content
  std::optional<Item> getTaskItem(const Uri& list, const std::string& itemId) const;
  std::optional<Item> getTaskItem(const List& list, const std::string& itemId) const;
  // Those with these ids, or all, in the order of their ids.
  bool listGroupTaskItems(const List& list, std::vector<Item>& items,
                          const std::vector<std::string>& ids = {}) const;

  bool handleAddTaskItemRequest(const Uri& list, const Item::Content& content, const Request&);
  bool handleCopyTaskItemRequest(const Uri& from, const std::string& itemId, const Uri& to,
                                 const Request& request);
  bool handleMoveTaskItemRequest(const Uri& from, const std::string& itemId, const Uri& to,
                                 const Request& request);
  bool handleEditTaskItemRequest(const Uri& list, const std::string& itemId,
                                 const Item::Changes& changes, const Request& request);
  // Without remove, it is only marked, and can be restored.
  bool handleDeleteTaskItemRequest(const Uri& list, const std::string& itemId, bool remove,
                                   const Request& request);
  bool handleRestoreTaskItemRequest(const Uri& list, const std::string& itemId, const Request&);

  // Shows the item, and that it is its list's latest.
  void send(ListKind kind, const List& list, const Item& item, const Request& request = {}) const;
  void report(metrics::Emitter::Event event, const Pin& member, const List& list,
              const Item& item) const;

 private:
  struct Found {
    List list;
    Item item;
  };

  // The log is told "operation - lostList", or that the item is missing.
  std::optional<Found> prv_find(const Uri& list, const std::string& itemId, const char* operation,
                                const char* lostList) const;
  bool prv_createTaskItem(const Uri& list, const Item::Content& content, const Request& request);
  bool prv_editTaskItem(Found found, const Item::Changes& changes, const Request& request);
  bool prv_deleteTaskItem(const Found& found, const Request& request);
};

}  // namespace kgx::core
