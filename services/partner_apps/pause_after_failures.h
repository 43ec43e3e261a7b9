#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "runtime/io/clock.h"

namespace kmx::core {

// Leaves a service alone for a while after it has failed too often in a row.
class PauseAfterFailures {
 public:
  using Clock = yul::io::Clock;

  PauseAfterFailures(const std::string& name, std::uint32_t failureLimit, Clock::duration waitTime)
      : logName_("kmx::core::RateLimiter[" + name + ']'),
        failureLimit_(failureLimit),
        waitTime_(waitTime) {}

  bool allowed(Clock::time_point now) const;
  void recordFailure(Clock::time_point now);
  void reset() { failures_ = 0; }

 private:
  const std::string logName_;
  const std::uint32_t failureLimit_;
  const Clock::duration waitTime_;
  std::uint32_t failures_ = 0;
  Clock::time_point lastFailure_;
};

}  // namespace kmx::core
