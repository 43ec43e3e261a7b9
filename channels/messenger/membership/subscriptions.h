#pragma once

#include <cstdint>
#include <optional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// Which channels the user reads, and which he may.
class Subscriptions : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  struct Subscription {
    std::string channelId;
    std::int32_t reason;  // how the user came to it
    bool favourite = false;
    std::string source = {};
    std::optional<std::string> cookie = {};
    std::optional<std::uint32_t> minAge = {};
    // Of an ad that led to it.
    std::optional<std::string> trackingUrls = {}, placementId = {}, ad = {};
  };

  // channelUri, reason, [cookie], [minAge], [ad]
  void channelSubscribe(const core::UiRequest& request);
  void channelUnsubscribe(const core::UiRequest& request);  // channelUri, [cookie]

  void subscribe(const Subscription& subscription);
  void autoSubscribe(const std::string& configuration);  // to the service's own channel, once

  // Whether this user may not see a channel.
  bool isRestricted(const std::optional<std::string>& blockedCountries,
                    std::optional<std::uint32_t> minAge) const;
  bool failsMinimumAge(std::optional<std::uint32_t> minAge) const;
  bool unsubscribeIfRestricted(const yul::json::parser::Object& channel);
  void recheckRestricted();
};

}  // namespace kmx::channels
