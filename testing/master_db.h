#pragma once

#include <memory>
#include <string>
#include <vector>

#include "security/kp_crypto.h"
#include "store/master_db.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

namespace testing_support {

// The one of the test program.
const yul::crypto::KpCrypto& crypto();

// A master database in a folder of its own, new at first.
class TestDb {
 public:
  explicit TestDb(const std::string& key = "");
  ~TestDb();

  kmx::db::MasterDb& operator*();
  kmx::db::MasterDb* operator->() { return &**this; }
  operator kmx::db::MasterDb&() { return **this; }

  // Changes to it count from the next opening on.
  kmx::db::MasterDb::Config& config() { return config_; }
  void reopen();
  void close();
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
  struct Opened;

  std::unique_ptr<Opened> opened_;  // none while it is closed
};

}  // namespace testing_support
