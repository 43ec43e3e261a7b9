/*
 * Gives timers a clock that runs from boot, and calendar time a bound by the network's. The latter
 * is kept as one atomic distance from the boot clock, so changes to the device's own clock don't
 * move it.
 */
#include "runtime/io/clock.h"

#include <time.h>

#include <algorithm>
#include <atomic>

namespace yul::io {
namespace {

constexpr std::int64_t unknown = INT64_MIN;
std::atomic<std::int64_t> networkOffset = unknown;  // from the steady clock, in milliseconds

WallClock::Time sinceBoot() {
  return std::chrono::floor<WallClock::Time>(Clock::now().time_since_epoch());
}

}  // namespace

Clock::time_point Clock::now() noexcept {
  timespec time{};
  ::clock_gettime(CLOCK_BOOTTIME, &time);
  return time_point(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
}

WallClock::Time WallClock::now() {
  const auto own = std::chrono::floor<Time>(std::chrono::system_clock::now().time_since_epoch());
  return std::max(own, network().value_or(own));
}

WallClock::Time WallClock::certain() {
  const auto time = now();
  // If the network says day 100 and the device day 400, now() is day 400 and this is day 101.
  return std::min(time, network().value_or(time) + std::chrono::days(1));
}

std::optional<WallClock::Time> WallClock::network() {
  const std::int64_t offset = networkOffset;
  if (offset == unknown) return {};
  return sinceBoot() + Time(offset);
}

void WallClock::setNetwork(std::optional<Time> now) {
  networkOffset = now ? (*now - sinceBoot()).count() : unknown;
}

}  // namespace yul::io
