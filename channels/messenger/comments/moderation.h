#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Complaints about channels, posts and comments, and what an owner does about them.
class Moderation : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void flagChannel(const core::UiRequest& request);                   // uri
  void flagChannelPost(const core::UiRequest& request);               // channelUri, id
  void flagChannelPostComment(const core::UiRequest& request);        // channelUri, postId, id
  void unflagChannel(const core::UiRequest& request);                 // uri
  void unflagChannelPost(const core::UiRequest& request);             // channelUri, id
  void unflagChannelPostComment(const core::UiRequest& request);      // channelUri, postId, id
  void channelIgnorePostFlag(const core::UiRequest& request);         // channelUri, id
  void channelIgnorePostCommentFlag(const core::UiRequest& request);  // channelUri, postId, id
  void channelBlockUser(const core::UiRequest& request);  // channelUri, block, postId, commentId

  void sendFlaggedChannelPosts(const kmx::kmxds::SendArgs& args);
  void sendFlaggedChannelPostComments(const kmx::kmxds::SendArgs& args);
  void onReportedFeedPush(const yul::json::parser::Object& push);
  void onReportedCommentPush(const yul::json::parser::Object& push);

  // A channel has blocked this user, or does so no longer.
  void setChannelBlocked(const std::string& channelId, bool isBlocked,
                         const std::optional<std::string>& cookie = {},
                         const std::string& source = {});
};

}  // namespace kmx::channels
