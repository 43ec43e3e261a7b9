/*
 * Sends a user's flags on channels, posts and comments to the service, along with an owner's
 * decisions to ignore flags or to block a subscriber. The public methods turn a request into a
 * Target, whose set ids say whether a channel, a post or a comment is meant, and a PUT goes out
 * for it. The store and the UI change only in the response callback, after the service has agreed.
 * The callbacks therefore hold copies of the target, as the request is gone by then. A refusal
 * because the user is blocked passes through noticeBlock, which stores the block and tells the UI
 * and the chats.
 */
#include "channels/messenger/comments/moderation.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/chats/channel_chats.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/flagged.h"
#include "runtime/text/uri.h"

namespace kmx::channels {

std::ostream& operator<<(std::ostream& out, const Moderation::Target& target) {
  return out << "the channel object with channelId=" << target.channelId
             << " postId=" << target.postId.value_or("<null>")
             << " commentId=" << target.commentId.value_or("<null>");
}

// Ends in "/".
std::optional<std::string> Moderation::prv_pathOf(const Target& target, bool isIgnoring) const {
  // A channel has nothing to parse, so this case can't fail. Posts and comments are named in the
  // path by the external ids taken out of their sequences.
  if (!target.postId) return core_.client.channelPath(target.channelId) + '/';
  const auto post = data::parseSequence(*target.postId);
  const auto comment = data::parseCommentSequence(target.commentId.value_or(""));
  if (post && comment) {
    return core_.client.postCommentsPath(target.channelId, post->externalId, comment->externalId) +
           '/';
  }
  // A target with a commentId that doesn't parse must not come through here, or the whole post
  // would be flagged in place of the comment. The callers append a name such as "flagged"
  // directly, so the "/" has to be part of what is returned.
  if (post && !target.commentId) return core_.client.feedPath(target.channelId, post->externalId);
  YUL_LOG(3) << messengerName << ": Can't " << (isIgnoring ? "ignore" : "flag") << " channel post"
             << (target.commentId ? " comment" : "") << (isIgnoring ? " flags" : "")
             << " with invalid "
             << (target.commentId && !comment ? "commentId=" + *target.commentId
                                              : "postId=" + *target.postId);
  return std::nullopt;
}

// False when the post's id is none.
bool Moderation::prv_publishCommentFlag(const Target& comment, const char* name, bool value) {
  // Both ids of the target must be set, as they are dereferenced unchecked. The UI keeps comments
  // in one list for each post, and the list's id is built from the channelId and the post's
  // external id, so the postId has to parse.
  const auto post = data::parseSequence(*comment.postId);
  if (!post) return false;
  sendOne(core_.ui, sparseChange, list::channelPostComment,
          changeOf("id", *comment.commentId, name, value),
          {.id = data::ChannelComment::makeListId(comment.channelId, post->externalId)});
  return true;
}

// Flagging.

void Moderation::flagChannel(const UiRequest& request) {
  prv_setFlagged({channelIdOf(request.body, "uri")}, request);
}

void Moderation::flagChannelPost(const UiRequest& request) {
  prv_setFlagged({channelIdOf(request.body), request.body.get("id").asString()}, request);
}

void Moderation::flagChannelPostComment(const UiRequest& request) {
  const auto& body = request.body;
  prv_setFlagged({channelIdOf(body), body.get("postId").asString(), body.get("id").asString()},
                 request);
}

void Moderation::prv_setFlagged(const Target& target, const UiRequest& request) {
  // One handler serves both directions: "flagChannel" gives true, "unflagChannel" gives false.
  const bool flagged = request.name.starts_with("flag");
  const auto logFailure = [=] {
    YUL_LOG(2) << messengerName << ": Can't " << (flagged ? "flag " : "unflag ") << target;
  };
  const auto onResponse = [=, this](const Response& response) {
    if (response.status == 200) return prv_onFlagged(target, flagged);
    logFailure();
    // The empty SendArgs carries no destination and no cookie for the notice that the channel has
    // blocked the user.
    if (noticeBlock(target.channelId, response, {})) {
      YUL_LOG(4) << messengerName << ": User is blocked and not allowed to flag";
    }
  };
  const auto path = prv_pathOf(target, false);
  // Without a path prv_pathOf has already logged why, so only a PUT that could not be sent is
  // logged here.
  if (path && !core_.client.put(*path + "flagged", flagged ? "true" : "false", onResponse)) {
    logFailure();
  }
}

void Moderation::prv_onFlagged(const Target& target, bool flagged) {
  const auto& channelId = target.channelId;
  if (target.commentId) {
    // The result can be ignored: the same postId was parsed for the path, or no request would have
    // gone out.
    prv_publishCommentFlag(target, "flagged", flagged);
  } else if (target.postId) {
    data::ChannelPost::Fields change(channelId, *target.postId);
    change.isFlagged = flagged;
    owner_.posts->update(change);
    owner_.posts->publishChanges(channelId, std::span(&change, 1), {});
  } else {
    // A channel can be flagged without having a record here. The flag is then not stored, but it
    // is published all the same.
    if (data::ChannelData::exists(core_.db, channelId)) {
      data::ChannelData::apply(core_.db, {.externalId = channelId, .isFlagged = flagged});
    }
    owner_.publisher->publishFlag(channelId, "flagged", flagged);
  }
}

// An owner's answer to flags.

void Moderation::channelIgnorePostFlag(const UiRequest& request) {
  prv_ignoreFlags({channelIdOf(request.body), request.body.get("id").asString()});
}

void Moderation::channelIgnorePostCommentFlag(const UiRequest& request) {
  const auto& body = request.body;
  prv_ignoreFlags({channelIdOf(body), body.get("postId").asString(), body.get("id").asString()});
}

void Moderation::prv_ignoreFlags(const Target& target) {
  // Ownership is looked up in the local store first, so no request goes out for somebody else's
  // channel.
  if (!data::Channel::isOwner(core_.db, target.channelId)) {
    YUL_LOG(2) << messengerName
               << ": Can't ignore flags for Channel with channelId=" << target.channelId
               << ". Channel is not owned by Channel Owner.";
    return;
  }
  const auto logFailure = [=] {
    YUL_LOG(2) << messengerName << ": Can't ignore flags for " << target;
  };
  const auto onResponse = [=, this](const Response& response) {
    // Only a response accepted by checkPostResponse takes the entry off the list; otherwise the
    // store and the UI stay as they are.
    owner_.removal->checkPostResponse(target.channelId, response) ? prv_onFlagsIgnored(target)
                                                                  : logFailure();
  };
  const auto path = prv_pathOf(target, true);
  if (path && !core_.client.put(*path + "flagIgnoredByOwner", "true", onResponse)) logFailure();
}

void Moderation::prv_onFlagsIgnored(const Target& target) {
  // The lists of flagged posts and comments have the channel's URI as their id, not the bare
  // channelId. The entry is removed from the store and the UI first, and the refresh then brings
  // in whatever else has changed at the service.
  const ChannelExternalUri channel(target.channelId);
  const SendArgs args{.id = channel.text()};
  if (target.commentId) {
    const kmx::data::FlaggedChannelComment comment(channel, *target.postId, *target.commentId);
    comment.remove(core_.db, comment.id);  // else the refresh does
    sendOne(core_.ui, listRemove, list::flaggedChannelPostComment, comment, args);
    requestFlaggedComments(args, Purpose::Refresh);
  } else {
    const data::FlaggedChannelPost post(channel, *target.postId);
    post.remove(core_.db, post.id);
    sendOne(core_.ui, listRemove, list::flaggedChannelPost, post, args);
    requestFlaggedPosts(args, Purpose::Refresh);
  }
}

// Blocking.

void Moderation::channelBlockUser(const UiRequest& request) {
  const auto& body = request.body;
  // Both optionals are filled here, which the dereferences further down rely on.
  const Target target{channelIdOf(body), body.get("postId").asString(),
                      body.get("commentId").asString()};
  const bool block = body.get("block").asBool();
  const char* verb = block ? "block" : "unblock";
  // The client is copied out of the request because this also runs from the response callback.
  const auto fail = [this, target, client = request.source](const char* error) {
    owner_.publisher->respond("channelBlockUserError", client, [&](JsonWriter& members) {
      members.add("channelUri", uriOf(target.channelId))
          .add("commentId", *target.commentId)
          .add("error", error);
    });
  };
  // The service is asked by the comment's external id alone, so a commentId that can't be parsed
  // ends the request before anything is sent.
  const auto comment = data::parseCommentSequence(*target.commentId);
  if (!comment) {
    YUL_LOG(3) << messengerName
               << ": Can't block subscriber for invalid commentId=" << *target.commentId;
    return fail("GeneralFailure");
  }
  const auto onResponse = [=, this](const Response& response) {
    const auto failure =
        printed(": Can't retrieve ", verb, " subscriber response for channelId=", target.channelId,
                " commentId=", *target.commentId);
    if (response.status != 200) {
      YUL_LOG(4) << messengerName << failure;
      fail(owner_.removal->failureCode(target.channelId, response));
    } else if (!prv_publishCommentFlag(target, "isBlocked", block)) {
      YUL_LOG(3) << messengerName << failure << "; Invalid postId=" << *target.postId;
    }
  };
  // Everything is in the query and the body stays empty; unblocking is the same PUT with
  // "block=false". The external id is encoded because it becomes part of a URI.
  if (!core_.client.put(
          core_.client.channelPath(target.channelId) +
              "/blockedSubscribers?commentId=" + yul::string::uri::encode(comment->externalId) +
              "&block=" + (block ? "true" : "false"),
          {}, onResponse)) {
    YUL_LOG(2) << messengerName << ": Can't " << verb
               << " subscriber for channelId=" << target.channelId
               << " commentId=" << *target.commentId;
    fail("GeneralFailure");
  }
}

bool Moderation::noticeBlock(const std::string& channelId, const Response& response,
                             const SendArgs& client) {
  // The status is tested first, so the entity is searched for a code only in a 403. True means
  // that the block has already been stored and announced, and callers have only to add their own
  // handling.
  if (response.status != 403 || forbiddenCode(response.entity, 4) != code::blocked) return false;
  prv_setChannelBlocked(channelId, client);
  return true;
}

void Moderation::prv_setChannelBlocked(const std::string& channelId, const SendArgs& client) {
  owner_.publisher->respond("channelBlockedError", client.destination, [&](JsonWriter& members) {
    members.add("channelUri", uriOf(channelId)).addOptional("cookie", client.cookie);
  });
  // A failure to store is logged and doesn't stop the rest: the UI and the chats still learn of
  // the block. The chats are given just the channelId and not the new value, so storing comes
  // before telling them.
  if (!data::ChannelData::apply(core_.db, {.externalId = channelId, .isBlocked = true})) {
    YUL_LOG(2) << messengerName << ": Can't block user for channelId=" << channelId << ";";
  }
  owner_.publisher->publishFlag(channelId, "isBlocked", true);
  owner_.chats->onBlockedChanged(channelId);
}

}  // namespace kmx::channels
