/*
 * Sends refusals and acts on those that arrive. With an invitation id, Declined and NoAttemptsLeft
 * come from an invitee and concern an invitation sent from here, while the other reasons come from
 * an inviter and end a join from here. Without an id only NoGroup is accepted, and it puts the
 * sender's membership in doubt. Where an invitation is changed, the UI is told.
 */
#include "groups/sync/invitations/rejections.h"

#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/relay/send_options.h"

namespace kgx::invite {

namespace {

constexpr auto at = operation("::prv_processInvitationRejection - ");

}  // namespace

// Nothing comes back to the caller, and no confirmation of delivery is asked for. It reads no
// stored invitation, so prv_refuse can call it after the row is gone.
void Rejections::sendRejectionMessage(const Pin& to, const std::string& groupName, Reason reason,
                                      std::optional<std::uint16_t> invitationId) {
  using namespace msg::kgxk;
  YUL_LOG(5) << operation("::prv_sendRejectionMessage sending rejection message group=")
             << owner_.groupLogName(groupName) << " reason=" << static_cast<int>(reason)
             << " pin=" << to;
  sendKeyMessage(core_.kgxk, to,
                 OutgoingKgxkMessage(groupName, InvitationRejectionMessage{reason, invitationId}),
                 {.noDeliveryConfirmation = true, .subtype = unsent::nack});
}

bool Rejections::processInvitationRejection(const Pin& sender, const std::string& groupName,
                                            const msg::kgxk::InvitationRejectionMessage& message) {
  const auto [reason, id] = message;
  const std::string group = owner_.groupLogName(groupName);
  // The id decides before the reason does: NoGroup with id 7 ends the join of invitation 7 and
  // leaves the member list alone.
  if (id) {
    YUL_LOG(5) << at << "(STAGE 3a) rejection invId=" << *id << " pin=" << sender
               << " group=" << group << " reason=" << static_cast<int>(reason);
    return reason == Reason::Declined || reason == Reason::NoAttemptsLeft
               ? prv_onInvitationRejected(sender, *id, reason)
               : prv_onJoinRejected(sender, *id, reason);
  }
  if (reason != Reason::NoGroup) {
    return at.fail("no invitation id pin=", sender, " group=", group,
                   " reason=", static_cast<int>(reason));
  }
  owner_.updateGroupMemberQuestionable(groupName, sender, true);
  YUL_LOG(5) << at << "received Nack NoGroup Datum PIN=" << sender << " group=" << group;
  return true;
}

bool Rejections::prv_onInvitationRejected(const Pin& invitee, std::uint16_t invitationId,
                                          Reason reason) {
  using Type = utils::Uri::Type;
  auto invitation = core_.db.getGroupSentInvitation(invitationId);
  const auto type = invitation ? invitation->invitee.type() : Type::None;
  // An invitation to a PIN can be turned down only by that PIN; knowing its number isn't enough.
  if (!invitation || (type == Type::UserPin && invitation->invitee != utils::Uri(invitee)))
    return at.fail("no sent invitation with invId=", invitationId);
  // One refusal mustn't close it for the rest. True, since the message has been dealt with.
  if (type != Type::UserPin) {  // it is for others, too
    YUL_LOG(6) << at << "ignore rejection for e-mail or code invitation invId=" << invitationId;
    return true;
  }
  (reason == Reason::Declined ? invitation->isRejected : invitation->joinerPasswordFailure) = true;
  if (!core_.db.updateGroupInvitation(*invitation))
    return at.fail("couldn't update rejected invite ", invitationId);
  core_.ui.sendList(core::ListKind::listChange, *invitation);
  return true;
}

bool Rejections::prv_onJoinRejected(const Pin& inviter, std::uint16_t invitationId, Reason reason) {
  using Status = data::GroupInvitation::Status;
  // Looked up by inviter and number together, as the number is given out by the inviter and
  // another may use the same.
  auto invitation = core_.db.getGroupInvitationByPin(inviter, invitationId);
  if (!invitation) return at.fail("no received invitation with invId=", invitationId);
  if (invitation->isForRestore)
    core_.backup.restorer->invitationFailed(invitation->groupName, reason);
  // Only a full group has a status of its own; each other reason that gets here shows as a missing
  // invitation.
  const auto status = reason == Reason::GroupFull ? Status::FailedToJoinTooManyMembers
                                                  : Status::FailedToJoinNoInvitation;
  // A failed write doesn't stop the rest: the UI still gets the new status, and the placeholder
  // still has to go.
  if (!owner_.received->updateInviteStatus(*invitation, status))
    YUL_LOG(3) << at << "couldn't update invite status=" << status << " invId=" << invitationId;
  core_.ui.sendList(core::ListKind::listChange, *invitation);
  // Only the placeholder is deleted. The invitation's row stays, with the failure as its status.
  owner_.received->deleteIncompleteGroup(*invitation);
  return true;
}

}  // namespace kgx::invite
