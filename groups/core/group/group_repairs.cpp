#include "groups/core/group/group_repairs.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void GroupRepairs::createMissingConversationLabels() {
  yul::unbuilt("kgx::core::GroupRepairs::createMissingConversationLabels");
}

bool GroupRepairs::kgxContactMigration() {
  yul::unbuilt("kgx::core::GroupRepairs::kgxContactMigration");
}

}  // namespace kgx::core
