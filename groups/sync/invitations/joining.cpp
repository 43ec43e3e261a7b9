/*
 * Takes the invitee through a join. acceptInvitation makes the keys, puts a placeholder group in
 * place and sends the join; the inviter's answer comes to processInviterKeyConfirmation, which
 * checks it against the stored invitation and then either completes the group or treats the
 * password as wrong. Between these steps the state lives in the database, in the invitation's row,
 * so changes must be saved there before a message goes out. The relay reports back through the two
 * callbacks, which find their record by the text attached to the message.
 */
#include "groups/sync/invitations/joining.h"

#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "groups/core/contacts/self_contact.h"
#include "groups/core/group/group_creation.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/members/member_records.h"
#include "groups/core/news/notification_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/rejections.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/keys/speke_data.h"
#include "groups/sync/relay/inactive_member_checker.h"
#include "groups/sync/sending/table_transfer.h"
#include "security/kp_crypto.h"

namespace kgx::invite {

namespace {

using namespace msg::kgxk;
using core::ListKind;
using Status = data::GroupInvitation::Status;

// Shared by the helpers of each path, so that their log lines carry the name of the step they
// belong to. The result of fail serves as the false that a bool method returns.
constexpr auto accepting = operation("::acceptInvitation: (STAGE 2b) ");
constexpr auto confirming = operation("::prv_processInviterKeyConfirmation: ");

}  // namespace

// Runs for the user's answer, and again from prv_handleWrongPassword with an empty one to try the
// legacy keys. It works on a copy of the row, which prv_sendJoin writes back as a whole; an
// earlier failure leaves just the lowered number of tries.
bool Joining::acceptInvitation(std::int64_t rowId, const std::string& answer) {
  constexpr auto& at = accepting;
  YUL_LOG(6) << at << "rowId=" << rowId << " password=*sensitive*";
  auto invitation = core_.db.getGroupInvitationById(rowId);
  if (!invitation) return at.fail("no invitation found rowId=", rowId);
  if (invitation->isUnread) core_.notifications.removeInvitationSplat(*invitation);
  // Its own placeholder counts as a group already.
  if (!owner_.received->placeholderOf(*invitation) && core_.groups.isMaxGroupsReached()) {
    YUL_LOG(5) << at << "rowId=" << rowId << " too many groups; cannot accept invitation";
    core_.ui.sendList(ListKind::listChange, *invitation);  // it was read
    return false;
  }
  // Paid and saved before the answer is used, so a try that fails further on still counts. At zero
  // it stays there, which lets the legacy repeat run after the last try was taken.
  if (invitation->numTries) --invitation->numTries;
  if (!core_.db.updateGroupInvitationNumberOfTries(*invitation))
    return at.fail("unable to update numTries for rowId=", rowId);
  if (!prv_makeKeys(*invitation, answer)) return false;
  if (!invitation->isForRestore) prv_endRestore(*invitation);
  if (!prv_makePlaceholder(*invitation)) return false;
  if (!prv_sendJoin(*invitation)) {
    // The invitation can't proceed without its join. sendFailureCallback does the same when the
    // relay gives up on the message later.
    owner_.received->abandon(*invitation);
    return false;
  }
  core_.ui.sendList(ListKind::listChange, *invitation);
  YUL_LOG(6) << at << "rowId=" << rowId << " Done";
  return true;
}

// Those of an earlier try stay, unless its password was wrong.
bool Joining::prv_makeKeys(Invitation& invitation, const std::string& answer) {
  using Use = core::KeyManager::Use;
  constexpr auto at = operation("::prv_createJoinMessage: ");
  YUL_LOG(6) << at << "(STAGE 2b) creating join message";
  const bool asks = !invitation.sharedSecretHint.empty();
  // Set ahead of the early return below, so that a repeat with old keys gets its status too.
  invitation.status = asks ? Status::InvitationAcceptedWaitingForPasswordVerification
                           : Status::InvitationAcceptedWaitingForConfirmation;
  // This is why the legacy repeat needs no answer: the first pass made both password pairs, and
  // with isLegacy set spekeKeysOf finds the second one here. After a wrong password both are
  // reset, the test fails, and the signing and encryption keys are renewed along with them.
  if (spekeKeysOf(invitation) && invitation.localVerifyingKeys && invitation.localEncryptionKeys)
    return true;
  try {
    if (!asks) {
      // A secret that came with the invitation wasn't typed by anybody, so it is used unfolded and
      // both pairs come from the same text.
      makeSpekeKeys(invitation, invitation.sharedSecret, invitation.sharedSecret, core_.crypto);
    } else {
      // An answer is folded in two ways, as the inviter may have used either. The first form is
      // tried first, except for a protected group, which goes straight to the legacy one.
      makeSpekeKeys(invitation, utils::foldText(answer), utils::foldTextLegacy(answer),
                    core_.crypto);
    }
  } catch (const utils::group_error& error) {
    return at.fail("invId=", invitation.invitationId, " failed to generate keys: ", error.what());
  }
  YUL_LOG(7) << at << " - key data\nPassword: *sensitive*" << hiddenSpekeKeys;
  const bool isProtected = invitation.isGroupProtected;
  invitation.localVerifyingKeys = core_.keyManager.generateKeyPair(isProtected, Use::Signing);
  invitation.localEncryptionKeys = core_.keyManager.generateKeyPair(isProtected, Use::Encryption);
  return (invitation.localVerifyingKeys && invitation.localEncryptionKeys) ||
         at.fail("invId=", invitation.invitationId, " failed to generate keys");
}

// The user goes his own way back.
void Joining::prv_endRestore(const Invitation& invitation) {
  const auto restore = core_.db.getGroupRestoreFromUniqueName(invitation.groupName);
  if (!restore) return;
  YUL_LOG(5) << accepting << "aborting automatic restore";
  // Ends the pending restore of the same group, then clears away the other invitations to it. The
  // caller skips this for an invitation that itself belongs to a restore.
  core_.backup.restorer->deleteGroupRestore(restore->restoreStatusId, false);
  owner_.received->removeOthers(invitation, true);
}

bool Joining::prv_makePlaceholder(Invitation& invitation) try {
  // Makes the call repeatable: it runs when the invitation is accepted and once more when the
  // inviter has confirmed.
  if (owner_.received->placeholderOf(invitation)) return true;
  // Another inviter's answer may still be awaited.
  if (const auto other = core_.db.getGroup(invitation.groupName)) {
    // A group of that name without an availability is one the user is in already, and it must not
    // be replaced. Any other is deleted to make room.
    if (!other->availability()) return accepting.fail("already a member of group=", *other);
    core_.groups.leaving->deleteGroup(*other, false, false);
  }
  // Changes the object in memory only; on the way out it is prv_sendJoin that saves it.
  invitation.groupUri = core_.groups.creation->createDummyGroupFromInvitation(invitation).uri();
  return true;
} catch (const utils::group_error& error) {
  return accepting.fail("rowId=", invitation.rowId,
                        " failed to create dummy group: ", error.what());
}

bool Joining::prv_sendJoin(Invitation& invitation) {
  constexpr auto& at = accepting;
  const std::int64_t rowId = invitation.rowId;
  // Each join gets a fresh nonce, so an answer to an earlier join no longer matches the row.
  core_.crypto.generateRandom(sizeof invitation.nonce, &invitation.nonce);
  invitation.nonce >>= 1;  // the database's numbers are signed
  // Must come before sending: the inviter's answer is checked against the row as read from the
  // database, with this nonce and these keys.
  if (!core_.db.updateGroupInvitation(invitation))
    return at.fail("rowId=", rowId, " failed to update invitation data");
  YUL_LOG(5) << at << "rowId=" << rowId
             << " groupId=" << data::Group::getGroupIdFromUri(invitation.groupUri)
             << " group=" << owner_.groupLogName(invitation.groupName)
             << " protected=" << int{invitation.isGroupProtected}
             << " sending JOIN message to pin=" << invitation.inviterPin;
  // The key pairs are used without a check, which relies on prv_makeKeys having returned true for
  // this invitation.
  const JoinMessage join{.invitationId = invitation.invitationId,
                         .spekeKey = spekeKeysOf(invitation)->publicKey,
                         .signingKey = invitation.localVerifyingKeys->publicKey,
                         .encryptionKey = invitation.localEncryptionKeys->publicKey,
                         .nonce = invitation.nonce,
                         .isCurrent = true};
  return sendKeyMessage(core_.kgxk, invitation.inviterPin,
                        OutgoingKgxkMessage(invitation.groupName, join),
                        {.subtype = unsent::accept, .foreignKeyData = std::to_string(rowId)}) ||
         at.fail("rowId=", rowId, " failed to accept invitation - permanent transport failure");
}

void Joining::sendFailureCallback(const std::string& rowId) {
  // Text that isn't a number is looked up as row 0.
  auto invitation = core_.db.getGroupInvitationById(utils::toNumberOr<std::uint64_t>(rowId, 0));
  if (!invitation) {
    operation("::prv_sendFailureCallback: ").fail("rowId=", rowId, " no invitation found");
    return;
  }
  owner_.received->abandon(*invitation);
  // The restorer is waiting for this join, so it hears of the failure as if the inviter had no
  // such invitation.
  if (invitation->isForRestore)
    core_.backup.restorer->invitationFailed(invitation->groupName,
                                            Rejections::Reason::NoInvitation);
}

// Of a protected group, this stores the key that came; after a wrong password the next replaces it.
std::optional<std::string> Joining::prv_confirmationKey(
    const Invitation& invitation, const InviterKeyConfirmationMessage& message) try {
  const crypto::SpekeData speke(spekeKeysOf(invitation), core_.crypto);
  const auto sharedKey = speke.calculateSharedKey(message.spekeKey);
  // Without protection the shared key itself is the confirmation key, and an empty one is passed
  // on for the caller to stop at. With protection it serves to take the group key out of the
  // message, and what saveSymmetricKeyFromExchange returns confirms instead.
  if (!sharedKey || !invitation.isGroupProtected) return sharedKey;
  // The comma logs the failure and then returns the empty result.
  if (!message.encryptedGroupKey)
    return confirming.fail("No encrypted group key in message"), std::nullopt;
  return core_.keyManager.saveSymmetricKeyFromExchange(invitation.groupName, invitation.inviterPin,
                                                       core_.profile.pin, *sharedKey,
                                                       *message.encryptedGroupKey);
} catch (const utils::group_error& error) {
  return confirming.fail("cannot generate SpekeData: ", error.what()), std::nullopt;
} catch (const yul::crypto::crypto_error& error) {
  return confirming.fail("cannot decrypt group key: ", error.what()), std::nullopt;
}

// Nothing about the group changes until the inviter's digest matches, apart from the key that
// prv_confirmationKey stores for a protected one. The result says whether the message was dealt
// with, so a wrong password can give true.
bool Joining::processInviterKeyConfirmation(const Pin& inviter, const std::string& groupName,
                                            const InviterKeyConfirmationMessage& message) {
  constexpr auto& at = confirming;
  YUL_LOG(5) << at << "(STAGE 4a) invId=" << message.invitationId
             << " group=" << owner_.groupLogName(groupName) << " pin=" << inviter;
  // The sender's PIN is part of the search, so an answer from another PIN doesn't find the
  // invitation.
  auto invitation = core_.db.getGroupInvitationByPin(inviter, message.invitationId);
  if (!invitation) return at.fail("no invitation found with invId=", message.invitationId);
  if (message.nonce != invitation->nonce) return at.fail("nonce data doesn't match");
  const auto key = prv_confirmationKey(*invitation, message);
  if (!key) return false;

  // Holds a reference to the invitation and views into its keys and the message. Both digests are
  // therefore taken before anything below can reset those keys. The inviter's party comes first
  // although this side is the joiner, since both must digest in one order.
  const Exchange exchange{
      *invitation,
      core_.profile.pin,
      {message.spekeKey, message.signingKey, message.encryptionKey},
      {spekeKeysOf(*invitation)->publicKey, invitation->localVerifyingKeys.value().publicKey,
       invitation->localEncryptionKeys.value().publicKey},
      invitation->isGroupProtected ? message.encryptedGroupKey : std::nullopt};
  // What the inviter must have sent if both know the password; the next line is what this side
  // sends back as its own proof.
  const auto expected = exchange.calculateKeyConfirmation(*key, Exchange::Flow::Inviter);
  const auto own = exchange.calculateKeyConfirmation(*key, Exchange::Flow::Joiner);
  if (!expected || !own) return at.fail(expected ? "Cannot calculate y_B" : "Cannot calculate x_B");
  if (*expected != message.confirmation) return prv_handleWrongPassword(*invitation);
  // Another invitation that was accepted since has taken the place of its group.
  if (!prv_makePlaceholder(*invitation)) return false;

  owner_.received->removeGroupInvitationAndInformUI(*invitation);
  const std::string& name = invitation->groupName;
  // The result isn't looked at, and the join is completed without waiting for delivery. The group
  // name goes along because the invitation is already removed, and the delivery callback has to
  // find the group by it.
  sendKeyMessage(
      core_.kgxk, inviter,
      OutgoingKgxkMessage(name, JoinerKeyConfirmationMessage{message.invitationId, *own}),
      {.subtype = unsent::joinerKeyConfirmation, .foreignKeyData = name});
  return prv_completeJoin(*invitation, message);
}

// Gives the password a second chance in its legacy form before the user hears of it. Starting with
// 4 tries, the first join leaves 3, the legacy repeat 2, and only its failure clears the keys and
// sets the bad password status. Starting with 2, the repeat leaves 0 and the inviter gets a
// rejection. A protected group skips the repeat.
bool Joining::prv_handleWrongPassword(Invitation& invitation) {
  if (!invitation.isLegacy && !invitation.isGroupProtected) {  // the inviter may fold the old way
    invitation.isLegacy = true;
    // acceptInvitation reads the row afresh, so without this it would use the same keys again.
    if (!core_.db.updateGroupInvitation(invitation))
      return confirming.fail("unable to update invitation on database");
    acceptInvitation(invitation.rowId, "");
    return true;
  }
  if (invitation.numTries) {
    // The next answer starts over with the current form, and with the pairs gone prv_makeKeys has
    // to derive new ones from it.
    invitation.isLegacy = false;
    invitation.localSpekeKeys.reset();
    invitation.localLegacySpekeKeys.reset();
  } else {
    owner_.rejections->sendRejectionMessage(invitation.inviterPin, invitation.groupName,
                                            Rejections::Reason::NoAttemptsLeft,
                                            invitation.invitationId);
  }
  if (!owner_.received->updateInviteStatus(invitation, Status::FailedToJoinBadPassword)) {
    YUL_LOG(6) << confirming << "unable to update invite";
    return false;
  }
  // With tries left, a restore can still succeed through this invitation.
  if (!invitation.numTries) owner_.received->cleanupGroupRestore(invitation);
  core_.ui.sendList(ListKind::listChange, invitation);
  return true;
}

// Works on the caller's copy, as the stored invitation is gone by now. The steps aren't undone
// when a later one fails: the group remains, and false ends up as a log line in onMessageReceived.
bool Joining::prv_completeJoin(const Invitation& invitation,
                               const InviterKeyConfirmationMessage& message) {
  constexpr auto at = operation("::prv_completeJoin: ");
  const Pin& inviter = invitation.inviterPin;
  // Turns the placeholder into the real group, which is why the caller makes sure of one first.
  const auto group = core_.groups.creation->updateGroupFromInvitation(invitation);
  if (!group) return at.fail("unable to find a group to update");
  YUL_LOG(5) << at << "Waiting for inviter pin=" << inviter
             << " to confirm delivery of Joiner Key Confirmation for group=" << *group
             << " and invId=" << invitation.invitationId;
  core_.db.setSelfJoinTimeForGroup(group->id());
  core_.backup.restorer->restoredGroupJoined(*group);
  owner_.received->removeOthers(invitation, false);
  if (!invitation.isForRestore) core_.notifications.addGroupSplat(*group);
  core_.ui.sendList(ListKind::listAdd, *group);

  const auto self = core_.contacts.self->getSelfContact();
  if (!self) {
    YUL_LOG(1) << at << "unable to find self contact";
    return false;
  }
  const auto member = core_.groups.memberRecords->addSelfToGroup(*group, *self, false);
  if (!member) return at.fail("unable add self to the group");
  core_.ui.sendList(ListKind::listAdd, *member, group->uri());
  core_.groups.memberRecords->addResolutionOfSelf(*group, true);
  // These keys were part of the digest that has just been compared, so they are stored only after
  // the inviter has proved to know the password.
  if (!core_.keyManager.addPublicKeys(group->id(), inviter, message.signingKey,
                                      message.encryptionKey))
    return at.fail("unable to store the keys of the inviter");
  core_.inactiveMembers.memberReady(*group, inviter, false, false);
  return true;
}

void Joining::joinerKeyConfirmationDeliveryCallback(const utils::PinSet& delivered,
                                                    const std::string& groupName) {
  using Mode = sync::TableTransfer::ShareMode;
  constexpr auto at = operation("::prv_joinerKeyConfirmationDeliveryCallback ");
  if (delivered.pins().empty()) {
    at.fail("no PINs from the DeliveryInfo");
    return;
  }
  // The confirmation was sent to a single PIN, so the first one is the inviter. The check above
  // keeps begin() from being dereferenced on an empty set.
  const Pin& inviter = *delivered.pins().begin();
  const auto group = core_.db.getGroup(groupName);
  // The group may have been deleted between sending and delivery.
  if (!group) {
    at.fail("(STAGE 4b) group=", owner_.groupLogName(groupName), " pin=", inviter,
            ": cannot load group after sending joiner key confirmation");
    return;
  }
  YUL_LOG(5) << at << "(STAGE 4b) group=" << *group << " pin=" << inviter;
  // The inviter gets this side's own settings and member information, but neither the member list
  // nor content.
  core_.syncSender.tableTransfer->sendGroupTables(*group, inviter,
                                                  {.members = Mode::None,
                                                   .settings = Mode::Mine,
                                                   .memberInfo = Mode::Mine,
                                                   .content = Mode::None,
                                                   .sendCreateForEmptyTables = false});
}

}  // namespace kgx::invite
