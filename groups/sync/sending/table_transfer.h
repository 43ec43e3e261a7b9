#pragma once

#include <cstdint>

#include "groups/forward.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/concern.h"

namespace kgx::sync {

// Sends one member the state of a group, after a hello.
class TableTransfer : public yul::Concern<GroupSyncSender> {
 public:
  using Concern::Concern;

  // Whose records. Special: those that nobody else will send.
  enum class ShareMode : std::uint32_t { Mine, All, Special, None };
  struct Share {
    ShareMode members, settings, memberInfo, content;
    bool sendCreateForEmptyTables;
  };

  // False, with a line in the log, when nothing was sent.
  bool sendGroupTables(const data::Group& group, const Pin& member, const Share& share);
};

}  // namespace kgx::sync
