/*
 * Does the elliptic curve and symmetric cryptography of a key store on top of the load and store
 * that a derived class supplies. Each operation loads the keys it needs by name, wraps them for
 * the qe library in objects that destroy them at the end of the call, and passes result codes to
 * checkResult. Signing and verifying share digestOf, and encrypting and decrypting share
 * prv_deriveKey, so a change to either helper breaks what was signed or encrypted before. No key
 * is kept in the object between calls.
 */
#include "security/key_store/ecc_key_store.h"

#include "protocol/bits.h"
#include "security/kp_crypto.h"
#include "security/objects.h"
#include "security/secret.h"

namespace kmx::crypto {

using namespace yul::crypto;

namespace {

// These names, with their suffixes, are what the keys are stored under; after a change existing
// pairs would no longer be found.
constexpr char signingKeyPair[] = "kmx_signing_key_pair";
constexpr char encryptionKeyPair[] = "kmx_encryption_key_pair";

// What is signed is the SHA-512 of this.
std::string digestOf(const yul::crypto::KpCrypto& crypto, std::string_view prefix,
                     std::string_view data) {
  // The length of the data stands between prefix and data, so that bytes can't move from one to
  // the other unnoticed: "ab" with "c" and "a" with "bc" would otherwise both be hashed as "abc".
  std::string input(prefix);
  yul::bits::write(length(data), input);
  input += data;
  std::string digest;
  crypto.sha512(input, digest);
  return digest;
}

// The key of somebody else, whose private key nobody here has.
yul::crypto::Resource<qe::EccPublicKey> makePublicKey(const EccParams& params, std::string_view key,
                                                      qe::Context* ctx, const std::string& text) {
  // The destroyer keeps the bare pointers of the parameters and the context, so the parameters
  // must outlive the key. Callers ensure this by declaring them first, as locals are destroyed in
  // reverse order.
  return {[&](auto out) {
            return qe_ECCKeySet(params.get(), 0, nullptr, length(key), bytes(key), nullptr, out,
                                ctx);
          },
          [params = params.get(), ctx](auto handle) {
            return qe_ECCKeyDestroy(params, nullptr, handle, ctx);
          },
          text};
}

}  // namespace

// One of the user's own, made from what is stored.
struct KeyStore::PrivateKey {
  // Only the private half is loaded and set; the public one is passed as null. The destroyer of
  // the key holds this, so the object must stay where it was made, and the methods below keep it
  // as a local.
  PrivateKey(KeyStore& store, const std::string& pair)
      : ctx(store.crypto_.context()),
        params(makeEccParams(qe::secp521r1, store.crypto_.rng(), ctx,
                             "Could not create ECC parameters for key pair retrieval")),
        key(
            [&](auto out) {
              // The stored bytes are needed only until the library has made its key from them, so
              // they live no longer than this call.
              Secret stored;
              store.load(pair + "_private", stored);
              return qe_ECCKeySet(params.get(), length(stored), bytes(stored), 0, nullptr, out,
                                  nullptr, ctx);
            },
            [this](auto handle) { return qe_ECCKeyDestroy(params.get(), handle, nullptr, ctx); },
            "Could not create ECC key pair on retrieval") {}

