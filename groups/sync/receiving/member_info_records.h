#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "groups/forward.h"
#include "groups/sync/receiving/group_sync_receiver.h"
#include "runtime/concern.h"
#include "runtime/quota.h"

namespace kgx::sync {

// Follows what members say of themselves: names, avatars and registration ids.
class MemberInfoRecords : public yul::Concern<GroupSyncReceiver> {
 public:
  using Concern::Concern;
  ~MemberInfoRecords();

  // Before a registration id is stored. It belongs to one member only: the others who have it are
  // removed, but never the user. False: the record is refused.
  bool validateMemberInfo(const ReceivedRecord& in);
  bool handleMemberInfoMessage(const ReceivedRecord& in);

 private:
  bool prv_purge(std::uint32_t groupId, const utils::PinSet& members);
  bool prv_handleName(const ReceivedRecord& in, const Pin& member, bool isTemporary);
  void prv_greetNamed(const ReceivedRecord& in, const Pin& member);
  void prv_handleAvatar(const ReceivedRecord& in, const Pin& member);
  void prv_handleRegistrationIdUpdate(std::uint32_t groupId, const Pin& member);
  void prv_reapplyAdminStatus(std::uint32_t groupId, const Pin& member);
  void prv_show(std::uint32_t groupId, const data::Contact& contact, bool isNew);
  bool prv_show(const ReceivedRecord& in, const Pin& member);  // false: it has no contact

  std::vector<std::weak_ptr<yul::io::TimerTask>> adminTimers_;
  yul::Quota avatars_{120, std::chrono::hours(1)};  // of a group; a newcomer gets all at once
};

}  // namespace kgx::sync
