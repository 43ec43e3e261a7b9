#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"
#include "groups/sync/backup/backup_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Gets the user's groups back, and shows how far each has come.
class Restorer : public yul::Concern<BackupManager> {
 public:
  using Concern::Concern;

  void startRecoveryStep1();  // asks the server which there are
  void handleRecoveryStep3(const yul::yul_im::SharedGroupMembershipResponse& response);
  void handleRecoveryStep7(const yul::yul_im::SharedGroupRecoveryResponse& response);
  void handleRecoveryStep9(const Pin& responder, bool proceed, const std::string& uniqueName,
                           std::int64_t registrationId);

  // True also when there is none. With removeFromBackup, no later recovery offers the group.
  bool deleteGroupRestore(const std::string& serverGroupId, bool removeFromBackup);
};

}  // namespace kgx::core
