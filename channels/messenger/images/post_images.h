#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Answers requests for the pictures of posts.
class PostImages : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void postImage(const core::UiRequest& request);
  void sharedChannelPostImage(const core::UiRequest& request);  // in a chat
};

}  // namespace kmx::channels
