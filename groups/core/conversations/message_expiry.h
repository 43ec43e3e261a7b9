#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include "groups/core/conversations/conversation_manager.h"
#include "runtime/concern.h"

namespace kgx::database {
struct PictureFilter;
}

namespace kgx::core {

// Deletes the messages whose time is up, with one timer for all conversations.
class MessageExpiry : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;
  using Conversation = data::GroupConversation;

  void scheduleExpiryTimer();
  void startExpiryTimerIfIdle();
  void updateProtectedExpiry();  // the lifetime that the user's profile sets has changed

  // Works out and stores when its next message expires, and sets the timer.
  void updateNextExpiry(Conversation& conversation);
  // If that is due, by kgx::utils::certainNowMs().
  void deleteExpiredMessages(Conversation& conversation, std::uint64_t now);

  // Forgets that pictures of the gallery were posted in it.
  void deletePhotosMessages(const Conversation& conversation, const database::PictureFilter& which);

 private:
  void prv_setTimer(std::chrono::milliseconds leastDelay);
  void prv_handleExpiryTimer();
  std::uint32_t prv_deleteUpTo(const Conversation& conversation, std::uint64_t cutoff);
  std::uint32_t prv_deleteByOwnExpiry(const Conversation& conversation, std::uint64_t now);
  void prv_insertExpiredSystemMessage(const Conversation& conversation,
                                      std::uint64_t hiddenMaxOrderId, std::uint64_t cutoff);

  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kgx::core
