#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "messaging/protection/protection_manager.h"
#include "ports/relay/envelope.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/protection/protected_message.h"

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
      yul::yul_im::Message::type messageType, data::Conversation& conversation,
      std::optional<std::uint32_t> messageId = {});

  // True when a message that came unprotected should have been protected: it is answered, drop it.
  // Throws hvx::not_delivered when it can't be answered. The sender may be unknown.
  struct Unprotected {
    yul::yul_im::Message::type messageType;
    std::optional<std::string> externalId = {};  // of the conversation that the message names
    std::optional<bool> mustBeProtected = {};    // when the handler knows; else the chat decides
    std::optional<std::uint32_t> messageId = {};
    const yul::pin::Pin* pin = nullptr;  // of a sender without a user
    // With no answer, and without ending protection. Such a message may begin a plain conversation
    // though its sender is protected.
    bool refuseAtOnce = false;
  };
  bool rejectUnprotected(const EnvelopeIn& envelope, const data::User* from,
                         const Unprotected& message);

  // Decrypts it and has it dispatched like any other.
  void receiveProtectedMessage(const EnvelopeIn& envelope,
                               const yul::yul_im::ProtectedMessage& message,
                               const data::UserWithPin& from);

 private:
  struct Cipher;

  bool prv_mustBeProtected(const data::User* from, const Unprotected& message) const;
  std::optional<data::User> prv_userWith(const yul::pin::Pin* pin) const;

  std::optional<Cipher> prv_cipherOf(const EnvelopeIn& envelope,
                                     const yul::yul_im::ProtectedMessage& message,
                                     const data::User& from) const;
  void prv_dispatch(const EnvelopeIn& envelope, const yul::yul_im::ProtectedMessage& message,
                    const std::string& plaintext, const data::User& from);
  void prv_noticeMissingKeys(const data::User& from);

  // Both tell whether the answer is on its way.
  bool prv_rejectProtectedMessage(const yul::yul_im::ProtectedMessage& message,
                                  yul::yul_im::ProtectedMessageRejected::Reason::type reason,
                                  const data::User& from) const;
  bool prv_sendProtectedMessageRejected(std::int32_t messageId,
                                        yul::yul_im::ProtectedMessageRejected::Reason::type reason,
                                        const data::User& to,
                                        const std::optional<std::string>& conversationId) const;
};

}  // namespace kmx::core
