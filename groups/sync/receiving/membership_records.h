#pragma once

#include "groups/forward.h"
#include "groups/sync/receiving/group_sync_receiver.h"
#include "runtime/concern.h"
#include "runtime/quota.h"

namespace kgx::sync {

// Greets new members, follows removals, and shows what changes of a group and its members.
class MembershipRecords : public yul::Concern<GroupSyncReceiver> {
 public:
  using Concern::Concern;

  bool handleGroupMembersMessage(const ReceivedRecord& in);
  bool handleAdminMessage(const ReceivedRecord& in);
  bool handleStatusMessageMessage(const ReceivedRecord& in);
  bool handleServerMessage(const ReceivedRecord& in);

 private:
  bool prv_handleAdminFlag(const ReceivedRecord& in, const data::Group& group);
  bool prv_handleIcon(const database::Record& record, const data::Group& group);
  bool prv_showGroup(std::uint32_t groupId);

  yul::Quota announcements_{3, std::chrono::hours(1)};  // of a group's id at the server
};

}  // namespace kgx::sync
