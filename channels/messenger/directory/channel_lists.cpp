/*
 * Answers the UI's requests to list, add to, change and remove from the channel lists. Each
 * request method picks a handler by the list's type and returns false for a type it doesn't
 * handle. Some lists are read here straight from the store, while the rest are handed to the other
 * parts of the messenger. Channels that are asked for but not stored are fetched from the service,
 * and the single answer waits until the last fetch is done. Statistics work the other way round:
 * stored ones go out at once and newer ones are requested behind them.
 */
#include "channels/messenger/directory/channel_lists.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/comments/channel_conversations.h"
#include "channels/messenger/comments/channel_notifications.h"
#include "channels/messenger/comments/comments.h"
#include "channels/messenger/comments/moderation.h"
#include "channels/messenger/directory/channel_details.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/directory/channel_search.h"
#include "channels/messenger/directory/featured_channels.h"
#include "channels/messenger/directory/recommendations.h"
#include "channels/messenger/images/channel_images.h"
#include "channels/messenger/images/post_images.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/owned/channel_editing.h"
#include "channels/messenger/owned/post_editing.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/categories.h"
#include "channels/store/channel_invitation.h"
#include "channels/store/conversation.h"
#include "channels/store/recommendation.h"
#include "ports/ui/element_keys.h"
#include "runtime/text/uri.h"

