/*
 * Passes calls on to another key store and, while the database has a transaction open, notes what
 * must be done at its end. Writes reach the key store at once, and prv_write records the names
 * that are new; removals are only queued. When the transaction completes, prv_complete removes the
 * queued names after a commit or the new ones after a rollback. Outside a transaction nothing is
 * recorded and calls go straight through.
 */
#include "security/key_store/key_store_manager.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "runtime/db/database.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/secret.h"

namespace yul::crypto {

// Tries to load the key and takes only the code for a missing name as a no. Any other error is
// passed on, since it doesn't tell whether the key exists.
bool KeyStoreManager::prv_exists(const std::string& name) {
  try {
    Secret value;
    keyStore_.load(name, value);
    return true;
  } catch (const crypto_error& e) {
    if (e.code() != keyStore_.keyNotFoundCode()) throw;
    return false;
  }
}

// Registers one callback for the open transaction, however many keys change in it. prv_complete
// clears the flag, so that the next transaction registers again.
void KeyStoreManager::prv_watch() {
  if (watching_) return;
  database_.onTransactionComplete([this](bool committed) { prv_complete(committed); });
  watching_ = true;
}

void KeyStoreManager::prv_write(std::initializer_list<std::string> names,
                                const std::function<void()>& write) {
  if (!database_.inTransaction()) return write();
  // A key that is replaced comes back with the rollback, and must not go then.
  std::vector<std::string> added;
  // Must come before the write, after which every name would exist and none would count as new.
  std::ranges::remove_copy_if(names, std::back_inserter(added),
                              [this](const auto& name) { return prv_exists(name); });
  write();
  // A name that is written again must survive the commit. After remove("a") and store("a", v), "a"
  // still exists and isn't counted as new, and it leaves the queue here, so neither outcome
  // deletes it.
  for (const auto& name : names) std::erase(removed_, name);
  if (added.empty()) return;
  prv_watch();
  added_.insert(added_.end(), added.begin(), added.end());
}

// Lists and flag are reset before the first removal, so that the next transaction starts with none
// of these names.
void KeyStoreManager::prv_complete(bool committed) {
  watching_ = false;
  const auto added = std::exchange(added_, {});
  const auto removed = std::exchange(removed_, {});
  // Each name has its own try, so one that can't be removed is logged and the rest still go. The
  // transaction is already over, and an exception could no longer change its outcome.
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

// The check comes before the key store is touched, so a refused call leaves the existing pairs as
// they were.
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

// Each name is judged by itself: if the public one existed and the private one is new, a rollback
// removes only the private one.
void KeyStoreManager::generateSpekeKeyPair(const std::string& publicName,
                                           const std::string& privateName,
                                           std::string_view password) {
  prv_write({publicName, privateName},
            [&] { keyStore_.generateSpekeKeyPair(publicName, privateName, password); });
}

void KeyStoreManager::generateSymmetricKey(const std::string& name) {
  prv_write({name}, [&] { keyStore_.generateSymmetricKey(name); });
}

void KeyStoreManager::store(const std::string& name, std::string_view value) {
  prv_write({name}, [&] { keyStore_.store(name, value); });
}

// Inside a transaction the key stays in place, and can still be loaded, until the commit. A name
// may be queued twice, since removing a missing key is allowed.
void KeyStoreManager::remove(const std::string& name) {
  if (!database_.inTransaction()) return keyStore_.remove(name);
  prv_watch();
  removed_.push_back(name);
}

// Inside a transaction the changes go one by one through store and remove of this class, so that
// each is tracked: with a value for "a" and none for "b", "a" is written now and "b" is queued.
void KeyStoreManager::change(const Changes& changes) {
  if (!database_.inTransaction()) return keyStore_.change(changes);
  for (const auto& [name, value] : changes) value ? store(name, *value) : remove(name);
}

// All others change nothing that is stored.

void KeyStoreManager::signingPublicKey(std::string& key) { keyStore_.signingPublicKey(key); }

void KeyStoreManager::encryptionPublicKey(std::string& key) { keyStore_.encryptionPublicKey(key); }

void KeyStoreManager::load(const std::string& name, std::string& value) {
  keyStore_.load(name, value);
}

std::int32_t KeyStoreManager::keyNotFoundCode() const { return keyStore_.keyNotFoundCode(); }

void KeyStoreManager::signDigest(std::string_view digest, std::string& s, std::string& r) {
  keyStore_.signDigest(digest, s, r);
}

void KeyStoreManager::sign(std::string_view prefix, std::string_view data, std::string& s,
                           std::string& r) {
  keyStore_.sign(prefix, data, s, r);
}

bool KeyStoreManager::verifyDigest(const std::string& publicName, std::string_view digest,
                                   std::string_view s, std::string_view r) {
  return keyStore_.verifyDigest(publicName, digest, s, r);
}

bool KeyStoreManager::verify(std::string_view s, std::string_view r, std::string_view prefix,
                             std::string_view data, const std::string& publicName) {
  return keyStore_.verify(s, r, prefix, data, publicName);
}

void KeyStoreManager::sharedSecret(const std::string& remoteName, std::string& secret) {
  keyStore_.sharedSecret(remoteName, secret);
}

void KeyStoreManager::sharedSecretOf(const std::string& publicName, const std::string& privateName,
                                     std::string& secret) {
  keyStore_.sharedSecretOf(publicName, privateName, secret);
}

// Also works with a key that was stored earlier in the open transaction, since writes aren't held
// back.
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
