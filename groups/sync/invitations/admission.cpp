/*
 * Takes a joiner from his join request to full membership, on the phone that invited him.
 * processJoin finds the invitation, counts the try and lets prv_admit store his keys. The key
 * confirmation then goes out at once or, if he still counts as a member, after his removal was
 * delivered or waited for. processJoinerKeyConfirmation compares his reply with the value stored
 * meanwhile, and only a match adds his keys and sends him the group's tables. Between these steps
 * the state lives in the stored invitation, so each change must be saved before the next message
 * leaves; kicks_ holds only the running waits.
 */
#include "groups/sync/invitations/admission.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/members/group_members.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/rejections.h"
#include "groups/sync/invitations/returning_members.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/keys/speke_data.h"
#include "groups/sync/relay/inactive_member_checker.h"
#include "groups/sync/sending/table_transfer.h"
#include "runtime/io/async_loop.h"

namespace kgx::invite {

namespace {

using namespace msg::kgxk;
using database::Record;
using sync::OpType;
using Reason = Rejections::Reason;

constexpr auto joining = operation("::prv_processJoin: ");

}  // namespace

Admission::~Admission() {
  // The timers' callbacks capture this, so none may outlive the object.
  for (const auto& [rowId, timer] : kicks_) timer->cancel();
}

bool Admission::processJoin(const Pin& joiner, const std::string& groupName,
                            const JoinMessage& message) {
  constexpr auto& at = joining;
  YUL_LOG(5) << at << " (STAGE 3a) group=" << owner_.groupLogName(groupName) << " pin=" << joiner;
  // Taken before the lookup, so requests that name no real invitation use up the quota too. It is
  // counted by PIN: after 100 in an hour the next one gets no answer, not even a rejection, while
  // other joiners are still served.
  if (!joins_.take(joiner.text())) return at.fail("too many joins from pin=", joiner);
  auto invitation = owner_.sent->getGroupInvitationSent(message.invitationId, joiner, true);
  const bool expired = invitation && invitation->hasExpired(utils::certainNowMs());
  if (invitation) {
    YUL_LOG(6) << at << "Found " << *invitation;
    // Each confirmation tells the joiner whether he has guessed right.
    const bool mayTry = invitation->numTries || invitation->sharedSecretHint.empty();
    // mayTry was settled above, before the count goes down, so the last try is still good: with 1
    // left the join is admitted and 0 is stored, and the next one is refused if there is a hint.
    // Zero stays zero. Without a hint there is nothing to guess, and joins pass at zero too.
    if (invitation->numTries) --invitation->numTries;
    // Saved before the answer: if the count can't be stored there is no answer, or the guess would
    // be free.
    if (!core_.db.updateGroupInvitationNumberOfTries(*invitation))
      return at.fail("unable to update GroupInvitationSent numTries");
    if (mayTry && !expired) return prv_admit(*invitation, joiner, message);
    // An invitation whose tries are used up stays stored, because the confirmation that belongs to
    // the last try may still be on its way and has to find it.
    if (expired) owner_.sent->removeSentGroupInvitationAndInformUI(*invitation);
  }
  YUL_LOG(5) << at << "rejecting, invitation has expired expired=" << int{expired}
             << " invId=" << message.invitationId;
  // Unknown, expired and used up all give the same reason, so the joiner doesn't learn which it
  // was.
  owner_.rejections->sendRejectionMessage(joiner, groupName, Reason::NoInvitation,
                                          message.invitationId);
  return true;
}

// Then this join was sent before, and to remove him for it would leave him outside.
bool Admission::prv_hasJoinedSince(const data::Group& group, const Invitation& invitation) {
  // Membership doesn't settle these two kinds: a member who comes by one of them goes through the
  // removal in prv_admit.
  if (invitation.isForRestore || invitation.variantId) return false;
  // Both times must not be before the invitation. With an invitation of time 1000, a record of
  // time 1200 that was received at 900 is older than the invitation, and the answer is false. A
  // timeReceived of zero is passed over, and the record's own time decides alone.
  const auto member =
      core_.db.getRecord(group.id(), tables::groupMembers, invitation.invitee.getPin().text());
  // Its own time is by the clock of whoever let him in, which may have been ahead.
  return member && member->time >= invitation.timestamp &&
         (!member->timeReceived || member->timeReceived >= invitation.timestamp);
}

bool Admission::prv_admit(Invitation& invitation, const Pin& joiner, const JoinMessage& message) {
  constexpr auto& at = joining;
  const auto group = core_.db.getGroup(invitation.groupName);
  if (!group) return at.fail("couldn't find group=", owner_.groupLogName(invitation.groupName));
  const bool isMember = core_.db.hasGroupMemberRecord(group->id(), joiner);
  if (isMember && prv_hasJoinedSince(*group, invitation)) {
    YUL_LOG(5) << at << "has joined by another invitation";
    owner_.rejections->sendRejectionMessage(joiner, invitation.groupName, Reason::NoInvitation,
                                            message.invitationId);
    // He is in the group already, so only the invitation goes; his member record and keys stay as
    // they are.
    return owner_.sent->removeSentGroupInvitationAndInformUI(invitation);
  }
  const bool returns = owner_.returning->getRestoreMemberFlag(group->id(), joiner).has_value();
  if (isMember) YUL_LOG(7) << at << "member record found - existing member was manually reinvited";
  if (returns) YUL_LOG(7) << at << "member indicator record found - existing member is restoring";
  // Only somebody new needs a free place. A member who was invited again, or one with a restore
  // flag, gets past this even when the remaining capacity is 0.
  if (!isMember && !returns && !core_.groups.getRemainingMemberCapacity(group->id())) {
    YUL_LOG(5) << at << "group is full";
    owner_.rejections->sendRejectionMessage(joiner, invitation.groupName, Reason::GroupFull,
                                            message.invitationId);
    owner_.sent->removeSentGroupInvitationAndInformUI(invitation);
    return false;
  }

  // All that the confirmation needs is put into the invitation, not handed on, because after a
  // removal kickDeliveryCallback loads it from the database again and has nothing else to go by.
  invitation.remotePasswordPublicKey = message.spekeKey;
  invitation.remoteSigningPublicKey = message.signingKey;
  invitation.remoteEncryptionPublicKey = message.encryptionKey;
  invitation.remoteKeyConfirmation.clear();  // it was that of other keys
  invitation.nonce = message.nonce;
  invitation.isLegacy = !message.isCurrent;
  if (!core_.db.updateGroupInvitation(invitation)) {
    at.fail("failed to update invitation data with invId=", invitation.invitationId);
    owner_.sent->removeSentGroupInvitationAndInformUI(invitation);
    return false;
  }
  if (!isMember) return prv_sendInviterKeyConfirmation(invitation);

  YUL_LOG(5) << at << "joiner is already a member. Remove them from the group and on "
             << "delivery confirmation continue the invitation flow";
  if (returns) {
    YUL_LOG(3) << at << " member and indicator records were both "
               << "found - invalid state for rejoining member, removing member from group="
               << owner_.groupLogName(invitation.groupName);
  }
  // True although nothing was confirmed yet: the flow goes on in kickDeliveryCallback.
  prv_kick(*group, joiner, invitation.rowId);
  return true;
}

void Admission::prv_kick(const data::Group& group, const Pin& joiner, std::int64_t rowId) {
  const std::string id = std::to_string(rowId);
  // Must come before the deletion, as isMemberAdmin is asked about a member who is still there.
  // prv_welcome gives the noted rights back once he has proved himself.
  owner_.returning->noteRemoval(group.id(), joiner, core_.db.isMemberAdmin(group.id(), joiner));
  core_.groups.members->deleteGroupMember(group, joiner, false);
  auto queue = core_.syncSender.createSyncQueue(group);
  queue.addKey(tables::groupMembers, joiner.text());
  // The row id travels with the packet as text, and kickDeliveryCallback finds the waiting
  // invitation by it.
  queue.sendOptions = {.subtype = unsent::kick, .foreignKeyData = id};
  queue.addAllMembers();
  queue.process();
  // A wait that is already running keeps its timer, so another join can't put off its end. The
  // callback loads the invitation anew and thus answers with the keys stored last.
  if (kicks_.contains(rowId)) return;
  // If no delivery is reported within kickDelay, the callback runs with no PINs, which it takes
  // for the end of the wait.
  kicks_[rowId] = core_.loop.schedule(
      [this, id] { yul::guarded(owner_.logName, [&] { kickDeliveryCallback({}, id); }); },
      "KickDeliveryTimeout", owner_.options.kickDelay);
}

void Admission::kickDeliveryCallback(const utils::PinSet& delivered, const std::string& rowId) {
  constexpr auto at = operation("::prv_kickDeliveryCallback: ");
  YUL_LOG(6) << at << rowId;
  // Text that isn't a number is looked up as 0. A missing entry is normal for a report that comes
  // after the timer has fired or the confirmation was sent: the entry is gone by then, and no
  // second confirmation follows.
  const auto kick = kicks_.find(utils::toNumberOr<std::uint64_t>(rowId, 0));
  if (kick == kicks_.end()) {
    YUL_LOG(3) << at << "no callback data for rowId=" << rowId;
    return;
  }
  auto invitation = core_.db.getGroupSentInvitationById(kick->first);
  const auto& pins = delivered.pins();
  if (!invitation) {
    // The invitation was removed during the wait, so nobody is left to answer; the timer goes with
    // its entry.
    kicks_.extract(kick).mapped()->cancel();
  } else if (pins.empty() || pins.contains(invitation->invitee.getPin())) {
    // Reached when the time is up or the joiner himself is among the delivered. Reports that name
    // only other members leave the wait running. The call takes the entry out of kicks_, so the
    // iterator must not be used after it.
    prv_sendInviterKeyConfirmation(*invitation);
  }
}

bool Admission::prv_sendInviterKeyConfirmation(Invitation& invitation) {
  // Ends the wait before anything is sent, so that neither the timer nor a late report sends a
  // second confirmation. For a joiner who wasn't removed there is no entry, and extract gives an
  // empty handle.
  if (const auto kick = kicks_.extract(invitation.rowId)) kick.mapped()->cancel();
  const Pin joiner = invitation.invitee.getPin();
  InviterKeyConfirmationMessage message;
  return prv_createInviterKeyConf(invitation, joiner, message) &&
         sendKeyMessage(core_.kgxk, joiner, OutgoingKgxkMessage(invitation.groupName, message), {});
}

// Also stores the confirmation that is expected in return.
bool Admission::prv_createInviterKeyConf(Invitation& invitation, const Pin& joiner,
                                         InviterKeyConfirmationMessage& message) {
  constexpr auto at = operation("::prv_createInviterKeyConf: ");
  const auto group = core_.db.getGroupByUri(invitation.groupUri);
  if (!group) return at.fail("cannot load group ", invitation.groupUri);
  YUL_LOG(5) << at << "(STAGE 3b) group=" << *group << " pin=" << joiner
             << " invId=" << invitation.invitationId << " protected=" << int{group->isProtected()};
  // Has to stay a reference: the error below compares its address with that of the legacy keys to
  // tell which pair was chosen, and a copy would never be equal.
  const auto& speke = spekeKeysOf(invitation);
  if (!speke) {
    return at.fail(" null keyPair: isLegacy=", int{&speke == &invitation.localLegacySpekeKeys},
                   " Invitee=", invitation.invitee);
  }
  auto key =
      crypto::SpekeData(speke, core_.crypto).calculateSharedKey(invitation.remotePasswordPublicKey);
  if (!key) return false;
  const auto own = core_.keyManager.getMemberKey(group->id(), core_.profile.pin);
  if (!own || own->signingKey.empty() || own->encryptionKey.empty())
    return at.fail("cannot read my keys");

  // Own values come first and the joiner's second. Both proofs below are calculated from this one
  // exchange and differ only by the flow.
  Exchange exchange{invitation,
                    joiner,
                    {speke->publicKey, own->signingKey, own->encryptionKey},
                    {invitation.remotePasswordPublicKey, invitation.remoteSigningPublicKey,
                     invitation.remoteEncryptionPublicKey}};
  if (group->isProtected()) {
    // In a protected group the shared key wraps the group key, and the confirmation key that comes
    // back takes its place. This must happen before the two calculations, which use the new key.
    auto wrapped = core_.keyManager.createJoinKeyExchange(group->uniqueName(), core_.profile.pin,
                                                          joiner, *key);
    key = std::move(wrapped.confirmationKey);
    exchange.encryptedGroupKey = std::move(wrapped.encryptedGroupKey);
  }
  const auto proof = exchange.calculateKeyConfirmation(*key, Exchange::Flow::Inviter);
  // The value that the joiner must send back. It differs from the proof sent to him, so returning
  // that proof gets him nowhere.
  const auto expected = exchange.calculateKeyConfirmation(*key, Exchange::Flow::Joiner);
  if (!proof || !expected) return at.fail(proof ? "Cannot calculate y_A" : "Cannot calculate x_A");
  invitation.remoteKeyConfirmation = *expected;
  // Stored before the message can leave, because the reply is checked against the stored value. If
  // that fails the invitation is given up and nothing is sent.
  if (!core_.db.updateGroupInvitation(invitation)) {
    owner_.sent->removeSentGroupInvitationAndInformUI(invitation);
    return at.fail("cannot update invitation data invId=", invitation.invitationId);
  }
  YUL_LOG(6) << at << "invitation group=" << invitation.groupName
             << " invId=" << invitation.invitationId;
  message = {invitation.invitationId,   speke->publicKey, own->signingKey,
             own->encryptionKey,        *proof,           invitation.nonce,
             exchange.encryptedGroupKey};
  return true;
}

bool Admission::processJoinerKeyConfirmation(const Pin& joiner, const std::string& groupName,
                                             const JoinerKeyConfirmationMessage& message) {
  constexpr auto at = operation("::prv_processJoinerKeyConfirmation: ");
  YUL_LOG(5) << at << "(STAGE 5a) group=" << owner_.groupLogName(groupName) << " pin=" << joiner
             << " invId=" << message.invitationId;
  const auto invitation = owner_.sent->getGroupInvitationSent(message.invitationId, joiner, false);
  if (!invitation) return at.fail("cannot find invitation");
  const auto group = core_.db.getGroupByUri(invitation->groupUri);
  if (!group) return at.fail("no group found with uri ", invitation->groupUri);
  // Until a join was answered, the expected one is empty.
  if (message.confirmation.empty() || message.confirmation != invitation->remoteKeyConfirmation) {
    at.fail("remote confirmation key does not match");
    // The try was counted when the join came, so a wrong confirmation costs nothing more. At zero
    // it was the last one, and the invitation has no further use.
    if (!invitation->numTries) {
      YUL_LOG(5) << at << "retries maximum reached - deleting invitation";
      owner_.sent->removeSentGroupInvitationAndInformUI(*invitation);
    }
    return false;
  }
  // From here on he has proved himself, so a failed removal is only logged. The keys used below
  // come from the invitation loaded above and don't depend on the stored one.
  if (!owner_.sent->removeSentGroupInvitationAndInformUI(*invitation))
    at.fail("failed to remove invitation with invId=", message.invitationId);
  owner_.sent->removeInvitationsOf(*group, joiner);
  if (core_.db.isMemberInGroup(group->id(), joiner)) return at.fail("member already in group");

  utils::PinSet members;
  // Not a reason to stop: the joiner's keys are still stored here, though the list of members who
  // should get them may be incomplete.
  if (!core_.db.listGroupMemberPins(group->id(), members, false))
    YUL_LOG(3) << at << "Cannot read member PINs to send public keys";
  members.remove(joiner);
  // The group id and the joiner's PIN are joined into one text, which keyDistributionCallback
  // splits again when members have received the keys.
  if (!core_.keyManager.addPublicKeys(group->id(), joiner, invitation->remoteSigningPublicKey,
                                      invitation->remoteEncryptionPublicKey, members,
                                      {.subtype = unsent::keyDistribution,
                                       .foreignKeyData = utils::joinIdAndPin(group->id(), joiner)}))
    return at.fail("cannot store the keys of the joiner");
  prv_welcome(*group, joiner);
  return true;
}

void Admission::prv_welcome(const data::Group& group, const Pin& joiner) {
  using Mode = sync::TableTransfer::ShareMode;
  // Comes first, since memberReady needs to know whether he is an admin again.
  const bool isAdmin = owner_.returning->restoreAdminRights(group.id(), joiner);
  prv_sendMemberDisplayInfo(group, joiner);
  core_.inactiveMembers.memberReady(group, joiner, isAdmin, true);
  core_.syncSender.tableTransfer->sendGroupTables(group, joiner,
                                                  {.members = Mode::All,
                                                   .settings = Mode::All,
                                                   .memberInfo = Mode::Special,
                                                   .content = Mode::Special,
                                                   .sendCreateForEmptyTables = true});
}

// The names count until their owners send them.
void Admission::prv_sendMemberDisplayInfo(const data::Group& group, const Pin& joiner) {
  constexpr auto at = operation("::prv_sendMemberDisplayInfo ");
  utils::PinSet members;
  core_.db.listGroupMemberPins(group.id(), members, true);
  members.remove(joiner);
  YUL_LOG(5) << at << "sending names of pins=" << members << " to joiner pin=" << joiner
             << " for group=" << group;
  auto queue = core_.syncSender.createSyncQueue(group);
  for (const Pin& member : members.pins()) {
    // Goes out under the temporary name key, apart from the one that keyDistributionCallback uses
    // later. A member without a name is skipped here, but his avatar is still sent.
    if (auto name = core_.db.getContactNameFromPinOrNothing(group.id(), member); name.empty()) {
      YUL_LOG(3) << at << "no name record for pin=" << member;
    } else {
      queue.add(tables::memberInfo, Record(keys::temporaryName(member), name), OpType::Send);
    }
    if (auto avatar = core_.db.getRecord(group.id(), TableId::MemberInfo, keys::avatar(member)))
      queue.add(tables::memberInfo, std::move(*avatar), OpType::Send);
  }
  queue.addDestination(joiner);
  // Names are a convenience: a failure is caught so that prv_welcome goes on to memberReady and
  // the tables.
  try {
    queue.process();
  } catch (const sync::exception& error) {
    at.fail("Cannot process records: ", error.what());
  }
}

void Admission::keyDistributionCallback(const utils::PinSet& delivered,
                                        const std::string& groupAndJoiner) {
  constexpr auto at = operation("::prv_keyDistributionCallback ");
  if (delivered.pins().empty()) {
    YUL_LOG(3) << at << "no destinations";
    return;
  }
  // Only the members named in this report are dealt with, so each further report adds the names of
  // those it lists.
  const auto [groupId, joiner] = utils::splitIdAndPin(groupAndJoiner);
  YUL_LOG(5) << at << "(STAGE 5b) groupId=" << groupId << ", joiner pin=" << joiner
             << ", member pins=" << delivered;
  // The queue is created inside the try as well, so a sync::exception from that is logged like one
  // from sending.
  try {
    auto queue = core_.syncSender.createSyncQueue(groupId);
    for (const Pin& member : delivered.pins()) {
      if (auto name = core_.db.getRecord(groupId, TableId::MemberInfo, keys::name(member))) {
        queue.add(tables::memberInfo, std::move(*name), OpType::Send);
      } else {
        YUL_LOG(5) << at << "no name record for pin=" << member;
      }
    }
    queue.addDestination(joiner);
    queue.process();
  } catch (const sync::exception& error) {
    YUL_LOG(3) << at << error.what();
  }
}

}  // namespace kgx::invite
