/*
 * Pairs the array that poll() fills with a map from descriptor to handler. A loop calls poll(),
 * then dispatch(), which walks the array and calls the handler of each entry with something to
 * report. Handlers may call monitor() and unmonitor() meanwhile; next_ tells unmonitor() which
 * entries have had their turn, so that closing a gap neither skips nor repeats one.
 */
#include "runtime/io/watches.h"

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <utility>

#include "runtime/log/log.h"

namespace yul::io {
namespace {

constexpr auto name = "yul::io::detail::Loop: ";

constexpr short readBits = POLLIN | POLLPRI;
constexpr short writeBits = POLLOUT | POLLWRBAND;
constexpr short knownBits = readBits | writeBits | POLLHUP | POLLERR | POLLNVAL;

short requestedBits(Event::type events) {
  return static_cast<short>((events & Event::Read ? readBits : 0) |
                            (events & Event::Write ? writeBits : 0));
}

// Hangups and errors come through whatever was requested, as poll() reports them unasked.
Event::type reportedEvents(short bits) {
  return (bits & readBits ? Event::Read : Event::None) |
         (bits & writeBits ? Event::Write : Event::None) |
         (bits & POLLHUP ? Event::Disconnected : Event::None) |
         (bits & (POLLERR | POLLNVAL) ? Event::Error : Event::None);
}

}  // namespace

std::size_t Watches::find(int descriptor) const {
  // Starts behind the wake descriptor, so that it can't be modified or removed. The array's size
  // means not found.
  return std::find_if(entries_.begin() + 1, entries_.end(),
                      [&](const pollfd& entry) { return entry.fd == descriptor; }) -
         entries_.begin();
}

void Watches::monitor(int descriptor, Event::type events, Handler handler) {
  // A new record for the new handler: the old one may be running.
  auto& watch = watches_[descriptor];
  std::size_t entry = entries_.size();
  if (watch) {
    YUL_LOG(7) << name << "Modifying existing events for fd=" << descriptor;
    entry = find(descriptor);
    if (entry == entries_.size()) {
      YUL_LOG(2) << name << "Can't find existing fd=" << descriptor << " in pollfd vector";
    }
  }
  // With no reported bits yet, an entry added during dispatch() gets no call before the next
  // poll().
  if (entry == entries_.size()) entries_.push_back({descriptor, 0, 0});
  watch = std::make_shared<Watch>(Watch{events, std::move(handler)});
  entries_[entry].events = requestedBits(events);
  YUL_LOG(6) << name << "Monitoring fd=" << descriptor << " for " << events;
}

void Watches::unmonitor(int descriptor) {
  if (!watches_.erase(descriptor)) {
    YUL_LOG(7) << name << "Already no longer monitoring fd=" << descriptor;
    return;
  }
  if (std::size_t gap = find(descriptor); gap != entries_.size()) {
    // Example: in [wake, A, B, C, D], B's handler removes A, with next_ at 3. B moves to A's
    // place, next_ drops to 2, and D fills the gap there: [wake, B, D, C], with D and C still to
    // come. Outside dispatch() next_ is 0, and the last entry simply fills the gap.
    if (gap < next_) {  // had its turn: the last one that had fills the gap, and leaves its own
      --next_;
      entries_[gap] = entries_[next_];
      gap = next_;
    }
    entries_[gap] = entries_.back();
    entries_.pop_back();
  }
  YUL_LOG(6) << name << "No longer monitoring fd=" << descriptor;
}

std::optional<Event::type> Watches::events(int descriptor) const {
  const auto found = watches_.find(descriptor);
  if (found == watches_.end()) return {};
  return found->second->events;
}

void Watches::clear() {
  // Keeps the wake descriptor.
  entries_.resize(1);
  next_ = 0;
  std::exchange(watches_, {});  // what the handlers own may want to unmonitor when it goes
}

int Watches::poll(int timeoutMs) {
  const int result = ::poll(entries_.data(), entries_.size(), timeoutMs);
  // The wake descriptor is read empty here, or the next poll() would return at once. If nothing
  // else was ready the result is 0, as after a timeout.
  if (result <= 0 || !entries_[0].revents) return result;
  std::uint64_t count;
  return ::read(entries_[0].fd, &count, sizeof count) < 0 ? result : result - 1;
}

void Watches::dispatch(const bool& stop) {
  for (next_ = 1; next_ < entries_.size() && !stop;) {
    // A copy, since a handler that adds a descriptor may reallocate the array. next_ moves on
    // first, so that a handler removing its own descriptor counts as having had its turn.
    const pollfd entry = entries_[next_++];
    const auto events = reportedEvents(entry.revents);
    if (entry.revents & ~knownBits) {
      YUL_LOG(3) << name << "Woke up on fd=" << entry.fd << " monitored for events=0x" << std::hex
                 << entry.events << " with revents=0x" << entry.revents << std::dec << " ("
                 << events
                 << ") which contains revents that we don't handle and may not be cleared!";
    }
    if (events == Event::None) continue;
    // Shares ownership, so that the handler outlives its own removal or replacement while it runs.
    const auto watch = watches_.at(entry.fd);
    YUL_LOG(6) << name << "Dispatching notification of events=" << events << " for fd=" << entry.fd;
    watch->handler(events);
  }
  next_ = 0;
}

}  // namespace yul::io
