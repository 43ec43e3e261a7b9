/*
 * Provides the core with its platform services and carries messages both ways. post() queues a
 * message and wakes the core through a pipe, and the core fetches it with receiveUiMessage(); what
 * the core sends goes to the listener directly, on the core's thread.
 */
#include "programs/cpp_host/host.h"

#include <cerrno>
#include <cstdlib>
#include <ctime>

#include "host/run.h"
#include "platform/ztl.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

namespace programs {

using kmx::marlow::SocketUiCommunicator;

Host::Host(const Options& options, Listener listener)
    : home_(options.home),
      whitelabelId_(options.whitelabelId),
      device_(options.device),
      capabilities_(options.capabilities.value_or(Service::clientCapabilities())),
      policies_(options.policies),
      listener_(std::move(listener)) {}

int Host::run() { return kmx::marlow::run(*this); }

void Host::post(MessageType::type type, std::string json) {
  {
    const std::lock_guard lock(mutex_);
    queue_.emplace_back(type, std::move(json));
  }
  // Written after the message is queued, so that the core finds it on waking, and outside the
  // lock, which receiveUiMessage() needs too.
  pipe_.write(SocketUiCommunicator::Command::Message);  // a full pipe has woken the core already
}

std::uintptr_t Host::ztlHandle() { return reinterpret_cast<std::uintptr_t>(ztl_instance()); }

std::unique_ptr<kmx::marlow::UiCommunicator> Host::makeUiCommunicator(
    yul::io::AsyncLoop& loop, kmx::marlow::UiMessageRouter& router, const yul::main::Config& config,
    std::function<void()> onShutdown) {
  return std::make_unique<SocketUiCommunicator>(loop, router, config, std::move(onShutdown), *this);
}

void Host::notifyReady() {
  if (listener_.ready) listener_.ready();
}

unsigned Host::secondsSinceSunday(const std::string& zone, std::int64_t time) const {
  // The C library reports no error for an unknown zone but falls back to UTC, so the name is
  // checked here.
  if (!std::filesystem::is_regular_file("/usr/share/zoneinfo/" + zone)) {
    throw yul::os::system_error(ERANGE);
  }
  const char* const old = std::getenv("TZ");
  // A copy, since setenv may invalidate what getenv returned.
  const std::string saved = old ? old : "";
  ::setenv("TZ", zone.c_str(), true);
  ::tzset();
  const std::time_t seconds = time;
  std::tm local{};
  ::localtime_r(&seconds, &local);
  // An unset TZ must be unset again: it means the system's zone, while an empty one means UTC.
  old ? ::setenv("TZ", saved.c_str(), true) : ::unsetenv("TZ");
  ::tzset();
  // Sunday is day 0, so Monday 01:02:03 gives ((24 + 1) * 60 + 2) * 60 + 3 = 90123.
  return ((local.tm_wday * 24 + local.tm_hour) * 60 + local.tm_min) * 60 + local.tm_sec;
}

void Host::sendUiMessage(MessageType::type type, const std::string& json) const {
  YUL_LOG(6) << "programs::Host: Sending " << type << " message; size=" << json.size();
  if (listener_.message) listener_.message(type, json);
}

bool Host::receiveUiMessage(MessageType::type& type, std::string& message) {
  const std::lock_guard lock(mutex_);
  // Both arguments keep their values when there is no message.
  if (queue_.empty()) return false;
  type = queue_.front().first;
  message = std::move(queue_.front().second);
  queue_.pop_front();
  return true;
}

}  // namespace programs
