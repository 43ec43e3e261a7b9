#pragma once

#include "groups/core/group/group_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Mends at the start what old versions left in the database.
class GroupRepairs : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  void createMissingConversationLabels();
  bool kgxContactMigration(bool diagnostics = false);  // with diagnostics, also unasked

 private:
  void prv_migrateContact(std::uint32_t groupId, std::int64_t registrationId, std::uint64_t time,
                          const Pin& member);
  bool prv_repairGroupsWithZeroPins();
};

}  // namespace kgx::core
