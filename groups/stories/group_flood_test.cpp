#include "testing/group_flood.h"

#include <gtest/gtest.h>

// The benchmark measures larger packets, and plain groups, which do less; here the sanitizers
// multiply the time.
TEST(GroupFlood, KeepsNoPhoneBusy) {
  for (const auto& flood : testing_support::floodGroups(3000, true)) {
    EXPECT_LT(flood.seconds, 10) << flood.kind;
    EXPECT_LT(flood.wait, 30) << flood.kind;  // the machine may be busy
  }
}
