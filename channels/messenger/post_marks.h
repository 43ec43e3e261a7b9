/*
 * Declares the part of ChannelMessenger that takes requests to mark posts or refresh their counts.
 */
#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// What readers do with posts, as the tag service counts it.
class PostMarks : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelMarkAsRead(const core::UiRequest& request);
  void channelMarkAsVisited(const core::UiRequest& request);
  void channelMarkPostsAsRead(const core::UiRequest& request);
  void channelMarkPostAsHyped(const core::UiRequest& request);
  void channelRefreshStatsForPosts(const core::UiRequest& request);
  void clearRecentChannelPostsNewFlag(const core::UiRequest& request);
  // Works from ids instead of a request. All three are plain strings, so swapped arguments go
  // unnoticed: the external id comes before postId.
  void requestPostCounts(const std::string& channelId, const std::string& postExternalId,
                         const std::string& postId);
};

}  // namespace kmx::channels
