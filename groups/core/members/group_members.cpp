#include "groups/core/members/group_members.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::vector<data::GroupMember> GroupMembers::listGroupMembers(std::uint32_t groupId,
                                                              const utils::PinSet* only) {
  yul::unbuilt("kgx::core::GroupMembers::listGroupMembers", groupId, only);
}

void GroupMembers::sendMember(ListKind kind, const data::Group& group,
                              const data::GroupMember& member, const protocol::Request& request) {
  yul::unbuilt("kgx::core::GroupMembers::sendMember", kind, group, member, request);
}

bool GroupMembers::groupMemberAdminAdd(const Pin& member, const data::Group& group) {
  yul::unbuilt("kgx::core::GroupMembers::groupMemberAdminAdd", member, group);
}

bool GroupMembers::groupMemberAdminRemove(const Pin& member, const data::Group& group) {
  yul::unbuilt("kgx::core::GroupMembers::groupMemberAdminRemove", member, group);
}

void GroupMembers::deleteGroupMember(const data::Group& group, const Pin& member,
                                     bool removeFromServer, const protocol::Request& request) {
  yul::unbuilt("kgx::core::GroupMembers::deleteGroupMember", group, member, removeFromServer,
               request);
}

void GroupMembers::getLocalGroupMembers(utils::MemberSet& members) {
  yul::unbuilt("kgx::core::GroupMembers::getLocalGroupMembers", members);
}

void GroupMembers::addGroupMembers(const utils::MemberSet& added) {
  yul::unbuilt("kgx::core::GroupMembers::addGroupMembers", added);
}

void GroupMembers::removeGroupMembers(const utils::MemberSet& remaining) {
  yul::unbuilt("kgx::core::GroupMembers::removeGroupMembers", remaining);
}

void GroupMembers::updateGroupMemberPins(const utils::MemberSet& changed) {
  yul::unbuilt("kgx::core::GroupMembers::updateGroupMemberPins", changed);
}

}  // namespace kgx::core
