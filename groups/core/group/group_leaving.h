#pragma once

#include "groups/core/group/group_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Ends the user's part in a group.
class GroupLeaving : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  bool leaveGroup(const data::Group& group);  // hands on what only he can, then deletes it here
  // With send, every member is told that it is out; with removeFromServer, the backup that he is.
  bool deleteGroup(const data::Group& group, bool send, bool removeFromServer);
  void clearGroupFromUi(const data::Group& group);  // and forgets what its calendar has yet to show

 private:
  void prv_findNewAdmin(const data::Group& group, sync::SyncQueue& queue);
  void prv_sendRecentJoinerNamesToMembers(std::uint32_t groupId);
  void prv_deleteOutOfCoverageForMembers(utils::PinSet members);
};

}  // namespace kgx::core
