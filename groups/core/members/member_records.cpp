#include "groups/core/members/member_records.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::GroupMember> MemberRecords::addSelfToGroup(const data::Group& group,
                                                               const data::Contact& self,
                                                               bool isAdmin) {
  yul::unbuilt("kgx::core::MemberRecords::addSelfToGroup", group, self, isAdmin);
}

void MemberRecords::addResolutionOfSelf(const data::Group& group, bool sendToAll) {
  yul::unbuilt("kgx::core::MemberRecords::addResolutionOfSelf", group, sendToAll);
}

void MemberRecords::membersRequest(const std::vector<utils::Member>& members,
                                   const data::Group& group, const Pin& requester) {
  yul::unbuilt("kgx::core::MemberRecords::membersRequest", members, group, requester);
}

}  // namespace kgx::core
