#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "protocol/uri.h"
#include "runtime/http/request_options.h"
#include "services/identity/token_manager.h"

namespace yul::http {
class Multi;
struct Response;
class Share;
}  // namespace yul::http
namespace kmx::data {
class Profile;
}
namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::channels {

// The client of the channels service. Paths begin with its URL prefix, which the service may move.
class ChannelsClient {
 public:
  struct Neighbours {
    db::MasterDb& db;
    kmx::data::Profile& profile;
    yul::http::Multi& http;
    kmxds::MessageSender& ui;
    yul::qaid::TokenManager::Token* token;  // "channels"; null where there is none
  };
  struct Options {
    std::string urlPrefix;
    std::chrono::milliseconds responseTimeout;
    std::uint32_t maxResponseSize;  // bytes
    bool verifyCertificate;
    std::string carrier;
    std::string country;      // of the SIM card
    std::string oobeCountry;  // where the handset was set up
    std::string userName = "Device-Marlow";
    std::chrono::milliseconds minUrlPrefixExpiryTime;
  };
  struct Request {
    std::string url;
    yul::http::Method::type method;
    std::string body = {};  // JSON
    std::function<void(yul::http::Response&)> onResponse;
  };
  using ChannelUri = protocol::ChannelExternalUri;

  ChannelsClient(Neighbours neighbours, Options options);
  ChannelsClient(const ChannelsClient&) = delete;
  ChannelsClient& operator=(const ChannelsClient&) = delete;

  // False: there is no token yet, or no network; the function won't be called.
  bool send(Request request);

  const std::string& urlPrefix() const;  // ends in "/"
  void appendChannelPath(std::string& url, const std::string& channelId) const;
  void appendChannelStatsPath(std::string& url, const std::string& channelId) const;
  void appendChannelOwnersPath(std::string& url, bool asserted = true) const;
  void appendFeedsPath(std::string& url, const std::string& channelId,
                       const std::optional<std::string>& postId = {}) const;
  void appendPostCommentsPath(std::string& url, const std::string& channelId,
                              const std::string& postId) const;

  void requestCategories();
  void requestChannelStats(
      std::function<void(const std::string& entity, const std::string& channelId)> onNotFound,
      const ChannelUri& channel, std::int32_t timeRange);

  void setLocale(const std::string& locale);
  void setOobeCountry(const std::string& country);
  const std::string& country() const { return options_.country; }
  const std::string& oobeCountry() const { return options_.oobeCountry; }
  const std::string& carrier() const { return options_.carrier; }
  void refreshDeviceDescriptor();  // the profile has changed

 private:
  const Neighbours core_;
  Options options_;
  std::string urlPrefix_;
};

}  // namespace kmx::channels
