#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"
#include "groups/sync/backup/backup_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Lets a member back in who has a new device: invites its new PIN, and removes the old one.
class RecoveryHelper : public yul::Concern<BackupManager> {
 public:
  using Concern::Concern;

  void handleRecoveryStep5(const yul::yul_im::SharedGroupPinUpdateRequest& request);
  void handleRecoveryStep8(const Pin& restorer, const std::string& uniqueName,
                           std::int64_t registrationId);
};

}  // namespace kgx::core
