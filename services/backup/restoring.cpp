#include "services/backup/backup_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool BackupManager::restore(const std::string&) {
  yul::unbuilt("kmx::core::BackupManager::restore");
}

}  // namespace kmx::core
