/*
 * Calls a poll function at once when its interval has passed, and otherwise through a timer on the
 * loop. At most one timer is pending, held in task_: schedule replaces it and cancel clears it.
 * Nothing is scheduled after a poll, so the owner has to call schedule or pollWhenDue again.
 */
#include "services/poll_timer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/os/random.h"
#include "store/record.h"

namespace kmx::core {

PollTimer::PollTimer(yul::io::AsyncLoop& loop, const Options& options, std::function<void()> poll)
    : loop_(loop), options_(options), poll_(std::move(poll)) {}

void PollTimer::pollWhenDue(std::int64_t lastPoll, Seconds interval) {
  const std::int64_t now = data::now();
  // With 0, elapsed equals now, so the poll is due unless the interval is longer still.
  if (lastPoll < 0 || lastPoll > now) lastPoll = 0;  // the clock was ahead: it says nothing
  const Seconds elapsed(now - lastPoll);
  if (!task_ && elapsed >= interval) return poll_();
  YUL_LOG(7) << options_.owner << ": Not time to issue " << options_.subject
             << (task_ ? "; next request already scheduled" : "; scheduling next request");
  if (!task_) schedule(interval - elapsed);
}

void PollTimer::schedule(Seconds delay) {
  cancel();
  const auto longest = options_.maxInterval.count();
  // With a delay of 3600, a spread of 0.1 and a longest of 86400, the result lies between 3600 and
  // 3960. A delay at the longest gets no spread.
  const auto lower = std::min(delay.count(), longest);
  const auto spread = static_cast<Seconds::rep>(std::ceil(options_.spread * lower));
  delay = Seconds(std::uniform_int_distribution(
      lower, std::min(lower + spread, longest))(yul::random::generator()));
  YUL_LOG(5) << options_.owner << ": Scheduling next " << options_.subject << " in "
             << delay.count() << " seconds";
  task_ = loop_.schedule(
      [this] {
        // Must come before the poll, which may schedule the next one: resetting afterwards would
        // lose that new task.
        task_.reset();
        yul::guarded(options_.owner, poll_);
      },
      options_.timerName, delay);
}

void PollTimer::cancel() {
  if (const auto task = std::exchange(task_, nullptr)) task->cancel();
}

PollTimer::Seconds PollTimer::admit(Seconds interval) const {
  // Both limits are themselves allowed.
  const bool tooShort = interval < options_.minInterval;
  if (!tooShort && interval <= options_.maxInterval) return interval;
  const Seconds bound = tooShort ? options_.minInterval : options_.maxInterval;
  YUL_LOG(4) << options_.owner << ": Refusing to update " << options_.subject << " interval to "
             << interval.count()
             << (tooShort ? "; using configured minimum of " : "; using configured maximum of ")
             << bound.count();
  return bound;
}

bool PollTimer::isTooShort(Seconds storedInterval) const {
  if (storedInterval >= options_.minInterval) return false;
  YUL_LOG(4) << options_.owner << ": Refusing to use current " << options_.subject << " interval "
             << storedInterval.count() << "; applying configured minimum of "
             << options_.minInterval.count();
  return true;
}

}  // namespace kmx::core
