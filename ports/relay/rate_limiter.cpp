/*
 * Passes outbound messages to the transport while the window has room, and otherwise copies them
 * into a queue. send() tries the transport directly only when nothing is queued; reports, slot
 * timeouts, the retry timer and sendFromQueue() drain the queue from its front through
 * prv_sendQueued(). A matching report widens the window by one slot up to its maximum, and a
 * timeout narrows it by one, no further than 1. Dequeue functions run after the queue, the window
 * and the retry timer are settled. There is no locking, so calls must not overlap with one another
 * or with the loop's timers.
 */
#include "ports/relay/rate_limiter.h"

#include <algorithm>
#include <utility>

#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/names.h"
#include "runtime/os/text.h"

namespace yul::hvx {

namespace {
constexpr std::size_t longestText = 10000;  // bytes, in its packet

// The chunks of a file come one after the other, and would keep receipts back until its end.
bool mayPass(const MessageOut& message, const MessageOut& waiting) {
  using Class = MessageOut::Class;
  // Only texts overtake a file, whatever their size; a receipt or another file stays behind it.
  if (waiting.queueAs == Class::File) return message.queueAs == Class::Text;
  // A receipt gives way to anything but receipts below 10000 bytes, so a chunk of 15000 bytes
  // stays behind it. When a text or a message of class Other is waiting, nothing passes.
  return waiting.queueAs == Class::Receipt && message.queueAs != Class::Receipt &&
         message.data.size() < longestText;
}
}  // namespace

// The window starts at its full size. It is read from options_, since the parameter has been moved
// from by then; that relies on options_ being declared before windowSize_.
RateLimiter::RateLimiter(io::AsyncLoop& loop, SendFunction sendNow, Options options)
    : loop_(loop),
      sendNow_(std::move(sendNow)),
      options_(std::move(options)),
      windowSize_(options_.maxWindowSize) {}

// The timers' callbacks hold a bare pointer to this object, so none may fire after it is gone.
RateLimiter::~RateLimiter() {
  for (const auto& [id, timer] : outstanding_) timer->cancel();
  if (backoff_) backoff_->cancel();
}

RateLimiter::SendResult::type RateLimiter::send(const MessageOut& message,
                                                DequeueFunction onDequeue, bool allowQueue) {
  // Checked before the window: during a back-off there may be free slots, and a new message would
  // otherwise overtake those that wait.
  if (!queue_.empty()) return prv_enqueue(message, std::move(onDequeue), allowQueue);
  // A full window also holds back messages that want no report, although they would take no slot.
  if (outstanding_.size() >= windowSize_) {
    YUL_LOG(7) << *this << ": Window full; must enqueue " << message;
    return prv_enqueue(message, std::move(onDequeue), allowQueue);
  }
  switch (prv_attempt(message)) {
    case hvx::SendResult::Ok:
      prv_noteSent(message);
      return SendResult::Sent;
    case hvx::SendResult::TemporaryFailure: {
      const auto result = prv_enqueue(message, std::move(onDequeue), allowQueue);
      // The queue was empty until now, so a message that was refused leaves nothing to retry and
      // needs no timer.
      if (result == SendResult::Queued) prv_startBackoff();
      return result;
    }
    default:
      return SendResult::PermanentFailure;
  }
}

void RateLimiter::sendFromQueue() {
  if (queue_.empty()) {
    YUL_LOG(7) << *this << ": Ignoring sendFromQueue() with empty queue";
    return;
  }
  YUL_LOG(7) << *this << ": Explicitly requested to send from queue";
  prv_fillWindow("explicit request");
}

// Frees the slot of the reported message and uses it at once, even during a back-off. An Error
// frees it just as Acked does. A second report on the same id, or one that comes after the slot
// timed out, finds no slot and so doesn't widen the window.
void RateLimiter::onDeliveryInfo(const DeliveryInfo& info) {
  // A status beyond the known ones leaves the slot taken.
  if (info.status > DeliveryInfo::Status::Delivered) return;
  const auto slot = outstanding_.find(info.id);
  if (slot == outstanding_.end()) {
    YUL_LOG(7) << *this << ": Ignoring " << info << " for id not in window";
    return;
  }
  slot->second->cancel();
  outstanding_.erase(slot);
  if (windowSize_ < options_.maxWindowSize) {
    ++windowSize_;
    YUL_LOG(7) << *this
               << (windowSize_ == options_.maxWindowSize
                       ? ": Increased window to maximum size on ack of messageId="
                       : ": Increased window size by one slot on ack of messageId=")
               << info.id;
  }
  prv_fillWindow("delivery-info window fill");
}

hvx::SendResult::type RateLimiter::prv_attempt(const MessageOut& message) {
  YUL_LOG(7) << *this << ": Attempting to send " << message;
  return sendNow_(message);
}

RateLimiter::SendResult::type RateLimiter::prv_enqueue(const MessageOut& message,
                                                       DequeueFunction onDequeue, bool allowQueue) {
  if (!allowQueue) {
    YUL_LOG(6) << *this << ": Asked not to queue " << message;
    return SendResult::QueueFull;
  }
  if (queue_.size() >= options_.maxQueueSize) {
    YUL_LOG(5) << *this << ": Queue full by count; can't send " << message;
    return SendResult::QueueFull;
  }
  // The subtraction can't wrap, because queuedBytes_ only grows by sizes that passed this check. A
  // message that exactly fills the rest is accepted: with 6 of 10 bytes used, 4 more fit and 5
  // don't.
  if (options_.maxQueueByteSize - queuedBytes_ < message.data.size()) {
    YUL_LOG(5) << *this << ": Queue full by payload size; can't send " << message;
    return SendResult::QueueFull;
  }
  YUL_LOG(7) << *this << ": Queuing " << message << (onDequeue ? " with dequeue function" : "");
  // The entry lives on the heap so that it keeps its address while the queue shifts and when it is
  // taken out; the view set below points into its payload.
  auto entry = std::make_unique<QueuedMessage>(
      QueuedMessage{std::string(message.data), message, std::move(onDequeue)});
  // Until here the copied message still views the caller's buffer, which may be gone after the
  // call.
  entry->message.data = entry->payload;
  queuedBytes_ += static_cast<std::uint32_t>(message.data.size());
  // Walks from the back and stops at the first message that may not be passed. With a file and
  // then an Other waiting, a text stays last: the Other blocks it, though it could pass the file.
  auto place = queue_.end();
  while (place != queue_.begin() && mayPass(message, (*std::prev(place))->message)) --place;
  queue_.insert(place, std::move(entry));
  return SendResult::Queued;
}

// Takes a slot of the window until the report comes, or the time for it is over.
void RateLimiter::prv_noteSent(const MessageOut& message) {
  // No report will come for it, so a slot would only be freed by its timeout, which would shrink
  // the window.
  if (message.mode == DeliveryInfoMode::None) {
    YUL_LOG(7) << *this << ": Bypassing window for " << message;
    return;
  }
  auto timer = loop_.schedule([this, id = message.id] { prv_onSlotTimeout(id); },
                              "RateLimiter slot", options_.windowTimeout);
  auto& slot = outstanding_[message.id];
  if (slot) {
    YUL_LOG(3) << *this << ": Collision in window for sent " << message << "; taking over slot";
    // The older timer must go, since it would remove the slot by id and so end the newer message's
    // wait too early.
    slot->cancel();
  }
  slot = std::move(timer);
}

// Treats a missing report as a sign to slow down. Slot and window shrink together: 3 out of 3
// becomes 2 out of 2, which is still full. Only at size 1 does a timeout by itself make room for
// the next message.
void RateLimiter::prv_onSlotTimeout(std::uint32_t id) {
  if (!outstanding_.erase(id)) {
    YUL_LOG(4) << *this << ": Expiry timer didn't find message id=" << id << " in window; ignored";
    return;
  }
  if (windowSize_ > 1) {
    --windowSize_;
    YUL_LOG(4) << *this
               << (windowSize_ == 1 ? ": Window shrunk to minimum size on timeout of messageId="
                                    : ": Shrunk window size by one slot on timeout of messageId=")
               << id;
  }
  if (backoff_) {
    YUL_LOG(7) << *this
               << ": Not filling any empty window slots on slot timeout since back-off timer is "
                  "scheduled";
    return;
  }
  prv_fillWindow("slot timeout");
}

// Sends from the front until the queue is empty, the window is full or the transport fails
// temporarily; in the last case the message keeps its place. A permanent failure takes the message
// out without using a slot, so the loop goes on to the next. Callers must handle the retry timer
// and then pass the result to prv_callBack().
RateLimiter::Progress RateLimiter::prv_sendQueued() {
  Progress progress;
  while (!queue_.empty() && outstanding_.size() < windowSize_) {
    const MessageOut& message = queue_.front()->message;
    const auto result = prv_attempt(message);
    if (result == hvx::SendResult::TemporaryFailure) {
      YUL_LOG(7) << *this << ": Encountered temporary failure while sending from queue";
      progress.temporaryFailure = true;
      break;
    }
    if (result == hvx::SendResult::Ok) {
      prv_noteSent(message);
      ++progress.sent;
    }
    prv_dequeue(progress, result == hvx::SendResult::Ok ? DequeueReason::Sent
                                                        : DequeueReason::PermanentFailure);
  }
  return progress;
}

// Keeps the entry alive for its dequeue function; without one, it is destroyed here, and
// references to its message end.
void RateLimiter::prv_dequeue(Progress& progress, DequeueReason::type reason) {
  auto entry = std::move(queue_.front());
  queue_.pop_front();
  queuedBytes_ -= static_cast<std::uint32_t>(entry->payload.size());
  if (entry->onDequeue) progress.dequeued.push_back({std::move(entry), reason});
}

void RateLimiter::prv_fillWindow(const char* reason) {
  const Progress progress = prv_sendQueued();
  if (progress.temporaryFailure) {
    prv_startBackoff();
  } else if (backoff_) {
    // Messages may still be queued, but then the window is full, and the next report or slot
    // timeout carries on.
    YUL_LOG(7) << *this << ": Cancelling unneeded back-off timer after pre-emption by " << reason;
    std::exchange(backoff_, nullptr)->cancel();
  }
  prv_callBack(progress.dequeued);
}

// Comes last in whatever took messages from the queue: the functions may send again.
void RateLimiter::prv_callBack(const std::vector<Dequeued>& dequeued) {
  for (const Dequeued& done : dequeued) {
    const MessageOut& message = done.entry->message;
    YUL_LOG(6) << *this << ": Invoking DequeueFunction for " << message
               << " reason=" << done.reason;
    // An exception from one function is logged and doesn't keep the others from being called.
    guarded(*this, [&] { done.entry->onDequeue(message, done.reason); });
  }
}

void RateLimiter::prv_startBackoff() {
  YUL_LOG(5) << *this << ": (Re-)starting back-off retries at "
             << os::durationText(options_.initialBackoff) << " on first TemporaryFailure";
  if (backoff_) {
    YUL_LOG(6) << *this << ": Cancelling existing back-off timer";
    backoff_->cancel();
  }
  prv_scheduleBackoff(options_.initialBackoff);
}

// The delay travels with the timer, so that its expiry can work out the next one.
void RateLimiter::prv_scheduleBackoff(std::chrono::milliseconds delay) {
  backoff_ =
      loop_.schedule([this, delay] { prv_onBackoffOver(delay); }, "RateLimiter backoff", delay);
}

void RateLimiter::prv_onBackoffOver(std::chrono::milliseconds delay) {
  // Cleared first, as this timer has fired and must not count as pending in what follows.
  backoff_ = nullptr;
  YUL_LOG(6) << *this << ": Back-off timer expired after " << os::durationText(delay)
             << "; checking queue";
  const Progress progress = prv_sendQueued();
  // Something got through before the failure, so the waits start over from the initial one.
  if (progress.temporaryFailure && progress.sent) {
    prv_startBackoff();
  } else if (progress.temporaryFailure) {
    // With the default options the waits are 30, 60, 120 seconds and so on up to 1920, then 3600,
    // where doubling would give 3840.
    const auto next = std::min(2 * delay, options_.maxBackoff);
    YUL_LOG(5) << *this << ": Backing off further to retry after " << os::durationText(next)
               << " on TemporaryFailure";
    prv_scheduleBackoff(next);
  }
  prv_callBack(progress.dequeued);
}

std::ostream& operator<<(std::ostream& out, RateLimiter::SendResult::type result) {
  using SendResult = RateLimiter::SendResult;
  return log::printName(out, result,
                        {{SendResult::Sent, "Sent"},
                         {SendResult::Queued, "Queued"},
                         {SendResult::QueueFull, "QueueFull"},
                         {SendResult::PermanentFailure, "PermanentFailure"}});
}

std::ostream& operator<<(std::ostream& out, RateLimiter::DequeueReason::type reason) {
  using DequeueReason = RateLimiter::DequeueReason;
  return log::printName(
      out, reason,
      {{DequeueReason::Sent, "Sent"}, {DequeueReason::PermanentFailure, "PermanentFailure"}});
}

// Prints, for example, "yul::hvx::RateLimiter[KGXK out=2/2 queued=2 (4 bytes)]": slots taken,
// window size, messages waiting and their payload bytes.
std::ostream& operator<<(std::ostream& out, const RateLimiter& limiter) {
  out << "yul::hvx::RateLimiter[" << limiter.options_.name
      << (limiter.options_.name.empty() ? "out=" : " out=") << limiter.outstanding_.size() << '/'
      << limiter.windowSize_ << " queued=" << limiter.queue_.size();
  if (!limiter.queue_.empty()) out << " (" << limiter.queuedBytes_ << " bytes)";
  if (limiter.backoff_) {
    out << " (backed off until " << limiter.backoff_->due().time_since_epoch().count()
        << "; currently " << io::Clock::now().time_since_epoch().count() << ')';
  }
  return out << ']';
}

}  // namespace yul::hvx
