#pragma once

#include <cstdint>

#include "groups/forward.h"
#include "groups/sync/receiving/group_sync_receiver.h"
#include "runtime/concern.h"
#include "runtime/quota.h"

namespace kgx::sync {

// Two members who learn of each other say hello, and each answers once with its own records.
class Greetings : public yul::Concern<GroupSyncReceiver> {
 public:
  using Concern::Concern;

  void handleHelloMessage(std::uint32_t groupId, const Pin& member);
  void handleEarlyHello(std::uint32_t groupId, const Pin& sender);  // answered once it is a member

  void initHello(const data::Group& group, const Pin& member);  // its record has come
  // A removal has come that is older than its record: it may have joined again.
  void reinitHello(const data::Group& group, const Pin& member);

 private:
  bool prv_shouldProcessHello(std::uint32_t groupId, const Pin& member);

  // An answer is all that the user has written of late.
  yul::Quota answers_{5, std::chrono::hours(1)}, returns_{5, std::chrono::hours(1)};
};

}  // namespace kgx::sync
