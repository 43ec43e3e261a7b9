#include "groups/core/members/membership_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

MembershipManager::MembershipManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

bool MembershipManager::checkMembership(std::uint32_t groupId, const std::string& serverGroupId,
                                        RequestReason::type reason) {
  yul::unbuilt("kgx::core::MembershipManager::checkMembership", groupId, serverGroupId, reason,
               core_);
}

void MembershipManager::checkOutOfCoverageThreshold() {
  yul::unbuilt("kgx::core::MembershipManager::checkOutOfCoverageThreshold");
}

}  // namespace kgx::core
