#pragma once

#include <optional>
#include <vector>

#include "groups/core/group/group_manager.h"
#include "groups/core/members/group_member.h"
#include "groups/forward.h"
#include "runtime/concern.h"
#include "runtime/quota.h"

namespace kgx::core {

// The records that describe a member to the others.
class MemberRecords : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  // Writes the user's own; nothing when he is in the group already, or that failed.
  std::optional<data::GroupMember> addSelfToGroup(const data::Group& group,
                                                  const data::Contact& self, bool isAdmin);
  void describeSelf(sync::SyncQueue& queue, const data::Contact& self, bool isAdmin) const;
  void addResolutionOfSelf(const data::Group& group, bool sendToAll);  // the size of his screen

  // Sends those of the members whom another one misses, but not the same again at once.
  void membersRequest(const std::vector<utils::Member>& members, const data::Group& group,
                      const Pin& requester);

 private:
  yul::Quota answers_{1, std::chrono::minutes(1)};
};

}  // namespace kgx::core
