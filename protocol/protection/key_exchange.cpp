#include "protocol/protection/key_exchange.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

ProtectionKeyExchangeHeader::ProtectionKeyExchangeHeader(ProtectionVersion::type version,
                                                         Method::type method, std::string id)
    : version(version), method(method), id(std::move(id)) {}

void ProtectionKeyExchangeHeader::describe(FieldVisitor& field) {
  field(1, "version", version);
  field(2, "method", method);
  field(3, "id", id, Bytes);
}

ProtectionKeyExchangeEncmacPayload::ProtectionKeyExchangeEncmacPayload(std::string encryptedPayload,
                                                                       std::string hmac)
    : encryptedPayload(std::move(encryptedPayload)), hmac(std::move(hmac)) {}

void ProtectionKeyExchangeEncmacPayload::describe(FieldVisitor& field) {
  field(1, "encryptedPayload", encryptedPayload, Bytes);
  field(2, "hmac", hmac, Bytes);
}

ProtectionSignature::ProtectionSignature(std::string sValue, std::string rValue)
    : sValue(std::move(sValue)), rValue(std::move(rValue)) {}

void ProtectionSignature::describe(FieldVisitor& field) {
  field(1, "sValue", sValue, Bytes);
  field(2, "rValue", rValue, Bytes);
}

ProtectionKeyExchange2Payload::ProtectionKeyExchange2Payload(
    std::string signingKey, std::string encryptionKey,
    std::unique_ptr<ProtectionSignature> signature)
    : signingKey(std::move(signingKey)),
      encryptionKey(std::move(encryptionKey)),
      signature(std::move(signature)) {
  checkArguments();
}

void ProtectionKeyExchange2Payload::describe(FieldVisitor& field) {
  field(1, "signingKey", signingKey, Bytes);
  field(2, "encryptionKey", encryptionKey, Bytes);
  field(3, "signature", signature, Required);
}

ProtectionKeyExchange3Payload::ProtectionKeyExchange3Payload(
    std::string signingKey, std::string encryptionKey, std::string authTag,
    std::unique_ptr<ProtectionSignature> signature)
    : signingKey(std::move(signingKey)),
      encryptionKey(std::move(encryptionKey)),
      authTag(std::move(authTag)),
      signature(std::move(signature)) {
  checkArguments();
}

void ProtectionKeyExchange3Payload::describe(FieldVisitor& field) {
  field(1, "signingKey", signingKey, Bytes);
  field(2, "encryptionKey", encryptionKey, Bytes);
  field(3, "authTag", authTag, Bytes);
  field(4, "signature", signature, Required);
}

SecondaryKey::SecondaryKey(ProtectionVersion::type version, std::string nonce, std::int32_t counter,
                           std::unique_ptr<ProtectionSignature> signature, std::string payload)
    : version(version),
      nonce(std::move(nonce)),
      counter(counter),
      signature(std::move(signature)),
      payload(std::move(payload)) {
  checkArguments();
}

void SecondaryKey::describe(FieldVisitor& field) {
  field(1, "version", version);
  field(2, "nonce", nonce, Bytes);
  field(3, "counter", counter);
  field(4, "signature", signature, Required);
  field(5, "payload", payload, Bytes);
}

ProtectedParticipant::ProtectedParticipant(std::string pin, std::string displayName,
                                           std::string signingKey,
                                           std::optional<std::int32_t> clientCapabilities)
    : pin(std::move(pin)),
      displayName(std::move(displayName)),
      signingKey(std::move(signingKey)),
      clientCapabilities(clientCapabilities) {}

void ProtectedParticipant::describe(FieldVisitor& field) {
  field(1, "pin", pin);
  field(2, "displayName", displayName);
  field(3, "signingKey", signingKey, Bytes);
  field(4, "clientCapabilities", clientCapabilities);
}

ProtectionKeyExchange1::ProtectionKeyExchange1(std::unique_ptr<ProtectionKeyExchangeHeader> header,
                                               std::string key, std::uint8_t maxAuthAttempts,
                                               std::optional<std::string> question,
                                               std::optional<std::string> address,
                                               std::optional<std::string> conversationId,
                                               std::optional<std::int32_t> messageId,
                                               std::optional<std::string> passphrase,
                                               std::optional<std::string> orgId)
    : header(std::move(header)),
      key(std::move(key)),
      question(std::move(question)),
      address(std::move(address)),
      maxAuthAttempts(maxAuthAttempts),
      conversationId(std::move(conversationId)),
      messageId(messageId),
      passphrase(std::move(passphrase)),
      orgId(std::move(orgId)) {
  checkArguments();
}

void ProtectionKeyExchange1::describe(FieldVisitor& field) {
  field(1, "header", header, Required);
  field(2, "key", key, Bytes);
  field(3, "question", question);
  field(4, "address", address);
  field(5, "maxAuthAttempts", maxAuthAttempts);
  field(6, "conversationId", conversationId);
  field(7, "messageId", messageId);
  field(8, "passphrase", passphrase, Secret);
  field(9, "orgId", orgId);
}

ProtectionKeyExchange2::ProtectionKeyExchange2(
    std::unique_ptr<ProtectionKeyExchangeHeader> header,
    std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload,
    std::optional<std::string> key, std::optional<std::string> orgId)
    : header(std::move(header)),
      key(std::move(key)),
      encmacPayload(std::move(encmacPayload)),
      orgId(std::move(orgId)) {
  checkArguments();
}

void ProtectionKeyExchange2::describe(FieldVisitor& field) {
  field(1, "header", header, Required);
  field(2, "key", key, Bytes);
  field(3, "encmacPayload", encmacPayload, Required);
  field(6, "orgId", orgId);
}

ProtectionKeyExchange3::ProtectionKeyExchange3(
    std::unique_ptr<ProtectionKeyExchangeHeader> header,
    std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload)
    : header(std::move(header)), encmacPayload(std::move(encmacPayload)) {
  checkArguments();
}

void ProtectionKeyExchange3::describe(FieldVisitor& field) {
  field(1, "header", header, Required);
  field(2, "encmacPayload", encmacPayload, Required);
}

ProtectionKeyExchange4::ProtectionKeyExchange4(
    std::unique_ptr<ProtectionKeyExchangeHeader> header,
    std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload)
    : header(std::move(header)), encmacPayload(std::move(encmacPayload)) {
  checkArguments();
}

void ProtectionKeyExchange4::describe(FieldVisitor& field) {
  field(1, "header", header, Required);
  field(2, "encmacPayload", encmacPayload, Required);
}

ProtectionKeyExchangeFailure::ProtectionKeyExchangeFailure(
    std::unique_ptr<ProtectionKeyExchangeHeader> header, FailureReason::type failureReason)
    : header(std::move(header)), failureReason(failureReason) {
  checkArguments();
}

void ProtectionKeyExchangeFailure::describe(FieldVisitor& field) {
  field(1, "header", header, Required);
  field(2, "failureReason", failureReason);
}

}  // namespace yul::yul_im
