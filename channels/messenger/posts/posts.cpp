#include "channels/messenger/posts/posts.h"

#include "channels/messenger/directory/channel_publisher.h"
#include "channels/steps.h"
#include "channels/store/channel.h"

namespace kmx::channels {

using data::Channel;

Posts::Post Posts::readPost(const std::string& channelId, const Object& object,
                            const Reading& reading) {
  auto fields = ServiceReader::readPost(channelId, object, reading.defaults);
  fields.isNew = !reading.isOlderPage && fields.sequence > reading.newestBefore &&
                 (reading.isUpdate ? *reading.isUpdate : prv_isChannelUpdate(channelId));
  if (reading.isOlderPage && !Post::exists(core_.db, fields.externalId)) return Post(fields);
  if (reading.trimmed) {
    return Post(core_.db, fields, owner_.options.maxCachedPosts, *reading.trimmed);
  }
  Post::Removed none;
  return Post(core_.db, fields, std::nullopt, none);
}

bool Posts::prv_isChannelUpdate(const std::string& channelId) const try {
  const Channel channel(core_.db, channelId);
  return !channel.hideUpdate && (channel.isSubscriber || channel.isOwner());
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't query the channel=" << inQuotes(channelId)
             << "; Assume the post is not a channel update: " << e.what();
  return false;
}

bool Posts::update(const Post::Fields& changes) {
  // Of counts, those in a page are as good.
  if (changes.timeUpdated || changes.isRead || changes.isLiked) noteChange(changes.externalId);
  if (!Post::exists(core_.db, changes.externalId) || Post::update(core_.db, changes)) return true;
  YUL_LOG(2) << messengerName
             << ": Can't update channel post with externalId=" << changes.externalId
             << " for channelId=" << changes.channelExternalId;
  return false;
}

void Posts::noteChange(const std::string& externalId, bool isGone) {
  std::erase_if(watched_, [](const auto& changed) { return changed.expired(); });
  for (const auto& changed : watched_) (*changed.lock())[externalId] = isGone;
}

std::shared_ptr<const Posts::Changed> Posts::prv_watchChanges() {
  auto changed = std::make_shared<Changed>();
  watched_.push_back(changed);
  return changed;
}

void Posts::publishPost(const Post& post) {
  sendOne(core_.ui, sparseElements, list::channelPost, post,
          at(post.sequence, {.id = uriOf(post.channelExternalId)}));
}

void Posts::publishRecent(const std::string& channelId, std::span<const Post> posts,
                          const Post::Removed& removed) {
  if (Channel::isUpdateHidden(core_.db, channelId)) return;
  sendList(core_.ui, listAdd, list::recentChannelPosts, posts);
  sendList(core_.ui, listRemove, list::recentChannelPosts, removed);
}

void Posts::publishStored(const std::string& channelId, std::vector<Post> posts) {
  if (Channel::isUpdateHidden(core_.db, channelId)) return;
  std::erase_if(posts, [](const Post& post) { return !post.id; });
  sendList(core_.ui, listChange, list::recentChannelPosts, posts);
}

void Posts::publishChanges(const std::string& channelId, std::span<const Post::Fields> changes,
                           SendArgs args) {
  args.id = uriOf(channelId);
  sendList(core_.ui, sparseChange, list::channelPost, changes, args);
  if (!Channel::isUpdateHidden(core_.db, channelId)) {
    sendList(core_.ui, listChange, list::recentChannelPosts, changes);
  }
  sendList(core_.ui, listChange, list::post, changes);
}

void Posts::setHasNewPost(const std::string& channelId, bool hasNewPost) try {
  const Channel channel(core_.db, channelId);
  if (channel.channelId && channel.hasNewPost != hasNewPost &&
      Channel::update(core_.db, {.id = channel.channelId, .hasNewPost = hasNewPost})) {
    owner_.publisher->publishFlag(channelId, "hasNewPost", hasNewPost);
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Can't updating hasNewChannelPost state for  channelId=" << inQuotes(channelId)
             << ": " << e.what();
}

}  // namespace kmx::channels
