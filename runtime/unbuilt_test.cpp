#include "runtime/unbuilt.h"

#include <gtest/gtest.h>

TEST(Unbuilt, NamesTheFunction) {
  try {
    yul::unbuilt("kmx::core::Example::run");
    FAIL();
  } catch (const yul::unbuilt_error& error) {
    EXPECT_STREQ(error.what(), "not built yet: kmx::core::Example::run");
  }
}
