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

 private:
  bool prv_isAdmitted(const ReceivedRecord& in);
  bool prv_mayHaveServerId(const ReceivedRecord& in);
  bool prv_processRecord(ReceivedRecord& in);
  bool prv_mayReplace(const ReceivedRecord& in, const database::Record& stored) const;
  bool prv_olderMemberRecordWins(const ReceivedRecord& in, const database::Record& stored);
  bool prv_writeRecord(ReceivedRecord& in, std::uint32_t tableId);
  bool prv_deleteRecord(const ReceivedRecord& in, std::uint32_t tableId);
};

}  // namespace kgx::sync
