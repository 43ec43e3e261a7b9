#pragma once

#include "groups/core/conversations/conversation_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Each runs once, at a start, when the database asks for it.
class ConversationUpgrades : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  void upgradeLatestMessageDetails();
  void upgradeConvTtl();
};

}  // namespace kgx::core
