#pragma once

#include <memory>
#include <string>
#include <vector>

#include "security/key_store/key_store.h"
#include "security/kp_crypto.h"
#include "store/master_db.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

namespace testing_support {

// The one of the test program.
const yul::crypto::KpCrypto& crypto();

// A key store in memory, for tests that need no cryptography of it.
std::unique_ptr<yul::crypto::KeyStore> memoryKeyStore();

// A master database in a folder of its own, new at first.
class TestDb {
 public:
  explicit TestDb(const std::string& key = "");

  kmx::db::MasterDb& operator*() { return *db_; }
  kmx::db::MasterDb* operator->() { return db_.get(); }
  operator kmx::db::MasterDb&() { return *db_; }

  // Changes to it count from the next opening on.
  kmx::db::MasterDb::Config& config() { return config_; }
  void reopen();
  void close() { db_.reset(); }
  const std::filesystem::path& folder() const { return folder_.path(); }

  void run(const std::string& sql);  // also several statements
  // The first column of the result, null as "NULL".
  std::vector<std::string> column(const std::string& sql);
  std::string value(const std::string& sql);
  // The statements that ran lately and read one of the tables that grow from end to end.
  std::vector<std::string> scans();

 private:
  TempDir folder_;
  kmx::db::MasterDb::Config config_;
  std::unique_ptr<yul::crypto::KeyStore> keyStore_ = memoryKeyStore();
  std::unique_ptr<kmx::db::MasterDb> db_;
};

}  // namespace testing_support
