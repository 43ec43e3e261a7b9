#pragma once

#include <memory>
#include <string>
#include <vector>

#include "security/kp_crypto.h"
#include "store/keys/db_key_store.h"
#include "store/master_db.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

namespace testing_support {

// The one of the test program.
const yul::crypto::KpCrypto& crypto();

// A master database and the key store that works on it.
struct MasterDbFile {
  MasterDbFile(const std::filesystem::path& file, const kmx::db::MasterDb::Config& config);

  kmx::crypto::DbKeyStore keyStore;
  kmx::db::MasterDb db;
};

// A master database in a folder of its own, new at first.
class TestDb {
 public:
  explicit TestDb(const std::string& key = "");

  kmx::db::MasterDb& operator*() { return file_->db; }
  kmx::db::MasterDb* operator->() { return &file_->db; }
  operator kmx::db::MasterDb&() { return file_->db; }
  operator yul::db::StatementCache&() { return file_->db; }

  // Changes to it count from the next opening on.
  kmx::db::MasterDb::Config& config() { return config_; }
  void reopen();
  void close() { file_.reset(); }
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
  std::unique_ptr<MasterDbFile> file_;
};

}  // namespace testing_support
