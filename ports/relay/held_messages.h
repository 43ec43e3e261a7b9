#pragma once

#include <chrono>
#include <cstddef>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "ports/relay/message.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace yul::hvx {

// Hands messages to their consumer. When it takes one, but the disk was too full for something that
// came with it, the message stays in memory and is handed over again once there is room. What it
// takes of the same sender meanwhile waits behind it.
class HeldMessages {
 public:
  using Consumer =
      std::function<DeliveryResult::type(const MessageIn&, const std::string& contentType)>;

  // The directory lies on the disk that is meant.
  HeldMessages(io::AsyncLoop& loop, std::filesystem::path directory, Consumer consumer);
  ~HeldMessages();
  HeldMessages(const HeldMessages&) = delete;
  HeldMessages& operator=(const HeldMessages&) = delete;

  // What the relay is told. Throws what the consumer does.
  DeliveryResult::type receive(const MessageIn& message, const std::string& contentType);

 private:
  struct Held {
    MessageIn message;  // its data lies in the next one
    std::string data;
    std::string contentType;
  };

  bool prv_hold(const MessageIn& message, const std::string& contentType);
  void prv_scheduleRetry();
  void prv_retry();
  bool prv_hasRoom() const;

  io::AsyncLoop& loop_;
  const std::filesystem::path directory_;
  const Consumer consumer_;
  std::deque<Held> held_;  // oldest first
  std::size_t bytes_ = 0;  // of their data
  std::chrono::seconds pause_;
  std::shared_ptr<io::TimerTask> timer_;
};

}  // namespace yul::hvx
