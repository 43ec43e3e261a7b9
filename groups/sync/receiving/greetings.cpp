/*
 * Decides when to greet a member and when to answer a greeting with this device's tables. An early
 * hello is only noted, and initHello has it answered when the member's record comes. The stored
 * hello of a member says how far the answer is; prv_shouldProcessHello reads it, and reinitHello
 * deletes it so that the member can be answered anew.
 */
#include "groups/sync/receiving/greetings.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/sending/table_transfer.h"
#include "runtime/log/log.h"

namespace kgx::sync {

namespace {

constexpr auto& logName = GroupSyncReceiver::logName;
constexpr std::uint64_t helloTimeout = 3600000;  // milliseconds

}  // namespace

void Greetings::handleEarlyHello(std::uint32_t groupId, const Pin& sender) {
  YUL_LOG(5) << logName << " <Hello/> from non-member pin=" << sender << " groupId=" << groupId
             << "; waiting for GroupMember record";
  if (!core_.db.getEarlyHello(sender, groupId)) core_.db.addEarlyHello(sender, groupId);
}

bool Greetings::prv_shouldProcessHello(std::uint32_t groupId, const Pin& member) {
  const auto hello = core_.db.getRecord(groupId, tables::hello, member.text());
  // No record, or one without text, lets the hello through. Empty text blocks it until the record
  // is deleted or replaced.
  if (!hello || !hello->text()) return true;
  if (hello->text()->empty()) return false;
  if (*hello->text() != "InProgress") {
    YUL_LOG(2) << logName << "::prv_shouldProcessHello: unexpected case";
    return false;
  }
  // An answer that was cut short leaves InProgress behind, which must not block for good. A record
  // of time 1000000 blocks until 4600000.
  if (hello->time + helloTimeout <= utils::nowMs()) return true;
  YUL_LOG(5)
      << logName
      << "::shouldProcessHello:  <Hello> ignored. Waiting for previous instance to complete.";
  return false;
}

void Greetings::handleHelloMessage(std::uint32_t groupId, const Pin& member) {
  YUL_LOG(5) << logName << " <Hello> groupId=" << groupId << " pin=" << member;
  // The state is checked first, so a hello refused for it takes nothing from the quota.
  if (!prv_shouldProcessHello(groupId, member) ||
      !answers_.take(utils::joinIdAndPin(groupId, member))) {
    YUL_LOG(5) << logName << " </Hello> ignored";
    return;
  }
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << " </Hello> cannot find group";
    return;
  }
  core_.db.deleteSpecialRecord(special_records::ignoreDeleteOf(groupId, member));
  // Must come before the transfer, so that a further hello finds the answer under way.
  core_.db.setHelloInProgress(member, groupId);
  using enum TableTransfer::ShareMode;
  const bool sent =
      core_.syncSender.tableTransfer->sendGroupTables(*group, member,
                                                      {.members = All,
                                                       .settings = Mine,
                                                       .memberInfo = Mine,
                                                       .content = Mine,
                                                       .sendCreateForEmptyTables = true});
  // After a failure the next hello is tried at once, not after the hour, though it takes from the
  // quota again.
  sent ? core_.db.setHelloCompleted(member, groupId) : core_.db.deleteHello(member, groupId);
  YUL_LOG(6) << logName << " </Hello>";
}

void Greetings::initHello(const data::Group& group, const Pin& member) {
  if (core_.db.getEarlyHello(member, group.id())) {
    YUL_LOG(5) << logName << "::prv_initHello:  handle early hello from pin=" << member << " for "
               << group;
    // The note goes first, so that it leads to one answer even if that fails.
    core_.db.deleteEarlyHello(member, group.id());
    handleHelloMessage(group.id(), member);
  } else if (core_.db.hasRecord(group.id(), TableId::MemberInfo, keys::name(member))) {
    core_.syncSender.sendHelloMessage(group, member);
  } else {
    YUL_LOG(5) << logName << "::prv_initHello: no name for member pin=" << member << " and "
               << group << "; wait for name";
  }
}

void Greetings::reinitHello(const data::Group& group, const Pin& member) {
  const bool isMember = core_.keyManager.getMemberKeyRecord(group.id(), member).has_value();
  if (!isMember || member == core_.profile.pin) {
    YUL_LOG(5) << logName << "::prv_reinitHello: ignoring delete member for "
               << (isMember ? "member " : "non-member ") << "pin=" << member;
    return;
  }
  // Without this a member could repeat an old removal and get a hello for each.
  if (!returns_.take(utils::joinIdAndPin(group.id(), member))) return;
  // Otherwise a completed state would have the rejoined member's hello ignored.
  core_.db.deleteHello(member, group.id());
  YUL_LOG(5) << logName << "::prv_reinitHello: received member removal for pin=" << member
             << " sent before they joined;  assume member rejoined so say hello";
  core_.syncSender.sendHelloMessage(group, member);
}

}  // namespace kgx::sync
