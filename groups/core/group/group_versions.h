#pragma once

#include "groups/core/group/group_manager.h"
#include "groups/storage/records/record.h"
#include "runtime/concern.h"

namespace kgx::core {

// The records by which members tell each other which program they run.
class GroupVersions : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  void updateKgxServiceVersion();  // in every group
  database::Record localVersionRecord() const;

 private:
  void prv_createVersionRecord(std::uint32_t groupId);
  bool prv_updateGroupVersion(std::uint32_t groupId, std::uint32_t previous);  // 0: there was none
};

}  // namespace kgx::core
