/*
 * Turns the player's events into a few delayed reports to contacts. Each accepted event goes
 * through prv_schedule, which replaces the one pending timer. prv_report later reads isPlaying_
 * and media_ as they stand then, so a burst of events ends in one report of the last state.
 */
#include "messaging/updaters/media_updater.h"

#include <algorithm>

#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace kmx::core {
namespace {
constexpr auto name = "kmx::core::MediaUpdater";
}

MediaUpdater::MediaUpdater(yul::io::AsyncLoop& loop, HvxMessenger& hvxMessenger, Options options)
    : loop_(loop), hvxMessenger_(hvxMessenger), options_(std::move(options)) {}

MediaUpdater::~MediaUpdater() {
  // The timer's callback holds this, so it mustn't fire after destruction.
  if (timer_) timer_->cancel();
}

bool MediaUpdater::update(const Media& media) {
  YUL_LOG(7) << name << ": Media update: artist=*sensitive* track=*sensitive* duration="
             << media.duration.count();
  if (media.artist.empty() || media.track.empty()) {
    YUL_LOG(7) << name << ": Ignoring update with empty track or artist";
    // A pending timer is left to run; prv_report sends nothing while isPlaying_ is set without
    // media.
    media_.reset();
    return false;
  }
  if (media_ && media_->artist == media.artist && media_->track == media.track) {
    YUL_LOG(7) << name << ": Ignoring update with the same artist and track";
  } else {
    media_ = media;
    prv_schedule(isPlaying_);
  }
  return true;
}

void MediaUpdater::play() {
  if (!isPlaying_) prv_schedule(true);
}

void MediaUpdater::pause() {
  if (media_) prv_schedule(false);
}

void MediaUpdater::stop() {
  if (std::exchange(media_, std::nullopt)) {
    prv_schedule(false);
  } else {
    YUL_LOG(7) << name << ": Ignoring stop when media not set and m_playing=" << isPlaying_;
  }
}

void MediaUpdater::prv_schedule(bool isPlaying) {
  YUL_LOG(7) << name << ": Setting Playing=" << isPlaying << " and starting timer";
  isPlaying_ = isPlaying;
  if (timer_) {
    YUL_LOG(6) << name << ": Received new update; cancelling existing timer";
    timer_->cancel();
  }
  const auto now = yul::io::Clock::now(), next = last_ + options_.minInterval;
  // The longer wait wins. With the default options, a report 10 s ago leaves 20 s of the interval,
  // which beats 5 s; one 40 s ago gives -10 s, so the 5 s apply.
  const auto delay = std::max<std::chrono::nanoseconds>(options_.minDelay, next - now);
  YUL_LOG(6) << name << ": last=" << last_.time_since_epoch().count()
             << " now=" << now.time_since_epoch().count() << " delay=" << delay.count()
             << " next=" << next.time_since_epoch().count();
  timer_ = loop_.schedule([this] { yul::guarded(name, [this] { prv_report(); }); }, "MediaUpdater",
                          delay, now);
}

void MediaUpdater::prv_report() {
  timer_.reset();
  if (isPlaying_ && !media_) return;
  last_ = yul::io::Clock::now();
  // While paused, media_ still holds the track but nullopt goes out; a later play() can report the
  // same track again.
  hvxMessenger_.profileBroadcast->sendMediaUpdate(isPlaying_ ? media_ : std::nullopt);
}

}  // namespace kmx::core