namespace kmx::channels {
namespace {

using data::Channel;
using data::ListRequest;

// The lists that are just what the store has.
template <class Record>
void sendAll(kmxds::MessageSender& ui, const std::string& type, const ListRequest& request) {
  // If loading fails nothing is sent, so the client gets no answer; a list without records is sent
  // as an empty one.
  std::vector<Record> records;
  if (Record::loadAll(request, records)) {
    sendList(ui, listAll, type, records, {.destination = request.source, .id = request.id});
  }
}

template <class Record>
void sendStored(kmxds::MessageSender& ui, const std::string& type, const ListRequest& request,
                const JsonArray& elements) {
  // Makes one record for each requested element and sends them all in a single message. The cookie
  // goes back with it so that the client can match the answer to its request.
  std::vector<Record> records;
  kmxds::lookUp(messengerName, elements,
                [&](const JsonReader& element) { records.emplace_back(request, element); });
  sendList(ui, listElements, type, records,
           {.destination = request.source, .id = request.id, .cookie = request.cookie});
}

std::string withCookie(const SendArgs& args) {
  return args.cookie ? " with cookie=" + *args.cookie : "";
}

std::string typeOf(const UiRequest& request) { return request.body.get("type").asString(); }
JsonArray elementsOf(const UiRequest& request) { return request.body.get("elements").asArray(); }

}  // namespace

// True says that the type was recognised, not that a list was sent: a failed load also ends in
// true.
bool ChannelLists::requestListAll(const UiRequest& request) {
  const auto type = typeOf(request);
  const ListRequest stored{core_.db, request.body.getOptionalString("id"), request.source};
  const SendArgs client{.destination = request.source};
  // A function and not a value, so that the id is read only for the types that must have one. The
  // others may come without it.
  const auto withId = [&] {
    return SendArgs{.destination = request.source, .id = request.body.get("id").asString()};
  };
  auto& ui = core_.ui;
  if (type == list::channelCategory) {
    sendAll<data::ChannelCategory>(ui, type, stored);
  } else if (type == list::channelSubCategory) {
    // Subcategories are loaded by the category in the request's id and not with loadAll, so
    // sendAll doesn't fit them.
    std::vector<data::ChannelSubCategory> categories;
    if (data::ChannelSubCategory::loadByCategory(stored, categories)) {
      sendList(ui, listAll, type, categories, withId());
    }
  } else if (type == list::localChannel) {
    sendAll<data::LocalChannel>(ui, type, stored);
  } else if (type == list::channelSearchQuery) {
    sendAll<data::ChannelSearchQuery>(ui, type, stored);
  } else if (type == list::channelInvitation) {
    sendAll<kmx::data::ChannelInvitation>(ui, type, stored);
  } else if (type == list::channelNotification) {
    sendAll<data::ChannelNotification>(ui, type, stored);
  } else if (type == list::pendingPost) {
    sendAll<data::PendingPost>(ui, type, stored);
  } else if (type == list::channelConversation) {
    sendAll<data::ChannelConversation>(ui, type, stored);
  } else if (type == list::recentChannelPosts) {
    owner_.posts->sendRecentPosts(stored);
  } else if (type == list::featuredChannel) {
    owner_.featured->requestFeaturedChannels(client);
  } else if (type == list::featuredPost) {
    owner_.featured->sendFeaturedPosts(client);
  } else if (type == list::recommendedChannel) {
    owner_.recommendations->sendRecommendedChannels(client);
  } else if (type == list::flaggedChannelPost) {
    owner_.moderation->requestFlaggedPosts(withId(), Moderation::Purpose::Answer);
  } else if (type == list::flaggedChannelPostComment) {
    owner_.moderation->requestFlaggedComments(withId(), Moderation::Purpose::Answer);
  } else {
    return false;
  }
  return true;
}

// Only these two lists can be added to by the UI. For search queries the list's id is optional and
// is passed on as it came.
bool ChannelLists::requestListAdd(const UiRequest& request) {
  const auto type = typeOf(request);
  if (type == list::pendingPost) {
    owner_.postEditing->addPendingPosts(elementsOf(request));
  } else if (type == list::channelSearchQuery) {
    owner_.search->addSearchQueries(request.body.getOptionalString("id"), elementsOf(request));
  } else {
    return false;
  }
  return true;
}

bool ChannelLists::requestListChange(const UiRequest& request) {
  // The type is checked before the elements are read, so a request for another list is turned down
  // whatever its elements look like.
  if (typeOf(request) != list::channel) return false;
  owner_.editing->listChangeChannel(elementsOf(request));
  return true;
}

bool ChannelLists::requestListRemove(const UiRequest& request) {
  const auto type = typeOf(request);
  if (type == list::pendingPost) {
    owner_.postEditing->removePendingPosts(elementsOf(request));
  } else if (type == list::channelNotification) {
    owner_.notifications->removeChannelNotifications(elementsOf(request));
  } else if (type == list::channelConversation) {
    owner_.conversations->removeChannelConversations(elementsOf(request));
  } else {
    return false;
  }
  return true;
}

bool ChannelLists::requestListElements(const UiRequest& request) {
  const auto type = typeOf(request);
  const auto elements = elementsOf(request);
  const auto args = replyTo(request);
  // The same request in two forms: this one for records that load themselves from the store, args
  // for the handlers that send their own answer. Both carry the cookie.
  const ListRequest stored{core_.db, request.body.getOptionalString("id"), request.source,
                           args.cookie};
  if (type == list::channel) {
    prv_listElementsChannel(args, elements);
  } else if (type == list::localChannel) {
    prv_listElementsLocalChannel(args, elements);
  } else if (type == list::channelStats) {
    prv_listElementsChannelStats(args, elements);
  } else if (type == list::post) {
    owner_.posts->listElementsPost(args, elements);
  } else if (type == list::featuredPost) {
    owner_.featured->listElementsFeaturedPost(args, elements);
  } else if (type == list::comment) {
    owner_.comments->listElementsComment(args, elements);
  } else if (type == list::postImage) {
    // Only the cookie is passed on here, without the destination and the list's id that the other
    // handlers get.
    owner_.postImages->listElementsPostImage({.cookie = args.cookie}, elements);
  } else if (type == list::sharedChannelPostImage) {
    owner_.postImages->listSharedChannelPostImages(args, elements);
  } else if (type == list::channelInvitation) {
    sendStored<kmx::data::ChannelInvitation>(core_.ui, type, stored, elements);
  } else if (type == list::channelNotification) {
    sendStored<data::ChannelNotification>(core_.ui, type, stored, elements);
  } else {
    return false;
  }
  return true;
}

bool ChannelLists::requestSparseElements(const UiRequest& request) {
  const auto type = typeOf(request);
  if (type == list::channelPost) {
    owner_.posts->requestChannelPosts(request);
  } else if (type == list::channelPostComment) {
    owner_.comments->requestComments(request);
  } else if (type == list::searchedChannel) {
    owner_.search->searchChannels(request);
  } else if (type == list::searchedChannelSubscriber) {
    owner_.search->requestSubscribers(request);
  } else {
    return false;
  }
  return true;
}

// Turns a request for part of a long list into a query for the service. With minId the range runs
// forward from that element; with maxId, or with neither, it runs backward. Setting both is an
// error and throws. Nothing is returned if the anchor can't be parsed, and the client has then
// already been told.
std::optional<ChannelLists::Range> ChannelLists::parseSparseRequest(const UiRequest& request) {
  const auto& body = request.body;
  const auto type = typeOf(request);
  const bool ofComments = type == list::channelPostComment;
  const auto minId = body.getOptionalString("minId"), maxId = body.getOptionalString("maxId");
  if (minId && maxId) throw json_error("minId and maxId must not both be set");
  const auto anchor = minId.value_or(maxId.value_or(""));
  // The type is spelled out because std::min needs both arguments to have the same one. With
  // maxCachedPosts at 50, a limit of 200 becomes 50, a limit of 20 stays, and a missing limit
  // becomes 50.
  const std::uint64_t most = owner_.options.maxCachedPosts;

  Range range{.args = at(anchor, replyTo(request)),
              .isAscending = minId.has_value(),
              .limit = std::min(body.getOptionalUint64("limit").value_or(most), most)};
  range.args.id = body.get("id").asString();
  range.query = "?limit=" + std::to_string(range.limit) + "&includeStats=true";
  // Without an anchor the query gets no bound and the range's from stays empty.
  if (!anchor.empty()) {
    range.from = data::parseCommentSequence(anchor, ofComments);
    if (!range.from) {
      YUL_LOG(3) << messengerName << ": Unable to process requestSparseElements; "
                 << "Can't parse sequence=" << inQuotes(anchor);
      core_.ui.sendTemporaryError(type, "GeneralFailure", range.args);
      return std::nullopt;
    }
    const auto& [time, id] = *range.from;
    YUL_LOG(6) << messengerName << ": Parsed given sequence=" << inQuotes(anchor)
               << " into timestamp=" << time << ", id=" << id;
    // The bound is used twice, for the time and for the id. A post with time 1000 and id 7 gives
    // "&from=1000&fromFeedId=7" as minId, and "&to=1000&toFeedId=7&toInclusive=true" as maxId. For
    // comments "FeedId" becomes "CommentId".
    const std::string bound = range.isAscending ? "&from" : "&to";
    range.query += bound + '=' + std::to_string(time) + bound +
                   (ofComments ? "CommentId=" : "FeedId=") + yul::string::uri::encode(id) +
                   (range.isAscending ? "" : "&toInclusive=true");
  }
  // Also added when there is no anchor, so such a request is read from the far end of the list.
  if (!range.isAscending) range.query += "&reverse=true";
  return range;
}

// Channels.

void ChannelLists::requestAllLocalChannels(const UiRequest& request) {
  // Sends whole channel records, unlike prv_listElementsLocalChannel, which answers with keys.
  // Nothing is sent if loading fails.
  std::vector<Channel> channels;
  if (Channel::loadAll(core_.db, channels)) {
    sendList(core_.ui, listElements, list::channel, channels, replyTo(request));
  }
}

// The one answer to a request for channels, which waits for those that are fetched.
struct ChannelLists::ListElementsForChannelResults {
  // Called once after the look-up and again after each response. Only the call that finds the
  // count at zero sends, which keeps it to one answer.
  void sendIfComplete(kmxds::MessageSender& ui) const {
    if (!pendingRequests) sendList(ui, listElements, list::channel, channels, args);
  }

