#pragma once

#include <memory>
#include <vector>

#include "runtime/io/timer_task.h"

namespace yul::io {

// The queued tasks of a loop, by due time; a tie goes to the older task.
class Timers {
 public:
  bool add(
      std::shared_ptr<TimerTask> task);  // whether it is the next one now; cancelled ones stay out
  void clear();

  int pollTimeout(Clock::time_point now) const;  // milliseconds, rounded up; -1 without a task

  // Runs what is due at this time until stop is set, and drops cancelled tasks in front; those
  // behind too, whenever the queue has doubled.
  void dispatch(Clock::time_point now, const bool& stop);

 private:
  struct Entry {  // due time and id stand here too, where the heap finds them quickly
    Clock::time_point due;
    std::uint64_t id;
    std::shared_ptr<TimerTask> task;

    bool operator<(const Entry& other) const {  // the greatest comes first in a heap
      return due != other.due ? due > other.due : id > other.id;
    }
  };

  void push(std::shared_ptr<TimerTask> task);
  void remove(const std::shared_ptr<TimerTask>& task);
  void sweep();

  static constexpr std::size_t fewestToSweep = 128;
  std::vector<Entry> heap_;
  std::size_t sweepAt_ = fewestToSweep;
};

}  // namespace yul::io
