#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include "messaging/conversations/conversation_manager.h"

namespace yul::io {
class TimerTask;
}

namespace kmx::core {

// Turns messages whose time is up into placeholders, and removes what came before them in their
// chat and is over too, by its own time or by the user's policy.
class MessageExpiry : public yul::Concern<ConversationManager> {
 public:
  MessageExpiry(ConversationManager& owner, const ConversationManager::Neighbours& core);
  ~MessageExpiry();

  void scheduleMessageExpiry();    // waits for the next one
  void expect(std::int64_t time);  // of a new message, which may be the next

 private:
  void prv_schedule(std::chrono::milliseconds leastDelay);
  void prv_onTimer(std::int64_t messageId, std::int64_t time);
  void prv_expireMessage(std::int64_t messageId);

  std::int64_t dueTime_ = 0;  // of the next one, in seconds since the epoch
  std::shared_ptr<yul::io::TimerTask> timer_;
  std::chrono::seconds pauseAfterError_;
};

}  // namespace kmx::core