  // The order of these members matters: they are initialized from top to bottom, and key needs the
  // other two, both when it is made and when it is destroyed.
  qe::Context* const ctx;
  const EccParams params;
  const Resource<qe::EccPrivateKey> key;
};

void KeyStore::generateKeyPairs() {
  for (const char* name : {signingKeyPair, encryptionKeyPair}) prv_generateEccKeyPair(name);
}

void KeyStore::prv_generateEccKeyPair(const std::string& name) {
  qe::Context* const ctx = crypto_.context();
  const EccParams params =
      makeEccParams(qe::secp521r1, crypto_.rng(), ctx,
                    "Could not create ECC parameters to generate key pair " + name);
  const auto keys = makeEccKeyPair(
      params,
      [&](auto privateOut, auto publicOut) {
        return qe_ECCKeyGen(params.get(), privateOut, publicOut, ctx);
      },
      ctx, "Failed to generate ECC key pair");
  std::uint32_t privateLength = 0, publicLength = 0;
  std::string publicKey;
  Secret privateKey;
  // Called twice: with null buffers it only yields the two lengths, and once the strings have
  // those sizes it fills them.
  const auto read = [&](std::uint8_t* privateOut, std::uint8_t* publicOut) {
    checkResult(qe_ECCKeyGet(params.get(), keys.get<0>(), keys.get<1>(), &privateLength, privateOut,
                             &publicLength, publicOut, ctx),
                "Failed to retrieve key lengths");
  };
  read(nullptr, nullptr);
  privateKey.resize(privateLength);
  publicKey.resize(publicLength);
  read(bytes(privateKey), bytes(publicKey));
  // If storing the private half throws, the public half isn't written.
  store(name + "_private", privateKey);
  store(name + "_public", publicKey);
}

// Fails like any load of a missing name until generateKeyPairs has run.
void KeyStore::signingPublicKey(std::string& key) {
  load(std::string(signingKeyPair) + "_public", key);
}

void KeyStore::encryptionPublicKey(std::string& key) {
  load(std::string(encryptionKeyPair) + "_public", key);
}

// The names are used as they are, without a suffix. The same two names can be given to
// sharedSecretOf, unless the public key is to be that of the other side.
void KeyStore::generateSpekeKeyPair(const std::string& publicName, const std::string& privateName,
                                    std::string_view password) {
  std::string publicKey;
  Secret privateKey;
  crypto_.generateSpekeKeyPair(password, publicKey, privateKey);
  store(publicName, publicKey);
  store(privateName, privateKey);
}

void KeyStore::generateSymmetricKey(const std::string& name) {
  Secret key;
  crypto_.generateAes256Key(key);
  store(name, key);
}

// Signs the digest as it is, with no further hashing. Both numbers get the size of the curve's
// order: 521 bits need 66 bytes, as 65 bytes hold only 520.
void KeyStore::signDigest(std::string_view digest, std::string& s, std::string& r) {
  const PrivateKey own(*this, signingKeyPair);
  std::uint32_t size =
      lengthsOf(own.params, own.ctx, "Could not get size of signature values").order;
  // The library takes a pointer to a length for each number, so r has a variable of its own.
  std::uint32_t rSize = size;
  s.resize(size);
  r.resize(size);
  checkResult(qe_ECDSANoHashSign(own.params.get(), own.key.get(), length(digest), bytes(digest),
                                 &size, bytes(s), &rSize, bytes(r), own.ctx),
              "Could not sign data");
}

void KeyStore::sign(std::string_view prefix, std::string_view data, std::string& s,
                    std::string& r) {
  signDigest(digestOf(crypto_, prefix, data), s, r);
}

// The name is the full one under which the key is stored; no "_public" is added. A signature that
// doesn't match gives false, while a key that can't be loaded or an error of the library throws.
bool KeyStore::verifyDigest(const std::string& publicName, std::string_view digest,
                            std::string_view s, std::string_view r) {
  qe::Context* const ctx = crypto_.context();
  std::string publicKey;
  load(publicName, publicKey);
  // Checking a signature needs no random numbers, so no generator is passed, unlike for signing
  // and key generation.
  const EccParams params =
      makeEccParams(qe::secp521r1, nullptr, ctx,
                    "Could not create ECC parameters to set public key " + publicName);
  const auto key = makePublicKey(params, publicKey, ctx, "Could not set ECC key to public key");
  std::uint32_t valid = 0;
  checkResult(qe_ECDSANoHashVerify(params.get(), key.get(), length(digest), bytes(digest),
                                   length(s), bytes(s), length(r), bytes(r), &valid, ctx),
              "Could not verify signature");
  return valid;
}

// Takes the signature before the prefix and data, whereas sign takes it after them. All four are
// strings, so the compiler won't notice a mix-up.
bool KeyStore::verify(std::string_view s, std::string_view r, std::string_view prefix,
                      std::string_view data, const std::string& publicName) {
  return verifyDigest(publicName, digestOf(crypto_, prefix, data), s, r);
}

// Combines the user's private encryption key with the stored public key of the other side, who
// gets the same secret from the opposite halves. The result is the raw output of the key
// agreement, as long as a field element, which is 66 bytes on this curve.
void KeyStore::sharedSecret(const std::string& remoteName, std::string& secret) {
  const PrivateKey own(*this, encryptionKeyPair);
  std::string remoteKey;
  load(remoteName, remoteKey);
  // Shares the parameters and context of own, and so must be destroyed before it, as the order of
  // declaration ensures.
  const auto remote = makePublicKey(own.params, remoteKey, own.ctx,
                                    "Could not set ECC key to remote public key " + remoteName);
  std::uint32_t size =
      lengthsOf(own.params, own.ctx, "Could not get size of ECHD shared secret").field;
  secret.resize(size);
  checkResult(qe_ECDHCofacRawSharedGen(own.params.get(), own.key.get(), remote.get(), &size,
                                       bytes(secret), own.ctx),
              std::string("Could not generate ECDH shared secret using private encryption key ") +
                  encryptionKeyPair + " and remote public key " + remoteName);
}

// Both halves come from the store by name, so the user's long-term pairs play no part here.
void KeyStore::sharedSecretOf(const std::string& publicName, const std::string& privateName,
                              std::string& secret) {
  std::string publicKey;
  Secret privateKey;
  load(publicName, publicKey);
  load(privateName, privateKey);
  crypto_.ecdhSecp521r1(publicKey, privateKey, secret);
}

// Derives a key of 32 bytes, as AES-256 needs, from the extra secret followed by the stored one.
// The order is part of the result: swapped parts would give another key.
void KeyStore::prv_deriveKey(std::string_view extraSecret, std::string_view sharedInfo,
                             const std::string& name, std::string& key) {
  Secret stored, secret;
  load(name, stored);
  // Room for both parts at once: if the string had to grow at the second append, it would leave a
  // copy of the extra secret in the memory it gave up.
  secret.reserve(extraSecret.size() + stored.size());
  secret.append(extraSecret).append(stored);
  crypto_.deriveKey(sharedInfo, secret, 32, key);
}

void KeyStore::encryptWithSecret(std::string_view input, std::string_view extraSecret,
                                 std::string_view iv, std::string_view sharedInfo,
                                 const std::string& name, std::string& output) {
  Secret key;
  prv_deriveKey(extraSecret, sharedInfo, name, key);
  crypto_.encrypt(key, input, fitIv(iv), output);
}

// Gives back the input of encryptWithSecret only with the same extra secret, iv, shared info and
// stored key. The iv goes through fitIv on both sides, so callers pass the same one to both.
void KeyStore::decryptWithSecret(std::string_view input, std::string_view extraSecret,
                                 std::string_view iv, std::string_view sharedInfo,
                                 const std::string& name, std::string& output) {
  Secret key;
  prv_deriveKey(extraSecret, sharedInfo, name, key);
  crypto_.decrypt(key, input, fitIv(iv), output);
}

}  // namespace kmx::crypto
