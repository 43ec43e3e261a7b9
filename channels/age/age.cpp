/*
 * Works on calendar dates, not on elapsed seconds: the date of birth is cut to whole days, moved
 * on by the years, and compared with the given day.
 */
#include "channels/age/age.h"

#include <ctime>
#include <stdexcept>

#include "runtime/io/clock.h"

namespace kmx::channels {

using namespace std::chrono;

year_month_day today() {
  const std::time_t now = std::chrono::floor<seconds>(yul::io::WallClock::now()).count();
  std::tm local{};
  localtime_r(&now, &local);
  return year(local.tm_year + 1900) / (local.tm_mon + 1) / local.tm_mday;
}

bool hasReachedAge(std::int64_t dateOfBirth, std::uint32_t years, year_month_day day) {
  constexpr sys_days first = 1400y / 1 / 1, last = 9999y / 12 / 31;
  constexpr char outOfRange[] = "Year is out of valid range: 1400..9999";
  const std::int64_t sinceEpoch = dateOfBirth / 86400;
  if (sinceEpoch < first.time_since_epoch().count() ||
      sinceEpoch > last.time_since_epoch().count()) {
    throw std::out_of_range(outOfRange);
  }
  const year_month_day birth{sys_days(days(sinceEpoch))};
  // Adding in 64 bits keeps a huge number of years from wrapping round and passing this check.
  if (int(birth.year()) + std::int64_t{years} > 9999) throw std::out_of_range(outOfRange);

  const year_month month = year(int(birth.year()) + int(years)) / birth.month();
  // Somebody born on 29 February 2008 turns 13 on 28 February 2021; born on 28 February 2007, on
  // 29 February 2020.
  const bool onLastDay = birth.day() == (birth.year() / birth.month() / std::chrono::last).day();
  return day >= (onLastDay ? year_month_day(month / std::chrono::last) : month / birth.day());
}

}  // namespace kmx::channels
