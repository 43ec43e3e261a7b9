#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Comments on posts, and replies to comments.
class Comments : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void channelPostComment(const core::UiRequest& request);  // a part of a post's comments
  void comment(const core::UiRequest& request);             // single ones, by id
  // channelUri, postId, content, [parentId], [cookie]
  void postChannelComment(const core::UiRequest& request);
  // channelUri, postId, commentId, [cookie]
  void requestChannelCommentDelete(const core::UiRequest& request);

  // The newest replies to a comment, into the records.
  void requestNestedComments(const std::string& channelId, const std::string& postExternalId,
                             const std::string& parentExternalId);
  void onCommentPush(const yul::json::parser::Object& push);
};

}  // namespace kmx::channels
