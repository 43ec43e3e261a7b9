#pragma once

#include <map>
#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/featured_channel.h"
#include "channels/store/post.h"
#include "runtime/io/clock.h"

namespace kmx::channels {

// The channels that the service features in the user's country, each with its latest post.
class FeaturedChannels : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void requestFeaturedChannels(const kmxds::SendArgs& args);  // the stored ones, then newer ones
  // False when it holds an empty list back, because none has been fetched yet.
  bool sendCachedFeaturedChannels(const kmxds::SendArgs& args);
  void sendFeaturedPosts(const kmxds::SendArgs& args);
  void listElementsFeaturedPost(const kmxds::SendArgs& args,
                                const yul::json::parser::Array& elements);

 private:
  struct Latest {
    std::map<std::string, std::pair<data::ChannelPost, bool>> posts;  // by channel; true: it is new
    data::ChannelPost::Removed trimmed;
  };

  std::string prv_countryCode() const;
  std::vector<data::FeaturedChannel> prv_load(const char* what) const;
  bool prv_onFeaturedChannelsResponse(const yul::http::Response& response);
  data::FeaturedChannel::List prv_readChannels(const yul::json::parser::Array& elements) const;
  void prv_addFeaturedPost(const yul::json::parser::Object& post, Latest& latest);
  void prv_publish(const Latest& latest);

  std::optional<yul::io::Clock::time_point> expiry_;  // once a list has been fetched
};

}  // namespace kmx::channels
