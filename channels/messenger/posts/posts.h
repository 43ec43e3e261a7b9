#pragma once

#include <vector>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Answers requests for posts, and keeps the stored ones in step with the service.
class Posts : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelPost(const core::UiRequest& request);  // a part of a channel's posts
  void post(const core::UiRequest& request);         // single ones, by id
  void refreshPosts(const std::string& channelId);
  void setHasNewPost(const std::string& channelId, bool hasNewPost);

  // From pushes.
  void processNewPost(const yul::json::parser::Object& post, bool isPush);
  void processUpdatedPost(const yul::json::parser::Object& post);
  void processDeletedPost(const yul::json::parser::Object& post);
};

}  // namespace kmx::channels
