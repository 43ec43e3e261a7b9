#include "groups/sync/invitations/received_invitations.h"

#include "groups/common/data_buffer.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/rejections.h"

namespace kgx::invite {

namespace {

using core::ListKind;
using Outcome = ReceivedInvitations::Outcome;
using Scan = data::GroupQRCodeScanned::Status;

constexpr auto receiving = operation("::onInvitationReceived: ");

Outcome failure(const auto&... reason) {
  receiving.fail(reason...);
  return {0, Scan::GeneralFailure};
}

}  // namespace

void ReceivedInvitations::receiveEmailMessage(std::string invitationBytes) {
  YUL_LOG(5) << operation("::receiveEmailMessage()");
  onInvitationReceived(std::move(invitationBytes), false);
}

Outcome ReceivedInvitations::onInvitationReceived(std::string bytes, bool fromQRCode) {
  constexpr auto& at = receiving;
  utils::DataBuffer in(std::move(bytes));
  const auto read = msg::kgxk::IncomingKgxkMessage::createInstance(in, true);
  if (!read) return failure("failure processing group invitation");
  const auto& message = std::get<msg::kgxk::InvitationMessage>(read->inner);
  const std::string& name = read->groupName;
  const std::string hashedName = owner_.groupLogName(name);
  YUL_LOG(6) << at << "(STAGE 2a) group=" << name;
  if (name.starts_with(core::Restorer::provisionalName))
    return failure("Refusing an invitation with a reserved group name");

  if (const auto group = core_.db.getGroup(name)) {
    if (!group->availability()) {
      YUL_LOG(3) << at << "You are already a member of the group=" << *group
                 << ".  Not processing invitation.";
      return {0, Scan::AlreadyAMember};
    }
    at.fail("You are already a member of the group=", *group, " with availability ",
            group->availability(), ".  Cleaning up the group and processing the invitation.");
    core_.groups.leaving->deleteGroup(*group, false, false);
  }
  if (!prv_removeExistingInviteOfSameName(name))
    return failure("Existing invite could not be removed group=", hashedName);
  if (message.inviterPin == core_.profile.pin) {
    YUL_LOG(5) << at << "User scanned their own group barcode";
    return {0, Scan::AlreadyAMember};
  }
  YUL_LOG(5) << at << "(STAGE 2a) invId=" << message.invitationId << " group=" << hashedName
             << " from pin=" << message.inviterPin;
  const std::uint64_t now = utils::certainNowMs();
  if (message.expiry && *message.expiry <= now) {
    YUL_LOG(5) << at << "Received invitation has expired - aborting";
    return {0, Scan::InviteExpired};
  }
  return prv_keep(makeReceived(name, message, core_.profile.uri, now), fromQRCode);
}

Outcome ReceivedInvitations::prv_keep(Invitation invitation, bool fromQRCode) {
  invitation.isUnread = !fromQRCode;
  YUL_LOG(7) << receiving << "created " << invitation << " SharedSecret=*sensitive*";
  if (!core_.db.addGroupInvitation(invitation))
    return failure("Failed to persist invitation with invId=", invitation.invitationId);
  if (owner_.codes->autoAcceptQRCodeInvite(invitation)) return {0, Scan::AttemptingToJoin};
  if (!fromQRCode) notifyInvitationReceived(invitation);
  YUL_LOG(7) << receiving << "sending list message for GroupInvitation";
  core_.ui.sendList(ListKind::listAdd, invitation);
  return {invitation.rowId, Scan::InviteSaved};
}

bool ReceivedInvitations::prv_removeExistingInviteOfSameName(const std::string& groupName) {
  constexpr auto at = operation("::prv_removeExistingInviteOfSameName: ");
  const std::string hashedName = owner_.groupLogName(groupName);
  if (const auto restore = core_.db.getGroupRestoreFromUniqueName(groupName)) {
    YUL_LOG(5) << at << "received manual invite for group=" << hashedName << ", aborting "
               << "automatic restore";
    if (!core_.backup.restorer->deleteGroupRestore(restore->restoreStatusId, false))
      return at.fail("unable to remove restore for group=", hashedName);
  }
  if (auto earlier = core_.db.getGroupInvitationByGroupName(groupName, false)) {
    YUL_LOG(5) << at << "replacing existing invitation for group=" << hashedName;
    return removeGroupInvitationAndInformUI(*earlier);
  }
  YUL_LOG(7) << at << "No earlier invitation found for group=" << groupName;
  return true;
}

void ReceivedInvitations::notifyInvitationReceived(const Invitation& invitation) {
  core_.notifications.addInvitationSplat(
      invitation.rowId, core_.notifications.getGlobalSplatCount(unread::invites) + 1);
}

bool ReceivedInvitations::prv_refuse(const char* name, std::int64_t rowId, bool tellInviter,
                                     bool giveUpRestore) {
  const auto at = operation(name);
  YUL_LOG(5) << at << "(STAGE 2b) rowId=" << rowId;
  auto invitation = core_.db.getGroupInvitationById(rowId);
  if (!invitation) return at.fail("no invitation found rowId=", rowId);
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

void ReceivedInvitations::abandon(Invitation& invitation) {
  deleteIncompleteGroup(invitation);
  removeGroupInvitationAndInformUI(invitation);
}

bool ReceivedInvitations::updateInviteStatus(Invitation& invitation,
                                             Invitation::Status::type status) {
  invitation.status = status;
  return core_.db.updateGroupInvitation(invitation) ||
         operation("::prv_updateInviteStatus - ").fail("couldn't update invite in database.");
}

bool ReceivedInvitations::removeGroupInvitationAndInformUI(Invitation& invitation) {
  YUL_LOG(6) << operation("::prv_removeGroupInvitationAndInformUI: ")
             << "removing invite rowId=" << invitation.rowId;
  if (invitation.isUnread) core_.notifications.removeInvitationSplat(invitation);
  core_.ui.sendList(ListKind::listRemove, invitation);
  core_.notifications.deleteNotification(invitation.rowId);
  return core_.db.deleteGroupInvitation(invitation.rowId);
}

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
    at.fail(group ? "cannot delete group" : "cannot get group");
  }
}

void ReceivedInvitations::cleanupGroupRestore(const Invitation& invitation) {
  if (!invitation.isForRestore) return;
  const auto restore = core_.db.getGroupRestoreFromUniqueName(invitation.groupName);
  if (!restore || core_.backup.restorer->deleteGroupRestore(restore->restoreStatusId, true)) return;
  YUL_LOG(2) << operation("::prv_cleanupGroupRestore ")
             << "unable to remove restore for group=" << owner_.groupLogName(invitation.groupName);
}

}  // namespace kgx::invite
