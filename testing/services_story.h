#pragma once

#include "testing/story.h"

namespace testing_support {

// A pass in which the profile service can be asked: the first may run before the token has come.
inline void passWithToken(Phone& phone) {
  phone.awaitLog("Token[kmx]: Refreshed");
  phone.pass();
}

}  // namespace testing_support
