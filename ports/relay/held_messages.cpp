#include "ports/relay/held_messages.h"

#include <algorithm>
#include <set>
#include <system_error>
#include <utility>

#include "runtime/db/errors.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace yul::hvx {
namespace {

using namespace std::chrono_literals;

constexpr char logName[] = "yul::hvx::HeldMessages";
constexpr std::size_t mostHeld = 1000, mostBytes = 8 << 20;
constexpr int atOnce = 30;  // handed over in one turn of the loop
constexpr std::uintmax_t leastRoom = 1 << 20;
constexpr std::chrono::seconds shortestPause = 2s, longestPause = 10min;
constexpr std::chrono::seconds longestWithoutRoom = 1min;  // when nobody is asked

}  // namespace

HeldMessages::HeldMessages(io::AsyncLoop& loop, std::filesystem::path directory, Consumer consumer)
    : loop_(loop),
      directory_(std::move(directory)),
      consumer_(std::move(consumer)),
      pause_(shortestPause) {}

HeldMessages::~HeldMessages() {
  if (timer_) timer_->cancel();
  if (!held_.empty()) {
    YUL_LOG(2) << logName << ": The disk is full still; " << held_.size() << " message(s) are lost";
  }
}

DeliveryResult::type HeldMessages::receive(const MessageIn& message,
                                           const std::string& contentType) {
  const bool waits = std::ranges::any_of(
      held_, [&](const Held& held) { return held.message.from.address == message.from.address; });
  // A text that finds no room is refused, and its writer hears of that: memory may lose it. What is
  // taken comes again in its turn: it may need what waits, as the first text of a new contact does.
  if (!waits || !prv_hasRoom()) {
    const auto errors = db::diskFullErrors();
    const auto result = consumer_(message, contentType);
    const bool isDone = !waits && db::diskFullErrors() == errors;
    if (isDone || result != DeliveryResult::Delivered) return result;
  }
  return prv_hold(message, contentType) ? DeliveryResult::Delivered : DeliveryResult::NotDelivered;
}

bool HeldMessages::prv_hold(const MessageIn& message, const std::string& contentType) {
  if (held_.size() == mostHeld || bytes_ + message.data.size() > mostBytes) {
    YUL_LOG(2) << logName << ": No room for " << message << ", neither on the disk nor in memory";
    return false;
  }
  YUL_LOG(3) << logName << ": The disk is full; keeping " << message;
  bytes_ += message.data.size();
  held_.push_back({message, std::string(message.data), contentType});
  if (!timer_) prv_scheduleRetry();
  return true;
}

void HeldMessages::prv_scheduleRetry() {
  timer_ = loop_.schedule([this] { prv_retry(); }, "Held messages", pause_);
}

// A consumer may answer its peer before it fails. So it isn't asked while the disk is plainly full,
// and ever more rarely when it fails all the same. What is too large for the room that there is
// doesn't hold up what others have sent.
void HeldMessages::prv_retry() {
  timer_.reset();
  std::set<std::string> waiting;  // senders
  int left = atOnce;
  for (auto next = held_.begin(); left && next != held_.end() && prv_hasRoom();) {
    if (waiting.contains(next->message.from.address)) {
      ++next;
      continue;
    }
    --left;
    next->message.data = next->data;
    const auto errors = db::diskFullErrors();
    yul::guarded(logName, [&] { consumer_(next->message, next->contentType); });
    if (db::diskFullErrors() != errors) {
      waiting.insert(next->message.from.address);
      ++next;
      continue;
    }
    YUL_LOG(5) << logName << ": There was room for " << next->message;
    bytes_ -= next->data.size();
    next = held_.erase(next);
  }
  const bool allTaken = held_.empty() || (!left && waiting.empty());
  const auto longest = prv_hasRoom() ? longestPause : longestWithoutRoom;
  pause_ = allTaken ? shortestPause : std::min(2 * pause_, longest);
  if (!held_.empty()) prv_scheduleRetry();
}

bool HeldMessages::prv_hasRoom() const {
  std::error_code unknown;
  const auto space = std::filesystem::space(directory_, unknown);
  return unknown || space.available >= leastRoom;
}

}  // namespace yul::hvx
