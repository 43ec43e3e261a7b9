#pragma once

#include "ads/engine/engine.h"
#include "runtime/http/headers.h"

namespace kmxads::ads {

// What advertising asks of the channels service. A request returns whether it was sent; without a
// token it isn't, and one is asked for.
class ChannelsClient : public yul::Concern<Ads> {
 public:
  using Concern::Concern;

  static constexpr auto name = "kmxads::ads::ChannelsClient";

  // Of a sponsor's channel.
  struct Details {
    ProcessStatus::type result;
    std::uint32_t httpStatus;
    OptionalText displayName = {}, avatarUrl = {};
  };
  bool requestChannelDetails(const std::string& channelId,
                             std::function<void(const Details&)> completion);

  bool requestConfiguration();
  void handleConfiguration(const yul::http::Response& response);  // applies its answer

 private:
  struct Request {
    std::function<void(const yul::http::Response&)> completion;
    std::string url;
    yul::http::Headers headers = {};
  };

  bool prv_send(const Request& request);
  bool prv_sendRequest(const Request& request, bool retryAllowed);
  void prv_handleResponse(const Request& request, bool retryAllowed, bool hasNewToken,
                          const yul::http::Response& response);

  void prv_updatePlatformSettings(const JsonReader& document);
  void prv_updateChannelSettings(const JsonReader& document);
};

}  // namespace kmxads::ads
