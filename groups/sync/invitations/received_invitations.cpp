/*
 * Takes in invitations, keeps them until they are answered, and clears them away.
 * onInvitationReceived reads and checks the bytes, then prv_keep stores the result, tells the user
 * and may start the join at once. Declining, ignoring and removing go through abandon(), which
 * deletes the placeholder group and then the row; a rejection is sent or a restore given up after
 * that. These steps work on a copy of the row, which stays readable when the row is gone.
 */
#include "groups/sync/invitations/received_invitations.h"

#include <algorithm>

#include "groups/common/data_buffer.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/rejections.h"
#include "groups/sync/relay/persisted_hvx_connection.h"

namespace kgx::invite {

namespace {

using core::ListKind;
using Outcome = ReceivedInvitations::Outcome;
using Scan = data::GroupQRCodeScanned::Status;

constexpr auto receiving = operation("::onInvitationReceived: ");
// Counts one inviter's open invitations without those for a restore. With 20 open, one to a
// further group is refused, but one to a group among the 20 takes the place of the earlier.
constexpr std::size_t maxOpenOfInviter = 20;

Outcome failure(const auto&... reason) {
  receiving.fail(reason...);
  return {0, Scan::GeneralFailure};
}

}  // namespace

void ReceivedInvitations::receiveEmailMessage(std::string invitationBytes) {
  YUL_LOG(5) << operation("::receiveEmailMessage()");
  onInvitationReceived(std::move(invitationBytes), false);
}

// Each refusal in this method comes before abandon(), so a refused invitation leaves an earlier
// one as it was.
Outcome ReceivedInvitations::onInvitationReceived(std::string bytes, bool fromQRCode,
                                                  const std::optional<Pin>& sender) {
  constexpr auto& at = receiving;
  utils::DataBuffer in(std::move(bytes));
  const auto read = msg::kgxk::IncomingKgxkMessage::createInstance(in, true);
  if (!read) return failure("failure processing group invitation");
  // std::get throws if the message is of another kind, so createInstance may let only invitations
  // through here.
  const auto& message = std::get<msg::kgxk::InvitationMessage>(read->inner);
  const std::string& name = read->groupName;
  const std::string hashedName = owner_.groupLogName(name);
  YUL_LOG(6) << at << "(STAGE 2a) group=" << name;
  if (name.starts_with(core::Restorer::provisionalName))
    return failure("Refusing an invitation with a reserved group name");
  if (sender && sender != message.inviterPin)
    return failure("Refusing an invitation in another's name from pin=", *sender);

  // Availability 0 is a group that the user is in. The placeholder of an unfinished join has
  // another value and doesn't stop a new invitation.
  if (const auto group = core_.db.getGroup(name)) {
    if (!group->availability()) {
      YUL_LOG(3) << at << "You are already a member of the group=" << *group
                 << ".  Not processing invitation.";
      return {0, Scan::AlreadyAMember};
    }
  }
  if (message.inviterPin == core_.profile.pin) {
    YUL_LOG(5) << at << "User scanned their own group barcode";
    return {0, Scan::AlreadyAMember};
  }
  YUL_LOG(5) << at << "(STAGE 2a) invId=" << message.invitationId << " group=" << hashedName
             << " from pin=" << message.inviterPin;
  const std::uint64_t now = utils::certainNowMs();
  // Without an expiry it stays valid. The moment itself is too late: at 1000, an expiry of 1000
  // has passed and 1001 hasn't.
  if (message.expiry && *message.expiry <= now) {
    YUL_LOG(5) << at << "Received invitation has expired - aborting";
    return {0, Scan::InviteExpired};
  }
  std::vector<Invitation> open;
  core_.db.getReceivedGroupInvitations(open);
  // What stays is this inviter's, without restores; both the search for an earlier one and the
  // limit below rely on that.
  std::erase_if(open, [&](const Invitation& other) {
    return other.inviterPin != message.inviterPin || other.isForRestore;
  });
  // A code or link scanned again has no sender, so it doesn't count as a repetition and replaces
  // the earlier row.
  const auto earlier = std::ranges::find(open, name, &Invitation::groupName);
  // After a broken connection the relay repeats itself.
  if (sender && earlier != open.end() && earlier->invitationId == message.invitationId)
    return {earlier->rowId, Scan::InviteSaved};
  bool isJoining = false;
  if (earlier != open.end()) {
    YUL_LOG(5) << at << "replacing existing invitation for group=" << hashedName;
    // Must be read before abandon(), which also takes back an acceptance still waiting to be sent.
    // prv_keep uses it to accept the new invitation in place of the old.
    isJoining = earlier->status == Invitation::Status::InvitationAcceptedWaitingForConfirmation;
    abandon(*earlier);
  } else if (open.size() >= maxOpenOfInviter) {
    return failure("Too many invitations from pin=", message.inviterPin);
  }
  return prv_keep(makeReceived(name, message, core_.profile.uri, now), fromQRCode, isJoining);
}

// Stores first, since accepting, notifying and the outcome all go by the row's id. One that the
// personal code accepts is neither notified nor listed here, as that check comes before both.
Outcome ReceivedInvitations::prv_keep(Invitation invitation, bool fromQRCode, bool isJoining) {
  // The user has just scanned it himself, so it isn't counted as unread. Its removal goes by the
  // same flag.
  invitation.isUnread = !fromQRCode;
  YUL_LOG(7) << receiving << "created " << invitation << " SharedSecret=*sensitive*";
  if (!core_.db.addGroupInvitation(invitation))
    return failure("Failed to persist invitation with invId=", invitation.invitationId);
  if (owner_.codes->autoAcceptQRCodeInvite(invitation)) return {0, Scan::AttemptingToJoin};
  if (!fromQRCode) notifyInvitationReceived(invitation);
  YUL_LOG(7) << receiving << "sending list message for GroupInvitation";
  core_.ui.sendList(ListKind::listAdd, invitation);
  // The inviter hadn't heard yet that the former one was accepted.
  if (isJoining && !fromQRCode && invitation.sharedSecretHint.empty() &&
      owner_.joining->acceptInvitation(invitation.rowId, ""))
    return {0, Scan::AttemptingToJoin};
  return {invitation.rowId, Scan::InviteSaved};
}

// Compares group names, whoever the inviter is. If row 5 is chosen and rows 6 (ordinary) and 7
// (for a restore) have its name, restoresOnly removes just 7, otherwise both go. Placeholders
// stay, unlike with abandon().
void ReceivedInvitations::removeOthers(const Invitation& chosen, bool restoresOnly) {
  std::vector<Invitation> all;
  core_.db.getReceivedGroupInvitations(all);
  for (auto& other : all) {
    if (other.groupName == chosen.groupName && other.rowId != chosen.rowId &&
        (other.isForRestore || !restoresOnly))
      removeGroupInvitationAndInformUI(other);
  }
}

void ReceivedInvitations::notifyInvitationReceived(const Invitation& invitation) {
  // The count is passed with the new one in it: 2 so far become 3.
  core_.notifications.addInvitationSplat(
      invitation.rowId, core_.notifications.getGlobalSplatCount(unread::invites) + 1);
}

bool ReceivedInvitations::prv_refuse(const char* name, std::int64_t rowId, bool tellInviter,
                                     bool giveUpRestore) {
  const auto at = operation(name);
  YUL_LOG(5) << at << "(STAGE 2b) rowId=" << rowId;
  auto invitation = core_.db.getGroupInvitationById(rowId);
  if (!invitation) return at.fail("no invitation found rowId=", rowId);
  // Removes the row, but the copy still has the inviter, name and id for the rejection and the
  // restore below.
  abandon(*invitation);
  if (tellInviter) {
    owner_.rejections->sendRejectionMessage(invitation->inviterPin, invitation->groupName,
                                            Rejections::Reason::Declined, invitation->invitationId);
  }
  if (giveUpRestore) cleanupGroupRestore(*invitation);
  YUL_LOG(6) << at << "Done";
  return true;
}

void ReceivedInvitations::declineInvitation(std::int64_t rowId, bool giveUpRestore) {
  prv_refuse("::declineInvitation: ", rowId, true, giveUpRestore);
}

bool ReceivedInvitations::ignoreInvitation(std::int64_t rowId) {
  return prv_refuse("::ignoreInvitation: ", rowId, false, true);
}

// Has the same effect as ignoreInvitation: the inviter hears nothing, and a restore is given up
// too.
bool ReceivedInvitations::handleInvitationRemoveRequest(std::int64_t rowId) {
  constexpr auto at = operation("::handleInvitationRemoveRequest: ");
  YUL_LOG(5) << at << "rowId=" << rowId;
  auto invitation = core_.db.getGroupInvitationById(rowId);
  if (!invitation) {
    YUL_LOG(3) << at << "no invitation found rowId=" << rowId;
    return false;
  }
  abandon(*invitation);
  cleanupGroupRestore(*invitation);
  return true;
}

// The group goes first: if things stop in between, the row is still there to lead to it.
void ReceivedInvitations::abandon(Invitation& invitation) {
  deleteIncompleteGroup(invitation);
  removeGroupInvitationAndInformUI(invitation);
}

// The object passed in has the new status even when the write fails, and a caller may still show
// it to the UI.
bool ReceivedInvitations::updateInviteStatus(Invitation& invitation,
                                             Invitation::Status::type status) {
  invitation.status = status;
  return core_.db.updateGroupInvitation(invitation) ||
         operation("::prv_updateInviteStatus - ").fail("couldn't update invite in database.");
}

bool ReceivedInvitations::removeGroupInvitationAndInformUI(Invitation& invitation) {
  YUL_LOG(6) << operation("::prv_removeGroupInvitationAndInformUI: ")
             << "removing invite rowId=" << invitation.rowId;
  // Only unread ones were added to the count, so only they are taken from it.
  if (invitation.isUnread) core_.notifications.removeInvitationSplat(invitation);
  core_.ui.sendList(ListKind::listRemove, invitation);
  core_.notifications.deleteNotification(invitation.rowId);
  // Its join would come late, and count as that of somebody who has lost the group.
  core_.kgxk.removeMessages(unsent::accept, std::to_string(invitation.rowId));
  // The result speaks of the row alone; the UI and the notifications have been dealt with by then,
  // even if this fails.
  return core_.db.deleteGroupInvitation(invitation.rowId);
}

// Empty also when the group is found but already joined. This keeps deleteIncompleteGroup from
// deleting a group that the user is in.
std::optional<data::Group> ReceivedInvitations::placeholderOf(const Invitation& invitation) {
  if (invitation.groupUri.empty()) return {};
  auto group = core_.db.getGroupByUri(invitation.groupUri);
  return group && group->availability() ? group : std::nullopt;
}

void ReceivedInvitations::deleteIncompleteGroup(const Invitation& invitation) {
  constexpr auto at = operation("::prv_deleteIncompleteGroup ");
  YUL_LOG(6) << at << "Deleting group: uri=" << invitation.groupUri;
  if (invitation.groupUri.empty()) return;
  const auto group = placeholderOf(invitation);
  if (group && core_.db.deleteGroup(*group, false)) {
    YUL_LOG(6) << at << "Done";
  } else {
    // "cannot get group" covers a joined group as well, which is left alone.
    at.fail(group ? "cannot delete group" : "cannot get group");
  }
}

void ReceivedInvitations::cleanupGroupRestore(const Invitation& invitation) {
  if (!invitation.isForRestore) return;
  const auto restore = core_.db.getGroupRestoreFromUniqueName(invitation.groupName);
  // No restore under that name is no error; only a failed deletion is logged.
  if (!restore || core_.backup.restorer->deleteGroupRestore(restore->restoreStatusId, true)) return;
  YUL_LOG(2) << operation("::prv_cleanupGroupRestore ")
             << "unable to remove restore for group=" << owner_.groupLogName(invitation.groupName);
}

}  // namespace kgx::invite
