#include "groups/sync/backup/backup_manager.h"

#include "groups/sync/backup/recovery_helper.h"
#include "groups/sync/backup/restorer.h"
#include "runtime/unbuilt.h"

namespace kgx::core {

BackupManager::BackupManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      restorer(std::make_unique<Restorer>(*this, core_)),
      helper(std::make_unique<RecoveryHelper>(*this, core_)) {}

BackupManager::~BackupManager() = default;

void BackupManager::requestCreateGroupBackup(const data::Group& group) {
  yul::unbuilt("kgx::core::BackupManager::requestCreateGroupBackup", group, core_);
}

void BackupManager::requestAddSelfToGroupBackup(const data::Group& group) {
  yul::unbuilt("kgx::core::BackupManager::requestAddSelfToGroupBackup", group);
}

void BackupManager::requestRemoveMemberFromGroupBackup(const std::string& groupName,
                                                       const std::string& serverGroupId,
                                                       std::optional<std::int64_t> registrationId) {
  yul::unbuilt("kgx::core::BackupManager::requestRemoveMemberFromGroupBackup", groupName,
               serverGroupId, registrationId);
}

void BackupManager::handleSharedGroupUpdateResponse(
    const yul::yul_im::SharedGroupUpdateResponse& response) {
  yul::unbuilt("kgx::core::BackupManager::handleSharedGroupUpdateResponse", response);
}

}  // namespace kgx::core
