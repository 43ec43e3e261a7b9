#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>

#include "runtime/io/clock.h"

namespace yul::io {

// A named call that an AsyncLoop makes once or periodically. Held by shared pointer: the loop keeps
// one while the task is queued.
class TimerTask {
 public:
  using Function = std::function<void()>;

  // Once, at base + delay.
  TimerTask(Function function, std::string name, std::chrono::nanoseconds delay,
            Clock::time_point base = Clock::now());

  // From base + period on. An aligned task falls due together with queued ones of the same period.
  TimerTask(Function function, std::string name, std::chrono::nanoseconds period, bool align,
            Clock::time_point base = Clock::now());

  TimerTask(const TimerTask&) = delete;
  TimerTask& operator=(const TimerTask&) = delete;

  void cancel() { cancelled_ = true; }  // for good; allowed at any time, also from its function

  std::uint64_t id() const { return id_; }  // tasks of one due time run in this order
  const std::string& name() const { return name_; }
  std::chrono::nanoseconds period() const { return period_; }  // or the delay
  Clock::time_point due() const { return due_; }
  bool periodic() const { return periodic_; }
  bool align() const { return align_; }
  bool cancelled() const { return cancelled_; }

 private:
  friend class Timers;

  std::uint64_t id_;
  std::string name_;
  std::chrono::nanoseconds period_;
  Clock::time_point due_;
  bool periodic_;
  bool align_;
  bool cancelled_ = false;
  Function function_;
};

std::ostream& operator<<(std::ostream& out, const TimerTask& task);

}  // namespace yul::io
