/*
 * Turns a stored invitation into the bytes that go out and an arrived message back into a record,
 * and supplies the calculations of the key exchange. makeSpekeKeys puts two key pairs into an
 * invitation, spekeKeysOf picks the one for the current try, and Exchange digests the public keys
 * of both sides under a key the caller has worked out from them. Nothing is kept here between
 * calls: what lasts is written into the GroupInvitation.
 */
#include "groups/sync/invitations/invitation_data.h"

#include <algorithm>

#include "groups/common/constants.h"
#include "groups/common/data_buffer.h"
#include "groups/sync/keys/primitives.h"
#include "groups/sync/keys/speke_data.h"
#include "groups/sync/relay/persisted_hvx_connection.h"

namespace kgx::invite {

using data::GroupInvitation;

std::string createOutgoingInvitationData(const GroupInvitation& invitation) {
  YUL_LOG(6) << operation("::createOutgoingInvitationData (STAGE 1)");
  msg::kgxk::InvitationMessage message{.groupDescription = invitation.groupDescription,
                                       .inviterPin = invitation.inviterPin,
                                       .inviterName = invitation.inviterName,
                                       .sharedSecretHint = invitation.sharedSecretHint,
                                       .invitationId = invitation.invitationId,
                                       .groupIconIndex = invitation.groupIconIndex,
                                       .reinvite = invitation.reinvite,
                                       .isProtected = invitation.isGroupProtected};
  if (invitation.sharedSecretHint.empty()) message.sharedSecret = invitation.sharedSecret;
  // The message carries a point in time, the record a duration: timestamp 1000 with timeToLive 500
  // goes out as expiry 1500. Without a timeToLive the message has no expiry.
  if (invitation.timeToLive) message.expiry = invitation.timestamp + *invitation.timeToLive;
  utils::DataBuffer out;
  msg::kgxk::OutgoingKgxkMessage(invitation.groupName, message).serialize(out);
  return out.bytes();
}

GroupInvitation makeReceived(const std::string& groupName,
                             const msg::kgxk::InvitationMessage& message, const utils::Uri& invitee,
                             std::uint64_t now) {
  GroupInvitation invitation{.invitationId = message.invitationId,
                             .groupName = groupName,
                             .groupDescription = message.groupDescription,
                             .inviterPin = message.inviterPin,
                             .inviterName = message.inviterName,
                             .sharedSecret = message.sharedSecret,
                             .sharedSecretHint = message.sharedSecretHint,
                             .groupIconIndex = message.groupIconIndex,
                             .reinvite = message.reinvite,
                             .invitee = invitee,
                             .timestamp = now,
                             .isUnread = true,
                             .isGroupProtected = message.isProtected};
  // Back to a duration, counted from the arrival. With now at 1200, an expiry of 1500 gives 300;
  // one of 1100 is first raised to 1200 and gives 0, where the bare unsigned subtraction would
  // wrap round to a huge number.
  if (message.expiry) invitation.timeToLive = std::clamp(*message.expiry, now, forever) - now;
  // Counts joins, not answers: acceptInvitation takes one off per call, and a wrong password can
  // make it run a second time for the legacy keys.
  invitation.numTries = invitation.maxAttempts * invitation.triesPerAttempt();
  return invitation;
}

void makeSpekeKeys(GroupInvitation& invitation, const std::string& password,
                   const std::string& legacyPassword, const yul::crypto::KpCrypto& crypto) {
  // Both are built before either is stored, so a constructor that throws leaves the invitation
  // with the keys it had.
  const crypto::SpekeData current(password, invitation.isGroupProtected, crypto);
  const crypto::SpekeData legacy(legacyPassword, invitation.isGroupProtected, crypto);
  invitation.localSpekeKeys = current.keys();
  invitation.localLegacySpekeKeys = legacy.keys();
}

const std::optional<crypto::PublicPrivateKeyPair>& spekeKeysOf(const GroupInvitation& invitation) {
  // A protected group uses the legacy pair whatever isLegacy says. The result refers into the
  // invitation, so it must not outlive it, and it is empty until makeSpekeKeys has run.
  return invitation.isLegacy || invitation.isGroupProtected ? invitation.localLegacySpekeKeys
                                                            : invitation.localSpekeKeys;
}

std::optional<std::string> Exchange::calculateKeyConfirmation(std::string_view key,
                                                              Flow flow) const {
  utils::DataBuffer input;
  const auto raw = [&](std::string_view bytes) {
    input.writeString(bytes, utils::DataBuffer::Length::None);
  };
  raw(invitation.groupName);
  input.writeInt(invitation.inviterPin.toUint32());
  input.writeShort(invitation.invitationId);
  input.writeInt(joinerPin.toUint32());
  // Goes by kind of key, inviter before joiner within each. Both sides must feed the same fields
  // in this order, or their digests differ even with the right password.
  for (const auto kind : {&Party::spekeKey, &Party::signingKey, &Party::encryptionKey}) {
    raw(inviter.*kind);
    raw(joiner.*kind);
  }
  if (encryptedGroupKey) raw(*encryptedGroupKey);
  // Makes the two directions differ over otherwise equal input, so the inviter's confirmation
  // can't serve as the joiner's.
  input.writeShort(static_cast<std::uint8_t>(flow));
  YUL_LOG(7) << operation("::prv_calculateKeyConfirmation:")
             << "\nGroup Name: " << invitation.groupName
             << "\nInviter pin=" << invitation.inviterPin
             << "\nInvitation Id: " << invitation.invitationId << "\nJoiner pin=" << joinerPin
             << "\ns_A: *sensitive*\ns_B: *sensitive*\nd_A: *sensitive*\nd_B: *sensitive*"
             << "\ne_A: *sensitive*\ne_B: *sensitive*\nFlow: " << static_cast<int>(flow)
             << "\nShared Key: *sensitive*\nDataBuffer: *sensitive*\nDigest: *sensitive*";
  return crypto::calculateMessageDigest(key, input.bytes());
}

bool sendKeyMessage(hvx::PersistedHVXConnection& kgxk, const Pin& to,
                    const msg::OutgoingOuterMessage& message, const hvx::SendOptions& options) {
  utils::PinSet destinations;
  destinations.add(to);
  // Any other result counts as sent, so true doesn't mean delivered. A join that fails later is
  // reported through the listener set in prv_listen.
  return kgxk.sendMessage(destinations, message, options) !=
         hvx::PersistedHVXConnection::SendResult::PermanentFailure;
}

}  // namespace kgx::invite
