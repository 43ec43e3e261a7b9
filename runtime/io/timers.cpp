/*
 * Keeps tasks in a binary heap whose front is due next, and runs them from there. A loop asks
 * pollTimeout() how long it may sleep, then calls dispatch(), which takes due tasks from the front
 * and queues periodic ones again. A task stays in the heap while its function runs, and that
 * function may add others, so no reference into the heap may be held across the call.
 */
#include "runtime/io/timers.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/text.h"

namespace yul::io {
namespace {
constexpr auto name = "yul::io::detail::Loop: ";
}

bool Timers::add(std::shared_ptr<TimerTask> task) {
  if (task->cancelled_) return false;
  if (task->periodic_ && task->align_) {
    // Takes over the queued task's due time, even if that is sooner: with one of period 10 s due
    // in 3 s, the new task first runs in 3 s, then both run every 10 s.
    for (const auto& [due, id, queued] : heap_) {
      if (queued->periodic_ && queued->period_ == task->period_) task->due_ = due;
    }
  }
  const auto id = task->id_;
  push(std::move(task));
  return heap_.front().id == id;
}

void Timers::clear() {
  for (const Entry& entry : heap_) {
    YUL_LOG(8) << name << "Dropping " << (entry.task->cancelled_ ? "cancelled " : "")
               << *entry.task;
  }
  std::exchange(heap_, {});  // what the tasks own may want to schedule when it goes
}

int Timers::pollTimeout(Clock::time_point now) const {
  if (heap_.empty()) return -1;
  if (heap_.front().due < now) return 0;
  // Rounded up, as 1.2 ms cut to 1 would wake the loop before the task is due.
  const auto wait = std::chrono::ceil<std::chrono::milliseconds>(heap_.front().due - now).count();
  return static_cast<int>(std::min<std::int64_t>(wait, INT_MAX));
}

void Timers::dispatch(Clock::time_point now, const bool& stop) {
  if (heap_.size() >= sweepAt_) sweep();
  while (!heap_.empty() && !stop) {
    // A copy: it keeps the task alive and the due time at hand when the function makes the heap
    // reallocate.
    const auto [due, id, task] = heap_.front();
    if (due > now) {
      // Not due yet, but left in front it would wake the loop for nothing.
      if (!task->cancelled_) return;
      YUL_LOG(7) << name << "Discarding cancelled " << *task;
      remove(task);
      continue;
    }

    if (task->cancelled_) {
      YUL_LOG(7) << name << "Not running cancelled task " << *task;
    } else {
      YUL_LOG(7) << name << "Running " << *task;
      task->function_();
    }
    remove(task);
    if (!task->periodic_ || task->cancelled_) continue;

    // Counts from the due time, not from now, so that small delays don't add up. With period 10
    // and now 135, a task due at 125 is queued for 135 and runs again in this call; one due at 100
    // would get 110, has missed turns, and goes to 145.
    task->due_ = due + task->period_;
    if (task->due_ < now) {
      YUL_LOG(7) << name << "Next scheduled execution of " << *task
                 << " has already passed. Re-scheduling to run in "
                 << os::durationText(task->period_);
      task->due_ = now + task->period_;
    }
    push(task);
  }
}

// A long timer that is set anew for every message would else leave one task for each.
void Timers::sweep() {
  std::vector<Entry> cancelled;  // what they own may want to schedule when it goes
  for (Entry& entry : std::exchange(heap_, {})) {
    (entry.task->cancelled_ ? cancelled : heap_).push_back(std::move(entry));
  }
  // Entries were kept in array order, with gaps closed, which needn't be a heap any more.
  std::make_heap(heap_.begin(), heap_.end());
  // With 200 tasks left the next sweep waits for 400, with 50 for 128, so its cost spreads over
  // many additions.
  sweepAt_ = std::max(fewestToSweep, 2 * heap_.size());
  for (const Entry& entry : cancelled) YUL_LOG(7) << name << "Discarding cancelled " << *entry.task;
}

void Timers::push(std::shared_ptr<TimerTask> task) {
  const auto due = task->due_;
  const auto id = task->id_;
  heap_.push_back({due, id, std::move(task)});
  std::push_heap(heap_.begin(), heap_.end());
}

void Timers::remove(const std::shared_ptr<TimerTask>& task) {
  if (heap_.front().task == task) {
    std::pop_heap(heap_.begin(), heap_.end());
    heap_.pop_back();
  } else {  // its function has queued one that is due earlier
    heap_.erase(std::find_if(heap_.begin(), heap_.end(),
                             [&](const Entry& entry) { return entry.task == task; }));
    std::make_heap(heap_.begin(), heap_.end());
  }
}

}  // namespace yul::io
