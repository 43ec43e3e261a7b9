#include "services/backup/backup_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool BackupManager::backup() { yul::unbuilt("kmx::core::BackupManager::backup"); }

}  // namespace kmx::core
