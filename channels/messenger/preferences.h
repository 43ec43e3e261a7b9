#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// How the user wants to see a channel that he reads.
class Preferences : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelFavourite(const core::UiRequest& request);
  void channelHideUpdate(const core::UiRequest& request);
  void channelNotificationsEnabled(const core::UiRequest& request);
  void channelMarkAsAcknowledged(const core::UiRequest& request);
};

}  // namespace kmx::channels
