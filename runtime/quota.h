#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <string>

#include "runtime/io/clock.h"

namespace yul {

// How often something is done for each who asks: so many times in a period, which begins with the
// first.
class Quota {
 public:
  using Clock = io::Clock;

  Quota(std::uint32_t times, Clock::duration period) : times_(times), period_(period) {}

  bool allows(const std::string& asker) const {
    const auto known = taken_.find(asker);
    return known == taken_.end() || known->second.count < times_ ||
           Clock::now() - known->second.since >= period_;
  }

  bool take(const std::string& asker) {  // false: not now
    const auto now = Clock::now();
    std::erase_if(taken_, [&](const auto& each) { return now - each.second.since >= period_; });
    auto& [since, count] = taken_.try_emplace(asker, Taken{now, 0}).first->second;
    return count < times_ && ++count;
  }

 private:
  struct Taken {
    Clock::time_point since;
    std::uint32_t count;
  };

  const std::uint32_t times_;
  const Clock::duration period_;
  std::map<std::string, Taken> taken_;
};

}  // namespace yul
