#include "groups/core/news/group_update_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

GroupUpdateManager::GroupUpdateManager(Neighbours neighbours) : core_(neighbours) {}

void GroupUpdateManager::sendUpdate(data::GroupUpdateItem item) {
  yul::unbuilt("kgx::core::GroupUpdateManager::sendUpdate", item, core_);
}

bool GroupUpdateManager::getUpdates(std::uint32_t groupId, Updates& items) {
  yul::unbuilt("kgx::core::GroupUpdateManager::getUpdates", groupId, items);
}

bool GroupUpdateManager::getUpdates(std::uint32_t groupId,
                                    const std::vector<std::string>& updateIds, Updates& items) {
  yul::unbuilt("kgx::core::GroupUpdateManager::getUpdates", groupId, updateIds, items);
}

bool GroupUpdateManager::clearSplatUpdates(const std::optional<std::string>& groupUri,
                                           const std::optional<std::string>& updateId) {
  yul::unbuilt("kgx::core::GroupUpdateManager::clearSplatUpdates", groupUri, updateId);
}

}  // namespace kgx::core
