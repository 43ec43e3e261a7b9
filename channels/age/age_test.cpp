/*
 * Checks hasReachedAge() with a birth date in seconds since 1970: true on the expected birthday,
 * false the day before.
 */
#include "channels/age/age.h"

#include <gtest/gtest.h>

namespace kmx::channels {
namespace {

using namespace std::chrono;

TEST(Age, IsReachedOnTheBirthday) {
  // The last day of February stays the last: from 29 February 2000, 18 years lead to 28 February
  // 2018, and from 28 February 2001, 3 years lead to 29 February 2004.
  const struct {
    year_month_day born;
    std::uint32_t years;
    year_month_day birthday;
  } cases[] = {{2000y / 6 / 15, 18, 2018y / 6 / 15},
               {2000y / 2 / 29, 18, 2018y / 2 / 28},
               {2001y / 2 / 28, 3, 2004y / 2 / 29},
               {2000y / 2 / 28, 4, 2004y / 2 / 28},
               {1969y / 12 / 31, 0, 1969y / 12 / 31}};
  for (const auto& [born, years, birthday] : cases) {
    const auto time = sys_seconds(sys_days(born)).time_since_epoch().count();
    EXPECT_TRUE(hasReachedAge(time, years, birthday)) << time;
    EXPECT_FALSE(hasReachedAge(time, years, sys_days(birthday) - days(1))) << time;
  }
  // Years or seconds beyond the calendar must throw, not wrap round.
  EXPECT_THROW(hasReachedAge(0, 0xffffffff, today()), std::out_of_range);
  EXPECT_THROW(hasReachedAge(INT64_MIN, 1, today()), std::out_of_range);
}

}  // namespace
}  // namespace kmx::channels
