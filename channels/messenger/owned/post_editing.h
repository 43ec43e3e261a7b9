#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Posts in the user's own channels. New ones are pending until the service has them.
class PostEditing : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void addPendingPosts(const yul::json::parser::Array& elements);
  void removePendingPosts(const yul::json::parser::Array& elements);
  // channelUri, postId, content, [title], [imagePath], [imageHash], [cookie]
  void requestChannelPostUpdate(const core::UiRequest& request);
  void requestChannelPostDelete(const core::UiRequest& request);  // channelUri, postId, [cookie]
};

}  // namespace kmx::channels
