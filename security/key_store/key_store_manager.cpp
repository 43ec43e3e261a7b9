#include "security/key_store/key_store_manager.h"

#include <utility>

#include "runtime/db/database.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"

namespace yul::crypto {

bool KeyStoreManager::prv_isNew(const std::string& name) {
  if (!database_.inTransaction()) return false;
  try {
    std::string value;
    keyStore_.load(name, value);
    return false;  // a replaced key comes back with the rollback and must not go
  } catch (const crypto_error& e) {
    if (e.code() != keyStore_.keyNotFoundCode()) throw;
    return true;
  }
}

void KeyStoreManager::prv_record(std::vector<std::string>& names, const std::string& name) {
  if (added_.empty() && removed_.empty()) {
    database_.onTransactionComplete([this](bool committed) { prv_complete(committed); });
  }
  names.push_back(name);
}

void KeyStoreManager::prv_complete(bool committed) {
  const auto added = std::exchange(added_, {});
  const auto removed = std::exchange(removed_, {});
  for (const auto& name : committed ? removed : added) try {
      keyStore_.remove(name);
    } catch (const crypto_error& e) {
      YUL_LOG(3) << "yul::crypto::KeyStoreManager"
                 << (committed ? ": Failed to delete key name="
                               : ": Failed to remove newly added key name=")
                 << name << " on database transaction " << (committed ? "commit: " : "rollback: ")
                 << e.what();
    }
}

void KeyStoreManager::generateKeyPairs() {
  if (database_.inTransaction()) {
    throw crypto_error(
        "Can't generate signing and encryption key pairs inside a database transaction");
  }
  keyStore_.generateKeyPairs();
}

void KeyStoreManager::removeAll() {
  if (database_.inTransaction()) {
    throw crypto_error("Can't delete all keys inside a database transaction");
  }
  keyStore_.removeAll();
}

void KeyStoreManager::generateSpekeKeyPair(const std::string& publicName,
                                           const std::string& privateName,
                                           std::string_view password) {
  const bool newPublic = prv_isNew(publicName), newPrivate = prv_isNew(privateName);
  keyStore_.generateSpekeKeyPair(publicName, privateName, password);
  if (newPublic) prv_record(added_, publicName);
  if (newPrivate) prv_record(added_, privateName);
}

void KeyStoreManager::generateSymmetricKey(const std::string& name) {
  const bool isNew = prv_isNew(name);
  keyStore_.generateSymmetricKey(name);
  if (isNew) prv_record(added_, name);
}

void KeyStoreManager::store(const std::string& name, std::string_view value) {
  const bool isNew = prv_isNew(name);
  keyStore_.store(name, value);
  if (isNew) prv_record(added_, name);
}

void KeyStoreManager::remove(const std::string& name) {
  if (database_.inTransaction()) {
    prv_record(removed_, name);
  } else {
    keyStore_.remove(name);
  }
}

// All others change nothing that is stored.

void KeyStoreManager::signingPublicKey(std::string& key) { keyStore_.signingPublicKey(key); }

void KeyStoreManager::encryptionPublicKey(std::string& key) { keyStore_.encryptionPublicKey(key); }

void KeyStoreManager::load(const std::string& name, std::string& value) {
  keyStore_.load(name, value);
}

std::int32_t KeyStoreManager::keyNotFoundCode() const { return keyStore_.keyNotFoundCode(); }

void KeyStoreManager::signDigest(std::string_view digest, std::string& r, std::string& s) {
  keyStore_.signDigest(digest, r, s);
}

void KeyStoreManager::sign(std::string_view prefix, std::string_view data, std::string& r,
                           std::string& s) {
  keyStore_.sign(prefix, data, r, s);
}

bool KeyStoreManager::verifyDigest(const std::string& publicName, std::string_view digest,
                                   std::string_view r, std::string_view s) {
  return keyStore_.verifyDigest(publicName, digest, r, s);
}

bool KeyStoreManager::verify(std::string_view r, std::string_view s, std::string_view prefix,
                             std::string_view data, const std::string& publicName) {
  return keyStore_.verify(r, s, prefix, data, publicName);
}

void KeyStoreManager::sharedSecret(const std::string& remoteName, std::string& secret) {
  keyStore_.sharedSecret(remoteName, secret);
}

void KeyStoreManager::sharedSecretOf(const std::string& publicName, const std::string& privateName,
                                     std::string& secret) {
  keyStore_.sharedSecretOf(publicName, privateName, secret);
}

void KeyStoreManager::encryptWithSecret(std::string_view input, std::string_view extraSecret,
                                        std::string_view iv, std::string_view sharedInfo,
                                        const std::string& name, std::string& output) {
  keyStore_.encryptWithSecret(input, extraSecret, iv, sharedInfo, name, output);
}

void KeyStoreManager::decryptWithSecret(std::string_view input, std::string_view extraSecret,
                                        std::string_view iv, std::string_view sharedInfo,
                                        const std::string& name, std::string& output) {
  keyStore_.decryptWithSecret(input, extraSecret, iv, sharedInfo, name, output);
}

}  // namespace yul::crypto
