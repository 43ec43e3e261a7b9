#pragma once

#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Opens every message of an exchange and names the exchange.
struct ProtectionKeyExchangeHeader final : Structure<"ProtectionKeyExchangeHeader"> {
  struct Method {
    YUL_IM_VALUES(std::uint8_t, Speke = 0, Symmetric = 1);
  };

  ProtectionVersion::type version;
  Method::type method;
  std::string id;

  ProtectionKeyExchangeHeader(ProtectionVersion::type version, Method::type method, std::string id);
  ProtectionKeyExchangeHeader(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// An encrypted block and the MAC over it.
struct ProtectionKeyExchangeEncmacPayload final : Structure<"ProtectionKeyExchangeEncmacPayload"> {
  std::string encryptedPayload;
  std::string hmac;

  ProtectionKeyExchangeEncmacPayload(std::string encryptedPayload, std::string hmac);
  ProtectionKeyExchangeEncmacPayload(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

struct ProtectionSignature final : Structure<"ProtectionSignature"> {
  std::string sValue;
  std::string rValue;

  ProtectionSignature(std::string sValue, std::string rValue);
  ProtectionSignature(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Written, encrypted and put into the block of message 2.
struct ProtectionKeyExchange2Payload final : Structure<"ProtectionKeyExchange2Payload"> {
  std::string signingKey;
  std::string encryptionKey;
  std::unique_ptr<ProtectionSignature> signature;

  ProtectionKeyExchange2Payload(std::string signingKey, std::string encryptionKey,
                                std::unique_ptr<ProtectionSignature> signature);
  ProtectionKeyExchange2Payload(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

// The same for message 3.
struct ProtectionKeyExchange3Payload final : Structure<"ProtectionKeyExchange3Payload"> {
  std::string signingKey;
  std::string encryptionKey;
  std::string authTag;
  std::unique_ptr<ProtectionSignature> signature;

  ProtectionKeyExchange3Payload(std::string signingKey, std::string encryptionKey,
                                std::string authTag,
                                std::unique_ptr<ProtectionSignature> signature);
  ProtectionKeyExchange3Payload(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

// A sealed key; travels as its own bytes.
struct SecondaryKey final : Structure<"SecondaryKey"> {
  ProtectionVersion::type version;
  std::string nonce;
  std::int32_t counter;
  std::unique_ptr<ProtectionSignature> signature;
  std::string payload;

  SecondaryKey(ProtectionVersion::type version, std::string nonce, std::int32_t counter,
               std::unique_ptr<ProtectionSignature> signature, std::string payload);
  SecondaryKey(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// A participant of a protected conference.
struct ProtectedParticipant final : Structure<"ProtectedParticipant"> {
  std::string pin;
  std::string displayName;
  std::string signingKey;
  std::optional<std::int32_t> clientCapabilities;  // Capabilities bits

  ProtectedParticipant(std::string pin, std::string displayName, std::string signingKey,
                       std::optional<std::int32_t> clientCapabilities);
  ProtectedParticipant(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Opens an exchange of the keys that protect a chat.
struct ProtectionKeyExchange1 final : Coded<Message::ProtectionKeyExchange1> {
  std::unique_ptr<ProtectionKeyExchangeHeader> header;
  std::string key;
  std::optional<std::string> question;
  std::optional<std::string> address;
  std::uint8_t maxAuthAttempts;
  std::optional<std::string> conversationId;
  std::optional<std::int32_t> messageId;
  std::optional<std::string> passphrase;
  std::optional<std::string> orgId;

  ProtectionKeyExchange1(std::unique_ptr<ProtectionKeyExchangeHeader> header, std::string key,
                         std::uint8_t maxAuthAttempts, std::optional<std::string> question,
                         std::optional<std::string> address,
                         std::optional<std::string> conversationId,
                         std::optional<std::int32_t> messageId,
                         std::optional<std::string> passphrase, std::optional<std::string> orgId);
  ProtectionKeyExchange1(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct ProtectionKeyExchange2 final : Coded<Message::ProtectionKeyExchange2> {
  std::unique_ptr<ProtectionKeyExchangeHeader> header;
  std::optional<std::string> key;
  std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload;
  std::optional<std::string> orgId;

  ProtectionKeyExchange2(std::unique_ptr<ProtectionKeyExchangeHeader> header,
                         std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload,
                         std::optional<std::string> key, std::optional<std::string> orgId);
  ProtectionKeyExchange2(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct ProtectionKeyExchange3 final : Coded<Message::ProtectionKeyExchange3> {
  std::unique_ptr<ProtectionKeyExchangeHeader> header;
  std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload;

  ProtectionKeyExchange3(std::unique_ptr<ProtectionKeyExchangeHeader> header,
                         std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload);
  ProtectionKeyExchange3(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct ProtectionKeyExchange4 final : Coded<Message::ProtectionKeyExchange4> {
  std::unique_ptr<ProtectionKeyExchangeHeader> header;
  std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload;

  ProtectionKeyExchange4(std::unique_ptr<ProtectionKeyExchangeHeader> header,
                         std::unique_ptr<ProtectionKeyExchangeEncmacPayload> encmacPayload);
  ProtectionKeyExchange4(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Ends an exchange.
struct ProtectionKeyExchangeFailure final : Coded<Message::ProtectionKeyExchangeFailure> {
  struct FailureReason {
    YUL_IM_VALUES(std::uint8_t, GeneralFailure = 0, Cancelled = 1, AuthInvalid = 2, AuthFailed = 3);
  };

  std::unique_ptr<ProtectionKeyExchangeHeader> header;
  FailureReason::type failureReason;

  ProtectionKeyExchangeFailure(std::unique_ptr<ProtectionKeyExchangeHeader> header,
                               FailureReason::type failureReason);
  ProtectionKeyExchangeFailure(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
