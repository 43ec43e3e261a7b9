#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels::data {
struct PostImage;
}

namespace kmx::channels {

// Answers requests for the pictures of posts: with a file where there is one or it can be fetched,
// else with the URL.
class PostImages : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // Each element has an "imageId": url, and postId with channelUri, or textMessageContextId.
  void listElementsPostImage(const kmxds::SendArgs& args, const yul::json::parser::Array& elements);
  void listSharedChannelPostImages(const kmxds::SendArgs& args,
                                   const yul::json::parser::Array& elements);  // in a chat

 private:
  bool prv_fetch(const data::PostImage& wanted, const std::string& postExternalId,
                 const kmxds::SendArgs& args);
  data::PostImage prv_onPostImageResponse(const data::PostImage& wanted,
                                          const yul::http::Response& response);
  void prv_onSharedChannelPostImageResponse(const std::string& url, std::int64_t contextId,
                                            const kmxds::SendArgs& args,
                                            const yul::http::Response& response);
};

}  // namespace kmx::channels
