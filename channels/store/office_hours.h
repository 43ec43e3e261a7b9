#pragma once

#include <chrono>

#include "channels/store/record.h"

namespace kmx::channels::data {

// When a channel's owner is there to chat: hours of a week in one time zone.
struct ChannelOfficeHours {
  struct Interval {
    // The times are HH:MM, and day 0 is Sunday. Throws invalid_remote_data.
    Interval(unsigned day, const std::string& start, const std::string& end, bool enabled);
    Interval(unsigned day, std::chrono::seconds start, std::chrono::seconds end, bool enabled)
        : day(day), start(start), end(end), enabled(enabled) {}

    unsigned day;
    std::chrono::seconds start;  // of the day
    std::chrono::seconds end;    // of the same day; not a part of the interval
    bool enabled;
  };

  struct Fields {
    std::string channelExternalId = {};
    Change<std::string> timezone = {};
    std::optional<std::vector<Interval>> intervals = {};  // in place of all that are stored
  };

  ChannelOfficeHours() = default;
  explicit ChannelOfficeHours(const Fields& fields);  // not stored
  // The stored intervals. The time zone is a column of the channel's data.
  ChannelOfficeHours(MasterDb& db, std::int64_t channelDataId, std::optional<std::string> timezone);

  static bool update(MasterDb& db, const Fields& fields);

  // Whether the channel is open at a moment of the week, without one now. Always, as long as it has
  // no intervals or no time zone.
  static bool isInOfficeHours(MasterDb& db, std::int64_t channelDataId,
                              std::optional<std::uint32_t> secondsSinceSunday = std::nullopt);

  static std::string formatTime(std::chrono::seconds time);  // HH:MM

  std::optional<std::int64_t> channelDataId;  // of stored ones
  std::optional<std::string> timezone;
  std::vector<Interval> intervals;
};

}  // namespace kmx::channels::data
