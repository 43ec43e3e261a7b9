#pragma once

#include <list>
#include <memory>

#include "groups/forward.h"
#include "groups/sync/receiving/group_sync_receiver.h"
#include "runtime/concern.h"
#include "runtime/quota.h"

namespace kgx::sync {

// Somebody who was removed may not have heard of it: when two admins remove each other, or when his
// device had lost the group for a while. Nobody reads what he writes, so he is told.
class FormerMembers : public yul::Concern<GroupSyncReceiver> {
 public:
  using Concern::Concern;
  ~FormerMembers();

  void hasWritten(const data::Group& group, const Pin& sender);  // who is no member

 private:
  void prv_tell(std::uint32_t groupId, const Pin& member);

  yul::Quota reminders_{1, std::chrono::hours(24)};  // for each
  std::list<std::weak_ptr<yul::io::TimerTask>> timers_;
};

}  // namespace kgx::sync
