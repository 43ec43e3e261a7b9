#include "groups/sync/relay/inactive_member_checker.h"

#include "runtime/unbuilt.h"

namespace kgx::sync {

InactiveMemberChecker::InactiveMemberChecker(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

utils::PinSet InactiveMemberChecker::checkMembers(const data::Group& group,
                                                  const utils::PinSet& members) {
  yul::unbuilt("kgx::sync::InactiveMemberChecker::checkMembers", group, members, core_);
}

void InactiveMemberChecker::memberReady(const data::Group& group, const Pin& member, bool isAdmin,
                                        bool joinedAfterSelf) {
  yul::unbuilt("kgx::sync::InactiveMemberChecker::memberReady", group, member, isAdmin,
               joinedAfterSelf);
}

void InactiveMemberChecker::setOutOfCoverage(const Pin& member, bool outOfCoverage) {
  yul::unbuilt("kgx::sync::InactiveMemberChecker::setOutOfCoverage", member, outOfCoverage);
}

bool InactiveMemberChecker::deleteInactiveGroupContact(std::uint32_t groupId,
                                                       const utils::Uri& contact) {
  yul::unbuilt("kgx::sync::InactiveMemberChecker::deleteInactiveGroupContact", groupId, contact);
}

}  // namespace kgx::sync
