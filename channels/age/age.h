#pragma once

#include <chrono>
#include <cstdint>

namespace kmx::channels {

std::chrono::year_month_day today();  // by the handset's clock and time zone

// Whether somebody who was born at a time, in seconds since the epoch, is that old on a day. Who
// was born on the last day of a month has his birthdays on that month's last day. Throws
// std::out_of_range beyond the years 1400 to 9999.
bool hasReachedAge(std::int64_t dateOfBirth, std::uint32_t years, std::chrono::year_month_day day);

}  // namespace kmx::channels
