/*
 * Does the new device's part of a recovery. It asks the server for the user's groups, keeps a
 * GroupRestore record for each one that is missing, and takes that record from state to state as
 * answers come in. Up to step 7 a record is found by the server's group id; the invitation
 * received there brings the group's unique name, by which step 9, restoredGroupJoined and
 * invitationFailed find it. A record ends by being deleted once the group is joined, or stays in a
 * state that shows why it failed.
 */
#include "groups/sync/backup/restorer.h"

#include "groups/common/data_buffer.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/server/code_names.h"
#include "groups/sync/server/message_sender.h"
#include "protocol/groups/shared_group_access.h"
#include "runtime/text/base64.h"

namespace kgx::core {

namespace {

using namespace yul::yul_im;
using data::GroupInvitation;
using utils::LogPrefix;

constexpr auto& logName = BackupManager::logName;
constexpr LogPrefix step7{logName, "::handleRecoveryStep7 "};
constexpr LogPrefix step9{logName, "::handleRecoveryStep9 "};
// This is 15 minutes, during which an earlier recovery invitation keeps its place against a newer
// one.
constexpr std::uint64_t stalledInvitationAge = 900000;  // milliseconds

}  // namespace

void Restorer::startRecoveryStep1() {
  YUL_LOG(4) << logName << "::startRecoveryStep1 (RECOVERY Step 1)";
  core_.server.sendSharedGroupMembershipRequest();
  core_.db.clearGroupRestoreTable();
  // "0" means asked but not answered. Step 3 replaces it with the time of the answer, and
  // repeatRecoveryStep1 goes by it.
  core_.db.setSpecialRecord(special_records::recoveryStarted, "0");
  core_.globals.publish("restore", "pending", true);
}

// Asks again only while the first request is unanswered. Unlike startRecoveryStep1 it leaves the
// stored records alone.
void Restorer::repeatRecoveryStep1() {
  std::string started;
  if (core_.profile.isReady() &&
      core_.db.getSpecialRecord(special_records::recoveryStarted, started) && started == "0")
    core_.server.sendSharedGroupMembershipRequest();
}

void Restorer::handleRecoveryStep3(const SharedGroupMembershipResponse& response) {
  constexpr LogPrefix at{logName, "::handleRecoveryStep3 "};
  YUL_LOG(4) << at << "(RECOVERY Step 3) Received SharedGroupMembershipResponse from server:"
             << " GroupCount=" << response.groups.size()
             << " ResultCode=" << response.resultCode.value_or(-1);
  // Comes before the result is looked at, so a failed answer also ends the pending state.
  core_.globals.publish("restore", "pending", false);
  // A missing result code counts as a failure as well, since an empty optional is unequal to 0.
  // The "0" in recoveryStarted then stays, so that repeatRecoveryStep1 can ask again.
  if (response.resultCode != 0) {
    at.fail("ResultCode bad. Aborting Restore procedure.");
    return;
  }
  core_.db.setSpecialRecord(special_records::recoveryStarted, std::to_string(utils::nowMs()));
  Restores created;
  List<SharedGroup> missing;
  // Goes from last to first while missing is filled at its front. For groups A, B and C the
  // records are made as C, B, A, but the request names them as A, B, C.
  for (auto group = response.groups.rbegin(); group != response.groups.rend(); ++group) {
    const std::string id = (*group)->groupId, name = (*group)->displayName.value_or("");
    YUL_LOG(6) << at << "Got Group: GroupName=" << name << ", ServerGroupId=" << id;
    // A group that is already here is skipped, so a second answer from the server does not restore
    // it again.
    if (core_.db.readGroupByServerId(id)) {
      YUL_LOG(6) << at << " Group already present; no need to restore";
      continue;
    }
    missing.insert(missing.begin(), owner_.makeEntry(id, name));
    YUL_LOG(5) << at << "Creating GroupRestore record ServerGroupId=" << id;
    // The real unique name is not known before step 7, so each record gets a provisional one, made
    // distinct by the number of records created so far: 0, 1, 2 and so on.
    const auto restore =
        core_.db.createGroupRestore(id, name, provisionalName + std::to_string(created.size()),
                                    State::SharedGroupRecoveryRequestSent);
    if (!restore) {
      at.fail("create GroupRestore failed for ServerGroupId=", id);
      continue;
    }
    YUL_LOG(6) << at << "Sending listAdd GroupRestore for ServerGroupId=" << id;
    core_.ui.sendList(ListKind::listAdd, created.emplace_back(*restore));
    prv_scheduleStalledRestoresReset();
  }
  if (created.empty()) {
    YUL_LOG(5) << at << "SharedGroupMembershipResponse returned with no groups to restore."
               << " Finished Restore procedure.";
    return;
  }
  YUL_LOG(5) << at << "Sending SharedGroupRecoveryRequest.";
  // One request covers all the groups, so if it can't be sent, all the records made above are set
  // to a state from which the user can retry.
  if (core_.server.sendSharedGroupRecoveryRequest(std::move(missing))) {
    YUL_LOG(5) << at << "(RECOVERY Step 3) complete.";
    return;
  }
  at.fail("Failed to send SharedGroupRecoveryRequest. Resetting restore state(s).");
  for (; !created.empty(); created.pop_back())
    prv_updateGroupRestore(created.back(), State::RecoveryFailedSuggestManualRetry);
}

// Asks for a single group again. The state is changed only after the request was sent, so a failed
// attempt can be repeated.
void Restorer::retryRecoveryStep3(const std::string& serverGroupId) {
  constexpr LogPrefix at{logName, "::retryRecoveryStep3 "};
  YUL_LOG(4) << at << "(RECOVERY Step 3) ServerGroupId=" << serverGroupId;
  auto restore = core_.db.getGroupRestore(serverGroupId);
  if (!restore) return void(at.fail("failed to retrieve groupRestore"));
  // Any other state means that a recovery is still running, is done or has failed for good.
  if (restore->state != State::RecoveryFailedSuggestManualRetry)
    return void(at.fail("will not retry, incorrect groupRestore state=", +restore->state));
  // An invitation left from the last try has to go first. If it were less than 15 minutes old,
  // prv_makeRoomFor would hold on to it and ignore the one that this retry brings.
  if (const auto old = core_.db.getGroupInvitationByGroupName(restore->groupUniqueName, true)) {
    // prv_proceed lists only protected invitations in the UI, so there is nothing to take out for
    // the others.
    if (old->isGroupProtected) core_.ui.sendList(ListKind::listRemove, *old);
    core_.db.deleteGroupInvitation(old->rowId);
  }
  List<SharedGroup> groups;
  groups.push_back(owner_.makeEntry(serverGroupId, restore->groupName));
  if (!core_.server.sendSharedGroupRecoveryRequest(std::move(groups))) {
    at.fail("failed to send SharedGroupRecoveryRequest for ServerGroupId=", serverGroupId);
    return;
  }
  prv_updateGroupRestore(*restore, State::SharedGroupRecoveryRequestSent);
  prv_scheduleStalledRestoresReset();
}

void Restorer::handleRecoveryStep7(const SharedGroupRecoveryResponse& response) {
  const std::string id = response.group ? response.group->groupId : "";
  YUL_LOG(4) << step7 << "(RECOVERY Step 7) Received SharedGroupRecoveryResponse from server:"
             << " ServerGroupId=" << id << " Result=" << proxy::nameOf(response.resultCode)
             << " RequestId=" << response.requestId.value_or(0);
  auto restore = core_.db.getGroupRestore(id);  // the user may have given it up
  if (!restore) {
    YUL_LOG(2) << logName << "::prv_updateGroupRestore failed to retrieve ServerGroupId=" << id;
    return;
  }
  // No state means that the answer is to be ignored and the record stays as it is.
  if (const auto state = prv_takeResponse(id, response)) prv_updateGroupRestore(*restore, *state);
}

// Works out the record's next state: success if the group is already here, a failure by the
// server's result, or else the outcome of storing the invitation and greeting its sender.
std::optional<Restorer::State::type> Restorer::prv_takeResponse(
    const std::string& id, const SharedGroupRecoveryResponse& response) {
  using Result = SharedGroupRecoveryResponse::ResultCode;
  constexpr auto& at = step7;
  // A group with availability() set is only a placeholder, which prv_proceed deletes later, so it
  // does not end the recovery.
  if (const auto group = core_.db.readGroupByServerId(id); group && !group->availability()) {
    YUL_LOG(5) << at << "The group exists already - aborting recovery";
    return State::RecoverySuccessful;
  }
  if (const auto result = response.resultCode; result != Result::Ok) {
    YUL_LOG(3) << at << "Recovery failed";
    if (result == Result::FailedEmptyGroup)
      YUL_LOG(7) << at << "No other members in group, will never be able to restore.";
    if (result == Result::FailedNoCandidates)
      YUL_LOG(7) << at << "Other members running pre V2.5 clients, they cannot help with restore.";
    // Candidates who are offline may come back and a generic failure may pass, so these two can be
    // retried. The other results, such as an empty group, are final.
    return result == Result::FailedCandidatesOffline || result == Result::FailedGeneric
               ? State::RecoveryFailedSuggestManualRetry
               : State::RecoveryFailed;
  }
  auto invitation = prv_decodeImplicitInvitation(response.invitation.value_or(""));
  // An earlier invitation that still holds is already being negotiated, so this answer must not
  // change the record.
  if (invitation && !prv_makeRoomFor(*invitation, id)) return {};
  // The answer to the handshake finds its restore by that name.
  if (!invitation || !core_.db.updateGroupRestoreName(id, invitation->groupName) ||
      !core_.db.addGroupInvitation(*invitation)) {
    at.fail("Unable to decode and persist invitation for ServerGroupId=", id);
    return State::RecoveryFailedSuggestManualRetry;
  }
  YUL_LOG(5) << at << "Sending SharedGroupRecoveryPeerHandshake -"
             << " ServerGroupId=" << id << " RegId=" << core_.profile.registrationId;
  // Goes to the inviting member, whose step 8 uses the registration id to find the old PIN to
  // remove. The group is joined only after the reply, in step 9.
  core_.server.sendSharedGroupRecoveryPeerHandshake(
      invitation->inviterPin, false, proxy::MessageSender::HandshakeAction::RecoveryJoinInitiated,
      invitation->groupName, core_.profile.registrationId);
  return State::NegotiatingReEntryWithDevice;
}

// Turns the server's text into an invitation in three stages, base64, message and record. Failing
// at the first two gives no invitation, which the caller turns into a state that allows a retry.
std::optional<GroupInvitation> Restorer::prv_decodeImplicitInvitation(std::string encoded) const {
  constexpr LogPrefix at{logName, "::decodeImplicitInvitation: "};
  // Carriage returns from broken lines are not part of the base64 text and are dropped before it
  // is decoded.
  std::erase(encoded, '\r');
  if (encoded.empty()) return at.fail("Empty encoded invitation"), std::nullopt;
  std::string bytes;
  if (!yul::string::base64::decode(yul::string::base64::standard, bytes, encoded))
    return at.fail("Cannot decode implicit invitation."), std::nullopt;
  utils::DataBuffer in(std::move(bytes));
  const auto read = msg::kgxk::IncomingKgxkMessage::createInstance(in, true);
  if (!read) return at.fail("Cannot extract IncomingKgxkMessage"), std::nullopt;
  auto invitation =
      invite::makeReceived(read->groupName, std::get<msg::kgxk::InvitationMessage>(read->inner),
                           core_.profile.uri, utils::nowMs());
  // Step 9 accepts a handshake only for an invitation that carries this mark.
  invitation.isForRestore = true;
  invitation.isUnread = !invitation.sharedSecretHint.empty();  // the others are never shown
  return invitation;
}

// False: an earlier invitation to its group holds.
bool Restorer::prv_makeRoomFor(const GroupInvitation& invitation, const std::string& id) {
  constexpr auto& at = step7;
  const auto earlier = core_.db.getGroupInvitationByGroupName(invitation.groupName, true);
  if (!earlier) return true;
  YUL_LOG(5) << at << "Multiple SharedGroupRecoveryResponses received for same group."
             << " ServerGroupId=" << id << ", old inviter pin=" << earlier->inviterPin
             << ", new inviter pin=" << invitation.inviterPin;
  // With an earlier invitation at 1000000, one at 1900000 is ignored, since 1000000 + 900000 is
  // not less than that. One at 1900001 replaces it.
  if (earlier->timestamp + stalledInvitationAge >= invitation.timestamp) {
    YUL_LOG(5) << at << " Ignoring the second response for ServerGroupId=" << id;
    return false;
  }
  YUL_LOG(5) << at << " Removing stalled invitation, invId=" << earlier->invitationId
             << ", ServerGroupId=" << id << ", timestamp=" << earlier->timestamp
             << ", currentTime=" << invitation.timestamp;
  return core_.db.deleteGroupInvitation(earlier->rowId);
}

// Handles the member's reply. The invitation is looked up by the group's unique name and decides
// what happens next; the GroupRestore record is then brought into line with the outcome.
void Restorer::handleRecoveryStep9(const Pin& responder, bool proceed,
                                   const std::string& uniqueName, std::int64_t registrationId) {
  constexpr auto& at = step9;
  YUL_LOG(4) << at << "(RECOVERY Step 9) Received SharedGroupRecoveryPeerHandshake: Responder pin="
             << responder << " Proceed=" << proceed << " RegId=" << registrationId;
  YUL_LOG(6) << at
             << (proceed
                     ? "Received Handshake Proceed message, re-joining group: "
                     : "Received Handshake Refused message, inviting device was unable to delete"
                       " old group member for recovery process in group ")
             << utils::escape(uniqueName);
  const auto invitation = core_.db.getGroupInvitationByGroupName(uniqueName, true);
  // The reply counts only if it comes from the device that sent the invitation, and only for an
  // invitation made for a recovery.
  if (!invitation || !invitation->isForRestore || invitation->inviterPin != responder) {
    YUL_LOG(3) << at << "Unable to find invitation for group";
    return;
  }
  const auto state = proceed ? prv_proceed(*invitation) : prv_giveUp(*invitation);
  // Read after the invitation has been dealt with, so that it shows any change made to the record
  // meanwhile.
  auto restore = core_.db.getGroupRestoreFromUniqueName(uniqueName);
  if (!restore) return void(at.fail("failed to retrieve groupRestore"));
  // A restore that has succeeded is not set back by a late reply, and an unchanged state is not
  // written again.
  if (!state || restore->state == State::RecoverySuccessful || restore->state == *state) return;
  YUL_LOG(5) << at << "update database for ServerGroupId=" << restore->restoreStatusId;
  prv_updateGroupRestore(*restore, *state);
}

// Gives the state to record, or none when the invitation was accepted. In that case the outcome is
// reported later, through restoredGroupJoined or invitationFailed.
std::optional<Restorer::State::type> Restorer::prv_proceed(const GroupInvitation& invitation) {
  constexpr auto& at = step9;
  // A real group under this name means there is nothing left to recover. A placeholder is deleted,
  // so that the group can be joined under its name.
  if (const auto group = core_.db.getGroup(invitation.groupName)) {
    if (!group->availability()) {
      YUL_LOG(5) << at << "Group already exists; aborting recovery";
      return State::RecoverySuccessful;
    }
    at.fail("dummy group exists already - deleting it");
    core_.db.deleteGroup(*group, false);
  }
  // Here the user has to act: the invitation is put into the list and announced, and the record
  // says that joining is up to him. Other invitations are accepted without asking.
  if (invitation.isGroupProtected && !invitation.sharedSecretHint.empty()) {
    YUL_LOG(5) << at << "not auto accepting invitation id=" << invitation.invitationId
               << " to recover PROTECTED";
    core_.ui.sendList(ListKind::listAdd, invitation);
    core_.invitations.received->notifyInvitationReceived(invitation);
    return State::ProtectedGroupRequiresJoin;
  }
  YUL_LOG(5) << at << "auto accepting invitation id=" << invitation.invitationId;
  if (!core_.invitations.joining->acceptInvitation(invitation.rowId, "")) {
    YUL_LOG(5) << at << "failed to accept invitationId: " << invitation.invitationId;
    return State::RecoveryFailedSuggestManualRetry;
  }
  YUL_LOG(5) << at << "accepted invitation to recover group";
  return {};
}

std::optional<Restorer::State::type> Restorer::prv_giveUp(const GroupInvitation& invitation) {
  constexpr auto& at = step9;
  // Any status but New means that the invitation is already in use, so a refusal from a parallel
  // recovery must not decline it.
  if (invitation.status != GroupInvitation::Status::New) {
    YUL_LOG(5) << at << "We received a HANDSHAKE_REFUSED, but we already accepted an invitation."
               << " Duplicate recoveries/invites are running for this group, so ignore"
               << " this handshake.";
    return {};
  }
  YUL_LOG(5) << at << "Declining invitation with invitationId:" << invitation.invitationId;
  core_.invitations.received->declineInvitation(invitation.rowId, false);
  return State::RecoveryFailed;
}

// Finishes a recovery once the group is there. A join without a GroupRestore record was an
// ordinary one and needs none of this.
void Restorer::restoredGroupJoined(const data::Group& group) {
  const auto restore = core_.db.getGroupRestoreFromUniqueName(group.uniqueName());
  if (!restore) return;
  // Stores the server's id for the group and passes it on to all members; a later recovery looks
  // the group up by that id.
  core_.syncSender.processRecord(group.id(), tables::server,
                                 {keys::serverGroupId, restore->restoreStatusId},
                                 sync::OpType::Update, sync::GroupSyncSender::To::AllMembers);
  owner_.requestAddSelfToGroupBackup(group);
  // The record goes last, after the id has been passed on and the server told that this user is in
  // the group.
  prv_deleteGroupRestore(restore->restoreStatusId);
}

void Restorer::invitationFailed(const std::string& uniqueName,
                                msg::kgxk::InvitationRejectionMessage::Reason reason) {
  using Reason = decltype(reason);
  YUL_LOG(4) << logName << "::invitationFailed (RECOVERY FAILED) invitation rejected"
             << " rejectType=" << static_cast<int>(reason);
  // Without a record the rejected invitation had nothing to do with a recovery.
  auto restore = core_.db.getGroupRestoreFromUniqueName(uniqueName);
  if (!restore) return;
  // A missing invitation or a full group may be different next time, so the user can retry; other
  // reasons end the recovery.
  prv_updateGroupRestore(*restore, reason == Reason::NoInvitation || reason == Reason::GroupFull
                                       ? State::RecoveryFailedSuggestManualRetry
                                       : State::RecoveryFailed);
}

}  // namespace kgx::core
