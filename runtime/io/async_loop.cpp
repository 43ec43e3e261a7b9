/*
 * Joins signals, descriptors and timers into one loop on one thread, with AsyncLoop as its thin
 * front. A turn polls no longer than the next timer allows, then dispatches signals, descriptors
 * and timers in that order, and all three get the same stop flag by reference. run() repeats turns
 * until the flag is set; spin() makes one turn without waiting and then asks the outside driver
 * for the next. A stop or an escaped exception empties the loop, so that it can be used again.
 */
#include "runtime/io/async_loop.h"

#include <atomic>
#include <cerrno>
#include <utility>

#include "runtime/io/signals.h"
#include "runtime/io/timers.h"
#include "runtime/io/watches.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

namespace yul::io {
namespace {

constexpr int failed = 127;
constexpr auto name = "yul::io::detail::Loop: ";

std::atomic<bool> exists;

}  // namespace

class detail::Loop {
 public:
  explicit Loop(AsyncLoop::SpinRequest requestSpin) : requestSpin_(std::move(requestSpin)) {
    // Test and claim are one step, so of two loops built at once only one gets through. A throw
    // from here runs no destructor, and the flag of the living loop stays set.
    if (exists.exchange(true)) {
      YUL_LOG(2) << name << "Violated singleton constraint";
      throw init_error("Violated singleton constraint");
    }
  }

  ~Loop() {
    if (!reset()) YUL_LOG(1) << name << "Failed to reset all registered signal handlers!";
    // Given up last, so that a new loop can't install its handlers while this one still puts the
    // old ones back.
    exists = false;
  }

  int run() {
    return guarded([&] {
      YUL_LOG(5) << name << "run() loop started";
      while (!stop) {
        const int timeout = timers.pollTimeout(Clock::now());
        YUL_LOG(5) << "\\ poll(" << watches.size() << ", " << timeout << " ms)";
        const int result = watches.poll(timeout);
        if (isFatal(result)) return failed;
        YUL_LOG(5) << "/ poll()=" << result;
        // Taken before any callback runs: a timer that falls due while signals and descriptors are
        // handled waits for the next turn.
        const auto now = Clock::now();
        signals.dispatch(stop);
        watches.dispatch(stop);
        timers.dispatch(now, stop);
      }
      // Read before reset(), which sets it back to 0.
      int result = status;
      if (!reset()) {
        YUL_LOG(1) << name << "Failed to reset all registered signal handlers before stopping";
        result = failed;
      }
      YUL_LOG(5) << name << "run() loop stopped";
      return result;
    });
  }

  std::optional<int> spin() {
    return guarded([&]() -> std::optional<int> {
      YUL_LOG(5) << name << "Spin started with " << watches.size() << " fd(s)";
      if (stop) return stopped("Loop stopped; returning status=");
      if (isFatal(watches.poll(0))) return failed;

      // While this is set, schedule() makes no request of its own; the one after the callbacks
      // covers whatever they have queued.
      spinning_ = true;
      signals.dispatch(stop);
      watches.dispatch(stop);
      const auto now = Clock::now();
      timers.dispatch(now, stop);
      spinning_ = false;

      if (stop) return stopped("Loop stopped after events; returning status=");
      requestSpin(now);
      YUL_LOG(5) << name << "Spin finished";
      return {};
    });
  }

  void schedule(std::shared_ptr<TimerTask> task) {
    if (timers.add(std::move(task)) && !spinning_) requestSpin(Clock::now());
  }

  int status = 0;
  bool stop = false;
  Signals signals;
  // Must stay below signals, whose descriptor it takes, as members are built in the order of their
  // declaration.
  Watches watches{signals.wakeDescriptor()};
  Timers timers;

 private:
  // Whatever escapes a callback ends the run and leaves an empty loop.
  template <typename Run>
  std::invoke_result_t<Run> guarded(Run run) {
    try {
      return run();
    } catch (const std::exception& error) {
      YUL_LOG(2) << name << "Uncaught exception; stopping loop: " << error.what();
    } catch (...) {
      YUL_LOG(2) << name << "Uncaught unknown exception detected; stopping loop";
    }
    reset();
    return failed;
  }

  static bool isFatal(int result) {
    // A signal that interrupts poll() is no failure, for its flag is dispatched right after. The
    // test needs errno as poll() left it, so nothing may come between the two.
    if (result != -1 || errno == EINTR) return false;
    YUL_LOG(2) << name << "Fatal error from poll(); stopping loop: " << os::errorText(errno);
    return true;
  }

  int stopped(const char* text) {
    const int result = status;
    YUL_LOG(4) << name << text << result;
    reset();
    return result;
  }

  void requestSpin(Clock::time_point now) {
    // An empty std::function throws when called, so a loop without a driver leaves here.
    if (!requestSpin_) return;
    const int timeout = timers.pollTimeout(now);
    YUL_LOG(7) << name << "Requesting spin() timeout=" << timeout;
    requestSpin_(timeout);
  }

  bool reset() {
    status = 0;
    timers.clear();
    watches.clear();
    stop = false;
    // An exception leaves spin() with this still set, and schedule() would then no longer ask the
    // driver.
    spinning_ = false;
    return signals.clear();
  }

  AsyncLoop::SpinRequest requestSpin_;
  bool spinning_ = false;
};

AsyncLoop::AsyncLoop(SpinRequest requestSpin)
    : loop_(std::make_unique<detail::Loop>(std::move(requestSpin))) {}

AsyncLoop::~AsyncLoop() = default;

int AsyncLoop::run(std::optional<std::chrono::nanoseconds> duration) {
  // Timers come last in a turn, so even a duration of 0 lets waiting signals and ready descriptors
  // run once.
  if (duration) schedule([this] { stop(); }, "scheduled_stop", *duration);
  return loop_->run();
}

std::optional<int> AsyncLoop::spin() { return loop_->spin(); }

void AsyncLoop::stop() {
  YUL_LOG(5) << name << "Asking run() loop to stop";
  loop_->stop = true;
}

// Only records the value for the next stop to return; an escaped exception yields 127 instead.
void AsyncLoop::setExitStatus(int status) { loop_->status = status; }

std::shared_ptr<TimerTask> AsyncLoop::schedule(TimerTask::Function function, std::string name,
                                               std::chrono::nanoseconds delay,
                                               Clock::time_point base) {
  auto task = std::make_shared<TimerTask>(std::move(function), std::move(name), delay, base);
  loop_->schedule(task);
  return task;
}

std::shared_ptr<TimerTask> AsyncLoop::schedulePeriodic(TimerTask::Function function,
                                                       std::string name,
                                                       std::chrono::nanoseconds period, bool align,
                                                       Clock::time_point base) {
  auto task =
      std::make_shared<TimerTask>(std::move(function), std::move(name), period, align, base);
  loop_->schedule(task);
  return task;
}

void AsyncLoop::schedule(std::shared_ptr<TimerTask> task) { loop_->schedule(std::move(task)); }

void AsyncLoop::monitor(int descriptor, Event::type events, EventHandler handler) {
  loop_->watches.monitor(descriptor, events, std::move(handler));
}

void AsyncLoop::unmonitor(int descriptor) { loop_->watches.unmonitor(descriptor); }

std::optional<Event::type> AsyncLoop::monitoredEvents(int descriptor) const {
  return loop_->watches.events(descriptor);
}

bool AsyncLoop::setSignalHandler(int signal, SignalHandler handler) {
  return loop_->signals.setHandler(signal, std::move(handler));
}

bool AsyncLoop::removeSignalHandler(int signal) { return loop_->signals.removeHandler(signal); }

}  // namespace yul::io
