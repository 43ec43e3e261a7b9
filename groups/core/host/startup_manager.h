#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <vector>

#include "groups/forward.h"

namespace kgx::core {

// Runs what must follow every start but needn't hold it up: one activity after the other, each
// until it has finished or has run too often.
class StartupManager {
 public:
  struct Activity {
    std::function<bool()> run;  // true: finished
    std::uint16_t maxRuns;
  };
  struct Neighbours {
    yul::io::AsyncLoop& loop;
  };
  struct Options {
    std::vector<Activity> activities;
    std::chrono::milliseconds firstDelay{5000};
    std::chrono::milliseconds interval{1000};
  };

  StartupManager(Neighbours neighbours, Options options);
  StartupManager(const StartupManager&) = delete;
  StartupManager& operator=(const StartupManager&) = delete;

  const Options options;

 private:
  [[maybe_unused]] const Neighbours core_;
};

}  // namespace kgx::core
