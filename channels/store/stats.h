#pragma once

#include <array>

#include "channels/store/record.h"

namespace kmx::channels::data {

// How a channel of the user's did in some time.
struct ChannelStats {
  struct TimeRange {
    YUL_IM_VALUES(std::int32_t, AllTime = 0, LastDay = 1, LastWeek = 2, Last4Weeks = 3,
                  LastMonth = 4);
  };
  struct JoinMethod {
    std::optional<std::uint64_t> percentage, count;
  };
  static constexpr std::size_t joinMethodCount = 12;

  struct Fields {
    // Negative values count as 0; a method that nobody knows is logged and left out.
    Fields& setJoinMethodPercentage(std::string_view method, std::int64_t value);
    Fields& setJoinMethodCount(std::string_view method, std::int64_t value);

    ChannelExternalUri uri = {};
    TimeRange::type timeRange = TimeRange::AllTime;
    std::uint64_t timeUpdated = 0;  // milliseconds since the epoch
    std::optional<std::uint64_t> subscriberCount = {};
    std::optional<std::uint64_t> visitCount = {};
    std::optional<std::uint64_t> postCount = {};
    std::optional<std::uint64_t> commentEngagementPC = {};  // per cent
    std::optional<std::uint64_t> hypeEngagementPC = {};
    std::optional<std::uint64_t> visitEngagementPC = {};
    std::array<JoinMethod, joinMethodCount> joinMethods = {};
  };

  // Stores them, in place of the former ones of that time, if the channel is stored.
  ChannelStats(MasterDb& db, const Fields& fields);
  ChannelStats(MasterDb& db, const ChannelExternalUri& uri, TimeRange::type timeRange);
  void toJson(JsonWriter& element) const;

  Fields fields;
};

std::ostream& operator<<(std::ostream& out, const ChannelStats& stats);

}  // namespace kmx::channels::data
