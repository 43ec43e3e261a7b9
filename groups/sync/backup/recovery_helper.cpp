/*
 * Does the member's part of a recovery, when the server has picked this device to let a returning
 * user back in. Step 5 makes an invitation for the new PIN and records who it was made for; step 8
 * checks the new device's handshake against that record, removes the old PIN from the group and
 * tells the other members. The answer to the handshake waits in kicks_ until that removal is
 * delivered or a timer runs out.
 */
#include "groups/sync/backup/recovery_helper.h"

#include <algorithm>

#include "groups/common/log_prefix.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/members/group_members.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/returning_members.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "groups/sync/relay/persisted_hvx_connection.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/server/message_sender.h"
#include "runtime/io/async_loop.h"

namespace kgx::core {

namespace {

constexpr auto& logName = BackupManager::logName;

}  // namespace

RecoveryHelper::RecoveryHelper(BackupManager& owner, const BackupManager::Neighbours& core)
    : Concern(owner, core) {
  // The id passed on is the one prv_deleteGroupMember put into the queue's foreignKeyData, and
  // leads back to the entry in kicks_.
  core_.kgxd.addDeliveryListener(unsent::restoreKick,
                                 [this](auto&, auto& id) { prv_kickDeliveryCallback(id); });
}

RecoveryHelper::~RecoveryHelper() {
  // The timers' callbacks use this object, so none of them may outlive it.
  for (const auto& [id, kick] : kicks_) kick.timer->cancel();
}

// The server gets a response in each case; an empty invitation is how it learns of a failure, be
// it a bad PIN, an unknown group or an invitation that could not be made.
void RecoveryHelper::handleRecoveryStep5(const yul::yul_im::SharedGroupPinUpdateRequest& request) {
  constexpr utils::LogPrefix at{logName, "::handleRecoveryStep5 "};
  const Pin restorer = utils::pin::fromString(request.encryptedNewDevicePIN);  // decrypted by now
  YUL_LOG(4) << at << "(RECOVERY Step 5) Received SharedGroupPinUpdateRequest from server:"
             << " ServerGroupId=" << request.groupId << " Member pin=" << restorer
             << " MemberRegID=" << request.memberRegistrationId
             << " TransactionID=" << request.transactionId;
  std::string invitation;
  if (restorer == Pin()) {
    at.fail("Restorer's new pin is invalid");
  } else if (const auto group = core_.db.readGroupByServerId(request.groupId)) {
    // The invitation is given out only if the group, PIN and registration id could be recorded
    // with vouchFor. Without that record prv_isInvited would refuse the same device in step 8.
    invitation = core_.invitations.sent->createInvitationForRecovery(*group, restorer);
    if (!invitation.empty() &&
        !core_.invitations.returning->vouchFor(group->id(), restorer, request.memberRegistrationId))
      invitation.clear();
  } else {
    YUL_LOG(3) << at << "Cannot find group with ServerGroupId=" << request.groupId;
  }
  core_.server.sendSharedGroupPinUpdateResponse(request, invitation);
  YUL_LOG(5) << at << "(RECOVERY Step 5) complete, resultCode="
             << (invitation.empty() ? "UpdateFailed" : "UpdateOK");
}

// Only a refusal is sent from here. After a success, the answer comes from prv_deleteGroupMember
// or, later, from prv_kickDeliveryCallback.
void RecoveryHelper::handleRecoveryStep8(const Pin& restorer, const std::string& uniqueName,
                                         std::int64_t registrationId) {
  YUL_LOG(4) << logName << "::handleRecoveryStep8 "
             << "(RECOVERY Step 8) Received SharedGroupRecoveryPeerHandshake: Restorer pin="
             << restorer << " RegId=" << registrationId;
  if (!prv_handleRecoveryStep8(restorer, uniqueName, registrationId))
    prv_sendRecoveryStep8Response(restorer, uniqueName, false);
}

// Anybody can send the handshake, and would have any member removed by it.
bool RecoveryHelper::prv_isInvited(const data::Group& group, const Pin& restorer,
                                   std::int64_t registrationId) const {
  // Two things must agree: the server's request, kept in step 5, and an invitation this device has
  // sent.
  if (!core_.invitations.returning->isVouchedFor(group.id(), restorer, registrationId))
    return false;
  std::vector<data::GroupInvitationSent> sent;
  core_.db.getSentInvitationRecords(sent);
  // The user's own registration id is refused, as the removal that follows would put this user out
  // of his own group.
  return registrationId != core_.profile.registrationId &&
         std::ranges::any_of(sent, [&](const auto& invitation) {
           // An ordinary invitation does not count, nor does one for another group or another PIN.
           return invitation.isForRestore && invitation.groupName == group.uniqueName() &&
                  invitation.invitee == utils::Uri(restorer);
         });
}

bool RecoveryHelper::prv_handleRecoveryStep8(const Pin& restorer, const std::string& uniqueName,
                                             std::int64_t registrationId) {
  constexpr utils::LogPrefix at{logName, "::prv_handleRecoveryStep8 "};
  if (!registrationId) return at.fail("Invalid regID");
  if (restorer == Pin()) return at.fail("Invalid restorer pin");
  const auto group = core_.db.getGroup(uniqueName);
  if (!group) return at.fail("Cannot find group");
  if (!prv_isInvited(*group, restorer, registrationId))
    return at.fail("The server has asked for no such recovery");
  Pin oldPin = core_.db.findPinByRegistrationId(group->id(), registrationId);
  if (oldPin == Pin()) {
    YUL_LOG(3) << at << "Cannot find pin with the regID, using restorerPin as oldPin.";
    // Equal PINs tell prv_deleteGroupMember that no separate old device is known, so it leaves
    // this PIN among the destinations.
    oldPin = restorer;
  }
  // An error while removing becomes a refusal, so the new device gets an answer instead of
  // waiting.
  try {
    prv_deleteGroupMember(*group, oldPin, restorer);
    return true;
  } catch (const sync::exception& error) {
    return at.fail(error.what());
  }
}

// Removes the old PIN here, queues the same removal for the other members, and then either answers
// at once or leaves an entry in kicks_ for the answer to come.
void RecoveryHelper::prv_deleteGroupMember(const data::Group& group, const Pin& oldPin,
                                           const Pin& newPin) {
  constexpr utils::LogPrefix at{logName, "::prv_deleteGroupMember: "};
  YUL_LOG(5) << at << "(RECOVERY Step 8) kick old member out of the group: " << group
             << " Old pin=" << oldPin << " New pin=" << newPin;
  // Whether the old device was an administrator is asked before the member is deleted, and noted
  // under the new PIN.
  core_.invitations.returning->noteRemoval(group.id(), newPin,
                                           core_.db.isMemberAdmin(group.id(), oldPin));
  core_.groups.members->deleteGroupMember(group, oldPin, false);
  YUL_LOG(6) << at << "delete locally and propagate";

  const std::uint32_t id = nextKickId_++;
  const std::string idText = std::to_string(id);
  auto queue = core_.syncSender.createSyncQueue(group);
  queue.addAllMembers();
  // The old device is not told of its own removal. If both PINs are the same, it stays, since it
  // is the new device.
  if (newPin != oldPin) queue.destinations.remove(oldPin);
  // After an earlier try there is nothing left to tell.
  const bool tells =
      !queue.destinations.pins().empty() && core_.db.hasGroupMemberRecord(group.id(), oldPin);
  queue.addKey(tables::groupMembers, oldPin.text());
  queue.addKey(tables::displaySizes, oldPin.text());
  queue.addKey(tables::version, keys::build(oldPin));
  queue.addKey(tables::version, keys::serviceVersion(oldPin));
  // Subtype and id come back with the delivery, which is how the listener set up in the
  // constructor finds this removal.
  queue.sendOptions = {.subtype = unsent::restoreKick, .foreignKeyData = idText};
  queue.process();
  // With nobody to tell, no delivery would ever be reported, and the new device would wait for the
  // time-out for nothing.
  if (!tells) {
    YUL_LOG(6) << at << "no one else in group, sending peer handshake response now";
    return prv_sendRecoveryStep8Response(newPin, group.uniqueName(), true);
  }
  YUL_LOG(6) << at << "added id=" << id << " -> pin=" << newPin << " group=" << group.uniqueName()
             << " callback mapping";
  // The time-out takes the same way as a delivery and also lets the new device proceed, so members
  // who are out of reach can't hold up the return. The id is captured by value because the
  // callback runs after this method has ended.
  const auto timeOut = [this, idText] {
    yul::guarded(logName, [&] { prv_kickDeliveryCallback(idText); });
  };
  kicks_[id] = {
      newPin, group.uniqueName(),
      core_.loop.schedule(timeOut, "KickDeliveryTimeout", owner_.options.kickDeliveryTimeout)};
}

void RecoveryHelper::prv_kickDeliveryCallback(const std::string& id) {
  constexpr utils::LogPrefix at{logName, "::prv_kickDeliveryCallback: "};
  YUL_LOG(6) << at << id;
  // Taking the entry out makes the answer go out once: whichever of delivery and time-out comes
  // second finds nothing. An unreadable id becomes 0, which matches no entry, as ids start at 1.
  const auto kick = kicks_.extract(utils::toNumberOr(id, 0u));
  if (!kick) {
    YUL_LOG(5) << at << "no callback data for id=" << id;
    return;
  }
  kick.mapped().timer->cancel();
  prv_sendRecoveryStep8Response(kick.mapped().restorer, kick.mapped().uniqueName, true);
}

void RecoveryHelper::prv_sendRecoveryStep8Response(const Pin& restorer,
                                                   const std::string& uniqueName, bool proceed) {
  using Action = proxy::MessageSender::HandshakeAction;
  constexpr utils::LogPrefix at{logName, "::prv_sendRecoveryStep8Response: "};
  YUL_LOG(5) << at << "(RECOVERY Step 8b) sending SharedGroupRecoveryPeerHandshake ("
             << (proceed ? "Proceed" : "Refused") << ") Restorer pin=" << restorer;
  // The true marks this as the reply; the new device sends its own handshake with false and its
  // registration id, which a reply leaves out.
  if (!core_.server.sendSharedGroupRecoveryPeerHandshake(
          restorer, true, proceed ? Action::Proceed : Action::Refused, uniqueName, {}))
    at.fail("Cannot send SharedGroupRecoveryPeerHandshake");
}

}  // namespace kgx::core
