#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "ports/relay/message.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace yul::hvx {

// Stands between the senders of one content type and the transport. Only so many messages may wait
// for their delivery report at a time; the others queue, in order, but texts before files, and
// receipts behind all but large messages. After a temporary failure of the transport the queue is
// tried again, less and less often.
class RateLimiter {
 public:
  struct Options {
    std::string name = {};
    std::uint32_t maxQueueSize = 1000;  // messages
    std::uint32_t maxQueueByteSize = 2 * 1024 * 1024;
    std::uint32_t maxWindowSize = 10;  // messages without a report
    std::chrono::milliseconds windowTimeout{5000};
    std::chrono::milliseconds initialBackoff{30000};
    std::chrono::milliseconds maxBackoff{3600000};
  };
  struct SendResult {
    enum type : std::uint32_t { Sent, Queued, QueueFull, PermanentFailure };
  };
  struct DequeueReason {
    enum type : std::uint32_t { Sent, PermanentFailure };
  };
  using SendFunction = std::function<hvx::SendResult::type(const MessageOut&)>;
  using DequeueFunction = std::function<void(const MessageOut&, DequeueReason::type)>;

  RateLimiter(io::AsyncLoop& loop, SendFunction sendNow, Options options);
  ~RateLimiter();  // what is queued goes without a call of its dequeue function
  RateLimiter(const RateLimiter&) = delete;
  RateLimiter& operator=(const RateLimiter&) = delete;

  // Only for a message that is queued, a copy of it, the function is called once it has left the
  // queue. It may send again.
  SendResult::type send(const MessageOut& message, DequeueFunction onDequeue = {},
                        bool allowQueue = true);
  void sendFromQueue();  // without waiting for the next retry

  // Every report on this content type comes here first: it makes room for the next message.
  void onDeliveryInfo(const DeliveryInfo& info);

 private:
  struct QueuedMessage {
    std::string payload;
    MessageOut message;
    DequeueFunction onDequeue;
  };
  struct Dequeued {
    std::unique_ptr<QueuedMessage> entry;
    DequeueReason::type reason;
  };
  struct Progress {
    bool temporaryFailure = false;
    std::uint32_t sent = 0;
    std::vector<Dequeued> dequeued = {};
  };

  friend std::ostream& operator<<(std::ostream& out, const RateLimiter& limiter);

  hvx::SendResult::type prv_attempt(const MessageOut& message);
  SendResult::type prv_enqueue(const MessageOut& message, DequeueFunction onDequeue,
                               bool allowQueue);
  void prv_noteSent(const MessageOut& message);
  Progress prv_sendQueued();
  void prv_dequeue(Progress& progress, DequeueReason::type reason);
  void prv_fillWindow(const char* reason);
  void prv_callBack(const std::vector<Dequeued>& dequeued);
  void prv_onSlotTimeout(std::uint32_t id);
  void prv_startBackoff();
  void prv_scheduleBackoff(std::chrono::milliseconds delay);
  void prv_onBackoffOver(std::chrono::milliseconds delay);

  io::AsyncLoop& loop_;
  const SendFunction sendNow_;
  const Options options_;
  std::deque<std::unique_ptr<QueuedMessage>> queue_;
  std::uint32_t queuedBytes_ = 0;
  std::map<std::uint32_t, std::shared_ptr<io::TimerTask>> outstanding_;  // by message id
  std::uint32_t windowSize_;
  std::shared_ptr<io::TimerTask> backoff_;
};

std::ostream& operator<<(std::ostream& out, RateLimiter::SendResult::type result);
std::ostream& operator<<(std::ostream& out, RateLimiter::DequeueReason::type reason);
std::ostream& operator<<(std::ostream& out, const RateLimiter& limiter);

}  // namespace yul::hvx
