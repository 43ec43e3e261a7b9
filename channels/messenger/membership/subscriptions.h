#pragma once

#include <optional>
#include <set>

#include "channels/client/channels_client.h"
#include "channels/messenger/channel_messenger.h"
#include "ports/ui/message_sender.h"

namespace kmx::channels {

// Which channels the user reads. Nothing is stored before the service has agreed.
class Subscriptions : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  struct Subscription {
    std::string channelId;
    data::ChannelJoinReason::type reason;
    bool favourite = false;
    std::optional<kmxds::SendArgs> client = {};  // none: nobody hears of a failure
    std::optional<std::uint32_t> minAge = {};    // counts for a channel without a record
    // Of an ad that led to it.
    std::optional<std::string> trackingUrls = {}, placementId = {}, ad = {};
  };

  // channelUri, reason, [cookie], [minAge], [ad]
  void channelSubscribe(const core::UiRequest& request);
  void channelUnsubscribe(const core::UiRequest& request);  // channelUri, [cookie]

  void subscribe(const Subscription& subscription);
  void autoSubscribe(const std::string& configuration);      // to the service's own channel, once
  void unsubscribeRestricted(const std::string& channelId);  // as soon as no other change is out

  // One change of a subscription is under way at a time: send none while another is.
  bool isChangePending() const { return channelListChangePending_; }
  bool sendFavourite(const std::string& channelId, bool favourite,
                     ChannelsClient::Completion completion);

 private:
  using Client = std::optional<kmxds::SendArgs>;

  bool prv_sendChange(yul::http::Method::type method, const std::string& channelId,
                      std::string body, ChannelsClient::Completion completion);
  std::optional<std::uint32_t> prv_minAgeOf(const Subscription& subscription) const;
  void prv_onSubscribeResponse(const Subscription& subscription,
                               const yul::http::Response& response);
  void prv_recordSubscription(const Subscription& subscription, const std::string& entity);
  void prv_unsubscribe(const Client& client, const std::string& channelId, bool restricted);
  void prv_onUnsubscribeResponse(const Client& client, const std::string& channelId,
                                 bool restricted, const yul::http::Response& response);
  void prv_unsubscribeNextRestricted();
  void prv_sendSubscribeError(const Subscription& subscription, const char* error);
  void prv_sendUnsubscribeError(const Client& client, const std::string& channelId,
                                const char* error);

  bool channelListChangePending_ = false;
  std::set<std::string> restricted_;  // wait for their turn
};

}  // namespace kmx::channels
