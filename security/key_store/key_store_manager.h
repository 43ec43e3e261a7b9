/*
 * Declares a key store that wraps another one and can stand in for it wherever the interface is
 * expected. Methods that change stored keys look at the state of the database first; the others
 * are handed through. The names recorded during a transaction are the only state, and a callback
 * from the database uses them up when the transaction ends. Changes made directly on the wrapped
 * key store aren't seen here, so they don't follow the transaction.
 */
#pragma once

#include <functional>
#include <initializer_list>
#include <vector>

#include "security/key_store/key_store.h"

namespace yul::db {
class Database;
}

namespace yul::crypto {

// Keeps a key store in step with the transactions of a database: keys that are removed inside one
// go when it is committed, new keys go when it is rolled back, and what can't be undone is refused.
class KeyStoreManager : public KeyStore {
 public:
  // Owns neither of the two; both must outlive the manager.
  KeyStoreManager(KeyStore& keyStore, db::Database& database)
      : keyStore_(keyStore), database_(database) {}
  // The callback given to the database holds this, so a copy would have lists that no callback
  // handles. For the same reason the manager must outlive an open transaction.
  KeyStoreManager(const KeyStoreManager&) = delete;
  KeyStoreManager& operator=(const KeyStoreManager&) = delete;

  void generateKeyPairs() override;
  void signingPublicKey(std::string& key) override;
  void encryptionPublicKey(std::string& key) override;
  void generateSpekeKeyPair(const std::string& publicName, const std::string& privateName,
                            std::string_view password) override;
  void generateSymmetricKey(const std::string& name) override;
  void store(const std::string& name, std::string_view value) override;
  void load(const std::string& name, std::string& value) override;
  void remove(const std::string& name) override;
  void removeAll() override;
  void change(const Changes& changes) override;
  std::int32_t keyNotFoundCode() const override;
  void signDigest(std::string_view digest, std::string& s, std::string& r) override;
  void sign(std::string_view prefix, std::string_view data, std::string& s,
            std::string& r) override;
  bool verifyDigest(const std::string& publicName, std::string_view digest, std::string_view s,
                    std::string_view r) override;
  bool verify(std::string_view s, std::string_view r, std::string_view prefix,
              std::string_view data, const std::string& publicName) override;
  void sharedSecret(const std::string& remoteName, std::string& secret) override;
  void sharedSecretOf(const std::string& publicName, const std::string& privateName,
                      std::string& secret) override;
  void encryptWithSecret(std::string_view input, std::string_view extraSecret, std::string_view iv,
                         std::string_view sharedInfo, const std::string& name,
                         std::string& output) override;
  void decryptWithSecret(std::string_view input, std::string_view extraSecret, std::string_view iv,
                         std::string_view sharedInfo, const std::string& name,
                         std::string& output) override;

 private:
  bool prv_exists(const std::string& name);
  // The names must be all those that the function writes; a new key that isn't listed would stay
  // after a rollback.
  void prv_write(std::initializer_list<std::string> names, const std::function<void()>& write);
  void prv_watch();
  // Receives true for a commit and false for a rollback.
  void prv_complete(bool committed);

  KeyStore& keyStore_;
  db::Database& database_;
  // True from the first tracked change until the transaction completes, which keeps the callback
  // from being registered twice.
  bool watching_ = false;             // the open transaction
  // Names that didn't exist before they were written; a rollback deletes them.
  std::vector<std::string> added_;    // in it
  // Names still present in the key store; writing one again takes it off the list.
  std::vector<std::string> removed_;  // when it is committed
};

}  // namespace yul::crypto
