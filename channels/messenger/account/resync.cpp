#include "channels/messenger/account/resync.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Resync::start(bool) { yul::unbuilt("kmx::channels::Resync::start"); }

void Resync::onSetupStateChanged(kmx::data::SyncState::type) {
  yul::unbuilt("kmx::channels::Resync::onSetupStateChanged");
}

void Resync::onServerChannelList(const yul::http::Response&, bool) {
  yul::unbuilt("kmx::channels::Resync::onServerChannelList");
}

bool Resync::resyncChannel(const std::string&) {
  yul::unbuilt("kmx::channels::Resync::resyncChannel");
}

}  // namespace kmx::channels
