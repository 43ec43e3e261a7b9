#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "runtime/io/clock.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace kmx::core {

class HvxMessenger;

struct Media {
  std::string artist;
  std::string track;
  std::chrono::milliseconds duration{};
};

// Tells contacts of the music that the user is playing: not every track that he skips, and not too
// often.
class MediaUpdater {
 public:
  struct Options {
    std::chrono::milliseconds minDelay{5000};      // a track must have played so long
    std::chrono::milliseconds minInterval{30000};  // between reports
  };

  MediaUpdater(yul::io::AsyncLoop& loop, HvxMessenger& hvxMessenger, Options options);
  ~MediaUpdater();
  MediaUpdater(const MediaUpdater&) = delete;
  MediaUpdater& operator=(const MediaUpdater&) = delete;

  bool update(const Media& media);  // false for one without artist or track
  void play();
  void pause();
  void stop();

 private:
  void prv_schedule(bool isPlaying);
  void prv_report();

  yul::io::AsyncLoop& loop_;
  HvxMessenger& hvxMessenger_;
  const Options options_;
  std::optional<Media> media_;
  bool isPlaying_ = false;
  yul::io::Clock::time_point last_;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
