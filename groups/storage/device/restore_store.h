#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/storage/device/group_restore.h"

namespace kgx::database {

class Connection;

// The groups that are being restored from the server's backup. A failure of the database is logged,
// and the answer is false or empty.
class RestoreStore {
 public:
  using State = data::GroupRestore::State;

  explicit RestoreStore(Connection& db) : db_(db) {}

  std::optional<data::GroupRestore> createGroupRestore(const std::string& restoreStatusId,
                                                       const std::string& groupName,
                                                       const std::string& groupUniqueName,
                                                       State::type state);
  std::optional<data::GroupRestore> getGroupRestore(const std::string& restoreStatusId);
  std::optional<data::GroupRestore> getGroupRestoreFromUniqueName(const std::string& uniqueName);
  bool hasGroupRestoreWithDisplayName(const std::string& name);
  bool listRestorableGroups(std::vector<data::GroupRestore>& restores);  // that aren't done
  bool updateGroupRestoreState(const std::string& restoreStatusId, State::type state,
                               State::type previousState);
  bool updateGroupRestoreName(const std::string& restoreStatusId, const std::string& uniqueName);
  bool deleteGroupRestore(const std::string& restoreStatusId);
  void clearGroupRestoreTable();
  // Suggests a manual retry for those that have waited so long for others.
  bool resetAllStalledRestores(std::uint64_t stallDuration, std::uint64_t now);

 protected:
  ~RestoreStore() = default;

 private:
  Connection& db_;
};

}  // namespace kgx::database
