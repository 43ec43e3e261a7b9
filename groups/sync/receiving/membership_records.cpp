#include "groups/sync/receiving/membership_records.h"

#include "runtime/unbuilt.h"

namespace kgx::sync {

bool MembershipRecords::handleGroupMembersMessage(const ReceivedRecord& in) {
  yul::unbuilt("kgx::sync::MembershipRecords::handleGroupMembersMessage", in);
}

bool MembershipRecords::handleAdminMessage(const ReceivedRecord& in) {
  yul::unbuilt("kgx::sync::MembershipRecords::handleAdminMessage", in);
}

bool MembershipRecords::handleMemberInfoMessage(const ReceivedRecord& in) {
  yul::unbuilt("kgx::sync::MembershipRecords::handleMemberInfoMessage", in);
}

bool MembershipRecords::handleStatusMessageMessage(const ReceivedRecord& in) {
  yul::unbuilt("kgx::sync::MembershipRecords::handleStatusMessageMessage", in);
}

bool MembershipRecords::handleServerMessage(const ReceivedRecord& in) {
  yul::unbuilt("kgx::sync::MembershipRecords::handleServerMessage", in);
}

}  // namespace kgx::sync
