/*
 * Creates the invitations that a user sends, stores them, and finds the right one again when
 * somebody answers. The paths by PIN, address and code start from prv_makeSent and go through
 * prv_createInviteData, which adds keys and an id and writes the row before anything is sent; the
 * recovery path takes these steps itself, because its secret can be the group's passphrase. An
 * invitation for a code or an address names no PIN, so getGroupInvitationSent turns it into a
 * variant for the PIN that answers.
 */
#include "groups/sync/invitations/sent_invitations.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/errors.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/members/group_members.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/returning_members.h"
#include "groups/sync/keys/speke_data.h"
#include "groups/sync/server/message_sender.h"
#include "groups/sync/wire/cmime.h"
#include "runtime/text/base64.h"
#include "security/kp_crypto.h"

namespace kgx::invite {

namespace {

using Invitation = SentInvitations::Invitation;
using utils::Uri;

constexpr char defaultSubject[] = "Join my Quillstone Group!";
constexpr auto creating = operation("::prv_createInviteData: ");
constexpr auto findingSent = operation("::prv_getGroupInvitationSent: ");

// For the log.
std::string terms(const Invitation& invitation, const SentInvitations::Secret& secret) {
  // Of the question only the length is logged, and the answer is masked whether or not there is
  // one.
  return " Q=" + std::to_string(secret.question.size()) +
         " bytes A=*sensitive* icon=" + std::to_string(invitation.groupIconIndex) +
         " reinvite=" + std::to_string(invitation.reinvite) +
         " time=" + std::to_string(invitation.timestamp);
}

}  // namespace

std::string OutgoingEmailInvitation::getSerializedInvite() const {
  return createOutgoingInvitationData(invitation);
}

// It begins with the separator line, which sendInvitationByEmail also puts before a body of the
// caller's own, so both kinds of mail start alike.
std::string SentInvitations::prv_defaultBody() const {
  return std::string(cmime::separatorLine) +
         "Hi,\n\nI would like to invite you to join my group.\n\nIf your device does not have the "
         "Quillstone Messenger® application, you can download it from here: " +
         owner_.options.downloadUrl + ".\n\n";
}

// These are raw bytes, not text: a zero byte may be among them, so go by the string's length.
std::string SentInvitations::prv_randomSecret() const {
  std::string secret;
  core_.crypto.randomBytes(8, secret);
  return secret;
}

// The draft has no id, secret or keys yet and must not be stored as it is. Callers change single
// fields afterwards, such as the lifetime for a code or isForRestore for a recovery.
Invitation SentInvitations::prv_makeSent(const data::Group& group, Uri invitee) const {
  Invitation draft{{.groupUri = group.uri(),
                    .groupName = group.uniqueName(),
                    .groupDescription = group.description(),
                    .inviterPin = core_.profile.pin,
                    .inviterName = core_.profile.displayName,
                    .timeToLive = invitationLifetime,
                    .groupIconIndex = group.getGroupIconIndex(),
                    .invitee = std::move(invitee),
                    .timestamp = utils::nowMs(),
                    .isUnread = true,
                    .isGroupProtected = group.isProtected()}};
  // This is the total over all attempts: 2 attempts of 5 tries each would give 10. It is worked
  // out last because triesPerAttempt is asked of the filled draft. For a code,
  // prv_createInviteData replaces it.
  draft.numTries = draft.maxAttempts * draft.triesPerAttempt();
  return draft;
}

// The handlers belong to the whole body, so a failure of the random source or of the key
// derivation ends as a logged false. The draft may then be half filled, with a hint and a secret
// but no keys, and has to be dropped.
bool SentInvitations::prv_makeKeys(Invitation& draft, const Secret& secret) const try {
  draft.sharedSecretHint = secret.question;
  if (secret.question.empty()) {
    // A code's secret is drawn by the caller and used as it is; otherwise one is drawn here.
    // Neither was typed by a person, so there is nothing to fold and both key arguments are the
    // same.
    draft.sharedSecret = secret.ofCode.empty() ? prv_randomSecret() : secret.ofCode;
    makeSpekeKeys(draft, draft.sharedSecret, draft.sharedSecret, core_.crypto);
  } else {
    if (secret.answer.empty()) return creating.fail("Question is not empty but answer is empty!");
    draft.sharedSecret = utils::foldText(secret.answer);
    // A typed answer is folded by both rules, and makeSpekeKeys gets the two results. The draft
    // itself keeps the foldText form, so the order of these two arguments matters.
    makeSpekeKeys(draft, draft.sharedSecret, utils::foldTextLegacy(secret.answer), core_.crypto);
  }
  YUL_LOG(7) << creating << "key data\nShared Secret: *sensitive*" << hiddenSpekeKeys;
  return true;
} catch (const yul::crypto::crypto_error& error) {
  return creating.fail("Cannot generate random bytes: ", error.what());
} catch (const utils::group_error& error) {
  return creating.fail("failed build keys: ", error.what());
}

// Completes and stores it.
bool SentInvitations::prv_createInviteData(const data::Group& group, Invitation& draft,
                                           const Secret& secret) {
  // Storing comes last, so a failure in any earlier step leaves no row behind.
  if (!prv_makeKeys(draft, secret)) return false;
  draft.invitationId = core_.db.generateInvitationId();
  // Zero stands for failure here, so it cannot serve as an id.
  if (!draft.invitationId) return creating.fail("failed to generate invitation id");
  if (!secret.ofCode.empty()) {
    // One code serves many people, so its tries count the group's free places and not the attempts
    // of one invitee: with 3 places open, numTries is 3. With none open, no invitation is made.
    draft.numTries = core_.groups.getRemainingMemberCapacity(group.id());
    if (!draft.numTries)
      return creating.fail("no more open member positions for group: ", group.id());
  }
  return core_.db.addGroupInvitation(draft) ||
         creating.fail("failed to persist invitation data with id ", draft.invitationId);
}

// Of a group that has lost all its admins.
void SentInvitations::prv_groupMemberAdminAdd(const data::Group& group) {
  if (group.canAssumeAdmin()) core_.groups.members->groupMemberAdminAdd(core_.profile.pin, group);
}

void SentInvitations::prv_report(const data::Group& group, const std::string& invitee,
                                 const std::string& body) {
  // The PIN and email paths come here after the invitation has been handed over; codes and
  // recoveries are not reported.
  core_.emitter.invitationEvent(metrics::Emitter::Event::GroupInvite, core_.profile.pin.text(),
                                invitee, group.displayName(), group.isProtected(),
                                group.description(), body);
}

std::optional<Invitation> SentInvitations::sendInvitationByPin(const data::Group& group,
                                                               const Pin& invitee,
                                                               const std::string& vanityPin,
                                                               const Secret& secret) {
  constexpr auto at = operation("::sendInvitationByPin (STAGE 1):");
  constexpr auto failed = operation("::sendInvitationByPin failed - ");
  auto invitation = prv_makeSent(group, Uri(invitee));
  invitation.inviteeVanityPin = vanityPin;
  YUL_LOG(5) << at << " pin=" << invitee << " group=" << group << " qrSecret=*sensitive*"
             << terms(invitation, secret);
  YUL_LOG(6) << at << " invitee vanity pin=" << vanityPin;
  prv_groupMemberAdminAdd(group);
  const char* refusal = nullptr;
  // The order of the checks matters. The last branch is the one that changes stored data, and it
  // is reached only when the others have found nothing wrong. Within it, forget goes first: if the
  // note of an earlier removal can't be cleared, no invitation is created.
  if (invitee == core_.profile.pin) {
    refusal = "can't invite self";
  } else if (!secret.ofCode.empty() && !secret.question.empty()) {
    refusal = "either QR secret or security question can be set; not both.";
  } else if (!owner_.returning->forget(group.id(), invitee) ||
             !prv_createInviteData(group, invitation, secret)) {
    refusal = "creating invite data failed.";
  }
  // The comma drops what fail returns, once it has logged, and makes the result empty.
  if (refusal) return failed.fail(refusal), std::nullopt;

  const std::string body = prv_defaultBody();
  // The expiry is counted from the invitation's own timestamp, not from a second look at the
  // clock, so that it agrees with the stored record. A timestamp of 1000 and a lifetime of 500
  // would give 1500.
  core_.server.sendCmimeInvitation(
      invitee,
      cmime::buildMessageFromPager(invitee, core_.profile.pin, defaultSubject, body,
                                   createOutgoingInvitationData(invitation)),
      invitation.timestamp + invitationLifetime);
  prv_report(group, invitee.text(), body);
  return invitation;
}

std::optional<Invitation> SentInvitations::sendInvitationByEmail(const data::Group& group,
                                                                 EmailInvitation email,
                                                                 const Secret& secret) {
  constexpr auto at = operation("::sendInvitationByEmail (STAGE 1):");
  // The invitee is the address, since the PIN behind it isn't known before somebody answers.
  auto invitation = prv_makeSent(group, Uri(Uri::Type::UserEmail, email.address));
  YUL_LOG(6) << at << " email=" << email.address;
  YUL_LOG(5) << at << " emailID=" << email.emailId << " group=" << group
             << terms(invitation, secret);
  prv_groupMemberAdminAdd(group);
  // This is tested before prv_createInviteData, so that no row is stored for a mail that can't go
  // out.
  if (!owner_.options.sendEmail) {
    YUL_LOG(3) << operation(" No SendEmailFunction set");
    return {};
  }
  // Only the question and answer are passed on. A code secret in the argument has no effect here,
  // and numTries stays as prv_makeSent set it.
  if (!prv_createInviteData(group, invitation, {secret.question, secret.answer})) {
    operation("::sendInvitationByEmail failed - ").fail("creating invite data failed.");
    return {};
  }
  if (email.subject.empty()) email.subject = defaultSubject;
  // The default body already has its separator line; only a body from the caller needs one put in
  // front. The email was taken by value, so these changes stay in this call.
  email.body = email.body.empty() ? prv_defaultBody() : email.body.insert(0, cmime::separatorLine);
  owner_.options.sendEmail({email, group.displayName(), invitation});
  prv_report(group, email.address, email.body);
  return invitation;
}

// A code's invitation is known by its invitee of type None. The variants made from it carry the
// joiner's PIN instead, so they are passed over.
std::optional<Invitation> SentInvitations::prv_findSentQRCodeInvite(
    const std::string& groupUri) const {
  std::vector<Invitation> all;
  if (!core_.db.getSentInvitationRecords(all)) {
    YUL_LOG(3) << operation("::prv_findSentQRCodeInvite: ")
               << "call to get sent group invitations failed";
    return {};
  }
  for (auto& invitation : all) {
    if (invitation.groupUri == groupUri && invitation.invitee.type() == Uri::Type::None)
      return std::move(invitation);
  }
  return {};
}

// An invitation found here keeps its id, secret and keys, so a code that is already in use still
// fits the stored record. Only the name and the tries are brought up to date.
std::optional<Invitation> SentInvitations::getCodeInvitation(const data::Group& group) {
  constexpr auto at = operation("::createGroupQRCode: ");
  YUL_LOG(5) << at << "(STAGE 1)";
  if (auto found = prv_findSentQRCodeInvite(group.uri())) {
    YUL_LOG(6) << at << "found an existing QRCode invite.";
    found->inviterName = core_.profile.displayName;
    // The places may have changed since the code was made: with 10 open then and 4 taken since,
    // this gives 6.
    found->numTries = core_.groups.getRemainingMemberCapacity(group.id());
    if (!found->numTries)
      return at.fail("no more open member positions for group: ", group.id()), std::nullopt;
    if (core_.db.updateGroupInvitation(*found)) return found;
    at.fail("failed to update invitation data with rowId=", found->rowId);
    // The row that couldn't be updated is dropped, so that the next call can start with a new one.
    removeSentGroupInvitationAndInformUI(*found);
    return {};
  }
  YUL_LOG(6) << at << "failed to find existing QRCode invite, generating.";
  auto invitation = prv_makeSent(group, {});
  invitation.groupDescription.clear();
  // The code of a plain group has no end date, while that of a protected group keeps
  // invitationLifetime. A variant made from either gets a lifetime of its own.
  if (!group.isProtected()) invitation.timeToLive.reset();
  // Passing the secret as ofCode does two things: prv_makeKeys takes it as it is, and
  // prv_createInviteData counts the tries by open places.
  if (prv_createInviteData(group, invitation, {.ofCode = prv_randomSecret()})) return invitation;
  return at.fail("failed to create invite data"), std::nullopt;
}

std::string SentInvitations::createInvitationForRecovery(const data::Group& group,
                                                         const Pin& restorer) {
  constexpr auto at = operation("::createInvitationForRecovery ");
  YUL_LOG(5) << at << "(RECOVERY Step 5/STAGE 1): Received create invitation request with " << group
             << " serverGroupId=" << group.getServerGroupId() << " and invitee pin=" << restorer;
  if (restorer == core_.profile.pin) return at.fail("Can't invite self"), "";
  auto invitation = prv_makeSent(group, Uri(restorer));
  invitation.isForRestore = true;
  try {
    // The passphrase is asked for only if the group is protected and its passphrase isn't
    // automatic. In the other cases the hint stays empty and a random secret is used.
    const bool asks = group.isProtected() && !group.autoPassphraseEnabled();
    invitation.sharedSecretHint = asks ? passphraseQuestion : "";
    invitation.sharedSecret =
        asks ? utils::foldTextLegacy(group.getPassphrase()) : prv_randomSecret();
    // There is one secret in one folding, so both key fields get the same keys, unlike the two
    // foldings in prv_makeKeys.
    invitation.localSpekeKeys = invitation.localLegacySpekeKeys =
        crypto::SpekeData(invitation.sharedSecret, group.isProtected(), core_.crypto).keys();
  } catch (const std::runtime_error& error) {
    return at.fail("failed build keys: ", error.what()), "";
  }
  invitation.invitationId = core_.db.generateInvitationId();
  if (!invitation.invitationId) return at.fail("failed to generate invitation id"), "";
  if (!core_.db.addGroupInvitation(invitation))
    return at.fail("Cannot persist invitation data with invId=", invitation.invitationId), "";
  // This must stay after addGroupInvitation: the stored row keeps its lifetime, and only the copy
  // that is encoded below goes without.
  invitation.timeToLive.reset();  // who comes late is told so, and may try again
  std::string text;
  yul::string::base64::encode(yul::string::base64::standard, text,
                              createOutgoingInvitationData(invitation));
  return text;
}

void SentInvitations::removeInvitationsOf(const data::Group& group, const Pin& joiner) {
  std::vector<Invitation> all;
  core_.db.getSentInvitationRecords(all);
  for (const auto& invitation : all) {
    // Variants have the joiner as invitee, so they go too. The open invitation for a code or an
    // address names no PIN and stays for others.
    if (invitation.groupName == group.uniqueName() && invitation.invitee == Uri(joiner))
      removeSentGroupInvitationAndInformUI(invitation);
  }
}

std::optional<Invitation> SentInvitations::getGroupInvitationSent(std::uint16_t invitationId,
                                                                  const Pin& sender,
                                                                  bool createVariant) {
  constexpr auto& at = findingSent;
  const Uri invitee(sender);
  auto invitation = core_.db.getGroupSentInvitation(invitationId);
  if (!invitation) return at.fail("no group found with invitation id ", invitationId), std::nullopt;
  // An invitation made out to this very PIN is returned at once, without a look at its expiry or
  // at createVariant.
  if (invitation->invitee == invitee) return invitation;
  // Only these two types are open to a PIN they don't name. An invitation for another PIN ends in
  // the empty result below.
  if (const auto type = invitation->invitee.type();
      type == Uri::Type::None || type == Uri::Type::UserEmail) {
    // A joiner who answers again gets the variant he already has, even with createVariant false or
    // after the original has expired. Only a new variant needs both conditions.
    if (auto variant = core_.db.getVariantGroupInvitationSent(invitationId, invitee.text())) {
      YUL_LOG(6) << at << "existing variant, invId=" << invitationId
                 << " variantId=" << variant->variantId << ", inviteeUri= " << invitee;
      return variant;
    }
    if (createVariant && !invitation->hasExpired(utils::certainNowMs()))
      return prv_makeVariant(std::move(*invitation), sender);
  }
  YUL_LOG(5) << at << "No GroupInvitation, matching invId=" << invitationId
             << " and remote pin=" << sender;
  return {};
}

std::optional<Invitation> SentInvitations::prv_makeVariant(Invitation variant, const Pin& joiner) {
  // The variant keeps the invitationId of the original, and getVariantGroupInvitationSent finds it
  // by that id together with the joiner's PIN.
  variant.variantId = core_.db.generateInvitationId();
  if (!variant.variantId) return findingSent.fail("failed to generate invitation id"), std::nullopt;
  // This has to come before the invitee is overwritten, since the type tells where the variant
  // comes from. For a code the time starts now, at the joiner's answer; for an address the
  // timestamp and lifetime of the original go on.
  if (variant.invitee.type() == Uri::Type::None) {
    variant.timestamp = utils::nowMs();
    variant.timeToLive = invitationLifetime;
  }
  variant.invitee = Uri(joiner);
  // As with an invitation by PIN, the note of an earlier removal goes first, and if that fails
  // nothing is stored.
  const bool stored =
      owner_.returning->forget(data::Group::getGroupIdFromUri(variant.groupUri), joiner) &&
      core_.db.addGroupInvitation(variant);
  YUL_LOG(stored ? 6 : 2) << findingSent << (stored ? "persisted" : "failed to persist")
                          << " variant invId=" << variant.invitationId
                          << ", variantId=" << variant.variantId << ", remote pin=" << joiner;
  return stored ? std::optional(variant) : std::nullopt;
}

bool SentInvitations::handleSentInvitationRemoveRequest(std::int64_t rowId) {
  constexpr auto at = operation("::handleSentInvitationRemoveRequest: ");
  YUL_LOG(5) << at << "rowId=" << rowId;
  if (const auto invitation = core_.db.getGroupSentInvitationById(rowId))
    return removeSentGroupInvitationAndInformUI(*invitation);
  YUL_LOG(3) << at << "no invitation found rowId=" << rowId;
  return false;
}

bool SentInvitations::removeSentGroupInvitationAndInformUI(const Invitation& invitation) {
  YUL_LOG(6) << operation("::prv_removeSentGroupInvitationAndInformUI: ")
             << "removing invite rowId=" << invitation.rowId;
  // The list is told before the row is deleted; the returned value speaks for the database alone.
  core_.ui.sendList(core::ListKind::listRemove, invitation);
  return core_.db.deleteGroupInvitation(invitation.rowId);
}

}  // namespace kgx::invite
