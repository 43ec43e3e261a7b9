#pragma once

#include <string_view>

// Deployment values: every client of one deployment must have the same, and none may change once
// accounts exist.
namespace yul::crypto::shared {

// Makes the key for the keys of contacts out of an account's eco id.
inline constexpr std::string_view contactKeySalt = "c41f7a0e-9b52-4d6c-8e13-5fa2706bd984";
// The password for the key pairs with which two contacts renew their key.
inline constexpr std::string_view contactKeyWord = "kmxcontact";
// What a ContactVerification says to ask for a client's version; the answer repeats it.
inline constexpr std::string_view clientVersionRequest = "QS10 client version request";

// Tells the keys of protected messages from others that are derived from the same secret.
inline constexpr std::string_view messageLabel = "kmx-message-cipher";
// The same for secondary keys, and for the three keys of a key exchange.
inline constexpr std::string_view secondaryKeyLabel = "kmx-secondary";
inline constexpr std::string_view passphraseLabel = "kmx-passphrase-v1";
inline constexpr std::string_view exchangeLabel = "kmx-key-exchange-cipher-v1";
inline constexpr std::string_view proofLabel = "kmx-pok";
// The same for the key of a conference that two users have made of their protected chat.
inline constexpr std::string_view conferenceLabel = "kmx-conference";
// The same for the keys of a join to a protected group.
inline constexpr std::string_view groupJoinLabel = "kmx-group-join-exchange-v1";

// Stands for the security answer of an invitation without a question: the default of the setting
// invitation.defaultPassword.
inline constexpr char invitationPassphrase[] = "kmxwelcome";

// For the key of backup files of version 0, which are only read.
inline constexpr std::string_view oldBackupLabel = "kmx-backup";

// How the policy service names protected chats, and what ends the names of their attributes.
inline constexpr std::string_view protectedService = "protected.policy.invalid";
inline constexpr std::string_view preferredService = "preferred.protected.policy.invalid";
inline constexpr std::string_view policySuffix = ".policy.invalid";

}  // namespace yul::crypto::shared
