#pragma once

#include <cstdint>
#include <memory>

#include "messaging/conversations/conversation_manager.h"

namespace yul::io {
class TimerTask;
}

namespace kmx::core {

// Deletes messages whose time is up.
class MessageExpiry : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;
  ~MessageExpiry();

  void schedule();  // waits for the next one

 private:
  std::int32_t dueTime_ = 0;  // seconds since the epoch
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
