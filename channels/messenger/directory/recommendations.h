#pragma once

#include "channels/messenger/channel_messenger.h"
#include "runtime/io/clock.h"

namespace kmx::channels {

// Channels that the service recommends to this user, one at a time.
class Recommendations : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void sendRecommendedChannels(const kmxds::SendArgs& args);
  void channelIgnoreRecommended(const core::UiRequest& request);  // channelUri

  void onChannelRecommendationPush(const yul::json::parser::Object& channel);
  void removeRecommendation(const std::string& channelId);  // if there is one

  // The service's own channel has a recommendation that is never shown and never removed: it marks
  // that the user was subscribed to it once without asking.
  void markAutoSubscribed();

 private:
  void prv_onRecommendedChannelDetails(const std::string& channelId,
                                       const yul::http::Response& response);

  yul::io::Clock::time_point detailsExpiry_;
};

}  // namespace kmx::channels
