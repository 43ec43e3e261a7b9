#pragma once

#include <memory>
#include <string>
#include <vector>

#include "groups/common/profile.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

namespace testing_support {

// A groups database in a folder of its own. The local user has the PIN 0000000a and the
// registration id 10.
class TestGroupsDb {
 public:
  explicit TestGroupsDb(const std::string& key = "");

  kgx::database::DatabaseManager& operator*() { return *db_; }
  kgx::database::DatabaseManager* operator->() { return db_.get(); }
  void reopen();
  void close() { db_.reset(); }
  const std::filesystem::path& folder() const { return folder_.path(); }

  std::uint32_t addGroup(const std::string& name);  // its id
  void run(const std::string& sql) { testing_support::run(db_->database(), sql); }
  std::vector<std::string> column(const std::string& sql) {
    return testing_support::column(db_->database(), sql);
  }
  std::string value(const std::string& sql) { return column(sql).at(0); }
  std::vector<std::string> scans();

  kgx::core::Profile profile;
  std::vector<std::string> events;  // the calls that the manager made
  kgx::database::DatabaseManager::Options options;

 private:
  TempDir folder_;
  std::unique_ptr<kgx::database::DatabaseManager> db_;
};

}  // namespace testing_support
