#pragma once

#include <chrono>
#include <iosfwd>

namespace yul::os {

// Logs an operation that takes long: from its construction to stop(), or to its end.
class ScopedTimer {
 public:
  static std::chrono::milliseconds threshold;  // 75 ms unless configured

  explicit ScopedTimer(const char* name);  // doesn't copy the name
  ~ScopedTimer() { stop(); }
  ScopedTimer(const ScopedTimer&) = delete;
  ScopedTimer& operator=(const ScopedTimer&) = delete;

  std::chrono::nanoseconds stop();  // the time it took, 0 when stopped before

  const char* name() const { return name_; }

 private:
  std::chrono::steady_clock::time_point start_;
  const char* name_;
};

std::ostream& operator<<(std::ostream& out, const ScopedTimer& timer);

}  // namespace yul::os
