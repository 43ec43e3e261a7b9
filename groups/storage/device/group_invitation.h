#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"
#include "groups/storage/device/key_pair.h"
#include "runtime/pin/pin.h"

namespace kgx::database {

struct InvitationStatus {
  enum type : std::int32_t {
    New,
    InvitationAcceptedWaitingForConfirmation,
    InvitationAcceptedWaitingForPasswordVerification,
    FailedToJoinBadPassword,
    FailedToJoinTooManyMembers,
    FailedToJoinNoInvitation,
  };
};
std::ostream& operator<<(std::ostream& out, InvitationStatus::type status);

}  // namespace kgx::database

namespace kgx::data {

// An invitation to a group, a row of the table GroupInvitations. The user's own PIN as the inviter
// makes it a sent one.
struct GroupInvitation {
  using Status = database::InvitationStatus;

  static constexpr char listType[] = "groupInvitation";
  void toJson(JsonWriter& element) const;

  // To a plain group, each answer is tried in two ways.
  static constexpr std::uint32_t maxAttempts = 5;
  std::uint32_t triesPerAttempt() const { return isGroupProtected ? 1 : 2; }
  bool hasExpired(std::uint64_t now) const {
    return timeToLive && timestamp < now && *timeToLive < now - timestamp;
  }

  std::int64_t rowId = 0;          // 0: isn't stored yet
  std::uint16_t invitationId = 0;  // of a variant: that of the original
  std::uint16_t variantId = 0;     // of one made for a single invitee out of another; else 0
  std::string groupUri = {};       // empty until a received one is accepted
  std::string groupName = {};      // the unique one
  std::string groupDescription = {};
  yul::pin::Pin inviterPin = {};
  std::string inviterName = {};
  std::string sharedSecret = {};
  std::string sharedSecretHint = {};
  std::optional<std::uint64_t> timeToLive = {};  // milliseconds
  std::uint16_t groupIconIndex = 0;
  bool reinvite = false;
  std::string remoteSigningPublicKey = {};
  std::string remoteEncryptionPublicKey = {};
  std::string remoteKeyConfirmation = {};
  std::string remotePasswordPublicKey = {};
  std::uint64_t nonce = 0;
  utils::Uri invitee = {};
  std::uint64_t timestamp = 0;  // milliseconds since 1970
  std::optional<crypto::PublicPrivateKeyPair> localSpekeKeys = {};
  std::optional<crypto::PublicPrivateKeyPair> localLegacySpekeKeys = {};
  std::optional<crypto::PublicPrivateKeyPair> localEncryptionKeys = {};
  std::optional<crypto::PublicPrivateKeyPair> localVerifyingKeys = {};
  bool isUnread = false;
  Status::type status = Status::New;
  bool isRejected = false;
  bool isForRestore = false;
  bool isLegacy = false;
  std::uint32_t numTries = 0;  // left
  bool isGroupProtected = false;
  bool isRejectedNotProtected = false;
  std::string inviteeVanityPin = {};
  bool joinerPasswordFailure = false;
};

// The same, as its sender sees it.
struct GroupInvitationSent : GroupInvitation {
  static constexpr char listType[] = "groupInvitationSent";
  void toJson(JsonWriter& element) const;
};

std::ostream& operator<<(std::ostream& out, const GroupInvitation& invitation);
std::ostream& operator<<(std::ostream& out, const GroupInvitationSent& invitation);

}  // namespace kgx::data
