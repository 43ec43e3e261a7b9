#include "groups/sync/sending/member_requests.h"

#include "runtime/unbuilt.h"

namespace kgx::sync {

void MemberRequests::repairMembers(const data::Group& group, const utils::MemberSet& missing) {
  yul::unbuilt("kgx::sync::MemberRequests::repairMembers", group, missing);
}

void MemberRequests::startMembersRequests() {
  yul::unbuilt("kgx::sync::MemberRequests::startMembersRequests");
}

void MemberRequests::stopMembersRequests() {
  yul::unbuilt("kgx::sync::MemberRequests::stopMembersRequests");
}

}  // namespace kgx::sync
