#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>

#include "runtime/io/event.h"
#include "runtime/io/timer_task.h"

namespace yul::io {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("yul::io::exception") {}
};

struct init_error : virtual exception {
  explicit init_error(const std::string& text)
      : std::runtime_error("yul::io::init_error: " + text) {}
};

namespace detail {
class Loop;
}

// The one event loop of the process: calls back for descriptors, timers and signals, all on the
// thread that runs it. Nothing here may be called from another thread; such a thread writes to a
// descriptor that the loop watches. Callbacks may add, replace and remove anything, themselves
// included. What a callback throws ends the run with status 127.
class AsyncLoop {
 public:
  using SpinRequest = std::function<void(int timeoutMs)>;
  using EventHandler = std::function<void(Event::type events)>;
  using SignalHandler = std::function<void(int signal)>;

  // Only a loop that an outside driver spins needs the function: it is told within how many
  // milliseconds to spin again, -1 when no timer waits. A second loop throws init_error.
  explicit AsyncLoop(SpinRequest requestSpin = {});
  ~AsyncLoop();

  // Runs until stopped and returns the exit status. Then the loop is empty and can run again.
  int run(std::optional<std::chrono::nanoseconds> duration = {});
  std::optional<int> spin();  // one pass without waiting; a status when the loop has stopped
  void stop();                // after the callback that is running
  void setExitStatus(int status);

  // Both return the task, for those who may want to cancel it.
  std::shared_ptr<TimerTask> schedule(TimerTask::Function function, std::string name,
                                      std::chrono::nanoseconds delay,
                                      Clock::time_point base = Clock::now());
  std::shared_ptr<TimerTask> schedulePeriodic(TimerTask::Function function, std::string name,
                                              std::chrono::nanoseconds period, bool align,
                                              Clock::time_point base = Clock::now());
  void schedule(std::shared_ptr<TimerTask> task);

  // Watches a descriptor, or replaces the events and the handler of one that is watched.
  void monitor(int descriptor, Event::type events, EventHandler handler);
  void unmonitor(int descriptor);
  std::optional<Event::type> monitoredEvents(int descriptor) const;

  // Signals 1 to 64; the disposition of before comes back when the handler or the loop goes.
  bool setSignalHandler(int signal, SignalHandler handler);
  bool removeSignalHandler(int signal);

 private:
  std::unique_ptr<detail::Loop> loop_;
};

}  // namespace yul::io
