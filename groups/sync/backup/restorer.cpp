#include "groups/sync/backup/restorer.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void Restorer::startRecoveryStep1() { yul::unbuilt("kgx::core::Restorer::startRecoveryStep1"); }

void Restorer::handleRecoveryStep3(const yul::yul_im::SharedGroupMembershipResponse& response) {
  yul::unbuilt("kgx::core::Restorer::handleRecoveryStep3", response);
}

void Restorer::handleRecoveryStep7(const yul::yul_im::SharedGroupRecoveryResponse& response) {
  yul::unbuilt("kgx::core::Restorer::handleRecoveryStep7", response);
}

void Restorer::handleRecoveryStep9(const Pin& responder, bool proceed,
                                   const std::string& uniqueName, std::int64_t registrationId) {
  yul::unbuilt("kgx::core::Restorer::handleRecoveryStep9", responder, proceed, uniqueName,
               registrationId);
}

bool Restorer::deleteGroupRestore(const std::string& serverGroupId, bool removeFromBackup) {
  yul::unbuilt("kgx::core::Restorer::deleteGroupRestore", serverGroupId, removeFromBackup);
}

}  // namespace kgx::core
