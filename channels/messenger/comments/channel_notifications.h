#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// What the user is told of his channels, posts and comments.
class ChannelNotifications : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelMarkNotificationsAsRead(const core::UiRequest& request);     // timestamp
  void channelMarkNotificationAsReadById(const core::UiRequest& request);  // id
  void channelClearNotifications(const core::UiRequest& request);  // channelUri, type, [postId]
  void remove(const yul::json::parser::Array& elements);

  // Those of some types about a channel, a post or a comment.
  void removeForTarget(const std::string& channelId, const std::vector<std::int32_t>& types,
                       const std::optional<std::string>& postId,
                       const std::optional<std::string>& commentId);
};

}  // namespace kmx::channels
