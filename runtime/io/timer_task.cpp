/*
 * Builds tasks with a number and a first due time; the periodic constructor delegates to the
 * one-shot one, then turns repetition on.
 */
#include "runtime/io/timer_task.h"

#include <algorithm>
#include <atomic>
#include <ostream>
#include <utility>

namespace yul::io {
namespace {

// Atomic, so that threads making tasks at once get different numbers.
std::atomic<std::uint64_t> nextId{0};

// "Never" is a fair delay, too.
Clock::time_point after(Clock::time_point base, std::chrono::nanoseconds delay) {
  // Compares before adding, as the sum could overflow: with base at 10 ns, a delay of max - 5 ns
  // exceeds max - 10 ns and gives max. A base before the epoch counts as zero, or the subtraction
  // would overflow.
  return delay > Clock::time_point::max() - std::max(base, {}) ? Clock::time_point::max()
                                                               : base + delay;
}

}  // namespace

TimerTask::TimerTask(Function function, std::string name, std::chrono::nanoseconds delay,
                     Clock::time_point base)
    : id_(nextId++),
      name_(std::move(name)),
      period_(delay),
      due_(after(base, delay)),
      periodic_(false),
      align_(false),
      function_(std::move(function)) {}

TimerTask::TimerTask(Function function, std::string name, std::chrono::nanoseconds period,
                     bool align, Clock::time_point base)
    : TimerTask(
          std::move(function), std::move(name),
          std::max(period, std::chrono::nanoseconds(1)),  // less would never let go of the loop
          base) {
  periodic_ = true;
  align_ = align;
}

std::ostream& operator<<(std::ostream& out, const TimerTask& task) {
  return out << "yul::io::TimerTask[" << task.id() << ' ' << task.name() << ']';
}

}  // namespace yul::io
