#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace yul::io {

// Of all timers. Steady, and it goes on while the device sleeps.
struct Clock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<Clock>;
  static constexpr bool is_steady = true;

  static time_point now() noexcept;
};

// The time since 1970. The device's own clock may be wrong by years, after an empty battery or by
// its user's hand; so the network's time, where it is known, bounds it.
struct WallClock {
  using Time = std::chrono::milliseconds;

  static Time now();  // never behind the network's
  // The same, and at most a day ahead of the network's. By this one, things are thrown away for
  // their age; a timer for that, and the test whether one is due, must ask it too.
  static Time certain();

  static std::optional<Time> network();
  static void setNetwork(std::optional<Time> now);  // it goes on by itself
};

}  // namespace yul::io
