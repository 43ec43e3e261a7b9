#include "channels/messenger/comments/comments.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/comments/channel_conversations.h"
#include "channels/messenger/comments/channel_notifications.h"
#include "channels/messenger/comments/moderation.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/posts/post_marks.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/conversation.h"
#include "channels/store/flagged.h"
#include "store/profile/profile.h"

namespace kmx::channels {

using data::ChannelComment;
using data::ChannelConversation;

std::string Comments::threadIdOf(const ChannelComment::Fields& reply) {
  return ChannelComment::makeListId(reply.channel.value(), reply.postExternalId,
                                    reply.parentExternalId);
}

std::string Comments::elementOf(const std::string& postId, const ChannelComment::Fields& comment) {
  return jsonText(
      [&](JsonWriter& element) { ChannelComment::toJsonWithPost(postId, comment, element); });
}

// Writing one.

void Comments::postChannelComment(const UiRequest& request) {
  const auto& body = request.body;
  const auto parentId = body.getOptionalString("parentId");
  const NewComment comment{replyTo(request), channelIdOf(body), body.get("postId").asString(),
                           body.get("content").asString(), parentId.has_value()};
  prv_respondIfFailed(comment, prv_postComment(comment, parentId));
}

void Comments::prv_respondIfFailed(const NewComment& comment, const char* error) {
  if (!error) return;
  owner_.publisher->respondError("postChannelCommentError", comment.client, comment.channelId,
                                 error);
}

const char* Comments::prv_postComment(const NewComment& comment,
                                      const std::optional<std::string>& parentId) try {
  const auto refuse = [](const std::string& text, const char* error) {
    YUL_LOG(3) << messengerName << ": Can't add " << text;
    return error;
  };
  const auto& channelId = comment.channelId;
  if (!data::Channel::exists(core_.db, channelId)) {
    return refuse("comment to channel.; unknown channelId=" + inQuotes(channelId),
                  "ChannelUnknown");
  }
  const auto post = data::parseSequence(comment.postId);
  if (!post) {
    return refuse("comment for post id=" + inQuotes(comment.postId) + "; invalid sequence id",
                  nullptr);
  }
  if (!data::isValidExternalId(post->externalId)) {
    return refuse("comment to channel.. Invalid externalPostId=" + inQuotes(post->externalId),
                  "PostIdInvalid");
  }
  const auto& regId = core_.profile->registrationId;
  if (!regId) return refuse("comment to channel. Not yet registered with KMX", "GeneralFailure");
  YUL_LOG(6) << messengerName << ": Adding comment content=*sensitive* to channelId=" << channelId
             << " externalPostId=" << post->externalId;

  auto url = core_.client.postCommentsPath(channelId, post->externalId);
  std::optional<std::string> parentExternalId;
  if (parentId) {
    const auto parent = data::parseSequence(*parentId, true);
    if (!parent) {
      return refuse("comment for parent comment id=" + inQuotes(*parentId) +
                        "; invalid parent comment sequence id",
                    nullptr);
    }
    parentExternalId = parent->externalId;
    if (!data::isValidExternalId(*parentExternalId)) {
      return refuse("child comment. Invalid parentCommentExternalId=" + *parentExternalId,
                    "CommentIdInvalid");
    }
  }
  if (parentId && !owner_.options.disableSuperChat) {
    const auto threadId = ChannelComment::makeListId(channelId, post->externalId, parentExternalId);
    if (!ChannelConversation::exists(core_.db, threadId)) {
      url += "?conversation=true";
    } else if (!ChannelConversation::isEnabledById(core_.db, threadId)) {
      YUL_LOG(2) << messengerName
                 << ": Can't post comment to disabled channelConversationId=" << threadId;
      return "CommentIdInvalid";
    }
  }
  const auto body = jsonText([&](JsonWriter& members) {
    members.add("content", comment.content)
        .add("displayName", core_.profile->displayName)
        .addQuoted("regId", *regId)
        .addOptional("parentId", parentExternalId);
  });
  if (core_.client.post(url, body, [=, this](const Response& response) {
        prv_respondIfFailed(comment, response.status == 201
                                         ? prv_onCommentPosted(comment, response.entity)
                                         : prv_onCommentRefused(comment, response));
      })) {
    return nullptr;
  }
  YUL_LOG(2) << messengerName << ": Can't send comment for channelId=" << channelId;
  return "NetworkFailure";
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't add comment to channel. Failed to lookup channelId="
             << inQuotes(comment.channelId) << ": " << e.what();
  return "GeneralFailure";
}

const char* Comments::prv_onCommentPosted(const NewComment& sent, const std::string& entity) try {
  const JsonReader answer(entity);
  const auto id = answer.get("id").asString();
  const auto channelId = answer.get("channelId").asString();
  const auto postExternalId = answer.get("feedId").asString();
  const auto parentId = answer.getOptionalString("parentId");
  const bool isPending = answer.getOptionalBool("pending").value_or(false);
  if (!data::isValidExternalId(postExternalId)) {
    YUL_LOG(3) << messengerName << ": Server responded invalid externalPostId=" << postExternalId;
    return "PostIdInvalid";
  }
  YUL_LOG(5) << messengerName << ": Successfully added " << (isPending ? "PENDING " : "")
             << "comment id=" << id << " to postId=" << postExternalId
             << " on to channelId=" << channelId;
  if (isPending) return "Pending";  // until the owner approves
  if (parentId && !data::isValidExternalId(*parentId)) {
    YUL_LOG(3) << messengerName << ": Server responded invalid externalCommentId=" << *parentId;
    return "CommentIdInvalid";
  }
  if (!data::isValidExternalId(id)) throw unusable_id(id);

  ChannelComment::Fields comment(ChannelExternalUri(channelId), id,
                                 answer.get("timePosted").asUint64(), parentId,
                                 answer.getOptionalUint64("parentTimePosted"));
  comment.content = sent.content;
  comment.postExternalId = postExternalId;
  comment.displayName = core_.profile->displayName;
  comment.userUri = protocol::UserUri(0);
  comment.byOwner = data::Channel::isOwner(core_.db, channelId);
  comment.flagIgnoredByOwner = answer.getOptionalBool("flagIgnoredByOwner");
  comment.flagCount = countOf(answer, "flagCount");
  comment.timeUpdated = answer.getOptionalUint64("timeUpdated").value_or(comment.timePosted);

  owner_.marks->requestPostCounts(channelId, postExternalId, sent.postId);
  auto args = at(comment.sequence, sent.client);
  args.id = ChannelComment::makeListId(channelId, postExternalId);
  if (comment.parentSequence && !owner_.options.disableSuperChat) {
    args.id = threadIdOf(comment);
    owner_.conversations->onReplyPosted(comment, sent.postId);
  }
  sendOne(core_.ui, sparseElements, list::channelPostComment, comment, args);
  return nullptr;
} catch (const json_error& e) {
  YUL_LOG(3) << messengerName << ": Can't parse successful comment response. Ignoring entity and "
             << "sending error to client:" << e.what();
  return "GeneralFailure";
} catch (const db_error& e) {
  YUL_LOG(3) << messengerName << ": Can't lookup channelId=" << sent.channelId
             << " when processing comment response:" << e.what();
  return "GeneralFailure";
}

const char* Comments::prv_onCommentRefused(const NewComment& comment, const Response& response) {
  YUL_LOG(2) << messengerName
             << ": Can't add comment to server for channelId=" << inQuotes(comment.channelId)
             << ". Response status=" << response;
  if (response.status != 403) {
    return owner_.removal->isGone(response, comment.channelId)
               ? "ChannelUnknown"
               : failureOf(response, "NetworkFailure");
  }
  if (owner_.moderation->noticeBlock(comment.channelId, response, comment.client)) {
    YUL_LOG(4) << messengerName << ": User is blocked and not allowed to comment";
    return nullptr;
  }
  YUL_LOG(2) << messengerName
             << (comment.isReply ? ": Can't add child comment. Parent comment has been deleted"
                                 : ": Channel does not allow comments");
  return comment.isReply ? "CommentIdInvalid" : "CommentsNotAllowed";
}

// Removing one.

void Comments::requestChannelCommentDelete(const UiRequest& request) {
  const CommentName name{channelIdOf(request.body), request.body.get("postId").asString(),
                         request.body.get("commentId").asString()};
  const auto client = replyTo(request);
  const auto post = data::parseSequence(name.postId);
  const auto comment = data::parseCommentSequence(name.commentId);
  if (!post || !comment) {
    YUL_LOG(3) << messengerName << ": Unable to process remove channel comment;Can't parse "
               << (post ? "commentId=" + inQuotes(name.commentId)
                        : "postId=" + inQuotes(name.postId));
    return;
  }
  YUL_LOG(5) << messengerName << ": Removing commentId=" << comment->externalId
             << " for postId=" << post->externalId << " and channelId=" << name.channelId;
  const auto fail = [=, this](const char* error) {
    owner_.publisher->respondPostError("channelDeleteCommentError", client, name.channelId,
                                       name.postId, name.commentId, error);
  };
  const auto onResponse = [=, this](const Response& response) {
    if (response.status != 200) {
      YUL_LOG(2) << messengerName << ": Error removing comment id=" << inQuotes(name.commentId)
                 << ": " << response;
      if (!owner_.removal->isGone(response, name.channelId)) {
        return fail(failureOf(response, "NetworkFailure"));
      }
    }
    // Nothing is left from its first reply up to itself.
    auto args = at(name.commentId, client);
    args.id = ChannelComment::makeListId(name.channelId, post->externalId);
    if (name.commentId.find(';') + 1 == name.commentId.size()) args.minId->back() = ' ';
    sendNone(core_.ui, sparseElements, list::channelPostComment, args);
    if (response.status == 200) prv_onCommentRemoved(name, post->externalId);
  };
  if (!core_.client.put(
          core_.client.postCommentsPath(name.channelId, post->externalId, comment->externalId) +
              "/hidden",
          "true", onResponse)) {
    YUL_LOG(2) << messengerName
               << ": Can't send request to remove channel commentId =" << inQuotes(name.commentId);
    fail("NetworkFailure");
  }
}

void Comments::prv_onCommentRemoved(const CommentName& name, const std::string& postExternalId) {
  owner_.marks->requestPostCounts(name.channelId, postExternalId, name.postId);
  owner_.notifications->removeNotificationsForTarget(
      name.channelId, {data::ChannelNotification::Type::CommentOnComments}, name.postId,
      name.commentId);
  owner_.conversations->disableBelow(name.postId, name.commentId);
  if (kmx::data::FlaggedChannelComment::exists(core_.db, name.commentId)) {
    owner_.moderation->requestFlaggedComments({.id = uriOf(name.channelId)},
                                              Moderation::Purpose::Refresh);
  }
}

}  // namespace kmx::channels
