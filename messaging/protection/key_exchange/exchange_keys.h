#pragma once

#include <memory>
#include <string>

#include "protocol/protection/key_exchange.h"
#include "store/keys/user_key_exchange.h"

namespace yul::crypto {
class KeyStore;
}

namespace kmx::core {

// The cryptography of one key exchange, for either side. All that it knows lies in the record and
// in the key store, so that an exchange outlives the process. Throws yul::crypto::crypto_error.
//
//   #1  initiator → responder   a SPEKE key
//   #2  responder → initiator   a SPEKE key, sealed: long-term keys, signature
//   #3  initiator → responder   sealed: long-term keys, tag, signature
//   #4  responder → initiator   sealed: tag
//
// Only who knows the passphrase gets the sealing keys out of the SPEKE keys. A signature shows that
// its maker holds his signing key, a tag that he holds his encryption key.
class ExchangeKeys {
 public:
  using Sealed = yul::yul_im::ProtectionKeyExchangeEncmacPayload;
  using Payload2 = yul::yul_im::ProtectionKeyExchange2Payload;
  using Payload3 = yul::yul_im::ProtectionKeyExchange3Payload;
  enum Side { Initiator, Responder };

  ExchangeKeys(db::MasterDb& db, data::UserKeyExchange& exchange);

  std::string makeSpekeKey();  // a new pair for the record's passphrase; answers the public key
  std::string spekeKey(Side side) const;
  void takePeerSpekeKey(const std::string& key);

  // From both SPEKE keys; they are stored in the record.
  void deriveExchangeKeys(const data::Pin& initiator, const data::Pin& responder);
  std::unique_ptr<Sealed> seal(std::string_view plaintext) const;
  std::string open(const Sealed& sealed) const;

  // Taking a payload stores the peer's long-term keys, and tells whether he has signed it.
  std::string makePayload2() const;
  bool takePayload2(const Payload2& payload, yul::yul_im::ProtectionVersion::type version);
  std::string makePayload3(const std::string& proofKey) const;
  bool takePayload3(const Payload3& payload);

  // Of the long-term encryption keys: what the chats are protected with.
  std::string agreeOnSecret() const;
  std::string proofKey(const std::string& secret) const;
  std::string tagFor(Side reader, const std::string& proofKey) const;

  // From now on the peer's long-term keys and the secret are the user's.
  void storeUserKeys(const data::User& user, const std::string& secret);

 private:
  using Signature = yul::yul_im::ProtectionSignature;

  bool prv_isLocal(Side side) const { return (side == Responder) == exchange_.isInbound; }
  std::string prv_load(const std::string& name) const;
  std::string prv_signingKey(Side side) const;
  std::string prv_encryptionKey(Side side) const;
  std::string prv_longTermKeys(Side side) const;
  std::string prv_derive(std::string_view label, const std::string& prefix,
                         const std::string& secret, std::size_t length) const;

  std::string prv_digest2(std::uint8_t version) const;
  std::string prv_digest3(const std::string& tag) const;
  std::unique_ptr<Signature> prv_sign(const std::string& digest) const;
  bool prv_isSignedByPeer(const std::string& digest, const Signature& signature) const;
  void prv_takePeerKeys(const std::string& signingKey, const std::string& encryptionKey);

  db::MasterDb& db_;
  const yul::crypto::KpCrypto& crypto_;
  yul::crypto::KeyStore& keys_;
  data::UserKeyExchange& exchange_;
};

}  // namespace kmx::core
