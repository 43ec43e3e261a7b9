#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "groups/core/group/group_manager.h"
#include "groups/core/members/group_member.h"
#include "groups/core/ui/request.h"
#include "groups/core/ui/response_manager.h"
#include "groups/forward.h"
#include "groups/storage/records/group.h"
#include "runtime/concern.h"

namespace kgx::core {

// Who is in a group, and who is its admin.
class GroupMembers : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  // Those with these PINs, or all; throws yul::db::db_error.
  std::vector<data::GroupMember> listGroupMembers(std::uint32_t groupId,
                                                  const utils::PinSet* only = nullptr);
  // Shows a change or removal, under both URIs by which the user interface may know the member.
  void sendMember(ListKind kind, const data::Group& group, const data::GroupMember& member,
                  const protocol::Request& request = {});

  bool groupMemberAdminAdd(const Pin& member, const data::Group& group);
  bool groupMemberAdminRemove(const Pin& member, const data::Group& group);

  // On this device only, and but for its record in ~GroupMembers, which the caller deletes.
  void deleteGroupMember(const data::Group& group, const Pin& member, bool removeFromServer,
                         const protocol::Request& request = {});

  // Against the server's list of a group's members; an empty one makes the user leave.
  void getLocalGroupMembers(utils::MemberSet& members);
  void addGroupMembers(const utils::MemberSet& added);
  void removeGroupMembers(const utils::MemberSet& remaining);
  void updateGroupMemberPins(const utils::MemberSet& changed);

 private:
  bool prv_groupMemberAdminAddRemove(const Pin& member, const data::Group& group, bool add);
  void prv_deleteRecordsOf(const data::Group& group, const Pin& member);
  std::optional<data::Group> prv_groupOf(const utils::MemberSet& members, const char* operation,
                                         const char* complaint);
};

}  // namespace kgx::core
