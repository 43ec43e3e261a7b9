#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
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
    std::function<void()> onFinished = {};  // after the last activity
  };

  StartupManager(Neighbours neighbours, Options options);
  ~StartupManager();
  StartupManager(const StartupManager&) = delete;
  StartupManager& operator=(const StartupManager&) = delete;

  const Options options;

 private:
  void prv_schedule(std::chrono::milliseconds delay);
  void prv_delayedAfterStartActvities();

  const Neighbours core_;
  std::size_t current_ = 0;  // of the activities
  std::uint16_t runs_ = 0;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kgx::core
