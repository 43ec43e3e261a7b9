#pragma once

#include <functional>
#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "ports/ui/message_sender.h"

namespace kmx::channels {

// Complaints about channels, posts and comments, and what an owner does about them.
class Moderation : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // These flag or unflag, as the request's name says.
  void flagChannel(const core::UiRequest& request);             // uri
  void flagChannelPost(const core::UiRequest& request);         // channelUri, id
  void flagChannelPostComment(const core::UiRequest& request);  // channelUri, postId, id

  // An owner's.
  void channelIgnorePostFlag(const core::UiRequest& request);         // channelUri, id
  void channelIgnorePostCommentFlag(const core::UiRequest& request);  // channelUri, postId, id
  void channelBlockUser(const core::UiRequest& request);  // channelUri, block, postId, commentId

  // What has been flagged in his channel, whose URI is the list's id (flagged_lists.cpp). The
  // answer to a request is the whole list; of a refresh only the difference is shown.
  enum class Purpose { Answer, Refresh };
  void requestFlaggedPosts(const kmxds::SendArgs& args, Purpose purpose);
  void requestFlaggedComments(const kmxds::SendArgs& args, Purpose purpose);
  void onFlaggedPostPush(const yul::json::parser::Object& push);
  void onFlaggedCommentPush(const yul::json::parser::Object& push);

  // Whether the service refuses because the channel has blocked this user; that is then stored, and
  // the client is told.
  bool noticeBlock(const std::string& channelId, const yul::http::Response& response,
                   const kmxds::SendArgs& client);

 private:
  // A channel, one of its posts, or a comment on that.
  struct Target {
    std::string channelId;
    std::optional<std::string> postId = {}, commentId = {};
  };
  friend std::ostream& operator<<(std::ostream& out, const Target& target);

  std::optional<std::string> prv_pathOf(const Target& target, bool isIgnoring) const;
  void prv_setFlagged(const Target& target, const core::UiRequest& request);
  void prv_onFlagged(const Target& target, bool flagged);
  void prv_ignoreFlags(const Target& target);
  void prv_onFlagsIgnored(const Target& target);
  bool prv_publishCommentFlag(const Target& comment, const char* name, bool value);
  void prv_setChannelBlocked(const std::string& channelId, const kmxds::SendArgs& client);

  using OnList = std::function<void(const std::string& channelId, const yul::json::parser::Array&)>;
  template <class Flagged>
  void prv_requestFlagged(const kmxds::SendArgs& args, Purpose purpose, OnList onList);
};

}  // namespace kmx::channels
