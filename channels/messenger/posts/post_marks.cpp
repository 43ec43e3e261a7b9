#include "channels/messenger/posts/post_marks.h"

#include <map>

#include "channels/client/channels_client.h"
#include "channels/messenger/account/channel_globals.h"
#include "channels/messenger/posts/posts.h"
#include "channels/steps.h"
#include "channels/store/channel.h"

namespace kmx::channels {
namespace {

using data::Channel;
using data::ChannelPost;
using yul::pavane::ClientHeader;
using Status = yul::pavane::TagClient::Status;
using Texts = std::vector<std::string>;

constexpr char root[] = "YUL";  // the parent of everything that is tagged
const Texts countedTags = {"COMMENT", "READ", "HYPE"};

void setCount(ChannelPost::Fields& post, const std::string& tag, std::uint64_t count) {
  if (tag == "READ") post.readCount = count;
  if (tag == "COMMENT") post.commentCount = count;
  if (tag == "HYPE") post.likeCount = count;
}

Texts keysOf(const auto& map) {
  Texts keys;
  for (const auto& [key, value] : map) keys.push_back(key);
  return keys;
}

// The key of a post whose id the records would take.
std::optional<data::PostKey> keyOf(const std::string& postId) {
  auto key = data::parseSequence(postId);
  return key && data::isValidExternalId(key->externalId) ? key : std::nullopt;
}

void logUnasked(const std::string& tagId) {
  YUL_LOG(4) << messengerName << ": Ignoring count for id=" << tagId << " that wasn't asked for";
}

}  // namespace

PostMarks::PostMarks(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core)
    : Concern(owner, core) {
  const auto& options = owner.options;
  if (core.tagToken) {
    tagClient_.emplace(
        core.http, core.crypto, clientHeader_,
        yul::pavane::QaidDigestClient::Options{.userName = "kmx",
                                               .password = options.tagPassword,
                                               .timeout = options.responseTimeout,
                                               .maxResponseSize = options.maxResponseSize,
                                               .baseUrl = options.tagUrlPrefix,
                                               .verifyCertificate = options.verifyCertificate},
        *core.tagToken, ClientHeader::Kind::Channels, options.tagMaxRequestItems);
  }
  refreshClientHeader();
}

void PostMarks::refreshClientHeader() {
  clientHeader_.update({.override = core_.client.buildDeviceDescriptor()});
}

// One of several that the service has counted: it is shown also when it can't be stored.
void PostMarks::prv_store(const ChannelPost::Fields& change, const char* what) {
  const auto failure = printed(": Can't update ", what, " for postId=", change.externalId,
                               " for channel=", change.channelExternalId, ": ");
  kmx::data::succeeds(messengerName, failure, [&] { owner_.posts->update(change); });
}

// What is new.

void PostMarks::channelMarkAsRead(const UiRequest& request) {
  owner_.posts->setHasNewPost(channelIdOf(request.body), false);
}

void PostMarks::clearRecentChannelPostsNewFlag(const UiRequest& request) {
  const auto postId = request.body.get("id").asString();
  const auto last = data::parseSequence(postId);
  if (!last) {
    YUL_LOG(3) << messengerName << ": Unable to process clearRecentChannelPostsNewFlag;"
               << "Can't parse post sequence id=" << inQuotes(postId);
    return;
  }
  std::vector<ChannelPost::Fields> changes;
  if (!ChannelPost::clearIsNewUpTo(core_.db, *last, changes) || changes.empty()) return;
  std::map<std::string, std::vector<ChannelPost::Fields>> byChannel;
  for (auto& change : changes) byChannel[change.channelExternalId].push_back(std::move(change));
  for (const auto& [channelId, posts] : byChannel) {
    owner_.posts->publishChanges(channelId, posts, {});
  }
  owner_.globals->clearHasNewChannelUpdate();
}

// Visited and read.

void PostMarks::channelMarkAsVisited(const UiRequest& request) {
  const auto channelId = channelIdOf(request.body);
  if (!Channel::isSubscribed(core_.db, channelId)) {
    YUL_LOG(3) << messengerName
               << ": Can't mark channel as visited; channelId=" << inQuotes(channelId)
               << " is not a subscriber;";
    return;
  }
  const auto onResponse = [](Status::type status, const auto&) {
    if (status != Status::Success) YUL_LOG(2) << messengerName << ": Can't mark channel as visited";
  };
  if (!tagClient_ || !tagClient_->saveTag({.path = "VISIT", .tag = channelId, .parentIds = {root}},
                                          false, onResponse)) {
    YUL_LOG(2) << messengerName
               << ": Can't mark channel as visited for channelId=" << inQuotes(channelId)
               << ": Network failure;";
  }
}

void PostMarks::channelMarkPostsAsRead(const UiRequest& request) {
  const auto channelId = channelIdOf(request.body);
  if (!Channel::isSubscribed(core_.db, channelId)) {
    YUL_LOG(3) << messengerName << ": Can't mark post(s) as read; channelId=" << inQuotes(channelId)
               << " is not a subscriber";
    return;
  }
  PostsByTagId posts;
  for (const auto& entry : request.body.get("ids").asArray()) {
    const auto postId = entry.asString();
    const auto key = keyOf(postId);
    if (!key) {
      YUL_LOG(3) << messengerName << ": Can't mark as read for post id=" << inQuotes(postId)
                 << "; invalid sequence id";
      continue;
    }
    const auto& id = key->externalId;
    kmx::data::succeeds(
        messengerName, ": Can't mark post as read for postId=" + inQuotes(id) + ": ", [&] {
          if (ChannelPost::exists(core_.db, id) && ChannelPost(core_.db, id).isRead) {
            YUL_LOG(3) << messengerName
                       << ": Can't mark post as read for post postId=" << inQuotes(id)
                       << "; The post is already read.";
          } else {
            posts[data::makePostTagId(channelId, id)] = {channelId, postId};
          }
        });
  }
  if (posts.empty()) {
    YUL_LOG(4) << messengerName << ": Ignore channelMarkPostAsRead request since no post can be "
               << "marked read. All posts may be marked read already";
    return;
  }
  const auto onResponse = [=, this](Status::type status, const TagClient::Counts& counts) {
    if (status == Status::Success) return prv_onMarkPostsReadResponse(channelId, posts, counts);
    YUL_LOG(2) << messengerName << ": Can't mark posts as read: Response status=" << status;
  };
  if (!tagClient_ ||
      !tagClient_->getCountsForIds("READ", keysOf(posts), {channelId, root}, {}, onResponse)) {
    YUL_LOG(2) << messengerName
               << ": Can't mark post(s) as read for channelId=" << inQuotes(channelId) << ": ";
  }
}

void PostMarks::prv_onMarkPostsReadResponse(const std::string& channelId, const PostsByTagId& posts,
                                            const TagClient::Counts& counts) try {
  std::vector<ChannelPost::Fields> changes;
  Transaction transaction(core_.db.database());
  for (const auto& [tagId, count] : counts) {
    const auto post = posts.find(tagId);
    if (post == posts.end()) {
      logUnasked(tagId);
      continue;
    }
    auto& change = changes.emplace_back(channelId, post->second.postId);
    change.isRead = true;
    change.readCount = count;
    prv_store(change, "READ flag and count");
  }
  transaction.commit();
  owner_.posts->publishChanges(channelId, changes, {});
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't process the response for marking posts as read for "
             << "channelId=" << inQuotes(channelId) << ": " << e.what();
}

// Hyped.

void PostMarks::channelMarkPostAsHyped(const UiRequest& request) try {
  const PostName post{channelIdOf(request.body), request.body.get("postId").asString()};
  const bool hype = request.body.get("hype").asBool();
  if (!Channel::exists(core_.db, post.channelId)) {
    YUL_LOG(3) << messengerName << ": Can't mark posts as hyped/unhyped; "
               << " channelId=" << inQuotes(post.channelId) << " does not exist; ";
    return;
  }
  prv_markPostHyped(request.source, post, hype);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't mark post as hyped/unhyped" << e.what();
}

void PostMarks::prv_markPostHyped(const std::string& client, const PostName& post, bool hype) {
  const auto key = keyOf(post.postId);
  if (!key) {
    YUL_LOG(3) << messengerName << ": Unable to mark post as hyped/unhyped; Can't parse sequence ="
               << inQuotes(post.postId);
    return;
  }
  if (!hypeRequestsInProgress_.insert(post.postId).second) {
    YUL_LOG(3) << messengerName << ": Another hype/unhype request is already in progress for "
               << "post sequenceId=" << inQuotes(post.postId) << "; Ignoring";
    return;
  }
  const auto onResponse = [=, this](Status::type status, auto count) {
    hypeRequestsInProgress_.erase(post.postId);
    if (status == Status::Success) return prv_onMarkPostHypedResponse(client, post, hype, count);
    YUL_LOG(2) << messengerName << ": Can't mark post as hyped or hype removed:"
               << " Response status=" << status;
  };
  const TagClient::TagDetail tag{.path = "HYPE",
                                 .tag = data::makePostTagId(post.channelId, key->externalId),
                                 .parentIds = {post.channelId, root}};
  if (!tagClient_ ||
      !(hype ? tagClient_->saveTag(tag, true, onResponse)
             : tagClient_->deleteTag(tag.path, tag.tag, tag.parentIds, true, onResponse))) {
    hypeRequestsInProgress_.erase(post.postId);
    YUL_LOG(2) << messengerName << ": Can't mark post as " << (hype ? "hyped" : "unhyped")
               << " for channelId=" << inQuotes(post.channelId) << ": ";
  }
}

void PostMarks::prv_onMarkPostHypedResponse(const std::string& client, const PostName& post,
                                            bool hype, std::optional<unsigned> count) try {
  ChannelPost::Fields change(post.channelId, post.postId);
  change.isLiked = hype;
  change.likeCount = count;
  if (owner_.posts->update(change)) {
    owner_.posts->publishChanges(post.channelId, std::span(&change, 1), {.destination = client});
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't find channelId=" << post.channelId
             << " for marking posts as hyped or hype removed : " << e.what();
}

// Counted.

void PostMarks::requestPostCounts(const std::string& channelId, const std::string& postExternalId,
                                  const std::string& postId) {
  const auto onResponse = [=, this](Status::type status, const TagClient::Counts& counts) {
    if (status == Status::Success) return prv_onPostCountsResponse({channelId, postId}, counts);
    YUL_LOG(2) << messengerName << ": Can't request counts. Response status=" << status;
  };
  if (!tagClient_ || !tagClient_->getCount(data::makePostTagId(channelId, postExternalId),
                                           countedTags, onResponse)) {
    YUL_LOG(2) << messengerName << ": Can't request post counts for postId=" << postExternalId;
  }
}

void PostMarks::prv_onPostCountsResponse(const PostName& post,
                                         const TagClient::Counts& counts) try {
  ChannelPost::Fields change(post.channelId, post.postId);
  for (const auto& [tag, count] : counts) setCount(change, tag, count);
  if (owner_.posts->update(change)) {
    owner_.posts->publishChanges(post.channelId, std::span(&change, 1), {});
  }
} catch (const data::exception& e) {
  YUL_LOG(2) << messengerName
             << ": Can't parse the post counts response channelId=" << inQuotes(post.channelId)
             << ": " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't find channelId=" << post.channelId
             << " for post count response : " << e.what();
}

void PostMarks::channelRefreshStatsForPosts(const UiRequest& request) {
  if (postStatsQueryPending_) {
    YUL_LOG(4) << messengerName << ": Refusing to query post statistics while another one is in"
               << " progress";
    return;
  }
  PostsByTagId posts;
  const auto take = [&](const JsonReader& entry) {
    const PostName post{channelIdOf(entry), entry.get("postId").asString()};
    if (const auto key = keyOf(post.postId)) {
      posts[data::makePostTagId(post.channelId, key->externalId)] = post;
    } else {
      YUL_LOG(3) << messengerName
                 << ": Can't retrieve statistics for post=" << inQuotes(post.postId)
                 << "; invalid sequence id.";
    }
  };
  constexpr Skipping unreadable{
      ": Fail to parse an id element in channelRefreshStatsForPosts request:",
      "; continue to process the next element"};
  forEachObject(request.body.get("ids").asArray(), take, {unreadable});
  if (posts.empty()) return;
  const auto onResponse = [=, this](Status::type status, const TagClient::CountsByTag& counts) {
    postStatsQueryPending_ = false;
    if (status == Status::Success) return prv_onPostStatsResponse(posts, counts);
    YUL_LOG(2) << messengerName << ": Can't request counts for ids. Response status=" << status;
  };
  postStatsQueryPending_ =
      tagClient_ && tagClient_->getCountsForIds(countedTags, keysOf(posts), onResponse);
  if (!postStatsQueryPending_) {
    YUL_LOG(2) << messengerName << ": Can't request statistics for posts\"";
  }
}

void PostMarks::prv_onPostStatsResponse(const PostsByTagId& posts,
                                        const TagClient::CountsByTag& counts) try {
  std::map<std::string, ChannelPost::Fields> byTagId;
  for (const auto& [tag, byId] : counts) {
    for (const auto& [tagId, count] : byId) {
      if (const auto post = posts.find(tagId); post != posts.end()) {
        const auto& [channelId, postId] = post->second;
        setCount(byTagId.try_emplace(tagId, channelId, postId).first->second, tag, count);
      } else {
        logUnasked(tagId);
      }
    }
  }
  std::map<std::string, std::vector<ChannelPost::Fields>> byChannel;
  Transaction transaction(core_.db.database());
  for (auto& [tagId, change] : byTagId) {
    change.statsRefreshTimestamp = data::nowInMilliseconds();
    prv_store(change, "stats");
    byChannel[change.channelExternalId].push_back(change);
  }
  transaction.commit();

  std::vector<ChannelPost::Fields> all;
  for (const auto& [channelId, changes] : byChannel) {
    sendList(core_.ui, sparseChange, list::channelPost, changes, {.id = uriOf(channelId)});
    all.insert(all.end(), changes.begin(), changes.end());
  }
  sendList(core_.ui, listChange, list::recentChannelPosts, all);
  sendList(core_.ui, listChange, list::post, all);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't process the response for getting posts' counts:" << e.what();
}

}  // namespace kmx::channels
