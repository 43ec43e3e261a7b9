#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/group/group_manager.h"
#include "groups/core/requests/handlers.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/qr_codes.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/sent_invitations.h"

namespace kgx::core::requests {

namespace {

using invite::passphraseQuestion;
using utils::LogPrefix;
using Invitation = std::optional<data::GroupInvitationSent>;
using Secret = invite::SentInvitations::Secret;

constexpr char logName[] = "KGX::core::RequestManager";
constexpr LogPrefix inviting{logName, "::groupMemberInvite: "};

std::string optionalText(const HandleRequest& in, std::string_view key) {
  return in.ifFits<std::string>(key).value_or("");
}

std::int64_t invitationId(const HandleRequest& in) {
  return utils::toNumberOr<std::uint64_t>(in.text("invitationId"), 0);
}

bool mayInvite(const data::Group& group) {
  return group.isAdmin() || group.allowNonAdminToInvite();
}
bool asksForPassphrase(const data::Group& group) {
  return group.isProtected() && !group.autoPassphraseEnabled();
}

// The only question to a protected group is that for its passphrase.
Secret readQuestion(const HandleRequest& in, const data::Group& group) {
  if (group.autoPassphraseEnabled()) return {};
  const Secret given{optionalText(in, "securityQuestion"), optionalText(in, "securityAnswer")};
  if (!group.isProtected()) return given;
  const Secret right{passphraseQuestion, group.getPassphrase()};
  if (!given.question.empty() && (given.question != right.question || given.answer != right.answer))
    inviting.fail("invalid question / passphrase");
  return right;
}

// The invitee's own code, if the user has scanned it. False: refused.
bool readPersonalCode(const HandleRequest& in, const data::Group& group, const Pin& invitee,
                      Secret& secret) {
  using Status = data::GroupQRCodeScanned::Status;
  const std::string code = optionalText(in, "autoAcceptHash");
  if (code.empty() || asksForPassphrase(group)) return true;
  secret.ofCode = invite::QRCodes::secretOf(code).value_or("");
  if (secret.ofCode.empty()) return inviting.fail("autoAcceptHash is not long enough.");
  const bool isOwn = invitee == in.core.profile.pin;
  if (isOwn) YUL_LOG(5) << inviting << "User scanned their own qr code";
  in.core.ui.sendCustom(data::GroupQRCodeScanned{
      isOwn ? Status::AlreadyAMember : Status::AttemptingToJoin, in.request.cookie});
  return !isOwn;
}

Invitation inviteByPin(const HandleRequest& in, const data::Group& group, const Pin& invitee) {
  Secret secret = readQuestion(in, group);
  if (invitee == Pin()) return inviting.fail("The invitee has no PIN"), std::nullopt;
  if (in.core.db.isMemberInGroup(group.id(), invitee)) {
    YUL_LOG(6) << inviting << "Invited device is already a member of this group.";
  } else if (!in.core.groups.getRemainingMemberCapacity(group.id())) {
    inviting.fail("Maximum number of members reached for", group, ". Cannot invite new member.");
    return {};
  }
  if (!readPersonalCode(in, group, invitee, secret)) return {};
  if (invitee == in.core.profile.pin) {
    YUL_LOG(5) << inviting << "User invited their own pin";
    return {};
  }
  in.core.invitations.sendSelfPingDatum();
  return in.core.invitations.sent->sendInvitationByPin(
      group, invitee, optionalText(in, "inviteeVanityPin"), secret);
}

Invitation inviteByEmail(const HandleRequest& in, const data::Group& group,
                         const std::string& uri) {
  Secret secret = readQuestion(in, group);
  if (!readPersonalCode(in, group, Pin(), secret)) return {};
  const invite::EmailInvitation email{
      .emailId = utils::toNumberOr<std::uint32_t>(in.text("emailAccountId"), 1),
      .address = uri.substr(uri.rfind('/') + 1),
      .subject = optionalText(in, "localizedEmailInvitationSubject"),
      .body = optionalText(in, "localizedEmailInvitationMessage")};
  in.core.invitations.sendSelfPingDatum();
  return in.core.invitations.sent->sendInvitationByEmail(group, email, secret);
}

}  // namespace

bool groupMemberInvite(const HandleRequest& in) {
  const auto invitee = utils::Uri::parseOrNone(in.text("invitee"));
  const auto group = in.group();
  if (!group) return inviting.fail("Cannot get group");
  if (!mayInvite(*group)) {
    YUL_LOG(3) << inviting << "user not allowed to invite";
    return false;
  }
  Invitation invitation;
  if (invitee.type() == utils::Uri::Type::UserPin) {
    invitation = inviteByPin(in, *group, invitee.getPin());
  } else if (invitee.type() == utils::Uri::Type::UserEmail) {
    invitation = inviteByEmail(in, *group, invitee.text());
  } else {
    inviting.fail("Unsupported uri type in invitee for groupMemberInvite.",
                  " groupUri=", group->uri(), " invitee=", in.text("invitee"));
  }
  if (invitation) in.core.ui.sendList(ListKind::listAdd, *invitation, {}, in.request);
  return invitation.has_value();
}

bool groupInvitationResponse(const HandleRequest& in) {
  const auto& invitations = in.core.invitations;
  const std::int64_t id = invitationId(in);
  const std::string type = in.text("responseType");
  if (type == "Accept")
    return invitations.joining->acceptInvitation(id, optionalText(in, "securityResponse"));
  if (type == "DeclineSendResponse") {
    invitations.received->declineInvitation(id);
  } else if (type == "DeclineDontSendResponse") {
    invitations.received->ignoreInvitation(id);
  } else {
    return LogPrefix{logName, "::groupInvitationResponse: "}.fail("invalid responseType");
  }
  return true;
}

bool groupInvitationRemove(const HandleRequest& in) {
  return in.core.invitations.received->handleInvitationRemoveRequest(invitationId(in));
}

bool groupInvitationSentRemove(const HandleRequest& in) {
  return in.core.invitations.sent->handleSentInvitationRemoveRequest(invitationId(in));
}

bool groupQRCodeGet(const HandleRequest& in) {
  constexpr LogPrefix at{logName, "::prv_groupQRCodeCreate "};
  constexpr LogPrefix finding{logName, "::prv_getGroupForInvite"};
  const auto group = in.group();
  if (!group || !mayInvite(*group)) {
    group ? finding.fail(": Cannot invite other members to this group.")
          : finding.fail(" Cannot get group for uri=", in.text("groupUri"));
    return at.fail("cannot get group");
  }
  const auto code = in.core.invitations.codes->createGroupQRCode(*group);
  if (!code) return at.fail("cannot create groupQRCode");
  in.core.ui.sendCustom(*code, in.request);
  return true;
}

bool groupQRCodeScannedRequestGroupAccess(const HandleRequest& in) {
  constexpr LogPrefix at{logName, ":groupQRCodeScannedRequestGroupAccess "};
  return in.core.invitations.codes->handleGroupQRCodeScanned(in.text("qrcode"),
                                                             in.request.cookie) ||
         at.fail("failed to handle GroupQRCodeScanned.");
}

bool groupPersonalQRCodeDisplayed(const HandleRequest& in) {
  in.core.invitations.codes->setPersonalQRCode(
      in.body.get("displayed").asBool() ? std::optional(in.text("qrcode")) : std::nullopt);
  return true;
}

bool groupRestoreManualRetry(const HandleRequest& in) {
  in.core.backup.restorer->retryRecoveryStep3(in.text("restoreStatusId"));
  return true;
}

}  // namespace kgx::core::requests
