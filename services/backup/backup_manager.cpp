#include "services/backup/backup_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

BackupManager::BackupManager(Neighbours neighbours, DirectoryWhitelist directories)
    : core_(std::move(neighbours)), directories_(std::move(directories)) {}

BackupManager::~BackupManager() = default;

void BackupManager::removeBackupFile(const std::string&) {
  yul::unbuilt("kmx::core::BackupManager::removeBackupFile");
}

}  // namespace kmx::core
