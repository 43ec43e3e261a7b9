#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace yul::http {
struct Response;
}
namespace kmx::channels::data {
class Channel;
}

namespace kmx::channels {

// The service's answers say when a channel is gone; then it goes here too.
class ChannelRemoval : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  bool removeLocalChannel(data::Channel& channel, const kmx::kmxds::SendArgs& args,
                          bool restricted);
  // Whether a 404 means that.
  bool handleChannelNotFound(const std::string& entity, const std::string& channelId,
                             const std::optional<std::string>& cookie);

  // True for success; else a code for the user interface.
  bool check(const std::string& channelId, const yul::http::Response& response,
             std::string* failureCode = nullptr);
};

}  // namespace kmx::channels
