/*
 * Gives the event loop's interface definitions to link against, with no working loop behind them.
 * Apart from the destructors and the move assignment, each function hands a name to unbuilt() and
 * does nothing else. unbuilt() must not return: many of its callers have a result type but no
 * return statement, and running off their end would be undefined. timer_task.cpp defines the same
 * TimerTask functions, so one program can't link both files.
 */
#include "runtime/io/async_loop.h"
#include "runtime/io/descriptor.h"
#include "runtime/unbuilt.h"
namespace yul::io {
namespace detail {
// Empty but complete, as code that destroys or sizes a Loop needs a full definition.
class Loop {};
}  // namespace detail
std::ostream& operator<<(std::ostream&, Event::type) { unbuilt("yul::io::Event"); }
TimerTask::TimerTask(Function, std::string, std::chrono::nanoseconds, Clock::time_point) {
  unbuilt("yul::io::TimerTask");
}
TimerTask::TimerTask(Function, std::string, std::chrono::nanoseconds, bool, Clock::time_point) {
  unbuilt("yul::io::TimerTask");
}
std::ostream& operator<<(std::ostream&, const TimerTask&) { unbuilt("yul::io::TimerTask"); }
AsyncLoop::AsyncLoop(SpinRequest) { unbuilt("yul::io::AsyncLoop"); }
// Destructors are noexcept by default, so an exception leaving this body would end the program.
AsyncLoop::~AsyncLoop() {}
int AsyncLoop::run(std::optional<std::chrono::nanoseconds>) { unbuilt("yul::io::AsyncLoop::run"); }
std::optional<int> AsyncLoop::spin() { unbuilt("yul::io::AsyncLoop::spin"); }
void AsyncLoop::stop() { unbuilt("yul::io::AsyncLoop::stop"); }
void AsyncLoop::setExitStatus(int) { unbuilt("yul::io::AsyncLoop::setExitStatus"); }
std::shared_ptr<TimerTask> AsyncLoop::schedule(TimerTask::Function, std::string,
                                               std::chrono::nanoseconds, Clock::time_point) {
  unbuilt("yul::io::AsyncLoop::schedule");
}
std::shared_ptr<TimerTask> AsyncLoop::schedulePeriodic(TimerTask::Function, std::string,
                                                       std::chrono::nanoseconds, bool,
                                                       Clock::time_point) {
  unbuilt("yul::io::AsyncLoop::schedulePeriodic");
}
void AsyncLoop::schedule(std::shared_ptr<TimerTask>) { unbuilt("yul::io::AsyncLoop::schedule"); }
void AsyncLoop::monitor(int, Event::type, EventHandler) { unbuilt("yul::io::AsyncLoop::monitor"); }
void AsyncLoop::unmonitor(int) { unbuilt("yul::io::AsyncLoop::unmonitor"); }
std::optional<Event::type> AsyncLoop::monitoredEvents(int) const {
  unbuilt("yul::io::AsyncLoop::monitoredEvents");
}
bool AsyncLoop::setSignalHandler(int, SignalHandler) {
  unbuilt("yul::io::AsyncLoop::setSignalHandler");
}
bool AsyncLoop::removeSignalHandler(int) { unbuilt("yul::io::AsyncLoop::removeSignalHandler"); }
bool setNonBlock(int) { unbuilt("yul::io::setNonBlock"); }
SocketDescriptor::~SocketDescriptor() {}
// The source isn't even named: nothing moves over, and both objects stay as they were.
SocketDescriptor& SocketDescriptor::operator=(SocketDescriptor&&) noexcept { return *this; }
int SocketDescriptor::release() { unbuilt("yul::io::SocketDescriptor"); }
bool SocketDescriptor::close() { unbuilt("yul::io::SocketDescriptor"); }
}  // namespace yul::io
