#include "groups/storage/device/group_invitation.h"

#include "groups/common/text.h"
#include "runtime/json/writer.h"
#include "runtime/log/names.h"
#include "runtime/text/printed.h"

namespace kgx {

std::ostream& database::operator<<(std::ostream& out, InvitationStatus::type status) {
  using Status = InvitationStatus;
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

std::ostream& data::operator<<(std::ostream& out, const GroupInvitationSent& invitation) {
  return out << "KGX::data::GroupInvitationSent(rowId=" << invitation.rowId
             << " invId=" << invitation.invitationId << " variantId=" << invitation.variantId
             << ')';
}

void data::GroupInvitation::toJson(JsonWriter& element) const {
  element.add("groupName", groupName.substr(0, groupName.rfind('~')))
      .add("groupUniqueName", groupName)
      .add("invitationId", rowId)
      .add("securityQuestion", sharedSecretHint)
      .add("inviterPin", inviterPin.text())
      .add("inviterUri", utils::Uri(inviterPin).text())
      .add("timestamp", utils::toSecondsString(timestamp))
      .add("inviterDisplayName", inviterName)
      .add("groupDescription", groupDescription)
      .add("isForRestore", isForRestore)
      .add("isUnread", isUnread)
      .add("groupIsProtected", isGroupProtected)
      .add("state", yul::string::printed(status))
      .addNumber("attemptsRemaining", numTries / triesPerAttempt())
      .addNumber("attemptsMax", maxAttempts);
}

void data::GroupInvitationSent::toJson(JsonWriter& element) const {
  element.add("groupUri", groupUri).add("invitationId", rowId).add("invitee", invitee.text());
  if (!inviteeVanityPin.empty()) element.add("inviteeVanityPin", inviteeVanityPin);
  element.add("timestamp", utils::toSecondsString(timestamp))
      .add("invitationRejectedByInvitee", isRejected)
      .add("invitationJoinerPasswordFailure", joinerPasswordFailure)
      .add("isUnread", isUnread);
}

}  // namespace kgx
