#pragma once

#include <cstdint>
#include <memory>

#include "groups/forward.h"
#include "groups/storage/device/member_repair.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/concern.h"

namespace kgx::sync {

// Asks one member after the other for the records of those whom only the server has named.
class MemberRequests : public yul::Concern<GroupSyncSender> {
 public:
  using Concern::Concern;
  ~MemberRequests() { stopMembersRequests(); }

  static constexpr std::uint64_t placeholderTime = 1;  // of the record of one who is asked itself

  void repairMembers(const data::Group& group, const utils::MemberSet& missing);

  // While the relay is connected.
  void startMembersRequests();
  void stopMembersRequests();

 private:
  void prv_sendNextMembersRequest();
  void prv_ask(data::MemberRepair& repair);
  void prv_sendMembersRequest(const data::Group& group, const data::MemberRepair& repair,
                              const Pin& destination);
  void prv_addPlaceholderMemberKey(std::uint32_t groupId, const Pin& member);

  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kgx::sync
