#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/comment.h"

namespace kmx::channels {

// With super chat: the threads of replies that the user takes part in.
class ChannelConversations : public yul::Concern<ChannelMessenger> {
 public:
  using Reply = data::ChannelComment::Fields;

  using Concern::Concern;

  void markChannelConversationRead(const core::UiRequest& request);           // id
  void removeChannelConversations(const yul::json::parser::Array& elements);  // id

  // Begin a thread, or add to it.
  void onReplyPosted(const Reply& reply, const std::string& postId);
  void onChannelConversationCommentPush(const Reply& reply, const std::string& postId);

  // The post or comment is gone.
  void disableChannelConversation(const std::string& id);
  void disableBelow(const std::string& postId, const std::optional<std::string>& commentId = {});

 private:
  void prv_begin(const std::string& id, const Reply& reply, const std::string& postId);
  void prv_add(const std::string& id, const Reply& reply, std::optional<bool> hasNewMessage);
  void prv_requestEndChannelConversation(const std::string& id, const std::string& channelId,
                                         const std::string& url);
};

}  // namespace kmx::channels
