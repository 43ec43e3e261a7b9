#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "groups/forward.h"
#include "groups/sync/backup/backup_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Lets a member back in who has a new device: invites its new PIN, and removes the old one.
class RecoveryHelper : public yul::Concern<BackupManager> {
 public:
  RecoveryHelper(BackupManager& owner, const BackupManager::Neighbours& core);
  ~RecoveryHelper();

  void handleRecoveryStep5(const yul::yul_im::SharedGroupPinUpdateRequest& request);
  void handleRecoveryStep8(const Pin& restorer, const std::string& uniqueName,
                           std::int64_t registrationId);

 private:
  struct Kick {
    Pin restorer;
    std::string uniqueName;
    std::shared_ptr<yul::io::TimerTask> timer;
  };

  bool prv_handleRecoveryStep8(const Pin& restorer, const std::string& uniqueName,
                               std::int64_t registrationId);
  bool prv_isInvited(const data::Group& group, const Pin& restorer,
                     std::int64_t registrationId) const;
  void prv_deleteGroupMember(const data::Group& group, const Pin& oldPin, const Pin& newPin);
  void prv_kickDeliveryCallback(const std::string& id);
  void prv_sendRecoveryStep8Response(const Pin& restorer, const std::string& uniqueName,
                                     bool proceed);

  std::map<std::uint32_t, Kick> kicks_;  // that no member has confirmed yet
  std::uint32_t nextKickId_ = 1;
};

}  // namespace kgx::core
