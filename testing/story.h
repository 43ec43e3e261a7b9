#pragma once

#include <gtest/gtest.h>

#include "testing/world.h"

namespace testing_support {

// A test that is told from outside: by phones that ask, and wait for what they are shown.
struct Story : testing::Test, World {
  // Scripts and interceptors may refer to what goes with the test.
  void TearDown() override { server.behave(); }
};

}  // namespace testing_support
