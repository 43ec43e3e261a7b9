/*
 * Simulates days of waiting with a full disk and counts how often HeldMessages wakes the device.
 * The loop reports its next timeout to the test, which moves a faked clock past it and spins the
 * loop, so a day passes at once. A symbolic link stands for the disk and is switched from a place
 * without room to one with room.
 */
#include "ports/relay/held_messages.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include "runtime/db/errors.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;

// The clocks of a device that sleeps between the calls of its timers.
static std::chrono::milliseconds slept;

// Takes the place of the C library's function in this program, and asks the kernel directly so as
// not to call itself.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
  const auto result = ::syscall(SYS_clock_gettime, clock, time);
  time->tv_sec += slept.count() / 1000;
  return static_cast<int>(result);
}

TEST(HeldMessages, LetThePhoneSleepWhileTheDiskIsFull) {
  namespace fs = std::filesystem;
  yul::log::setThreshold(2);
  const testing_support::TempDir folder;
  const fs::path disk = folder / "disk";
  fs::create_symlink("/proc", disk);  // has no room

  int timeout = -1, taken = 0;
  bool isFull = true;
  yul::io::AsyncLoop loop([&](int milliseconds) { timeout = milliseconds; });
  yul::hvx::HeldMessages held(loop, disk, [&](auto&, auto&) {
    ++taken;
    // The error is only built, not thrown: the consumer still answers Delivered, as when something
    // beside the message failed.
    if (isFull) yul::db::db_error("No room", SQLITE_FULL);
    return yul::hvx::DeliveryResult::Delivered;
  });
  const auto wakesInADay = [&] {
    int wakes = 0;
    for (const auto end = slept + 24h; timeout >= 0 && slept < end; ++wakes) {
      // The extra second makes up for the fraction that the faked clock cuts off.
      slept += std::chrono::milliseconds(timeout) + 1s;
      loop.spin();
    }
    return wakes;
  };

  held.receive({{"2b000002", ""}, 1, "hello", 0}, "YUL_IM");
  // Without room the pause grows to one minute at most: 1440 wakes a day, and a few more for the
  // short pauses at first.
  EXPECT_LT(wakesInADay(), 24 * 60 + 10);
  EXPECT_EQ(taken, 1) << "it may have answered its peer";
  isFull = false;
  // The consumer isn't asked, though it would succeed now: the same sender has a message waiting
  // and there is no room.
  held.receive({{"2b000002", ""}, 2, "needs the first", 0}, "YUL_IM");
  isFull = true;

  fs::remove(disk);
  fs::create_symlink(folder.path(), disk);  // has room, but not enough
  // With room the pause may grow to ten minutes, hence 144 wakes a day and some slack.
  EXPECT_LT(wakesInADay(), 24 * 6 + 10);
  isFull = false;
  taken = 0;
  wakesInADay();
  EXPECT_EQ(taken, 2);
  EXPECT_EQ(timeout, -1) << "nothing waits any more";
}
