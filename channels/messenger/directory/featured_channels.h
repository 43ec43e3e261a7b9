#pragma once

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Channels that the service suggests.
class FeaturedChannels : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void sendFeaturedChannels(const kmx::kmxds::SendArgs& args);
  void sendFeaturedPosts(const kmx::kmxds::SendArgs& args);
  void sendRecommendedChannels(const kmx::kmxds::SendArgs& args);
  void channelIgnoreRecommended(const core::UiRequest& request);  // channelUri

  void sendCached(const kmxds::SendArgs& args);  // what may be shown has changed
  void removeRecommendation(const std::string& channelId);
  void onRecommendationPush(const yul::json::parser::Object& push);
};

}  // namespace kmx::channels
