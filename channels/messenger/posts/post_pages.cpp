#include <algorithm>

#include "channels/client/channels_client.h"
#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/post_image.h"
#include "runtime/db/sqlite3.h"

namespace kmx::channels {

using data::Channel;

void Posts::sendRecentPosts(const data::ListRequest& request) {
  std::vector<Post> posts;
  if (Post::loadRecent(request, posts, owner_.options.maxRecentChannelPosts)) {
    return sendList(core_.ui, listAll, list::recentChannelPosts, posts,
                    {.destination = request.source, .id = request.id});
  }
  YUL_LOG(2) << messengerName << ": Failed to load RecentChannelPosts; cannot respond to "
             << "requestListAll for RecentChannelPosts";
}

void Posts::requestChannelPosts(const UiRequest& request) try {
  const auto range = owner_.lists->parseSparseRequest(request);
  if (!range) return;
  const auto channelId = ChannelExternalUri::parse(*range->args.id).value();

  std::vector<Post> posts;
  SendArgs cached{.destination = request.source, .id = range->args.id};
  if (Post::loadRange(core_.db, channelId, range->from, range->isAscending, range->limit, posts,
                      &cached) &&
      !posts.empty()) {
    YUL_LOG(6) << messengerName << ": Returning " << posts.size()
               << " cached posts for channelId=" << inQuotes(channelId);
    sendList(core_.ui, sparseElements, list::channelPost, posts, cached);
  }
  if (!core_.client.get(core_.client.channelPath(channelId) + "/feeds" + range->query,
                        [=, this, changed = prv_watchChanges()](const Response& response) {
                          prv_onChannelPostsResponse(channelId, *range, *changed, response);
                        })) {
    YUL_LOG(2) << messengerName << ": Can't request posts for channel=" << inQuotes(channelId);
    core_.ui.sendTemporaryError(list::channelPost, "GeneralFailure", range->args);
  }
} catch (const protocol::invalid_uri& e) {
  YUL_LOG(3) << messengerName
             << ": Cannot retrieve channel posts for invalid channel URI: " << e.what();
}

// A page from the service, and what it has changed in the store.
struct Posts::Page {
  SendArgs args;
  bool isOlder = true;  // than the newest stored post: it stores nothing new
  std::vector<Post> posts = {};
  bool hasNewPost = false;
  Post::Removed vanished = {}, trimmed = {};
  std::vector<data::PostImage> images = {};  // that went with them
};

void Posts::prv_onChannelPostsResponse(const std::string& channelId,
                                       const ChannelLists::Range& range, const Changed& changed,
                                       const Response& response) {
  const auto fail = [&](const char* error) {
    core_.ui.sendTemporaryError(list::channelPost, error, unbounded(range.args));
  };
  if (response.status != 200) {
    YUL_LOG(2) << messengerName
               << ": Error fetching non-cached posts for channelId=" << inQuotes(channelId) << ": "
               << response;
    return fail(owner_.removal->failureCode(channelId, response));
  }
  Page page{range.args};
  try {
    page = prv_storePage(channelId, range, changed, response.entity);
  } catch (const json_error& e) {
    YUL_LOG(4) << messengerName
               << ": Can't parse posts response for channelId=" << inQuotes(channelId) << ": "
               << e.what();
    return fail("GeneralFailure");
  } catch (const db_error& e) {
    YUL_LOG(2) << messengerName
               << ": Can't store posts response for channelId=" << inQuotes(channelId) << ": "
               << e.what();
    return fail("GeneralFailure");
  }

  if (!page.images.empty()) sendList(core_.ui, listElements, list::postImage, page.images);
  sendList(core_.ui, sparseElements, list::channelPost, page.posts,
           page.posts.empty() && !range.isAscending ? unbounded(page.args) : page.args);
  page.isOlder ? publishStored(channelId, page.posts) : publishRecent(channelId, page.posts, {});
  sendList(core_.ui, listRemove, list::post, page.vanished);
  page.vanished.insert(page.vanished.end(), page.trimmed.begin(), page.trimmed.end());
  publishRecent(channelId, {}, page.vanished);
  if (!page.vanished.empty()) owner_.globals->clearHasNewChannelUpdate();
  if (!page.posts.empty()) owner_.globals->setHasNewChannelUpdate();
  if (page.hasNewPost) setHasNewPost(channelId, true);
}

Posts::Page Posts::prv_storePage(const std::string& channelId, const ChannelLists::Range& range,
                                 const Changed& changed, const std::string& entity) {
  auto& db = core_.db;
  const auto limit = owner_.options.maxCachedPosts;
  Page page{range.args};
  const yul::db::LargeCache cache;  // each post touches the same pages
  Transaction transaction(db.database());
  std::optional<std::string> newestBefore;
  const bool isStored = Channel::exists(db, channelId);
  if (isStored) {
    newestBefore = Post::latestSequence(db, channelId);
    page.isOlder = !range.isAscending && range.from && newestBefore >= range.args.maxId;
  }
  page.posts =
      prv_readPostsResponse(channelId, entity, changed,
                            {.isOlderPage = page.isOlder, .newestBefore = newestBefore}, page.args);
  if (isStored && !range.isAscending && !range.from && range.limit >= limit) {
    page.vanished = prv_removeVanished(channelId, page.posts, changed);
  }
  if (!page.isOlder) {
    Post::enforceCacheLimit(db, channelId, limit, page.trimmed);
    page.hasNewPost = !page.posts.empty() && Post::latestSequence(db, channelId) > newestBefore;
    data::PostImage::removeUnreferenced(db, channelId, page.images);
  }
  transaction.commit();
  return page;
}

// Only the whole newest page says which posts there are, but nothing of those that are older than a
// full one. They go with what is too much.
Posts::Post::Removed Posts::prv_removeVanished(const std::string& channelId,
                                               const std::vector<Post>& newest,
                                               const Changed& changed) {
  std::vector<std::pair<std::string, std::string>> stored;
  Post::loadSequences(core_.db, channelId, stored);
  std::string oldest;
  if (!newest.empty() && newest.size() >= owner_.options.maxCachedPosts) {
    oldest = std::ranges::min_element(newest, {}, &Post::sequence)->sequence;
  }
  Post::Removed vanished;
  for (const auto& [externalId, sequence] : stored) {
    if (sequence < oldest || changed.contains(externalId) ||
        std::ranges::count(newest, externalId, &Post::externalId)) {
      continue;
    }
    if (!Post::remove(core_.db, externalId)) throw db_error("Can't remove post " + externalId);
    vanished.emplace_back("id", sequence);
  }
  return vanished;
}

// Widens the arguments' bounds to the posts. One that has changed since the page was asked for is
// newer here, or gone.
std::vector<Posts::Post> Posts::prv_readPostsResponse(const std::string& channelId,
                                                      const std::string& entity,
                                                      const Changed& changed, Reading reading,
                                                      SendArgs& args) {
  reading.isUpdate = !reading.isOlderPage && prv_isChannelUpdate(channelId);
  std::vector<Post> posts;
  for (const auto& element : JsonArray(entity)) {
    const auto object = element.asObject();
    if (const auto other = object.get("channelId").asString(); !isSameId(other, channelId)) {
      YUL_LOG(3) << messengerName << ": Ignoring post for wrong channelId=" << inQuotes(other)
                 << " vs " << inQuotes(channelId) << ": " << sizeOf(object);
      continue;
    }
    if (object.getOptionalBool("deleted") == true) {
      YUL_LOG(3) << messengerName << ": Ignoring post for channelId=" << channelId
                 << ", the post is marked as deleted: " << sizeOf(object);
      continue;
    }
    const auto externalId = object.get("id").asString();
    const auto change = changed.find(externalId);
    if (change != changed.end() && change->second) continue;
    const bool hasChanged = change != changed.end() && Post::exists(core_.db, externalId);
    const auto& sequence = posts
                               .emplace_back(hasChanged ? Post(core_.db, externalId)
                                                        : readPost(channelId, object, reading))
                               .sequence;
    if (args.minId.value_or("").empty() || args.minId > sequence) args.minId = sequence;
    if (args.maxId < sequence) args.maxId = sequence;
  }
  return posts;
}

void Posts::refreshPosts(const std::string& channelId) {
  YUL_LOG(5) << messengerName << ": Refreshing posts for channelId=" << inQuotes(channelId);
  const auto url = core_.client.channelPath(channelId) +
                   "/feeds?reverse=true&limit=" + std::to_string(owner_.options.maxCachedPosts) +
                   "&includeStats=true";
  if (!core_.client.get(url, [=, this, changed = prv_watchChanges()](const Response& response) {
        prv_onRefreshPostsResponse(channelId, *changed, response);
      })) {
    YUL_LOG(2) << messengerName << ": Can't request posts for channelId=" << inQuotes(channelId);
  }
}

void Posts::prv_onRefreshPostsResponse(const std::string& channelId, const Changed& changed,
                                       const Response& response) try {
  if (!owner_.removal->checkPostResponse(channelId, response)) {
    YUL_LOG(2) << messengerName << ": Error fetching posts for channelId=" << inQuotes(channelId)
               << ": " << response;
    return;
  }
  YUL_LOG(5) << messengerName << ": Received successful response when fetching posts for channelId="
             << inQuotes(channelId);
  const yul::db::LargeCache cache;
  Transaction transaction(core_.db.database());
  if (!Channel::exists(core_.db, channelId)) {
    YUL_LOG(4) << messengerName
               << ": Received refresh posts response for channelId=" << inQuotes(channelId)
               << ": ignore since the channel no longer exists";
    return;
  }
  Post::setIsNewForChannel(core_.db, channelId, true);
  SendArgs args{.id = uriOf(channelId)};
  const auto posts = prv_readPostsResponse(channelId, response.entity, changed, {}, args);
  auto removed = prv_removeVanished(channelId, posts, changed);
  const auto vanished = removed;
  Post::enforceCacheLimit(core_.db, channelId, owner_.options.maxCachedPosts, removed);
  transaction.commit();

  if (!posts.empty()) sendList(core_.ui, sparseElements, list::channelPost, posts, args);
  sendList(core_.ui, listRemove, list::post, vanished);
  publishRecent(channelId, posts, removed);
  if (!posts.empty()) owner_.globals->setHasNewChannelUpdate();
} catch (const json_error& e) {
  YUL_LOG(4) << messengerName
             << ": Can't parse posts response for channelId=" << inQuotes(channelId) << ": "
             << e.what();
} catch (const db_error& e) {
  YUL_LOG(4) << messengerName
             << ": Can't start transaction for posts response for channelId=" << inQuotes(channelId)
             << ": " << e.what();
}

}  // namespace kmx::channels
