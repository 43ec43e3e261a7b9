#pragma once

#include "groups/forward.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/concern.h"

namespace kgx::sync {

// Asks one member after the other for the records of those whom only the server has named.
class MemberRequests : public yul::Concern<GroupSyncSender> {
 public:
  using Concern::Concern;

  void repairMembers(const data::Group& group, const utils::MemberSet& missing);

  // While the relay is connected.
  void startMembersRequests();
  void stopMembersRequests();
};

}  // namespace kgx::sync
