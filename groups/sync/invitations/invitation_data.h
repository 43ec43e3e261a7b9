#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "groups/common/log_prefix.h"
#include "groups/storage/device/group_invitation.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/wire/kgxk_messages.h"

// What both sides of a join compute alike.
namespace kgx::invite {

constexpr utils::LogPrefix operation(const char* name) {
  return {InvitationManager::logName, name};
}

inline constexpr std::uint64_t invitationLifetime = 604800000;  // milliseconds
inline constexpr char passphraseQuestion[] = "passphrase";      // of a protected group

// What the log shows of the key pairs of a password.
inline constexpr char hiddenSpekeKeys[] =
    "\nPublic Speke: *sensitive*\nPrivate Speke: *sensitive*"
    "\nPublic Legacy Speke: *sensitive*\nPrivate Legacy Speke: *sensitive*";

// An invitation on its way: with its secret, unless the invitee is asked for it.
std::string createOutgoingInvitationData(const data::GroupInvitation& invitation);
// And how it is kept when it has come. It hasn't expired.
data::GroupInvitation makeReceived(const std::string& groupName,
                                   const msg::kgxk::InvitationMessage& message,
                                   const utils::Uri& invitee, std::uint64_t now);

// Gives it the key pairs of the two forms of its password; throws utils::group_error.
void makeSpekeKeys(data::GroupInvitation& invitation, const std::string& password,
                   const std::string& legacyPassword, const yul::crypto::KpCrypto& crypto);
// The one of them that counts in the next join.
const std::optional<crypto::PublicPrivateKeyPair>& spekeKeysOf(const data::GroupInvitation&);

// The public keys that the two have exchanged. A digest of them under the key that follows from the
// password proves to the other side that one knows it.
struct Exchange {
  enum class Flow : std::uint8_t { Inviter = 2, Joiner = 3 };
  struct Party {
    std::string_view spekeKey, signingKey, encryptionKey;
  };

  std::optional<std::string> calculateKeyConfirmation(std::string_view key, Flow flow) const;

  const data::GroupInvitation& invitation;
  Pin joinerPin;
  Party inviter, joiner;
  std::optional<std::string> encryptedGroupKey = {};
};

// Sends a message of a join to one PIN; false when it will never go out.
bool sendKeyMessage(hvx::PersistedHVXConnection& kgxk, const Pin& to,
                    const msg::OutgoingOuterMessage& message, const hvx::SendOptions& options);

}  // namespace kgx::invite
