#include "runtime/os/scoped_timer.h"

#include <ostream>
#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/os/text.h"

namespace yul::os {
namespace {

using Clock = std::chrono::steady_clock;
constexpr auto stopped = Clock::time_point::min();

}  // namespace

std::chrono::milliseconds ScopedTimer::threshold{75};

ScopedTimer::ScopedTimer(const char* name) : start_(Clock::now()), name_(name) {}

std::chrono::nanoseconds ScopedTimer::stop() {
  const auto start = std::exchange(start_, stopped);
  if (start == stopped) return {};
  const std::chrono::nanoseconds elapsed = Clock::now() - start;
  if (elapsed >= threshold) {
    const SavedErrno saved;
    YUL_LOG(4) << *this << ": Elapsed time " << durationText(elapsed)
               << " >= " << durationText(threshold);
  }
  return elapsed;
}

std::ostream& operator<<(std::ostream& out, const ScopedTimer& timer) {
  return out << "yul::os::ScopedTimer[" << timer.name() << ']';
}

}  // namespace yul::os
