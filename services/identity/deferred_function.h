#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace kmx::core {

// Calls a function after a delay that grows from call to call: one for each, the last for all
// after. A delay of zero calls at once.
class DeferredFunction {
 public:
  using Delays = std::vector<std::chrono::milliseconds>;

  // Throws init_error without any delay.
  DeferredFunction(yul::io::AsyncLoop& loop, Delays delays, std::function<void()> function,
                   std::string name);
  ~DeferredFunction();
  DeferredFunction(const DeferredFunction&) = delete;
  DeferredFunction& operator=(const DeferredFunction&) = delete;

  void call();   // does nothing while a call is scheduled
  void reset();  // drops a scheduled call and starts with the first delay again

 private:
  yul::io::AsyncLoop& loop_;
  const Delays delays_;
  std::size_t next_ = 0;
  const std::function<void()> function_;
  std::shared_ptr<yul::io::TimerTask> task_;
  const std::string name_;
};

}  // namespace kmx::core
