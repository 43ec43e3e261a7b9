#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Searches the service's channels, and the subscribers of an own one.
class ChannelSearch : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void searchedChannel(const core::UiRequest& request);
  void searchedChannelSubscriber(const core::UiRequest& request);
};

}  // namespace kmx::channels
