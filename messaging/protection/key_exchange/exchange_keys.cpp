/*
 * Carries out the cryptographic steps of a password-based key exchange, with its keys kept in the
 * key store and in the exchange's record. A SPEKE key pair made from the password and the peer's
 * SPEKE key give a first secret, from which deriveExchangeKeys makes the keys that seal and open
 * use. Payloads 2 and 3 then carry each side's long-term public keys, signed over a digest of the
 * exchange so far. Those keys give the lasting secret, which storeUserKeys files under the user's
 * names. The steps depend on what earlier ones stored, and a missing record key throws
 * crypto_error.
 */
#include "messaging/protection/key_exchange/exchange_keys.h"

#include "security/key_store/key_store_manager.h"
#include "security/kp_crypto.h"
#include "security/prefix.h"
#include "security/secret.h"
#include "security/shared_values.h"
#include "store/master_db.h"
#include "store/query.h"

namespace kmx::core {

using yul::crypto::crypto_error;
namespace shared = yul::crypto::shared;

namespace {

constexpr std::size_t keySize = 32;
constexpr std::size_t nonceSize = 8;

// Of a record that a message has come too early for.
const std::string& required(const std::optional<std::string>& key) {
  if (!key) throw crypto_error("The key exchange has no keys for this step yet");
  return *key;
}

std::string bytesOf(const yul::yul_im::Tle& structure) {
  std::string bytes;
  structure.write(bytes);
  return bytes;
}

}  // namespace

ExchangeKeys::ExchangeKeys(db::MasterDb& db, data::UserKeyExchange& exchange)
    : db_(db), crypto_(db.crypto()), keys_(db.keyStore()), exchange_(exchange) {}

std::string ExchangeKeys::makeSpekeKey() {
  // The base of the key pair comes from the password, so the two ends reach the same secret only
  // if their passwords and prefixes match. The prefix must already be in the record.
  keys_.generateSpekeKeyPair(exchange_.publicKeyName(), exchange_.privateKeyName(),
                             prv_derive(shared::passphraseLabel, required(exchange_.crypto.prefix),
                                        exchange_.password, keySize));
  return prv_load(exchange_.publicKeyName());
}

std::string ExchangeKeys::spekeKey(Side side) const {
  // Sides are roles, not places: spekeKey(Initiator) is the same key on both ends, but one loads
  // it as its own and the other as the remote one.
  return prv_load(prv_isLocal(side) ? exchange_.publicKeyName() : exchange_.remoteKeyName());
}

void ExchangeKeys::takePeerSpekeKey(const std::string& key) {
  keys_.store(exchange_.remoteKeyName(), key);
}

// The pins go by role rather than by local and remote, so that both ends can build the same
// prefix. Needs makeSpekeKey and takePeerSpekeKey to have stored their keys.
void ExchangeKeys::deriveExchangeKeys(const data::Pin& initiator, const data::Pin& responder) {
  const auto prefix = yul::crypto::makeKeyExchangePrefix(initiator, responder, exchange_.version);
  yul::crypto::Secret secret;
  keys_.sharedSecretOf(exchange_.remoteKeyName(), exchange_.privateKeyName(), secret);
  constexpr auto length = 2 * keySize + nonceSize;
  const auto derived = prv_derive(shared::exchangeLabel, prefix, secret, length);
  // Checked before slicing because substr shortens quietly: 70 bytes would give a nonce of 6.
  if (derived.size() < length) {
    throw crypto_error("Derived key too short; expected at least 72 bytes; got " +
                           std::to_string(derived.size()) + " bytes",
                       0);
  }
  try {
    // The 72 bytes are cut into 0 to 31 for encryption, 32 to 63 for the HMAC and 64 to 71 for the
    // nonce. Both ends must cut alike. The new prefix is stored together with them, for the
    // digests, tags and proof key that follow.
    exchange_.updateCrypto({.crypto = {.prefix = prefix,
                                       .encKey = derived.substr(0, keySize),
                                       .hmacKey = derived.substr(keySize, keySize),
                                       .nonce = derived.substr(2 * keySize, nonceSize)}});
  } catch (const yul::db::db_error& error) {
    throw crypto_error(std::string("Failed to store key exchange symmetric keys: ") + error.what(),
                       0);
  }
}

std::unique_ptr<ExchangeKeys::Sealed> ExchangeKeys::seal(std::string_view plaintext) const {
  const auto& with = exchange_.crypto;
  std::string ciphertext, mac;
  crypto_.encryptAndMac(required(with.encKey), required(with.nonce), required(with.hmacKey),
                        plaintext, ciphertext, mac);
  return std::make_unique<Sealed>(ciphertext, mac);
}

std::string ExchangeKeys::open(const Sealed& sealed) const {
  const auto& with = exchange_.crypto;
  std::string plaintext;
  crypto_.decryptAndVerifyMac(required(with.encKey), required(with.nonce), required(with.hmacKey),
                              sealed.encryptedPayload, sealed.hmac, plaintext);
  return plaintext;
}

std::string ExchangeKeys::makePayload2() const {
  return bytesOf(Payload2(prv_signingKey(Responder), prv_encryptionKey(Responder),
                          prv_sign(prv_digest2(yul::yul_im::ProtectionVersion::Version1))));
}

bool ExchangeKeys::takePayload2(const Payload2& payload,
                                yul::yul_im::ProtectionVersion::type version) {
  // Has to come first: the digest reads the responder's keys back from the store, and the
  // signature is checked against the stored signing key. If the result is false they remain under
  // the exchange's names, apart from the user's own keys.
  prv_takePeerKeys(payload.signingKey, payload.encryptionKey);
  return prv_isSignedByPeer(prv_digest2(version), *payload.signature);
}

std::string ExchangeKeys::makePayload3(const std::string& proofKey) const {
  // Made before signing, since the digest covers the tag as well.
  const auto tag = tagFor(Responder, proofKey);
  return bytesOf(Payload3(prv_signingKey(Initiator), prv_encryptionKey(Initiator), tag,
                          prv_sign(prv_digest3(tag))));
}

bool ExchangeKeys::takePayload3(const Payload3& payload) {
  prv_takePeerKeys(payload.signingKey, payload.encryptionKey);
  // The result speaks for the signature alone. The tag isn't compared here; its counterpart is
  // tagFor(Responder, proofKey).
  return prv_isSignedByPeer(prv_digest3(payload.authTag), *payload.signature);
}

std::string ExchangeKeys::prv_digest2(std::uint8_t version) const {
  std::string digest;
  // Both ends must join the same pieces in the same order, or the signature won't verify. The
  // version goes in as one raw byte, so 1 is the byte 0x01 and not the digit "1".
  crypto_.sha512(required(exchange_.crypto.prefix) + char(version) + exchange_.externalId +
                     prv_longTermKeys(Responder) + spekeKey(Initiator) + spekeKey(Responder),
                 digest);
  return digest;
}

std::string ExchangeKeys::prv_digest3(const std::string& tag) const {
  std::string digest;
  // Differs from the second payload's digest in its order: the initiator's long-term keys come
  // first and the responder's SPEKE key precedes the initiator's.
  crypto_.sha512(required(exchange_.crypto.prefix) + prv_longTermKeys(Initiator) + tag +
                     spekeKey(Responder) + spekeKey(Initiator) + prv_longTermKeys(Responder),
                 digest);
  return digest;
}

std::string ExchangeKeys::agreeOnSecret() const {
  std::string secret;
  // Uses the peer's long-term encryption key, so takePayload2 or takePayload3 must have stored it.
  // This is not the SPEKE secret of deriveExchangeKeys.
  keys_.sharedSecret(exchange_.encryptionKeyName(), secret);
  return secret;
}

std::string ExchangeKeys::proofKey(const std::string& secret) const {
  return prv_derive(shared::proofLabel, required(exchange_.crypto.prefix), secret, keySize);
}

std::string ExchangeKeys::tagFor(Side reader, const std::string& proofKey) const {
  std::string tag;
  // Covers the long-term keys of the given side, so one proof key gives each side a tag of its
  // own.
  crypto_.hmacSha256(proofKey, required(exchange_.crypto.prefix) + prv_longTermKeys(reader), tag);
  return tag;
}

void ExchangeKeys::storeUserKeys(const data::User& user, const std::string& secret) {
  // Some old keys and some new ones would pass for a set.
  db::Transaction transaction(db_);
  // Copies from the exchange's names to the user's. If a load or store throws, the commit is not
  // reached.
  keys_.store(user.signingKeyName(), prv_load(exchange_.signingKeyName()));
  keys_.store(user.encryptionKeyName(), prv_load(exchange_.encryptionKeyName()));
  keys_.store(user.sharedKeyName(), secret);
  transaction.commit();
}

std::string ExchangeKeys::prv_load(const std::string& name) const {
  std::string key;
  keys_.load(name, key);
  return key;
}

std::string ExchangeKeys::prv_signingKey(Side side) const {
  // The peer's key is there only once prv_takePeerKeys has run; the local one comes from the key
  // store's own pair.
  if (!prv_isLocal(side)) return prv_load(exchange_.signingKeyName());
  std::string key;
  keys_.signingPublicKey(key);
  return key;
}

std::string ExchangeKeys::prv_encryptionKey(Side side) const {
  if (!prv_isLocal(side)) return prv_load(exchange_.encryptionKeyName());
  std::string key;
  keys_.encryptionPublicKey(key);
  return key;
}

std::string ExchangeKeys::prv_longTermKeys(Side side) const {
  return prv_signingKey(side) + prv_encryptionKey(side);
}

std::string ExchangeKeys::prv_derive(std::string_view label, const std::string& prefix,
                                     const std::string& secret, std::size_t length) const {
  yul::crypto::Secret input;
  // Room for both parts is reserved so that appending the secret needn't move it to another
  // buffer.
  input.reserve(prefix.size() + secret.size());
  input.append(prefix).append(secret);
  std::string key;
  // The label keeps derivations apart: equal input under the exchange and proof labels still gives
  // unrelated keys.
  crypto_.deriveKey(label, input, length, key);
  return key;
}

std::unique_ptr<ExchangeKeys::Signature> ExchangeKeys::prv_sign(const std::string& digest) const {
  // s comes before r here, in Signature and in verifyDigest. Both are strings, so a swap would
  // compile and then fail to verify.
  std::string s, r;
  keys_.signDigest(digest, s, r);
  return std::make_unique<Signature>(s, r);
}

bool ExchangeKeys::prv_isSignedByPeer(const std::string& digest, const Signature& signature) const {
  return keys_.verifyDigest(exchange_.signingKeyName(), digest, signature.sValue, signature.rValue);
}

void ExchangeKeys::prv_takePeerKeys(const std::string& signingKey,
                                    const std::string& encryptionKey) {
  keys_.store(exchange_.signingKeyName(), signingKey);
  keys_.store(exchange_.encryptionKeyName(), encryptionKey);
}

}  // namespace kmx::core
