#pragma once

#include <deque>
#include <functional>
#include <map>
#include <string>

#include "runtime/io/descriptor.h"
#include "runtime/io/event.h"
#include "services/identity/token.h"

struct ids_provider;
struct ids_token_param_s;

namespace yul::io {
class AsyncLoop;
}

namespace kmx::marlow {

// Gets identity tokens from the platform's library, which answers on threads of its own; the
// callbacks run on the loop's. One at a time in a process.
class QaidClient {
 public:
  using TokenCallback = yul::qaid::TokenCallback;

  using LibraryTokenCallback = void(unsigned id, const char* token, int count,
                                    const ids_token_param_s* parameters, void* user);
  using LibraryFailureCallback = void(unsigned id, int result, const char* message, void* user);
  // As ids_get_token.
  using GetToken =
      std::function<int(ids_provider* provider, const char* providerName, const char* scope,
                        LibraryTokenCallback*, LibraryFailureCallback*, void* user, unsigned* id)>;

  QaidClient(yul::io::AsyncLoop& loop, GetToken getToken);  // throws kmx::core::init_error
  ~QaidClient();                                            // without calling those that still wait
  QaidClient(const QaidClient&) = delete;
  QaidClient& operator=(const QaidClient&) = delete;

  // Ask for a token that one service accepts. False: there will be no answer.
  bool requestKmxToken(TokenCallback callback);
  bool requestChannelsToken(TokenCallback callback);
  bool requestTagToken(TokenCallback callback);
  bool requestAdToken(TokenCallback callback);
  bool requestZdrsToken(TokenCallback callback);

 private:
  struct Pipe {
    Pipe();
    yul::io::SocketDescriptor readEnd, writeEnd;
  };
  struct Result {
    std::uint32_t requestId;
    std::int32_t code;  // 0 for success, -1 for a failure that was found here
    std::string text;   // the token, or what went wrong
    std::string secret = {};
    std::optional<std::chrono::milliseconds> expiresIn = {};
  };

  static LibraryTokenCallback prv_onToken;
  static LibraryFailureCallback prv_onFailure;

  bool prv_requestToken(const char* scope, TokenCallback callback);
  void prv_post(Result result);
  void prv_onReadable(yul::io::Event::type events);
  void prv_failAll();
  void prv_deliver();

  yul::io::AsyncLoop& loop_;
  const GetToken getToken_;
  Pipe pipe_;
  std::deque<Result> results_;
  std::map<std::uint32_t, TokenCallback> callbacks_;  // by request id
};

}  // namespace kmx::marlow
