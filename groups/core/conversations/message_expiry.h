#pragma once

#include "groups/core/conversations/conversation_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// Deletes the messages whose time is up, with one timer for all conversations.
class MessageExpiry : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  void scheduleExpiryTimer();
  void startExpiryTimerIfIdle();
  void updateProtectedExpiry();  // the lifetime that the user's profile sets has changed
};

}  // namespace kgx::core
