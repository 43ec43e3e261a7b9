#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/messenger/owned/upload_turns.h"
#include "channels/messenger/service/service_reader.h"
#include "channels/store/pending_post.h"
#include "ports/ui/message_sender.h"

namespace kmx::channels {

// Posts in the user's own channels. A new one is pending until the service has it; one that fails
// stays so, with the reason, until the user removes it.
class PostEditing : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // Elements: channelUri, content, [title], [imagePath], [imageHash], [cropRect]
  void addPendingPosts(const yul::json::parser::Array& elements);
  void removePendingPosts(const yul::json::parser::Array& elements);  // id
  // channelUri, postId, content, [title], [imagePath], [imageHash], [cookie]
  void requestChannelPostUpdate(const core::UiRequest& request);
  void requestChannelPostDelete(const core::UiRequest& request);  // channelUri, postId, [cookie]

 private:
  using PendingPost = data::PendingPost;
  struct Refusal;
  // A request about a published post.
  struct Edit {
    const char* errorName;
    kmxds::SendArgs client;
    std::string channelId, postId;
  };

  // The code for the user interface when the channel isn't the user's, else null.
  const char* prv_refusal(const Refusal& words, const std::string& channelId) const;

  void prv_addPendingPost(const std::string& channelId, const yul::json::parser::Object& element);
  void prv_uploadImageOf(const PendingPost& post);
  void prv_sendPost(const PendingPost& post, const std::optional<std::string>& image);
  void prv_onPostCreated(std::int64_t id, const std::string& channelId, const PostText& sent,
                         const std::string& entity);
  void prv_failPendingPost(std::int64_t id, PendingPost::Error::type error);
  bool prv_isPending(std::int64_t id) const;

  std::optional<std::string> prv_pathOf(const Edit& edit, const char* verb);
  void prv_sendPostUpdate(const Edit& edit, const PostText& text);
  void prv_onPostUpdated(const Edit& edit, const PostText& sent, const std::string& entity);
  void prv_respondError(const Edit& edit, const char* error);

  UploadTurns turns_;  // by post
};

}  // namespace kmx::channels
