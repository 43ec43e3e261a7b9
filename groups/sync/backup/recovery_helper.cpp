#include "groups/sync/backup/recovery_helper.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void RecoveryHelper::handleRecoveryStep5(const yul::yul_im::SharedGroupPinUpdateRequest& request) {
  yul::unbuilt("kgx::core::RecoveryHelper::handleRecoveryStep5", request);
}

void RecoveryHelper::handleRecoveryStep8(const Pin& restorer, const std::string& uniqueName,
                                         std::int64_t registrationId) {
  yul::unbuilt("kgx::core::RecoveryHelper::handleRecoveryStep8", restorer, uniqueName,
               registrationId);
}

}  // namespace kgx::core
