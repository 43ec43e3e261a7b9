/*
 * Carries signals from the asynchronous catcher to handlers that run in the loop. The catcher only
 * sets flags and writes to an eventfd, which wakes a poll() that watches it; dispatch() later
 * takes the flags and calls the handlers as plain functions. The disposition from before is kept
 * with each handler and put back when that handler is removed or all are cleared.
 */
#include "runtime/io/signals.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>
#include <cstring>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

namespace yul::io {
namespace {

constexpr auto name = "yul::io::detail::Loop: ";
constexpr int lastSignal = 64;

// What the catcher touches belongs to the process: it may still run on another thread while a loop
// goes.
std::atomic<bool> pending[lastSignal + 1];
std::atomic<bool> anyPending;
std::atomic<int> wake{-1};

extern "C" void catchSignal(int signal) {
  // The catcher may interrupt code that has yet to look at its errno, and write() can change it.
  const os::SavedErrno saved;
  pending[signal] = true;
  anyPending = true;
  const std::uint64_t one = 1;
  // Fails when the counter is full, but then the descriptor is readable anyway.
  [[maybe_unused]] const auto written = ::write(wake, &one, sizeof one);
}

bool putBack(int signal, const struct sigaction& previous) {
  if (::sigaction(signal, &previous, nullptr) == 0) return true;
  YUL_LOG(2) << name << "Failed to put back original handler for signal=" << signalText(signal)
             << ": " << os::errorText(errno);
  return false;
}

}  // namespace

std::string signalText(int signal) {
  const char* text = ::strsignal(signal);
  return std::to_string(signal) + " (" + (text ? text : "*unknown*") + ")";
}

Signals::Signals() {
  // Made once and then shared by later loops.
  if (wake == -1) wake = ::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
}

int Signals::wakeDescriptor() const { return wake; }

bool Signals::setHandler(int signal, Handler handler) {
  if (signal < 1 || signal > lastSignal) {
    YUL_LOG(2) << name << "Unable to add handler for unexpected signal=" << signalText(signal);
    return false;
  }
  // The catcher is in place already. Installing it again would record the catcher itself as the
  // disposition to put back.
  if (const auto found = handlers_.find(signal); found != handlers_.end()) {
    found->second.handler = std::move(handler);
    YUL_LOG(6) << name << "Replaced handler for signal=" << signalText(signal);
    return true;
  }
  struct sigaction action {};
  action.sa_handler = catchSignal;
  ::sigemptyset(&action.sa_mask);
  Record record{std::move(handler), {}};
  if (::sigaction(signal, &action, &record.previous) != 0) {
    YUL_LOG(2) << name << "Failed to register a handler for signal=" << signalText(signal) << ": "
               << os::errorText(errno);
    return false;
  }
  handlers_.emplace(signal, std::move(record));
  YUL_LOG(6) << name << "Added handler for signal=" << signalText(signal);
  return true;
}

bool Signals::removeHandler(int signal) {
  const auto found = handlers_.find(signal);
  if (found == handlers_.end()) {
    YUL_LOG(4) << name << "No handler has been registered for signal=" << signalText(signal);
    return false;
  }
  // On failure the catcher is still installed, so the record stays for another try.
  if (!putBack(signal, found->second.previous)) return false;
  handlers_.erase(found);
  YUL_LOG(6) << name << "Removed handler for signal=" << signalText(signal);
  return true;
}

bool Signals::clear() {
  bool complete = true;
  for (const auto& [signal, record] : handlers_) complete &= putBack(signal, record.previous);
  handlers_.clear();
  // Comes after the dispositions are back, since until then the catcher could set the flags again.
  anyPending = false;
  for (auto& flag : pending) flag = false;
  return complete;
}

void Signals::dispatch(const bool& stop) {
  // Taken before the single flags, which the catcher sets in the opposite order. Cleared after
  // them, it could wipe out the mark of a signal that came meanwhile.
  if (!anyPending.exchange(false)) return;
  for (int signal = 1; signal <= lastSignal; ++signal) {
    if (!pending[signal].exchange(false)) continue;
    if (stop) return;
    const auto found = handlers_.find(signal);
    // The handler has gone since the signal came; raising it again hands it to the disposition now
    // in force.
    if (found == handlers_.end()) {
      YUL_LOG(5) << name << "No handler registered for signal=" << signalText(signal)
                 << "; re-posting signal";
      ::raise(signal);
      continue;
    }
    YUL_LOG(5) << name << "Executing handler for signal=" << signalText(signal);
    const auto handler = found->second.handler;  // it may replace or remove itself
    handler(signal);
  }
}

}  // namespace yul::io
