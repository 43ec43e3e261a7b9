#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "groups/media/calendar/local_time.h"

namespace kgx::calendar::data {

// The built-in time zones by their names, such as "America/New_York", which must match exactly.
// Loading them takes a moment, so the process has one converter; it never changes.
class TimeZoneConverter {
 public:
  using Zone = boost::local_time::time_zone_ptr;

  TimeZoneConverter();

  Zone getTimeZone(const std::string& name) const;  // null for an unknown name
  bool hasTimeZone(const std::string& name) const { return getTimeZone(name) != nullptr; }

  // Timestamps are seconds since 1970. An unknown zone gives not-a-date-time.
  detail::LocalTime toLocalTime(std::uint32_t timestamp, const std::string& zone) const;
  static std::optional<std::uint32_t> toTimestamp(const detail::LocalTime& time);

 private:
  void prv_populateTimeZoneDB();
  void prv_populateTimeZoneAliases();

  std::map<std::string, Zone> zones_;
  std::map<std::string, std::string> aliases_;
};

}  // namespace kgx::calendar::data
