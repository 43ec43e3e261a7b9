#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// What readers do with posts, as the tag service counts it.
class PostMarks : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelMarkAsRead(const core::UiRequest& request);               // channelUri
  void channelMarkAsVisited(const core::UiRequest& request);            // channelUri
  void channelMarkPostsAsRead(const core::UiRequest& request);          // channelUri, ids
  void channelMarkPostAsHyped(const core::UiRequest& request);          // channelUri, postId, hype
  void channelRefreshStatsForPosts(const core::UiRequest& request);     // ids
  void clearRecentChannelPostsNewFlag(const core::UiRequest& request);  // id
  void requestPostCounts(const std::string& channelId, const std::string& postExternalId,
                         const std::string& postId);
};

}  // namespace kmx::channels
