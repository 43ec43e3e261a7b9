#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>

#include "channels/messenger/channel_messenger.h"
#include "channels/messenger/directory/channel_lists.h"
#include "channels/messenger/service/service_reader.h"

namespace kmx::channels {

class ElementBatch;

// Answers requests for posts, and keeps the newest ones of each channel in step with the service.
class Posts : public yul::Concern<ChannelMessenger> {
 public:
  using Object = yul::json::parser::Object;
  using Post = data::ChannelPost;

  using Concern::Concern;

  // Pages (post_pages.cpp). A request is answered twice: from the store, and from the service.
  void requestChannelPosts(const core::UiRequest& request);
  void refreshPosts(const std::string& channelId);  // of a new subscription
  void sendRecentPosts(const data::ListRequest& request);

  // Single ones (single_posts.cpp): by id, and pushed.
  void listElementsPost(const kmxds::SendArgs& args, const yul::json::parser::Array& elements);
  static std::optional<data::PostKey> keyOfRequested(const std::string& postId);  // logs a bad one
  void processNewPost(const Object& post, bool isPush);
  void processUpdatedPost(const Object& post);
  void processDeletedPost(const Object& post);
  void removePostLocally(const std::string& channelId, const std::string& postId,
                         const std::optional<std::string>& cookie = {});

  // Reads a post and stores it.
  struct Reading {
    bool isOlderPage = false;                      // then only one that is stored already
    std::optional<std::string> newestBefore = {};  // posts up to this one aren't new
    std::optional<bool> isUpdate = {};             // whether any of them is; else looked up
    Post::Removed* trimmed = nullptr;              // with this, the oldest ones make room
    PostText defaults = {};
  };
  Post readPost(const std::string& channelId, const Object& object, const Reading& reading);
  bool update(const Post::Fields& changes);  // if it is stored; false after an error
  // Pages that are under way don't know it.
  void noteChange(const std::string& externalId, bool isGone = false);

  // A post stands in three lists: its channel's, the recent ones of all channels unless the user
  // has hidden its updates, and the single ones.
  void publishPost(const Post& post);
  void publishRecent(const std::string& channelId, std::span<const Post> posts,
                     const Post::Removed& removed);
  // To the recent ones, as changes: those of the posts that are stored.
  void publishStored(const std::string& channelId, std::vector<Post> posts);
  void publishChanges(const std::string& channelId, std::span<const Post::Fields> changes,
                      kmxds::SendArgs args);
  void setHasNewPost(const std::string& channelId, bool hasNewPost);

 private:
  struct Page;
  using Changed = std::map<std::string, bool>;  // by external id, whether it is gone

  bool prv_isChannelUpdate(const std::string& channelId) const;
  std::shared_ptr<const Changed> prv_watchChanges();
  void prv_onChannelPostsResponse(const std::string& channelId, const ChannelLists::Range& range,
                                  const Changed& changed, const yul::http::Response& response);
  Page prv_storePage(const std::string& channelId, const ChannelLists::Range& range,
                     const Changed& changed, const std::string& entity);
  std::vector<Post> prv_readPostsResponse(const std::string& channelId, const std::string& entity,
                                          const Changed& changed, Reading reading,
                                          kmxds::SendArgs& args);
  Post::Removed prv_removeVanished(const std::string& channelId, const std::vector<Post>& newest,
                                   const Changed& changed);
  void prv_onRefreshPostsResponse(const std::string& channelId, const Changed& changed,
                                  const yul::http::Response& response);
  bool prv_onGetPostResponse(const std::string& channelId, const std::string& postId,
                             const ElementBatch& batch, const yul::http::Response& response);

  std::vector<std::weak_ptr<Changed>> watched_;  // each since a page was asked for
};

}  // namespace kmx::channels
