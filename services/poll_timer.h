#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace kmx::core {

// Times the regular question to a service, which may say itself how often it wants to be asked.
class PollTimer {
 public:
  using Seconds = std::chrono::seconds;
  struct Options {
    const char* owner;      // for the log
    const char* subject;    // the same: "upgrade check"
    const char* timerName;  // the same
    Seconds minInterval, maxInterval;
    double spread = 0;  // delays grow by up to this share, so that not all clients ask at once
  };

  PollTimer(yul::io::AsyncLoop& loop, const Options& options, std::function<void()> poll);
  ~PollTimer() { cancel(); }
  PollTimer(const PollTimer&) = delete;
  PollTimer& operator=(const PollTimer&) = delete;

  // Unless a poll is scheduled: polls if the interval has passed since the last, else schedules it.
  void pollWhenDue(std::int64_t lastPoll, Seconds interval);
  void schedule(Seconds delay);  // in place of the scheduled one
  void cancel();
  bool isScheduled() const { return task_ != nullptr; }

  // Of an interval that the service asks for, what the settings allow.
  Seconds admit(Seconds interval) const;
  bool isTooShort(Seconds storedInterval) const;  // and logs it

 private:
  yul::io::AsyncLoop& loop_;
  const Options options_;
  const std::function<void()> poll_;
  std::shared_ptr<yul::io::TimerTask> task_;
};

}  // namespace kmx::core
