/*
 * Gives invitations and their status a readable form for streams such as the log. An invitation is
 * named by its ids alone, so that its group name, keys and hint don't get into the output.
 */
#include "groups/sync/invitations/group_invitation.h"

#include "runtime/log/names.h"
#include "runtime/unbuilt.h"

namespace kgx {

std::ostream& database::operator<<(std::ostream& out, InvitationStatus::type status) {
  using Status = InvitationStatus;
  // A status that is added to the enum needs its pair here too, or printName has no name for it.
  return yul::log::printName(out, status,
                             {{Status::New, "New"},
                              {Status::InvitationAcceptedWaitingForConfirmation,
                               "InvitationAcceptedWaitingForConfirmation"},
                              {Status::InvitationAcceptedWaitingForPasswordVerification,
                               "InvitationAcceptedWaitingForPasswordVerification"},
                              {Status::FailedToJoinBadPassword, "FailedToJoinBadPassword"},
                              {Status::FailedToJoinTooManyMembers, "FailedToJoinTooManyMembers"},
                              {Status::FailedToJoinNoInvitation, "FailedToJoinNoInvitation"}});
}

std::ostream& data::operator<<(std::ostream& out, const GroupInvitation& invitation) {
  return out << "KGX::data::GroupInvitation(rowId=" << invitation.rowId
             << " invId=" << invitation.invitationId << ')';
}

// Adds the variantId, which prv_hasJoinedSince and others look at, so the log shows why two sent
// invitations may be treated differently. Keep the secrets of the record out of this line.
std::ostream& data::operator<<(std::ostream& out, const GroupInvitationSent& invitation) {
  return out << "KGX::data::GroupInvitationSent(rowId=" << invitation.rowId
             << " invId=" << invitation.invitationId << " variantId=" << invitation.variantId
             << ')';
}

void data::GroupInvitation::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupInvitation::toJson", element);
}

void data::GroupInvitationSent::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupInvitationSent::toJson", element);
}

}  // namespace kgx
