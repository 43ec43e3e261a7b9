#pragma once

#include "protocol/enumerations.h"
#include "protocol/protection/key_exchange.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// The bytes of another message, encrypted and signed.
struct ProtectedMessage final : Coded<Message::ProtectedMessage> {
  ProtectionVersion::type version;
  std::string nonce;
  std::int32_t counter;
  std::unique_ptr<ProtectionSignature> signature;
  std::optional<std::string> keyId;
  std::string payload;
  std::optional<std::int32_t> messageId;
  std::optional<std::string> conversationId;
  std::optional<std::int32_t> expiry;

  ProtectedMessage(ProtectionVersion::type version, std::string nonce, std::int32_t counter,
                   std::unique_ptr<ProtectionSignature> signature, std::string payload,
                   std::optional<std::string> keyId, std::optional<std::int32_t> messageId,
                   std::optional<std::string> conversationId, std::optional<std::int32_t> expiry);
  ProtectedMessage(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The recipient has refused a message.
struct ProtectedMessageRejected final : Coded<Message::ProtectedMessageRejected> {
  struct Reason {
    YUL_IM_VALUES(std::uint8_t, MissingKeys = 0, SignatureFailed = 1, DecryptionFailed = 2,
                  InvalidPayload = 3, CapabilitiesMismatch = 4, ProtectionExpected = 5);
  };

  std::int32_t messageId;
  Reason::type reason;
  std::optional<std::string> conversationId;

  ProtectedMessageRejected(std::int32_t messageId, Reason::type reason,
                           std::optional<std::string> conversationId);
  ProtectedMessageRejected(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
