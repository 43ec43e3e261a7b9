/*
 * Fetches comments for the user interface, by pages and one by one. A page of a stored thread is
 * sent from the database first and, if the thread is enabled, again from the service; other lists
 * come from the service alone. Fetched replies of a stored thread are saved in one transaction
 * before the page is sent. Single comments are looked up among those stored for notifications,
 * then requested one at a time, with a shared batch gathering the answers. When the service says
 * that a post or comment is gone, the local post is removed or the thread disabled.
 */
#include <algorithm>

#include "channels/client/channels_client.h"
#include "channels/messenger/comments/channel_conversations.h"
#include "channels/messenger/comments/comments.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/conversation.h"
#include "channels/store/notification.h"
#include "runtime/text/uri.h"

namespace kmx::channels {

using data::ChannelComment;
using data::ChannelConversation;

// Pages.

void Comments::requestComments(const UiRequest& request) {
  const auto range = owner_.lists->parseSparseRequest(request);
  if (!range) return;
  const auto& listId = *range->args.id;
  // Captures by reference, so it serves only failures within this call; the response handler has
  // its own.
  const auto fail = [&](const char* text) {
    YUL_LOG(2) << messengerName << text << inQuotes(listId);
    core_.ui.sendTemporaryError(list::channelPostComment, "GeneralFailure", range->args);
  };
  ListId list;
  if (!ChannelComment::parseListId(listId, list.channelId, list.postExternalId,
                                   list.parentExternalId)) {
    return fail(": Can't request comments for invalid listId=");
  }
  // The list id of replies is also the id of their thread, so it can be looked up as it is.
  if (list.parentExternalId && ChannelConversation::exists(core_.db, listId)) {
    std::vector<ChannelComment> replies;
    SendArgs cached{.destination = request.source, .id = listId};
    // loadPage gets a pointer to the arguments, so it can adjust them to the page before they are
    // sent.
    ChannelComment::loadPage(core_.db, list.channelId, list.postExternalId, *list.parentExternalId,
                             range->from, range->isAscending, range->limit, replies, &cached);
    YUL_LOG(6) << messengerName << ": Returning " << replies.size()
               << " cached comments for listId=" << inQuotes(listId);
    sendList(core_.ui, sparseElements, list::channelPostComment, replies, cached);
    // The post or comment of a disabled thread is gone, so the cached page is the whole answer.
    // For an enabled one the request goes on, and a second page follows from the service.
    if (!ChannelConversation::isEnabledById(core_.db, listId)) {
      YUL_LOG(2) << messengerName << ": Can't request comments for disabled channelConversationId="
                 << inQuotes(listId);
      return;
    }
  }
  auto url =
      core_.client.postCommentsPath(list.channelId, list.postExternalId, list.parentExternalId);
  if (list.parentExternalId) {
    url += "/childComments" + range->query;
  } else {
    // More parameters are joined with "&", so range->query must already begin the query with "?".
    url += range->query +
           (owner_.options.disableSuperChat ? "&includeChildComments=true" : "&superChat=true");
  }
  // The list and the range are copied into the handler, as both are locals that end with this
  // call.
  if (!core_.client.get(url, [=, this](const Response& response) {
        prv_onCommentsResponse(list, *range, response);
      })) {
    fail(": Can't request comments for listId=");
  }
}

void Comments::prv_onCommentsResponse(const ListId& list, const ChannelLists::Range& range,
                                      const Response& response) {
  const auto& listId = *range.args.id;
  const auto fail = [&](const char* error) {
    core_.ui.sendTemporaryError(list::channelPostComment, error, unbounded(range.args));
  };
  // A 404 without a readable code ends here as a general failure. One with a code other than the
  // two below goes on to the check of the status.
  if (response.status == 404) {
    const auto reason = notFoundCode(response.entity);
    if (!reason) return fail("GeneralFailure");
    if (reason == code::postGone) {
      // The waiting request is answered before the post is taken away.
      fail("PostIdInvalid");
      return prv_removeGonePost(list);
    }
    if (reason == code::commentGone) {
      fail("CommentIdInvalid");
      // For a list of replies listId is the id of the thread, which stays stored but is no longer
      // fetched.
      return owner_.conversations->disableChannelConversation(listId);
    }
  }
  if (response.status != 200) {
    YUL_LOG(2) << messengerName << ": Error fetching comments for listId=" << inQuotes(listId)
               << ": " << response;
    return fail(owner_.removal->failureCode(list.channelId, response));
  }
  try {
    return prv_processComments(list, range, response.entity);
  } catch (const json_error& e) {
    YUL_LOG(4) << messengerName << ": Can't parse comments response for listId=" << inQuotes(listId)
               << ": " << e.what();
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Can't store comments for listId=" << inQuotes(listId) << ": "
               << e.what();
  }
  // Only the two handlers lead here, as success returns from within the try.
  fail("GeneralFailure");
}

// The list knows the post by its external id, but the removal wants its sequence, so the post is
// loaded first. If it isn't stored there is nothing to remove, and the handler only logs that.
void Comments::prv_removeGonePost(const ListId& list) try {
  owner_.posts->removePostLocally(list.channelId,
                                  data::ChannelPost(core_.db, list.postExternalId).sequence);
} catch (const not_found&) {
  YUL_LOG(6) << messengerName
             << ": Can't found post with externalId=" << inQuotes(list.postExternalId)
             << ": continuing";
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Error loading post with externalId=" << inQuotes(list.postExternalId) << ": "
             << e.what();
}

void Comments::prv_processComments(const ListId& list, const ChannelLists::Range& range,
                                   const std::string& entity) {
  // The old replies are deleted before the new ones are parsed. If the response turns out to be
  // unreadable, leaving without a commit brings the old ones back.
  Transaction transaction(core_.db.database());
  // Asked anew, because the thread may have been removed while the request was under way. The
  // comments of a post have no parent and so are never saved here.
  const bool isStored =
      list.parentExternalId && ChannelConversation::exists(core_.db, *range.args.id);
  if (isStored && !range.from) {  // a first page replaces what there is
    ChannelComment::removeNested(core_.db, list.channelId, list.postExternalId,
                                 *list.parentExternalId);
  }
  const auto comments = prv_readComments(JsonArray(entity), isStored);
  transaction.commit();

  auto args = range.isAscending ? range.args : unbounded(range.args);
  // The bounds are taken from the sequences received, whatever their order: a page of b, a, c
  // gives a as minId and c as maxId. An empty page has no elements to point to and keeps the
  // arguments as they are.
  if (!comments.empty()) {
    const auto [first, last] =
        std::ranges::minmax_element(comments, {}, &ChannelComment::Fields::sequence);
    args.minId = first->sequence;
    args.maxId = last->sequence;
  }
  sendList(core_.ui, sparseElements, list::channelPostComment, comments, args);
}

// One that can't be read is left out; one that can't be stored is still shown.
std::vector<ChannelComment::Fields> Comments::prv_readComments(const JsonArray& elements,
                                                               bool store) {
  std::vector<ChannelComment::Fields> comments;
  for (const auto& element : elements) {
    const auto object = element.asObject();
    try {
      // Parsing comes before the insertion, so a comment that can't be parsed never enters the
      // vector. One that fails to be stored below is in it already and stays. The reference holds
      // only until the next insertion.
      const auto& comment = comments.emplace_back(owner_.reader->parseComment(object));
      // Comments without a parent are not saved even when store is set.
      if (store && comment.parentSequence) {
        ChannelComment(core_.db, comment, owner_.options.maxCachedPosts);
      }
    } catch (const json_error& e) {
      YUL_LOG(3) << messengerName << ": Can't parse comment: " << e.what()
                 << "; dropping: " << sizeOf(element);
    } catch (const db_error& e) {
      YUL_LOG(3) << messengerName << ": Can't save comment: " << e.what()
                 << "; dropping: " << sizeOf(element);
    }
  }
  return comments;
}

// Fills a thread that was just begun. It only stores and sends nothing to the user interface. The
// argument must be a reply, since its parentExternalId is dereferenced.
void Comments::requestNestedComments(const ChannelComment::Fields& reply) {
  const auto channelId = reply.channel.value();
  const auto onResponse = [=, this](const Response& response) {
    if (!owner_.removal->checkPostResponse(channelId, response)) {
      YUL_LOG(2) << messengerName << ": Error fetching nested comments for : " << response;
      return;
    }
    try {
      Transaction transaction(core_.db.database());
      // The result is dropped, as the call is made for its storing.
      prv_readComments(JsonArray(response.entity), true);
      transaction.commit();
    } catch (const json_error& e) {
      YUL_LOG(3) << messengerName << ": Can't parse comments response: " << e.what();
    }
  };
  if (!core_.client.get(
          core_.client.postCommentsPath(channelId, reply.postExternalId, reply.parentExternalId) +
              "/childComments?limit=" + std::to_string(owner_.options.maxCachedPosts) +
              "&includeStats=true&reverse=true",
          onResponse)) {
    YUL_LOG(2) << messengerName << ": Can't request nested comments for channelId=" << channelId
               << " postId=" << reply.postExternalId
               << " parentCommentId=" << *reply.parentExternalId;
  }
}

// Single ones. Only those that notifications tell of are stored.

void Comments::listElementsComment(const SendArgs& args, const JsonArray& elements) {
  // Shared, because each handler keeps its own pointer and may run after this method has returned.
  const auto batch = std::make_shared<ElementBatch>(core_.ui, list::comment, args);
  std::vector<std::string> found;
  forEachObject(elements, [&](const JsonReader& element) {
    const CommentName name{channelIdOf(element), element.get("postId").asString(),
                           element.get("id").asString()};
    // Checked before the fields are built from it. The return leaves only this element; the others
    // go on.
    if (!data::parseCommentSequence(name.commentId)) {
      YUL_LOG(3) << messengerName
                 << ": Can't request channel comment with invalid commentId=" << name.commentId;
      return;
    }
    ChannelComment::Fields wanted(name.commentId);
    wanted.channel = ChannelExternalUri(name.channelId);
    if (auto stored = prv_findStored(name, wanted)) return found.push_back(std::move(*stored));
    const auto url = prv_pathOf(name, wanted.externalId);
    if (!url) return;
    if (core_.client.get(*url, [=, this](const Response& response) {
          // Each answer either sends its element or reports a failure, so no request that was
          // started goes without a result in the batch.
          if (!prv_onCommentElementResponse(name, *batch, response)) batch->onFailed();
        })) {
      // Only requests that were taken on are reported to the batch; one that couldn't start is
      // just logged.
      return batch->onRequested();
    }
    YUL_LOG(2) << messengerName
               << ": Can't request channel comment with commendId=" << name.commentId
               << " postId=" << name.postId << " and channelUri=" << wanted.channel;
  });
  // All stored comments go out together, after the loop has started the requests for the others.
  batch->send(found);
}

std::optional<std::string> Comments::prv_findStored(const CommentName& name,
                                                    const ChannelComment::Fields& wanted) const {
  // Stored comments are looked up by post and comment together, so without a post there is nothing
  // to look for.
  if (name.postId.empty()) return std::nullopt;
  const auto failure =
      ": Can't find channel notification comment with postSequenceId=" + name.postId +
      ", commentSequenceId=" + name.commentId;
  try {
    return elementOf(name.postId,
                     data::ChannelNotificationComment(core_.db, name.postId, wanted).fields);
  } catch (const not_found&) {
    // A miss and a database error end alike: nothing is returned, and the caller asks the service.
    YUL_LOG(7) << messengerName << failure << ". Continue to query the server ";
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << failure << ": " << e.what() << ". Continue to query the server";
  }
  return std::nullopt;
}

std::optional<std::string> Comments::prv_pathOf(const CommentName& name,
                                                const std::string& externalId) const {
  // Without a post the comment is asked for by its own id. includeFeedParent makes the answer
  // carry the post, from which prv_onCommentElementResponse builds the missing postId.
  if (name.postId.empty()) {
    return core_.client.channelPath(name.channelId) + "/comments/" +
           yul::string::uri::encode(externalId) +
           "?includeStats=true&includeUserProfile=true&includeFeedParent=true";
  }
  if (const auto post = data::parseSequence(name.postId)) {
    return core_.client.postCommentsPath(name.channelId, post->externalId, externalId) +
           "?includeStats=true";
  }
  YUL_LOG(3) << messengerName
             << ": Can't request channel comment with invalid postId=" << name.postId;
  return std::nullopt;
}

// True only if the element was sent; on false the caller reports the failure to the batch.
bool Comments::prv_onCommentElementResponse(const CommentName& name, const ElementBatch& batch,
                                            const Response& response) try {
  const bool isGone = response.status == 404 && notFoundCode(response.entity) == code::commentGone;
  // When the comment itself is gone, the || skips checkPostResponse.
  if (isGone || !owner_.removal->checkPostResponse(name.channelId, response)) {
    YUL_LOG(2) << messengerName << ": Can't get channel comment with commentId=" << name.commentId
               << " postId=" << name.postId << " and channelId=" << name.channelId << ": "
               << response.status;
    // The gone comment is the parent in the list id, so the thread of replies below it is
    // disabled. Without a readable postId that id can't be made, and nothing is disabled.
    if (const auto post = data::parseSequence(name.postId); post && isGone) {
      owner_.conversations->disableChannelConversation(ChannelComment::makeListId(
          name.channelId, post->externalId, ChannelComment::Fields(name.commentId).externalId));
    }
    return false;
  }
  JsonReader comment(response.entity);
  auto postId = name.postId;
  // This answer wraps the comment together with its post, while one requested by post is the
  // comment itself.
  if (postId.empty()) {
    const auto post = comment.get("associatedFeed").asObject();
    postId = data::makeSequence(post.get("timePosted").asUint64(), post.get("id").asString());
    // Must stay last in this block: it replaces the reader from which associatedFeed was just
    // read.
    comment = comment.get("comment").asObject();
  }
  batch.send(std::array{elementOf(postId, owner_.reader->parseComment(comment))});
  return true;
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName << ": Can't parse invalid get comment response; " << e.what();
  return false;
}

}  // namespace kmx::channels
