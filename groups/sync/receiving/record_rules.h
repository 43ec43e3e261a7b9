#pragma once

#include "groups/sync/receiving/group_sync_receiver.h"
#include "groups/sync/receiving/received_record.h"
#include "runtime/concern.h"

namespace kgx::sync {

// Weighs a member's record against the stored one, and tells the handler of its kind.
class RecordRules : public yul::Concern<GroupSyncReceiver> {
 public:
  using Concern::Concern;

  void handleRecordMessage(ReceivedRecord in);
};

}  // namespace kgx::sync