  SendArgs args;
  std::vector<Channel> channels = {};
  // Fetches that were started and have not been answered yet. It is unsigned, so it must be raised
  // before the matching response lowers it.
  std::uint32_t pendingRequests = 0;
};

void ChannelLists::prv_listElementsChannel(const SendArgs& args, const JsonArray& elements) {
  // Shared with the response callbacks, which keep it alive after this method has returned.
  const auto results =
      std::make_shared<ListElementsForChannelResults>(ListElementsForChannelResults{args});
  kmxds::lookUp(messengerName, elements, [&](const JsonReader& element) {
    const auto uri = element.get("uri").as<protocol::ChannelUri>();
    try {
      // A channel URI holds either the external id, in first, or the number of a stored record, in
      // second.
      results->channels.push_back(uri.first() ? Channel(core_.db, uri.first()->value())
                                              : Channel(core_.db, uri.second()->value()));
      owner_.images->requestIfNeeded(results->channels.back().data);
    } catch (const not_found&) {
      // Only an external id means something to the service. An unknown record number is left out
      // of the answer.
      if (uri.first()) prv_fetchChannel(uri.first()->value(), results);
    } catch (const db_error& e) {
      YUL_LOG(3) << messengerName << ": Failed to retrieve cached channel data for "
                 << (uri.first() ? "channelId=" + uri.first()->value()
                                 : "channel id=" + std::to_string(uri.second()->value()))
                 << "; skipping: " << e.what();
    }
  });
  if (results->pendingRequests) {
    YUL_LOG(6) << messengerName << ": Waiting on " << results->pendingRequests
               << " requests before responding to requestListElements type=" << list::channel
               << withCookie(args);
  }
  // With nothing to fetch this sends at once, even if no channel was found. Otherwise the last
  // response does it, and fetched channels stand after the stored ones in the order of their
  // arrival.
  results->sendIfComplete(core_.ui);
}

void ChannelLists::prv_fetchChannel(const std::string& channelId,
                                    std::shared_ptr<ListElementsForChannelResults> results) {
  YUL_LOG(6) << messengerName << ": Channel URI=" << uriOf(channelId)
             << " not found in the database; fetching remote details";
  const auto onResponse = [=, this](const Response& response) {
    // Lowered before the response is looked at, so that a failed one can't hold back the answer
    // for the other channels.
    const auto pending = --results->pendingRequests;
    YUL_LOG(6) << messengerName << ": Waiting on " << pending
               << " requests; Response for requestListElements type=" << list::channel
               << withCookie(results->args) << " will " << (pending ? "not " : "") << "be sent";
    if (auto channel = prv_readDetails(channelId, response)) {
      results->channels.push_back(std::move(*channel));
    }
    results->sendIfComplete(core_.ui);
  };
  // The count goes up only if the request was sent, since no response will come to lower it
  // otherwise. The channel is then missing from the answer.
  if (core_.client.get(core_.client.channelDetailsPath(channelId), onResponse)) {
    ++results->pendingRequests;
  } else {
    YUL_LOG(2) << messengerName << ": Can't request channel details for channelId=" << channelId;
  }
}

// Gives nothing if the response is refused or can't be parsed. Trouble with the database doesn't
// cost the client the channel, as the details just received are enough to show it.
std::optional<Channel> ChannelLists::prv_readDetails(const std::string& channelId,
                                                     const Response& response) try {
  if (!owner_.removal->checkPostResponse(channelId, response)) {
    YUL_LOG(2) << messengerName << ": Can't retrieve channel details for channelId=" << channelId
               << ": response status is " << response.status;
    return std::nullopt;
  }
  const auto fields = owner_.reader->readChannelFields(JsonReader(response.entity), channelId);
  // The inner try covers only the database work and still has the parsed fields at hand, which the
  // outer handler has not.
  try {
    auto channel = owner_.details->cache(fields);
    owner_.images->requestIfNeeded(channel.data);
    return channel;
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName << ": Encountered database error while dealing with transient data "
               << "for channelId=" << channelId << "; using only transient data: " << e.what();
    return Channel(core_.db, data::ChannelData(fields));
  }
} catch (const json_error& e) {
  YUL_LOG(2) << messengerName
             << ": Failed to parse channel details from response entity=" << sizeOf(response.entity)
             << "; error=" << e.what();
  return std::nullopt;
}

void ChannelLists::prv_listElementsLocalChannel(const SendArgs& args, const JsonArray& elements) {
  std::vector<ChannelExternalUri> found;
  forEachObject(elements, [&](const JsonReader& element) {
    const auto uri = element.get("uri").as<ChannelExternalUri>();
    const auto failure = ": Failed to retrieve channel with channelId=" + inQuotes(uri.value()) +
                         " from database; skipping: ";
    // A channel that isn't stored is left out without an error. Nothing is fetched for it, unlike
    // in prv_listElementsChannel.
    const auto take = [&] {
      if (Channel::exists(core_.db, uri.value())) found.push_back(uri);
    };
    kmx::data::succeeds(messengerName, failure, take, 3);
  });
  sendKeys(core_.ui, listElements, list::localChannel, "uri", found, args);
}

// The stored ones at once; newer ones follow.
void ChannelLists::prv_listElementsChannelStats(const SendArgs& args, const JsonArray& elements) {
  std::vector<data::ChannelStats> found;
  forEachObject(elements, [&](const JsonReader& element) {
    // The id of a statistics element is itself an object, made of the channel and the time range.
    const auto id = element.get("id").asObject();
    const ChannelExternalUri uri(channelIdOf(id));
    data::ChannelStats::TimeRange::type range;
    try {
      range = id.get("timeRange").as<decltype(range)>();
    } catch (const yul::json::parser::wrong_type&) {
      YUL_LOG(2) << messengerName << ": Invalid timeRange=" << id.get("timeRange").asString();
      // Leaves out just this element, which is neither answered nor refreshed; the loop goes on
      // with the next.
      return;
    }
    try {
      // The record is built from the store inside the vector. If there is none, the constructor
      // throws and the vector stays as it was, so the answer has no empty entry and the refresh
      // below is still requested.
      const auto& stats = found.emplace_back(core_.db, uri, range);
      const auto age = data::nowInMilliseconds() - std::int64_t(stats.fields.timeUpdated);
      // With a minimum cache time of 60000, an age of 45000 needs no refresh, while 60000 does. A
      // negative age, from a time of update that lies ahead of the clock, is refreshed too;
      // otherwise such a record would count as fresh until the clock caught up.
      if (age >= 0 && age < owner_.options.statsMinCacheTime.count()) {
        YUL_LOG(6) << messengerName << ": " << stats << " hasn't expired";
        return;
      }
    } catch (const not_found& e) {
      YUL_LOG(6) << messengerName << ": Element not found=" << e.what();
    }
    // Reached for missing and for expired statistics. Expired ones are already in the list and are
    // shown until the new ones come.
    owner_.publisher->refreshStats(uri.value(), range);
  });
  YUL_LOG(7) << messengerName << ": Respond first with cached ChannelStats" << withCookie(args)
             << ". The updated ChannelStats will be retrieved from server.";
  sendList(core_.ui, listElements, list::channelStats, found, args);
}

}  // namespace kmx::channels
