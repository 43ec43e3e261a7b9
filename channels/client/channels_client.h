#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "channels/store/stats.h"
#include "protocol/uri.h"
#include "runtime/http/request_options.h"
#include "runtime/io/clock.h"
#include "services/identity/token_manager.h"

namespace yul::http {
class Multi;
struct Response;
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
  static constexpr char className[] = "kmx::channels::ChannelsClient";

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
  using Completion = std::function<void(const yul::http::Response&)>;
  struct Request {
    yul::http::Method::type method;
    std::string url;
    std::string body = {};  // JSON
    Completion completion;
  };
  using ChannelUri = protocol::ChannelExternalUri;

  ChannelsClient(Neighbours neighbours, Options options);
  ChannelsClient(const ChannelsClient&) = delete;
  ChannelsClient& operator=(const ChannelsClient&) = delete;

  // True: the completion will be called, once. False: there is no token yet, or no network, and the
  // request is forgotten.
  bool send(Request request);
  bool get(std::string url, Completion completion);
  // Of edits of one thing the last must win: each waits for the answer to those before it, for a
  // while.
  bool put(std::string url, std::string body, Completion completion);
  bool post(std::string url, std::string body, Completion completion);

  // Whole URLs, of external ids.
  const std::string& urlPrefix() const { return urlPrefix_; }  // ends in "/"
  std::string channelPath(const std::string& channelId) const;
  std::string channelDetailsPath(const std::string& channelId) const;  // with its statistics
  std::string channelOwnersPath(bool asserted = true) const;           // asserted: the user himself
  // Of all posts or of one; ends in "/".
  std::string feedPath(const std::string& channelId,
                       const std::optional<std::string>& postId = {}) const;
  // Of all comments on a post, or of one.
  std::string postCommentsPath(const std::string& channelId, const std::string& postId,
                               const std::optional<std::string>& commentId = {}) const;

  // These two store what they get, and show it.
  void requestCategories();
  void requestChannelStats(std::function<void(const std::string& entity)> onNotFound,
                           const ChannelUri& channel, data::ChannelStats::TimeRange::type range);

  void setLocale(const std::string& locale);
  bool setOobeCountry(const std::string& country);  // whether it is a new one
  const std::string& oobeCountry() const { return options_.oobeCountry; }
  std::string buildDeviceDescriptor() const;  // what the channels and the tag service are both told
  void refreshDeviceDescriptor();             // the profile has changed

 private:
  using Clock = yul::io::Clock;

  struct Edit {
    std::string body;
    Completion completion;
    Clock::time_point since = Clock::now();
  };

  bool prv_send(const Request& request, bool mayRetry);
  bool prv_sendEdit(const std::string& url, const Edit& edit);
  void prv_sendNextEdit(const std::string& url);
  void prv_trackUrlPrefix(const std::string& url, const yul::http::Response& response);
  void prv_resetUrlPrefix(bool force);
  void prv_onChannelStats(const ChannelUri& channel, data::ChannelStats::TimeRange::type range,
                          const std::string& entity);
  void prv_onCategories(const std::string& locale, const yul::http::Response& response);
  void prv_sendCategories();

  const Neighbours core_;
  Options options_;
  std::string urlPrefix_;  // with the host that the service has moved us to, until the expiry
  Clock::time_point urlPrefixExpiry_;
  std::map<std::string, std::deque<Edit>> edits_;  // by URL, those that wait; one is under way
  std::string deviceDescriptor_;
  std::uint32_t categoryVersion_ = 0;
  const std::shared_ptr<void> cookies_;
};

}  // namespace kmx::channels
