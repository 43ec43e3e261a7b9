#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "messaging/protection/protection_manager.h"
#include "ports/relay/envelope.h"
#include "ports/relay/yul_im_sender.h"

namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct ProtectedMessage;
}
namespace kmx::data {
class Conversation;
struct UserWithPin;
}  // namespace kmx::data

namespace kmx::core {

// Protection of single messages: the keys for those that go out, and the way in.
class ProtectedMessages : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // For the options of every message to a conversation; nothing when it isn't protected. The type
  // is that of the message itself, also of one that goes inside an EphemeralMessage.
  std::optional<hvx::ProtectionContext> prepareProtectedSend(
      int messageType, data::Conversation& conversation,
      std::optional<std::uint32_t> messageId = {});

  // True when a message that came unprotected should have been protected: it is answered, drop it.
  // Throws hvx::not_delivered when it can't be answered. The sender may be unknown.
  struct Unprotected {
    int messageType;
    std::optional<std::string> externalId = {};  // of the conversation that the message names
    std::optional<bool> mustBeProtected = {};    // when the message's handler knows
    std::optional<std::uint32_t> messageId = {};
    const yul::pin::Pin* pin = nullptr;  // of a sender without a user
    bool refuseAtOnce = false;
  };
  bool rejectUnprotected(const EnvelopeIn& envelope, const data::User* from,
                         const Unprotected& message);

  // Decrypts it and has it dispatched like any other.
  void receiveProtectedMessage(const EnvelopeIn& envelope,
                               const yul::yul_im::ProtectedMessage& message,
                               const data::UserWithPin& from);
};

}  // namespace kmx::core
