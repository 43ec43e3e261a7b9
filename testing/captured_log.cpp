/*
 * Turns the log into a list in memory while a CapturedLog lives, then goes back to the Android log
 * and the former threshold. The list belongs to the process and not to the object, so a mutex
 * guards it against threads that log meanwhile.
 */
#include "testing/captured_log.h"

#include <mutex>

#include "runtime/log/log.h"
#include "runtime/log/sinks.h"

namespace testing_support {
namespace {
std::mutex mutex;
std::vector<std::string> captured;
}  // namespace

CapturedLog::CapturedLog(int threshold) : threshold_(yul::log::threshold) {
  clear();
  yul::log::setThreshold(threshold);
  yul::log::useSink([](int level, char* begin, char* end) {
    const std::lock_guard lock(mutex);
    captured.push_back("[" + std::to_string(level) + "] " + std::string(begin, end));
  });
}

CapturedLog::~CapturedLog() {
  yul::log::useAndroidLog();
  yul::log::setThreshold(threshold_);
}

// Gives a copy, so the caller can walk through it without the lock.
std::vector<std::string> CapturedLog::lines() const {
  const std::lock_guard lock(mutex);
  return captured;
}

std::string CapturedLog::text() const {
  std::string text;
  for (const auto& line : lines()) text += line + "\n";
  return text;
}

void CapturedLog::clear() {
  const std::lock_guard lock(mutex);
  captured.clear();
}

}  // namespace testing_support
