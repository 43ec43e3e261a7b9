#include "groups/sync/receiving/group_sync_receiver.h"

#include "groups/sync/receiving/membership_records.h"
#include "groups/sync/receiving/record_rules.h"
#include "runtime/unbuilt.h"

namespace kgx::sync {

GroupSyncReceiver::GroupSyncReceiver(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      records(std::make_unique<RecordRules>(*this, core_)),
      membershipRecords(std::make_unique<MembershipRecords>(*this, core_)) {}

GroupSyncReceiver::~GroupSyncReceiver() = default;

void GroupSyncReceiver::erasePendingMessages(std::optional<std::uint32_t> groupId) {
  yul::unbuilt("kgx::sync::GroupSyncReceiver::erasePendingMessages", groupId, core_);
}

}  // namespace kgx::sync
