/*
 * Checks how the network's time follows a series of relay messages, and what is left of it
 * afterwards. One clock takes all the messages in order; then a second one starts from the same
 * file. The results are read from WallClock, which both set, and not from the clocks.
 */
#include "ports/relay/relay_clock.h"

#include <gtest/gtest.h>

#include <ctime>

#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using std::chrono::days;
using yul::hvx::RelayClock;
using yul::io::WallClock;

// Whole days that a time is ahead of this machine's clock.
static std::int64_t daysAhead(WallClock::Time time) {
  // Rounded to the nearest day, so the seconds that pass between two readings don't count.
  return round<days>(time - std::chrono::seconds(std::time(nullptr))).count();
}

TEST(RelayClock, BoundsTheTimeOfDay) {
  const testing_support::TempDir folder;
  const auto now = static_cast<std::uint32_t>(std::time(nullptr));
  constexpr std::uint32_t day = 86400, year = 365 * day;
  struct Case {
    std::uint32_t timestamp;
    int times;
    bool jumps;
    int ahead, certain;  // afterwards
  };
  {
    RelayClock clock(folder / "clock");
    // Each row builds on those before it. After two messages of now + year, 18 of now leave both
    // among the last twenty; the nineteenth pushes the older out, and the one left isn't believed.
    for (const auto& [timestamp, times, jumps, ahead, certain] : {
             Case{0, 1, false, 0, 0},
             Case{4102444800, 1, false, 0, 0},  // the year 2100
             Case{now - 9 * day, 1, true, 0, -8},
             Case{now, 1, true, 0, 0},
             Case{now - 9 * day, 19, false, 0, 0},  // they waited at the relay
             Case{now, 2, false, 0, 0},
             Case{now + year, 1, false, 0, 0},
             Case{now + year, 1, true, 365, 365},
             Case{now, 18, false, 365, 365},
             Case{now, 1, true, 0, 0},
         }) {
      bool jumped = false;
      // With |= onMessage is called every time; || would stop calling it after the first jump.
      for (int i = 0; i < times; ++i) jumped |= clock.onMessage(timestamp);
      EXPECT_EQ(jumped, jumps) << timestamp;
      EXPECT_EQ(daysAhead(WallClock::now()), ahead) << timestamp;
      EXPECT_EQ(daysAhead(WallClock::certain()), certain) << timestamp;
    }
  }
  // The first clock has gone out of scope, and the network's time with it.
  EXPECT_FALSE(WallClock::network());
  // It gets no message, so its time can only come from the file.
  const RelayClock next(folder / "clock");
  EXPECT_EQ(daysAhead(WallClock::network().value()), 0);
}
