#pragma once

#include <map>
#include <optional>
#include <set>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/post.h"
#include "services/digest/tag_client.h"

namespace kmx::channels {

// What readers do with channels and posts, as the tag service counts it, and what is new to the
// user.
class PostMarks : public yul::Concern<ChannelMessenger> {
 public:
  // Throws std::invalid_argument for a number of items per request that the service doesn't take.
  PostMarks(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core);

  void channelMarkAsRead(const core::UiRequest& request);               // channelUri
  void clearRecentChannelPostsNewFlag(const core::UiRequest& request);  // id
  void channelMarkAsVisited(const core::UiRequest& request);            // channelUri
  void channelMarkPostsAsRead(const core::UiRequest& request);          // channelUri, ids
  void channelMarkPostAsHyped(const core::UiRequest& request);          // channelUri, postId, hype
  void channelRefreshStatsForPosts(const core::UiRequest& request);     // ids: postId, channelUri

  void requestPostCounts(const std::string& channelId, const std::string& postExternalId,
                         const std::string& postId);
  void refreshClientHeader();  // the profile has changed

 private:
  using TagClient = yul::pavane::TagClient;
  struct PostName {
    std::string channelId, postId;
  };
  using PostsByTagId = std::map<std::string, PostName>;

  void prv_store(const data::ChannelPost::Fields& change, const char* what);
  void prv_onMarkPostsReadResponse(const std::string& channelId, const PostsByTagId& posts,
                                   const TagClient::Counts& counts);
  void prv_markPostHyped(const std::string& client, const PostName& post, bool hype);
  void prv_onMarkPostHypedResponse(const std::string& client, const PostName& post, bool hype,
                                   std::optional<unsigned> count);
  void prv_onPostCountsResponse(const PostName& post, const TagClient::Counts& counts);
  void prv_onPostStatsResponse(const PostsByTagId& posts, const TagClient::CountsByTag& counts);

  yul::pavane::ClientHeader clientHeader_;
  std::optional<TagClient> tagClient_;  // unless there is no such token
  bool postStatsQueryPending_ = false;
  std::set<std::string> hypeRequestsInProgress_;
};

}  // namespace kmx::channels
