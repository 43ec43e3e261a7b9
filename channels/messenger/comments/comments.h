#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/messenger/directory/channel_lists.h"
#include "channels/store/comment.h"

namespace kmx::channels {

class ElementBatch;

// Comments on posts, and replies to comments. Replies stand in their post's list, or with super
// chat in threads of their own (ChannelConversations).
class Comments : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // Reading (comment_lists.cpp).
  void requestComments(const core::UiRequest& request);  // a part of a post's or a thread's
  void listElementsComment(const kmxds::SendArgs& args, const yul::json::parser::Array& elements);
  // The newest replies to a comment, into the records.
  void requestNestedComments(const data::ChannelComment::Fields& reply);

  // channelUri, postId, content, [parentId], [cookie]
  void postChannelComment(const core::UiRequest& request);
  // channelUri, postId, commentId, [cookie]
  void requestChannelCommentDelete(const core::UiRequest& request);

  // The id of the list of a reply's thread, and a comment as an element of the list "comment".
  static std::string threadIdOf(const data::ChannelComment::Fields& reply);
  static std::string elementOf(const std::string& postId,
                               const data::ChannelComment::Fields& comment);

 private:
  struct ListId {
    std::string channelId, postExternalId;
    std::optional<std::string> parentExternalId;
  };
  struct CommentName {
    std::string channelId, postId, commentId;
  };
  struct NewComment {
    kmxds::SendArgs client;
    std::string channelId, postId, content;
    bool isReply;
  };

  void prv_onCommentsResponse(const ListId& list, const ChannelLists::Range& range,
                              const yul::http::Response& response);
  void prv_processComments(const ListId& list, const ChannelLists::Range& range,
                           const std::string& entity);
  std::vector<data::ChannelComment::Fields> prv_readComments(
      const yul::json::parser::Array& elements, bool store);
  void prv_removeGonePost(const ListId& list);
  std::optional<std::string> prv_findStored(const CommentName& name,
                                            const data::ChannelComment::Fields& wanted) const;
  std::optional<std::string> prv_pathOf(const CommentName& name,
                                        const std::string& externalId) const;
  bool prv_onCommentElementResponse(const CommentName& name, const ElementBatch& batch,
                                    const yul::http::Response& response);

  // These answer the code of a failure, or null.
  const char* prv_postComment(const NewComment& comment,
                              const std::optional<std::string>& parentId);
  const char* prv_onCommentPosted(const NewComment& comment, const std::string& entity);
  const char* prv_onCommentRefused(const NewComment& comment, const yul::http::Response& response);
  void prv_respondIfFailed(const NewComment& comment, const char* error);
  void prv_onCommentRemoved(const CommentName& name, const std::string& postExternalId);
};

}  // namespace kmx::channels
