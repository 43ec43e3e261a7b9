#pragma once

#include "security/key_store/ecc_key_store.h"

namespace kmx::db {
class MasterDb;
}

namespace kmx::crypto {

// Keeps the keys in the master database, which may be opened after this object was made.
class DbKeyStore : public KeyStore {
 public:
  DbKeyStore(const yul::crypto::KpCrypto& crypto, db::MasterDb& db) : KeyStore(crypto), db_(db) {}

  void generateKeyPairs() override;
  void store(const std::string& name, std::string_view value) override;
  void load(const std::string& name, std::string& value) override;
  void remove(const std::string& name) override;
  void removeAll() override;
  void change(const Changes& changes) override;
  std::int32_t keyNotFoundCode() const override { return -1; }

 private:
  db::MasterDb& db_;
};

}  // namespace kmx::crypto
