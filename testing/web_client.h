#pragma once

#include <functional>

#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "runtime/io/async_loop.h"
#include "services/identity/token_manager.h"

namespace testing_support {

// What clients of web services stand on, in the test's own process. The development server accepts
// its token.
struct WebClient {
  WebClient();

  void settle();  // runs the loop until no request and no token is under way

  yul::io::AsyncLoop loop;
  yul::http::Curl curl;
  yul::http::Multi http{curl, loop, {}};
  int tokensAsked = 0, tokensGiven = 0;
  yul::qaid::TokenManager tokens;
};

}  // namespace testing_support
