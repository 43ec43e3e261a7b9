/*
 * Keeps a stored copy of the channels featured for the user's country and renews it from the
 * service once it has expired. requestFeaturedChannels first answers from the store, then fetches
 * if expiry_ is unset or past. The response replaces the stored list and adds the latest posts
 * within one transaction; after the commit, prv_publish shows those posts. expiry_ is held in
 * memory and set after a successful fetch, so it also tells an empty list that was fetched from
 * one that was never filled.
 */
#include "channels/messenger/directory/featured_channels.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/membership/restrictions.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "runtime/text/uri.h"
#include "store/profile/profile.h"

namespace kmx::channels {

using data::ChannelPost;
using data::FeaturedChannel;
using yul::io::Clock;

// Never empty, as the result becomes a path segment of the request: without a country the service
// is asked for "default".
std::string FeaturedChannels::prv_countryCode() const {
  const auto& country = core_.profile.countryCode();
  return country.empty() ? "default" : country;
}

// What is stored.

std::vector<FeaturedChannel> FeaturedChannels::prv_load(const char* what) const {
  // On failure a fresh empty list is returned, not whatever was loaded so far. Callers can't tell
  // this from a store with nothing in it; the log can.
  std::vector<FeaturedChannel> channels;
  if (FeaturedChannel::loadAll(core_.db, channels)) return channels;
  YUL_LOG(2) << messengerName << ": Failed to retrieve cached " << what
             << " for countryCode=" << prv_countryCode() << "; sending empty list";
  return {};
}

bool FeaturedChannels::sendCachedFeaturedChannels(const SendArgs& args) {
  YUL_LOG(6) << messengerName << ": Sending cached featured channels";
  const auto channels = prv_load("featuredChannels");
  // An empty list is held back just while expiry_ is unset. Stored channels are sent even before
  // the first fetch, and once a fetch has succeeded an empty list is a real answer and is sent.
  if (channels.empty() && !expiry_) {
    YUL_LOG(5) << messengerName
               << ": Suppressing empty featured channels list so cache can be updated";
    return false;
  }
  sendList(core_.ui, listAll, list::featuredChannel, channels, args);
  return true;
}

void FeaturedChannels::sendFeaturedPosts(const SendArgs& args) {
  YUL_LOG(6) << messengerName << ": Sending cached featured posts";
  std::vector<ChannelPost> posts;
  std::vector<data::FeaturedPost> featured;
  for (const auto& channel : prv_load("featured channels")) {
    const auto& channelId = channel.uri.value();
    try {
      // The reference points into the vector and holds until the next emplace_back, so it is used
      // up within this round. When the constructor throws, nothing is appended to either vector,
      // and the two keep matching entry by entry.
      const auto& post = posts.emplace_back(core_.db, channel.uri);
      featured.emplace_back(channelId, post.externalId, post.timePosted);
    } catch (const not_found&) {
      YUL_LOG(3) << messengerName
                 << ": Can't find the latest post for featured channelId=" << channelId;
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName
                 << ": Failed to retrieve latest post for featured channelId=" << channelId << ":"
                 << e.what();
    }
  }
  // The featured entries carry just ids and a time, so the posts they refer to are sent ahead of
  // them.
  sendList(core_.ui, listAdd, list::post, posts, args);
  sendList(core_.ui, listAll, list::featuredPost, featured, args);
}

void FeaturedChannels::listElementsFeaturedPost(const SendArgs& args, const JsonArray& elements) {
  std::vector<ChannelPost> posts;
  forEachObject(elements, [&](const JsonReader& element) {
    const auto postId = element.get("id").asString();
    const auto channelId = channelIdOf(element);
    // An id that yields no key is skipped without an answer for that element; the rest of the list
    // is still served.
    const auto key = Posts::keyOfRequested(postId);
    if (!key) return;
    try {
      ChannelPost post(core_.db, key->externalId);
      // The post is looked up by its id alone, so this makes sure that it belongs to the channel
      // the client named. A mismatch is left out.
      if (post.channelExternalId == channelId) posts.push_back(std::move(post));
    } catch (const not_found& e) {
      Skipping{": Post not found="}.log(e);
    }
  });
  sendList(core_.ui, listElements, list::featuredPost, posts, args);
}

// Fetching.

void FeaturedChannels::requestFeaturedChannels(const SendArgs& args) {
  // Remembers whether the client has had a list. If it hasn't, each way the fetch can end must
  // still send one: a success through sendCachedFeaturedChannels, a failure through onFailure.
  const bool isAnswered = sendCachedFeaturedChannels(args);
  // An unset expiry_ compares as false here, so the first request always goes on to fetch.
  if (Clock::now() < expiry_) return;
  YUL_LOG(6) << messengerName << ": Featured Channel cache expired. Fetching latest featured "
             << "channels";
  // A client that already got the stored list hears nothing of the failure; one whose empty list
  // was held back gets it now, so that it isn't left waiting.
  const auto onFailure = [=, this] {
    if (isAnswered) return;
    YUL_LOG(5) << messengerName << ": Empty featured channel list previously suppressed; "
               << "sending it now";
    sendNone(core_.ui, listAll, list::featuredChannel, args);
  };
  const auto onResponse = [=, this](const Response& response) {
    if (!prv_onFeaturedChannelsResponse(response)) return onFailure();
    // Has to be set before the list is sent: with expiry_ unset, an empty result would be held
    // back again. After a failure it keeps its old value, so the next request tries again.
    expiry_ = Clock::now() + owner_.options.featuredMinCacheTime;
    sendCachedFeaturedChannels(args);
    sendFeaturedPosts(args);
  };
  // The last parameter asks for the latestFeed objects from which the featured posts are read.
  if (!core_.client.get(core_.client.urlPrefix() + "featuredChannels/" +
                            yul::string::uri::encode(prv_countryCode()) + "?includeLatestFeed=true",
                        onResponse)) {
    YUL_LOG(4) << messengerName << ": Can't request featuredChannels for countryCode="
               << core_.profile.countryCode();
    onFailure();
  }
}

bool FeaturedChannels::prv_onFeaturedChannelsResponse(const Response& response) try {
  if (response.status != 200) {
    YUL_LOG(2) << messengerName
               << ": Failed to retrieve featured channels for countryCode=" << prv_countryCode()
               << "; response=" << response;
    return false;
  }
  const JsonArray elements(response.entity);
  // All channels are read before the transaction starts, so a malformed one throws while the
  // stored list is still untouched.
  const auto channels = prv_readChannels(elements);
  Latest latest;
  Transaction transaction(core_.db.database());
  std::vector<ChannelExternalUri> dropped;
  if (!FeaturedChannel::replaceAll(core_.db, channels, dropped)) return false;
  for (const auto& uri : dropped) owner_.removal->reportRemoved(uri);
  for (const auto& element : elements) {
    const auto channel = element.asObject();
    const auto post = channel.find("latestFeed");
    if (!post) continue;
    YUL_LOG(6) << messengerName
               << ": Parsing latestFeed object in JSON response for featured channels: "
               << sizeOf(*post);
    // Channels left out as restricted or beyond the limit aren't in the store, and their posts are
    // passed over too.
    if (FeaturedChannel::exists(core_.db, channel.get("id").asString())) {
      prv_addFeaturedPost(post->asObject(), latest);
    }
  }
  transaction.commit();
  // Waits for the commit, so the interface isn't shown posts that a failing transaction would have
  // undone.
  prv_publish(latest);
  return true;
} catch (const json_error& e) {
  YUL_LOG(3) << messengerName
             << ": Failed to parse JSON response for featured channels for countryCode="
             << prv_countryCode() << ": " << e.what();
  return false;
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Error parsing/saving featured channels and posts for countryCode="
             << prv_countryCode() << ": " << e.what();
  return false;
}

FeaturedChannel::List FeaturedChannels::prv_readChannels(const JsonArray& elements) const {
  const auto most = owner_.options.featuredMaxCachedSize;
  FeaturedChannel::List channels;
  for (const auto& element : elements) {
    // Restricted channels don't count towards the limit: with a limit of 3 and the second of five
    // restricted, the first, third and fourth are kept.
    if (channels.size() == most) break;
    const auto channel = element.asObject();
    const auto channelId = channel.get("id").asString();
    if (owner_.restrictions->isRestricted(channel)) {
      YUL_LOG(6) << messengerName << ": Ignoring restricted channelId=" << channelId;
      continue;
    }
    channels.emplace_back(
        FeaturedChannel{ChannelExternalUri(channelId),
                        channel.getOptional<FeaturedChannel::PromotedType::type>("promotedType")},
        owner_.reader->readChannelFields(channel, channelId));
  }
  // The second condition keeps a response that fits the limit exactly from being logged as too
  // long.
  if (channels.size() == most && elements.size() > most) {
    YUL_LOG(4) << messengerName
               << ": Number of featured channels received exceeds configured caching limit; got "
               << elements.size() << "; keeping " << most;
  }
  return channels;
}

// Handles its own database and JSON errors, so one bad post costs neither the other posts nor the
// new channel list.
void FeaturedChannels::prv_addFeaturedPost(const JsonReader& object, Latest& latest) {
  std::string channelId;
  try {
    channelId = object.get("channelId").asString();
    // The id comes from the post, not from the channel element around it, so it is checked on its
    // own.
    if (!data::ChannelData::exists(core_.db, channelId)) {
      YUL_LOG(2) << messengerName
                 << ": Refusing to process post for unknown channelId=" << channelId;
      return;
    }
    // Read before readPost takes in the new post, since it is the mark against which newness is
    // measured: with 7 as the previous sequence, a post with 8 is new and one with 7 isn't.
    const auto previous = ChannelPost::latestSequence(core_.db, channelId);
    const auto post = owner_.posts->readPost(
        channelId, object, {.newestBefore = previous, .trimmed = &latest.trimmed});
    // The first post for a channel wins; try_emplace leaves the existing entry alone and reports
    // false for a second one.
    if (!latest.posts.try_emplace(channelId, post, post.sequence > previous).second) {
      YUL_LOG(3) << messengerName << ": Discarding featured post for previously added channel with "
                 << "channelId=" << inQuotes(channelId) << ".";
    }
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName
               << ": Can't process featured post with channelId=" << inQuotes(channelId) << ": "
               << e.what();
  } catch (const json_error& e) {
    YUL_LOG(3) << messengerName
               << ": Failed to parse JSON response for featured post with channelId="
               << inQuotes(channelId) << ": " << e.what();
  }
}

void FeaturedChannels::prv_publish(const Latest& latest) {
  for (const auto& entry : latest.posts) {
    const auto& channelId = entry.first;
    const auto& [post, isNew] = entry.second;
    owner_.posts->publishPost(post);
    try {
      // A channel can be featured without being among the user's channels. Its post is published
      // above, but the recent posts and the new-post mark are kept to channels found here. The try
      // is inside the loop so that an error skips one channel.
      if (!data::Channel::exists(core_.db, channelId)) continue;
      owner_.posts->publishRecent(channelId, std::span(&post, 1), {});
      if (isNew) owner_.posts->setHasNewPost(channelId, true);
    } catch (const db_error& e) {
      YUL_LOG(2) << messengerName
                 << ": Error retrieving channel with channelId=" << inQuotes(channelId) << ": "
                 << e.what();
    }
  }
  // Holds the posts that readPost gave up through the trimmed pointer, gathered over all channels
  // and sent as one removal.
  sendList(core_.ui, listRemove, list::recentChannelPosts, latest.trimmed);
  owner_.globals->setHasNewChannelUpdate();
}

}  // namespace kmx::channels
