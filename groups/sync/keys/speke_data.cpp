/*
 * Makes a key pair out of a password, or takes over a ready one, and derives from it the key
 * shared with the holder of a given public key. Both constructors either end with a private key or
 * throw, so calculateSharedKey need not look for one. The KpCrypto is held by pointer and must
 * outlive the object.
 */
#include "groups/sync/keys/speke_data.h"

#include "groups/common/errors.h"
#include "groups/sync/keys/primitives.h"
#include "runtime/log/log.h"
#include "security/kp_crypto.h"
#include "security/secret.h"

namespace kgx::crypto {

namespace {

constexpr char logName[] = "KGX::crypto::SpekeData";

[[noreturn]] void refuse(const char* logged, const char* thrown) {
  YUL_LOG(2) << logName << "::SpekeData: " << logged;
  throw utils::group_error(thrown);
}

}  // namespace

SpekeData::SpekeData(const std::string& password, bool isProtected,
                     const yul::crypto::KpCrypto& crypto)
    : crypto_(&crypto) {
  if (password.empty()) refuse("empty password", "empty Speke password");
  if (!isProtected) {
    // A failure leaves the pair empty, which the check at the end refuses.
    keys_ = generateEncryptionKeysUnprotected(password, crypto).value_or(keys_);
  } else {
    try {
      crypto.generateSpekeKeyPair(password, keys_.publicKey, keys_.privateKey);
    } catch (const yul::crypto::crypto_error& error) {
      YUL_LOG(2) << logName << "::SpekeData: " << error.what();
      // Drops whatever was written before the throw, so that the check below refuses the pair.
      keys_ = {};
    }
  }
  if (keys_.privateKey.empty()) refuse("null keypair", "null SpekeData keypair");
}

SpekeData::SpekeData(const std::optional<PublicPrivateKeyPair>& keys,
                     const yul::crypto::KpCrypto& crypto)
    : crypto_(&crypto) {
  if (!keys) refuse("null key pair", "null Speke keypair");
  keys_ = *keys;
  if (keys_.privateKey.empty()) refuse("empty private key", "empty Speke private key");
}

std::optional<std::string> SpekeData::calculateSharedKey(const std::string& remotePublicKey) const
    try {
  yul::crypto::Secret shared;
  // The raw ECDH result stays in the Secret; only its SHA-512 goes out, hence the 64 bytes.
  crypto_->ecdhSecp521r1(remotePublicKey, keys_.privateKey, shared);
  std::string key;
  crypto_->sha512(shared, key);
  return key;
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(2) << logName << "::calculateSharedKey: error calculating shared key: " << error.what();
  return {};
}

}  // namespace kgx::crypto
