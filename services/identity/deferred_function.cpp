/*
 * Runs a function after the next delay of a list, through a timer on the loop or directly when the
 * delay is zero. task_ is set while a timer is pending, which makes further calls do nothing, and
 * next_ remembers how far the list has been used.
 */
#include "services/identity/deferred_function.h"

#include <utility>

#include "ports/device/init_error.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/os/text.h"

namespace kmx::core {
namespace {

constexpr char logName[] = "kmx::core::DeferredFunction";

}  // namespace

DeferredFunction::DeferredFunction(yul::io::AsyncLoop& loop, Delays delays,
                                   std::function<void()> function, std::string name)
    : loop_(loop),
      delays_(std::move(delays)),
      function_(std::move(function)),
      name_(std::move(name)) {
  if (delays_.empty()) throw init_error("Must provide at least one delay");
  YUL_LOG(5) << logName << ": Configured with " << delays_.size() << " delays";
}

DeferredFunction::~DeferredFunction() {
  if (task_) task_->cancel();
}

void DeferredFunction::call() {
  if (task_) {
    YUL_LOG(6) << logName << ": Ignoring because call already scheduled";
    return;
  }
  const auto delay = delays_[next_];
  // Stops at the last entry: delays of 0, 1 and 5 seconds give 0, 1, 5, 5 and so on.
  if (next_ + 1 < delays_.size()) ++next_;
  if (delay == delay.zero()) {
    YUL_LOG(6) << logName << ": Calling " << name_ << " immediately";
    return function_();
  }
  YUL_LOG(6) << logName << ": Calling " << name_ << " in " << yul::os::durationText(delay);
  task_ = loop_.schedule(
      [this] {
        // Cleared before the function runs, so that it may use call() to schedule itself again.
        task_ = nullptr;
        YUL_LOG(6) << logName << ": Timer fired. Calling " << name_;
        yul::guarded(logName, function_);
      },
      "DeferredFunction " + name_, delay);
}

void DeferredFunction::reset() {
  YUL_LOG(6) << logName << ": Resetting";
  next_ = 0;
  if (task_) std::exchange(task_, nullptr)->cancel();
}

}  // namespace kmx::core
