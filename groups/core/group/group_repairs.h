#pragma once

#include "groups/core/group/group_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Mends at the start what old versions left in the database.
class GroupRepairs : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  void createMissingConversationLabels();
  bool kgxContactMigration();
};

}  // namespace kgx::core
