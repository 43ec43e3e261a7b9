#include "protocol/protection/protected_message.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

ProtectedMessage::ProtectedMessage(ProtectionVersion::type version, std::string nonce,
                                   std::int32_t counter,
                                   std::unique_ptr<ProtectionSignature> signature,
                                   std::string payload, std::optional<std::string> keyId,
                                   std::optional<std::int32_t> messageId,
                                   std::optional<std::string> conversationId,
                                   std::optional<std::int32_t> expiry)
    : version(version),
      nonce(std::move(nonce)),
      counter(counter),
      signature(std::move(signature)),
      keyId(std::move(keyId)),
      payload(std::move(payload)),
      messageId(messageId),
      conversationId(std::move(conversationId)),
      expiry(expiry) {
  checkArguments();
}

void ProtectedMessage::describe(FieldVisitor& field) {
  field(1, "version", version);
  field(2, "nonce", nonce, Bytes);
  field(3, "counter", counter);
  field(4, "signature", signature, Required);
  field(5, "keyId", keyId);
  field(6, "payload", payload, Bytes);
  field(7, "messageId", messageId);
  field(8, "conversationId", conversationId);
  field(9, "expiry", expiry);
}

ProtectedMessageRejected::ProtectedMessageRejected(std::int32_t messageId, Reason::type reason,
                                                   std::optional<std::string> conversationId)
    : messageId(messageId), reason(reason), conversationId(std::move(conversationId)) {}

void ProtectedMessageRejected::describe(FieldVisitor& field) {
  field(1, "messageId", messageId);
  field(2, "reason", reason);
  field(3, "conversationId", conversationId);
}

}  // namespace yul::yul_im
