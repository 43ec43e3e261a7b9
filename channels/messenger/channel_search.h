/*
 * Declares the two handlers through which the user interface's channel search requests enter; each
 * takes the whole request.
 */
#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

class ChannelSearch : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void searchedChannel(const core::UiRequest& request);
  void searchedChannelSubscriber(const core::UiRequest& request);
};

}  // namespace kmx::channels
