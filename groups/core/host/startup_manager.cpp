/*
 * Works through the activities by a chain of timers: a firing runs the current activity once, then
 * schedules the next firing or ends the chain. current_ and runs_ carry the progress from one
 * firing to the next.
 */
#include "groups/core/host/startup_manager.h"

#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace kgx::core {
namespace {

constexpr char logName[] = "KGX::core::StartupManager::prv_delayedAfterStartActvities";

}  // namespace

StartupManager::StartupManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {
  // The parameter has been moved from by now, hence the member.
  prv_schedule(this->options.firstDelay);
}

// The scheduled task holds this.
StartupManager::~StartupManager() { timer_->cancel(); }

void StartupManager::prv_schedule(std::chrono::milliseconds delay) {
  timer_ = core_.loop.schedule([this] { prv_delayedAfterStartActvities(); },
                               "StartupManager_delayedAfterStartActvities", delay);
}

void StartupManager::prv_delayedAfterStartActvities() {
  YUL_LOG(5) << logName << ": Starting";
  if (current_ < options.activities.size()) {
    const Activity& activity = options.activities[current_];
    // A run that ends without setting this counts as unfinished, and as one of the tries.
    bool isFinished = false;
    yul::guarded(logName, [&] { isFinished = activity.run(); });
    // With maxRuns at 100, the hundredth run is the last, whatever it returned.
    if (++runs_ >= activity.maxRuns) {
      YUL_LOG(2) << logName << ": Loop count exceeded max tries of " << activity.maxRuns;
      isFinished = true;
    }
    if (isFinished) {
      runs_ = 0;
      ++current_;
    }
  }
  // The next activity waits for the interval too, even if the one before took a single run.
  if (current_ < options.activities.size()) return prv_schedule(options.interval);
  YUL_LOG(5) << logName << ": Ending";
  // current_ is still 0 here just when the list was empty; onFinished is then not called.
  if (current_ && options.onFinished) yul::guarded(logName, options.onFinished);
}

}  // namespace kgx::core
