#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "groups/forward.h"
#include "groups/sync/wire/outgoing_message.h"

namespace kgx::msg::kgxk {

// The messages by which somebody joins a group, in their order. Keys and confirmations are bytes.
struct InvitationMessage {
  std::string groupDescription = {};
  Pin inviterPin = {};
  std::string inviterName = {};
  std::string sharedSecret = {};
  std::string sharedSecretHint = {};  // the question
  std::uint16_t invitationId = 0;
  std::optional<std::uint64_t> expiry = {};  // milliseconds since 1970
  std::uint16_t groupIconIndex = 0;
  bool reinvite = false;
  bool isProtected = false;
  bool writesFlags = true;  // else the reader takes the group for a plain one
};

struct JoinMessage {
  std::uint16_t invitationId = 0;
  std::string spekeKey = {}, signingKey = {}, encryptionKey = {};
  std::uint64_t nonce = 0;
  bool isCurrent = false;  // else the joiner only knows the old way to fold a password
  std::optional<std::uint8_t> groupFlags = {};  // which its inviter knows anyway
};

struct InviterKeyConfirmationMessage {
  std::uint16_t invitationId = 0;
  std::string spekeKey = {}, signingKey = {}, encryptionKey = {};
  std::string confirmation = {};
  std::uint64_t nonce = 0;
  std::optional<std::string> encryptedGroupKey = {};
};

struct JoinerKeyConfirmationMessage {
  std::uint16_t invitationId = 0;
  std::string confirmation = {};
};

struct InvitationRejectionMessage {
  enum class Reason : std::uint8_t {
    NoGroup = 1,
    NoInvitation = 2,
    GroupFull = 4,
    Declined = 5,
    NoAttemptsLeft = 7
  };

  Reason reason = {};
  std::optional<std::uint16_t> invitationId = {};
};

using InnerMessage =
    std::variant<std::monostate, InvitationMessage, JoinMessage, InviterKeyConfirmationMessage,
                 JoinerKeyConfirmationMessage, InvitationRejectionMessage>;

struct IncomingKgxkMessage {
  // Nothing, with a line in the log, for bytes that are none. An invitation has no tag of its own.
  static std::optional<IncomingKgxkMessage> createInstance(utils::DataBuffer& in,
                                                           bool isInvitation);

  std::string groupName;  // the unique one
  InnerMessage inner;     // empty: of an unknown kind
};

class OutgoingKgxkMessage : public OutgoingOuterMessage {
 public:
  OutgoingKgxkMessage(std::string groupName, InnerMessage inner);
  void serialize(utils::DataBuffer& out) const override;

 private:
  std::string groupName_;
  InnerMessage inner_;
};

// Checks the way over the relay to this device. It names no group, and is known by its first byte.
inline constexpr std::uint8_t selfPingTag = 0x20;
struct OutgoingSelfPingMessage : OutgoingOuterMessage {
  OutgoingSelfPingMessage();
  void serialize(utils::DataBuffer& out) const override;
};

}  // namespace kgx::msg::kgxk
