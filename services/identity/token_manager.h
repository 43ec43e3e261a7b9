#pragma once

#include <chrono>
#include <functional>
#include <iosfwd>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "services/identity/token.h"

namespace yul::io {
class AsyncLoop;
}

namespace yul::qaid {

// Keeps an identity token for each kind of service, and renews it in time.
class TokenManager {
 public:
  // The token of one scope.
  class Token {
   public:
    using Function = std::function<void()>;
    using Listener = std::list<Function>::iterator;

    Token(TokenManager& manager, const char* name, TokenFetcher fetcher,
          Function onPermanentFailure = {});
    Token(const Token&) = delete;
    Token& operator=(const Token&) = delete;

    // Both are there, or neither.
    const std::optional<std::string>& token() const { return token_; }
    const std::optional<std::string>& secret() const { return secret_; }

    // Asks for a new token, also when there is one: because a server has refused it, or because
    // there is none yet. The function is called after the next success, however long that takes.
    void getToken(Function onToken = {}, bool serverRejected = false);

    // Listeners are called whenever a new token has come.
    Listener addListener(Function listener);
    void removeListener(Listener listener);

    // Forgets the token and, when asked to, the answer of a request that is under way.
    void reset(bool markDiscard);

   private:
    friend std::ostream& operator<<(std::ostream& out, const Token& token);

    void prv_refresh(bool onTimer, bool withCallback, bool serverRejected);
    void prv_receiveToken(Status::type status, const std::optional<std::string>& token,
                          const std::optional<std::string>& secret,
                          std::optional<std::chrono::milliseconds> lifetime);
    void prv_schedule(bool& scheduled, const char* name, std::chrono::milliseconds delay,
                      bool serverRejected = false);

    TokenManager& manager_;
    const char* const name_;
    const TokenFetcher fetcher_;
    const Function onPermanentFailure_;
    bool requestOutstanding_ = false;
    bool discardResult_ = false;
    bool retryTimerScheduled_ = false;
    bool refreshTimerScheduled_ = false;
    std::optional<std::string> token_;
    std::optional<std::string> secret_;
    std::vector<Function> pending_;
    std::list<Function> listeners_;
    Listener nextListener_ = listeners_.end();  // while they are called
  };

  struct Fetchers {
    TokenFetcher kmx;
    TokenFetcher channels = {}, tag = {}, ad = {};  // an empty one means no such token
  };

  // The function is called when the "kmx" token is refused for good.
  TokenManager(bool enabled, io::AsyncLoop& loop, Fetchers fetchers,
               std::function<void()> onPermanentFailure, std::chrono::milliseconds retryInterval);

  void enable();   // and asks for all tokens
  void disable();  // and forgets them

  Token& kmx() { return kmx_; }
  Token* channels() { return channels_ ? &*channels_ : nullptr; }
  Token* tag() { return tag_ ? &*tag_ : nullptr; }
  Token* ad() { return ad_ ? &*ad_ : nullptr; }

 private:
  bool enabled_ = false;
  const std::chrono::milliseconds retryInterval_;
  io::AsyncLoop& loop_;
  Token kmx_;
  std::optional<Token> channels_, tag_, ad_;
};

std::ostream& operator<<(std::ostream& out, const TokenManager::Token& token);

}  // namespace yul::qaid
