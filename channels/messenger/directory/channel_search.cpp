/*
 * Fetches pages of search results from the service and passes them to the user interface as sparse
 * lists addressed by position. A channel search takes two steps: addSearchQueries has to store the
 * text under a list id before searchChannels can read it back by that id. Both kinds of search go
 * through prv_request, which starts the GET and hands a 200 answer to the sender it was given; the
 * sender builds the results and ends in sendPage. A request that fails on the way is answered with
 * a temporary error for the same list.
 */
#include "channels/messenger/directory/channel_search.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/service/image_lists.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/recommendation.h"
#include "channels/store/search_results.h"
#include "runtime/text/uri.h"

namespace kmx::channels {
namespace {

// The id is filled in here for both searches, which is why they dereference args.id without a
// check.
SendArgs argsOf(const UiRequest& request) {
  auto args = replyTo(request);
  args.id = request.body.get("id").asString();
  return args;
}

// "limit=…&start=…"; throws std::invalid_argument when either is no number.
std::string pagingOf(const JsonReader& request, std::uint32_t defaultLimit) {
  // A missing key takes the default, which counts as a value; just a text that doesn't parse
  // leaves the optional empty and throws. The key's name goes into the exception, and so into the
  // log of the caller.
  const auto number = [&](const char* key, std::uint64_t otherwise) {
    const auto text = request.getOptionalString(key);
    const auto value = text ? data::parseIndexKey(*text) : otherwise;
    if (!value) throw std::invalid_argument(std::string(key) + " is no number");
    return std::to_string(*value);
  };
  // The first position wanted arrives as minId, in the key format that sendPage writes. With
  // neither key given and a default limit of 20, this yields "limit=20&start=0".
  return "limit=" + number("limit", defaultLimit) + "&start=" + number("minId", 0);
}

// Sends the results from the page's start up to, but without, a position.
void sendPage(kmxds::MessageSender& ui, const char* listType, const auto& results,
              const JsonReader& page, std::uint64_t end, SendArgs args) {
  // The bounds come from what the service says it returned, not from what was asked for. A page
  // with start 50 and three subscribers has end 53, so minId stands for 50 and maxId for 52. An
  // empty page has no last position, hence the unbounded arguments for it.
  args.estimatedTotal = std::to_string(page.get("numberFound").asUint64());
  args.minId = data::makeIndexKey(page.get("start").asUint64());
  args.maxId = data::makeIndexKey(end - 1);
  sendList(ui, sparseElements, listType, results, results.empty() ? unbounded(args) : args);
}

}  // namespace

// False means that the request couldn't be started and that the error has already been sent, so a
// caller may log it but must not answer again. After true, the answer comes from the callback.
bool ChannelSearch::prv_request(const char* listType, const std::string& url, const SendArgs& args,
                                SendPage send) {
  // Everything is captured by value because the caller's arguments are gone by the time the
  // response arrives.
  const auto onResponse = [=, this](const Response& response) {
    // The sender tells the two searches apart for the log, and the text searched for stays out of
    // it.
    const char* what = send == &ChannelSearch::prv_sendChannels
                           ? "searched channels for query=*sensitive*"
                           : "searched channel subscribers";
    if (response.status != 200) {
      YUL_LOG(2) << messengerName << ": Failed to retrieve " << what
                 << "; sending error to client; response=" << response;
      return core_.ui.sendTemporaryError(listType, failureOf(response, "NetworkFailure"), args);
    }
    // Catches a body that isn't valid JSON as well as a member the sender misses. The senders send
    // their result list as the last step, so after an exception from reading the page the client
    // gets the error and no partial list of results.
    try {
      (this->*send)(args, JsonReader(response.entity));
    } catch (const json_error& e) {
      YUL_LOG(3) << messengerName << ": Failed to parse JSON response for " << what << ": "
                 << e.what();
      core_.ui.sendTemporaryError(listType, "GeneralFailure", args);
    }
  };
  if (core_.client.get(url, onResponse)) return true;
  core_.ui.sendTemporaryError(listType, "NetworkFailure", args);
  return false;
}

// Channels.

void ChannelSearch::addSearchQueries(const std::optional<std::string>& listId,
                                     const JsonArray& elements) {
  std::vector<data::ChannelSearchQuery> queries;
  const auto add = [&](const JsonReader& element) {
    queries.emplace_back(data::ListRequest{core_.db}, element);
  };
  // The same handling is given for both kinds of failure: an element that can't be used is logged
  // and left out, and the others are still added.
  constexpr Skipping ignoring{": Ignoring error retrieving list element: ", ""};
  forEachObject(elements, add, {ignoring, ignoring});
  sendList(core_.ui, listAdd, list::channelSearchQuery, queries, {.id = listId});
}

void ChannelSearch::searchChannels(const UiRequest& request) {
  const auto args = argsOf(request);
  const auto fail = [&](const char* text, const std::exception& e, const char* error) {
    YUL_LOG(2) << messengerName << text << inQuotes(*args.id) << ": " << e.what();
    core_.ui.sendTemporaryError(list::searchedChannel, error, args);
  };
  try {
    // The request carries just the list's id; the text comes from the database. It is encoded
    // because a '&' or '#' in it would otherwise end the q parameter early.
    const auto query = data::ChannelSearchQuery(core_.db, *args.id).query;
    const auto url = core_.client.urlPrefix() + "channels?q=" + yul::string::uri::encode(query) +
                     '&' + pagingOf(request.body, owner_.options.maxSearchChannelResults);
    if (!prv_request(list::searchedChannel, url, args, &ChannelSearch::prv_sendChannels)) {
      YUL_LOG(2) << messengerName << ": Can't search for channels query=*sensitive*"
                 << "; Sending error to the client";
    }
  } catch (const not_found& e) {
    // An id without a stored query gets an error code of its own, so the client can tell it from a
    // failing database or a bad limit or minId, which both give "GeneralFailure".
    fail(": Can't find search query for listId=", e, "InvalidSearchQuery");
  } catch (const db_error& e) {
    fail(": Can't perform channel search for listId=", e, "GeneralFailure");
  } catch (const std::invalid_argument& e) {
    fail(": Can't perform channel search for listId=", e, "GeneralFailure");
  }
}

void ChannelSearch::prv_sendChannels(SendArgs args, const JsonReader& page) {
  std::vector<data::SearchedChannel> results;
  auto position = page.get("start").asUint64();
  for (const auto& element : page.get("channels").asArray()) {
    const auto channel = element.asObject();
    const auto channelId = channel.get("id").asString();
    if (owner_.restrictions->isRestricted(channel)) {
      YUL_LOG(6) << messengerName << ": Ignoring restricted channelId=" << channelId;
      continue;
    }
    // The channel itself is shown before the result that refers to it by URI. Only destination and
    // cookie are passed on, since the id and bounds in args belong to the list of results.
    if (prv_introduce(channelId, channel,
                      {.destination = args.destination, .cookie = args.cookie})) {
      results.emplace_back(position, ChannelExternalUri(channelId));
    }
    ++position;
  }
  sendPage(core_.ui, list::searchedChannel, results, page, position, std::move(args));
}

// Shows a channel that isn't the user's; false when it can't be read.
bool ChannelSearch::prv_introduce(const std::string& channelId, const JsonReader& channel,
                                  const SendArgs& args) try {
  // Stays false when the lookup fails, so a database error leads to the service's data being shown
  // rather than to a lost result. A stored channel isn't sent again.
  bool isStored = false;
  kmx::data::succeeds(messengerName,
                      ": Failed to load Channel with channelId=" + channelId +
                          " from the database; using remote channel data: ",
                      [&] { isStored = data::Channel::exists(core_.db, channelId); });
  if (!isStored) {
    const data::ChannelData remote(owner_.reader->readChannelFields(channel, channelId));
    sendOne(core_.ui, listAdd, list::channel, data::Channel(core_.db, remote), args);
  }
  return true;
} catch (const json_error& e) {
  YUL_LOG(3) << messengerName << ": Failed to parse JSON response for channel " << channelId << ": "
             << e.what();
  return false;
}

// Subscribers.

void ChannelSearch::requestSubscribers(const UiRequest& request) {
  auto args = argsOf(request);
  // sendPage overwrites this with the start of the page received, so the requested value goes
  // along with error replies only.
  args.minId = request.body.getOptionalString("minId");
  try {
    // Here the list's id names the channel too, so no stored query is needed. The URL is built
    // inside the try because pagingOf throws for a limit or minId that is no number.
    const auto url = core_.client.channelPath(channelIdOf(request.body, "id")) + "/subscribers?" +
                     pagingOf(request.body, owner_.options.maxSearchChannelSubscriberResults);
    if (!prv_request(list::searchedChannelSubscriber, url, args,
                     &ChannelSearch::prv_sendSubscribers)) {
      YUL_LOG(2) << messengerName << ": Can't search for channel subscribers" << *args.id
                 << "; Sending error to the client";
    }
  } catch (const std::invalid_argument& e) {
    YUL_LOG(2) << messengerName
               << ": Can't perform channel subscriber search for listId=" << inQuotes(*args.id)
               << ": " << e.what();
    core_.ui.sendTemporaryError(list::searchedChannelSubscriber, "GeneralFailure", args);
  }
}

void ChannelSearch::prv_sendSubscribers(SendArgs args, const JsonReader& page) {
  std::vector<data::SearchedChannelSubscriber> results;
  auto position = page.get("start").asUint64();
  for (const auto& element : page.get("subscribers").asArray()) {
    const auto subscriber = element.asObject();
    // Each subscriber takes the next position, so after the loop position is one past the last, as
    // sendPage expects.
    results.emplace_back(position++, owner_.reader->commenterUri(subscriber.get("regId").asInt64()),
                         subscriber.get("displayName").asString(),
                         json::readCommentAvatars(subscriber));
  }
  sendPage(core_.ui, list::searchedChannelSubscriber, results, page, position, std::move(args));
}

}  // namespace kmx::channels
