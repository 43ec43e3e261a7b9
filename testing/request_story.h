#pragma once

#include <gmock/gmock.h>

#include "testing/story.h"

namespace testing_support {

// A story of one phone without a network, told as a table of requests and all that each one shows.
//
// Ann's contacts are Bob (user 1, contact 1) and Cat (2, 2), in the default category 1. Dan (user
// 3) is a stranger who has invited her.
struct RequestStory : Story {
  // In all JSON, ~ stands for "kmxpim://". A list message is written {"listAdd user":[elements]},
  // with its chunks joined, and with "id" and "cookie" where it has them.
  struct Step {
    std::string request;
    std::string shown = "";  // the inside of an array
    std::string logged = "";
  };

  // With further rows in her database.
  void startAnn(const std::string& rows = "");
  void play(std::initializer_list<Step> steps);
};

}  // namespace testing_support
