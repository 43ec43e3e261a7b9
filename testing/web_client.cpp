#include "testing/web_client.h"

#include <thread>

#include "platform/tokens.h"
#include "programs/server/server.h"

namespace testing_support {

using namespace std::chrono_literals;

WebClient::WebClient()
    : tokens(true, loop,
             {.kmx =
                  [this](yul::qaid::TokenCallback callback, bool) {
                    ++tokensAsked;
                    const auto give = [this, callback] {
                      ++tokensGiven;
                      callback(yul::qaid::Status::Ok, "the token",
                               platform::tokens::secretOf("the token", server::identityKey), {});
                    };
                    loop.schedule(give, "token", 0s);
                    return true;
                  }},
             {}, 10min) {}

void WebClient::settle() {
  const auto deadline = std::chrono::steady_clock::now() + server::patience();
  while (!http.isIdle() || tokensGiven < tokensAsked) {
    if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("No end of requests");
    loop.spin();
    std::this_thread::sleep_for(100us);
  }
}

}  // namespace testing_support
