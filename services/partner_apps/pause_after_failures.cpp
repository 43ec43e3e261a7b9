#include "services/partner_apps/pause_after_failures.h"

#include "runtime/log/log.h"

namespace kmx::core {

bool PauseAfterFailures::allowed(Clock::time_point now) const {
  if (failures_ < failureLimit_) {
    YUL_LOG(7) << logName_ << ": Failure count[" << failures_ << "] is less than limit["
               << failureLimit_ << ']';
    return true;
  }
  const bool rested = now >= lastFailure_ + waitTime_;
  YUL_LOG(7) << logName_
             << (rested ? ": Failure count has been exceeded but wait time has passed. Allowing."
                        : " allowed(): not allowed");
  return rested;
}

void PauseAfterFailures::recordFailure(Clock::time_point now) {
  lastFailure_ = now;
  ++failures_;
}

}  // namespace kmx::core
