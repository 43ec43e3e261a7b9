#pragma once

#include <array>
#include <iosfwd>

#include "ads/data/ad.h"

namespace kmxads::data {

// Requests that the user interface makes are paced in five lanes, each by itself.
struct Lane {
  enum type : std::size_t { Post, PostPrefetch, ChatList, ChatListPrefetch, InChat, count };
  static std::optional<type> of(Ad::KmxdsType::type kind, bool prefetch);  // none: invitations
};

// Why a lane backs off.
struct Setback {
  enum type : std::size_t { LastFailure, NotFound, count };
};

template <template <class> class Member>
struct SettingsColumns {
  using Count = std::uint32_t;
  using Time = std::int64_t;  // 0: never

  Member<bool> isEnabled{};

  // Where and when the user interface shows ads.
  Member<Duration> viewThreshold{};
  Member<Count> postFrequency{};
  Member<bool> enablePostAdPrefetch{};
  Member<bool> scrollEnabled{};
  Member<Count> scrollBatchSize{};
  Member<Count> scrollFrequency{};
  Member<Count> scrollOpenSpaceFetchThreshold{};
  Member<Count> scrollUnrenderedFetchThreshold{};
  Member<bool> featuredChannelsFeedEnabled{};
  Member<Count> featuredChannelsFeedIndex{};
  Member<Duration> featuredChannelsFeedHighActivityTimeFreq{};
  Member<Count> featuredChannelsFeedHighActivityFreq{};
  Member<Duration> featuredChannelsFeedLowActivityTimeFreq{};
  Member<bool> enableChatListAds{};
  Member<OptionalText> uiSettings{};       // JSON
  Member<OptionalText> channelSettings{};  // JSON

  Member<bool> enableInChatAds{};
  Member<Duration> inChatAdRetrievalPeriod{};
  Member<Count> maxInChatAdsPerRetrievalPeriod{};
  Member<Duration> inChatAdFreq{};
  Member<Duration> maxInChatAdRenderTime{};
  Member<Time> inChatAdRetrievalPeriodStartTime{};
  Member<Count> inChatAdCount{};

  Member<Duration> invitesRequestSuccessDelay{};
  Member<Duration> invitesRequestFailureDelay{};
  Member<Count> invitesMaxCountPerRetrievalPeriod{};
  Member<Duration> invitesRetrievalPeriodDuration{};
  Member<Time> inviteRequestTime{};
  Member<Time> invitesRetrievalPeriodStartTime{};
  Member<Count> invitesRetrievedCount{};

  Member<Duration> configRequestDelay{};
  Member<std::string> configLastModified{};
  Member<Time> configRequestTime{};

  Member<Duration> minPostAdFetchTimeSinceLastRender{};
  Member<Time> lastPostAdRenderTime{};
  Member<Duration> postAdCacheExpiryBuffer{};
  Member<Duration> maxPostAdRenderTime{};

  struct Backoff {
    Member<Duration> delay{};  // drawn last
    Member<Count> row{};       // that it was drawn from
  };
  struct Pace {
    Member<Time> nextRequestTime{};
    std::array<Backoff, Setback::count> backoff{};
  };
  std::array<Pace, Lane::count> lanes{};
  // As checkBackoffTable takes them. In-chat ads go by those of posts.
  std::array<Member<std::string>, Setback::count> postBackoffTables{}, chatListBackoffTables{};

  // What the user interface has said of the device.
  Member<OptionalText> currentCarrier{}, currentCountry{}, homeCarrier{}, homeCountry{};
  Member<std::optional<Count>> currentMcc{}, currentMnc{}, homeMcc{}, homeMnc{};
  Member<OptionalText> gsmCellId{}, browserUserAgent{};
  Member<OptionalText> windowsId{}, androidId{}, androidAdvertisingId{}, iosAdvertisingId{};
  Member<std::optional<bool>> limitAdTracking{};
};

namespace detail {
template <class T>
using Plain = T;
}

// All that steers the engine, and its schedules. Read it as settings->postFrequency.
class Settings {
 public:
  using Values = SettingsColumns<detail::Plain>;
  using Fields = SettingsColumns<std::optional>;  // a member that isn't set stays as it is

  explicit Settings(AdsDb& db);
  Settings(const Settings&) = delete;
  Settings& operator=(const Settings&) = delete;

  const Values* operator->() const { return &values_; }

  // Stores the fields, then takes them over. Frequencies of 0 are left out. Throws db_error.
  void update(Fields fields);
  // These values hold for the rest of the run, whatever is stored.
  void applyOverrides(const Fields& overrides);

  bool isEnabledGlobal() const { return values_.isEnabled && !protectionEnabled; }

  bool protectionEnabled = false;  // of the account; never stored

 private:
  AdsDb& db_;
  Values values_;
  Fields overrides_;
};

std::ostream& operator<<(std::ostream& out, const Settings& settings);

}  // namespace kmxads::data
