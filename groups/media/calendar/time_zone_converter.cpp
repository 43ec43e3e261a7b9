/*
 * Looks up time zones by name and converts between timestamps and local times. The constructor
 * fills two maps, from names to zones and from aliases to names, and the lookups afterwards only
 * read them. Both conversions count from the same epoch, and a local time that doesn't fit a
 * timestamp gives nothing.
 */
#include "groups/media/calendar/time_zone_converter.h"

#include <boost/make_shared.hpp>
#include <limits>

#include "groups/media/calendar/built_in_zones.h"
#include "runtime/log/log.h"

namespace kgx::calendar::data {
namespace {

namespace posix_time = boost::posix_time;

constexpr char kName[] = "KGX::calendar::data::TimeZoneConverter";
constexpr std::int64_t kMicroseconds = 1'000'000;

const posix_time::ptime& epoch() {
  static const posix_time::ptime time(boost::gregorian::date(1970, 1, 1));
  return time;
}

}  // namespace

TimeZoneConverter::TimeZoneConverter() {
  prv_populateTimeZoneDB();
  prv_populateTimeZoneAliases();
}

void TimeZoneConverter::prv_populateTimeZoneDB() {
  for (const auto& [rules, names] : builtInZones()) {
    // All names of one entry share this zone object.
    const auto zone = boost::make_shared<boost::local_time::posix_time_zone>(rules);
    for (const char* name : names) {
      YUL_LOG(8) << kName << "::parseTimeZoneString Adding timezone \"" << name << '"';
      zones_[name] = zone;
    }
  }
  YUL_LOG(5) << kName << "::populateTimeZoneDB: List size=" << zones_.size();
}

void TimeZoneConverter::prv_populateTimeZoneAliases() {
  for (const auto& [zone, names] : builtInAliases()) {
    for (const char* name : names) aliases_[name] = zone;
  }
}

TimeZoneConverter::Zone TimeZoneConverter::getTimeZone(const std::string& name) const {
  // An alias is followed just once, so it has to lead to a name in zones_, not to another alias.
  const auto alias = aliases_.find(name);
  const auto zone = zones_.find(alias == aliases_.end() ? name : alias->second);
  return zone == zones_.end() ? nullptr : zone->second;
}

detail::LocalTime TimeZoneConverter::toLocalTime(std::uint32_t timestamp,
                                                 const std::string& zone) const {
  const Zone found = getTimeZone(zone);
  if (!found) return detail::LocalTime(boost::date_time::not_a_date_time);
  // The factor has 64 bits, so even 4294967295 seconds become microseconds without overflow.
  return {epoch() + posix_time::microseconds(timestamp * kMicroseconds), found};
}

std::optional<std::uint32_t> TimeZoneConverter::toTimestamp(const detail::LocalTime& time) {
  // Special values such as not-a-date-time have no count of seconds, so they are sorted out before
  // the subtraction.
  if (time.is_special() || time.utc_time() < epoch()) return std::nullopt;
  // The division drops fractions of a second.
  const std::int64_t seconds = (time.utc_time() - epoch()).total_microseconds() / kMicroseconds;
  if (seconds > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
  return static_cast<std::uint32_t>(seconds);
}

}  // namespace kgx::calendar::data
