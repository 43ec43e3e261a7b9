#pragma once

#include "channels/messenger/channel_messenger.h"
#include "store/profile/states.h"

namespace yul::http {
struct Response;
}

namespace kmx::channels {

// Fetches the user's channels from the service, when that is due.
class Resync : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void start(bool force);
  void resyncIfDue() { start(false); }
  void onSetupStateChanged(kmx::data::SyncState::type state);

  void onServerChannelList(const yul::http::Response& response, bool ownChannels);
  bool resyncChannel(const std::string& channelId);
};

}  // namespace kmx::channels
