#include "groups/core/tasks/task_lists.h"

#include <algorithm>

#include "groups/core/group/group.h"
#include "groups/storage/database_manager.h"
#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::GroupTaskList> TaskLists::getGroupTaskListByUri(const std::string& uri) const {
  yul::unbuilt("kgx::core::TaskLists::getGroupTaskListByUri", uri);
}

bool TaskLists::readGroupTaskLists(std::uint32_t groupId, std::vector<data::GroupTaskList>& lists,
                                   const std::vector<std::string>& uris) const {
  database::SharedDatabase::TableNames found;
  if (!core_.db.findTablesLike(groupId, tables::lists, found) || !core_.db.readGroup(groupId))
    return false;
  for (const auto& [table, id] : found) {
    if (!table.starts_with(tables::lists)) continue;  // the database ignores case
    data::GroupTaskList list{&core_.db, groupId, table.substr(sizeof tables::lists - 1)};
    if (uris.empty() || std::ranges::count(uris, list.uri())) lists.push_back(std::move(list));
  }
  return true;
}

}  // namespace kgx::core
