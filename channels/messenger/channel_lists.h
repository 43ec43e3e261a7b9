#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Answers requests for lists; false for a list that isn't the channels'.
class ChannelLists : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  bool requestListAll(const core::UiRequest& request);
  bool requestListAdd(const core::UiRequest& request);
  bool requestListChange(const core::UiRequest& request);
  bool requestListRemove(const core::UiRequest& request);
  bool requestListElements(const core::UiRequest& request);
  bool requestSparseElements(const core::UiRequest& request);

  void requestAllLocalChannels(const core::UiRequest& request);
};

}  // namespace kmx::channels
