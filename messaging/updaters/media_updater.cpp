#include "messaging/updaters/media_updater.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

MediaUpdater::MediaUpdater(yul::io::AsyncLoop& loop, HvxMessenger& hvxMessenger, Options options)
    : loop_(loop), hvxMessenger_(hvxMessenger), options_(std::move(options)) {}

MediaUpdater::~MediaUpdater() = default;

bool MediaUpdater::update(const Media&) {
  yul::unbuilt("kmx::core::MediaUpdater::update", loop_, hvxMessenger_, isPlaying_);
}

void MediaUpdater::play() { yul::unbuilt("kmx::core::MediaUpdater::play"); }

void MediaUpdater::pause() { yul::unbuilt("kmx::core::MediaUpdater::pause"); }

void MediaUpdater::stop() { yul::unbuilt("kmx::core::MediaUpdater::stop"); }

}  // namespace kmx::core
