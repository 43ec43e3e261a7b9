#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>
#include <vector>

#include "services/identity/deferred_function.h"
#include "services/identity/token.h"

namespace kmx::db {
class MasterDb;
}

namespace kmx::core {

// Keeps the profile service's own token, across restarts too. It is got in exchange for an auth
// token, which the user interface has to supply. For platforms without an identity library; where
// there is one, QaidClient gets that token.
class TokenClient {
 public:
  using TokenCallback = yul::qaid::TokenCallback;
  using Fetch = std::function<void(const std::string& authToken, TokenCallback callback)>;
  using Clock = std::chrono::system_clock;

  struct AuthTokenState {
    enum type : std::uint32_t { Ok, Needed, Rejected };
  };

  // The first function is called when the state may have changed. No token is kept longer than
  // maxLifetime. Throws init_error when the stored one can't be read.
  TokenClient(yul::io::AsyncLoop& loop, db::MasterDb& db, std::function<void()> stateChanged,
              Fetch fetch, std::chrono::milliseconds maxLifetime);

  // A yul::qaid::TokenFetcher: always true.
  bool getKmxToken(TokenCallback callback, bool serverRejected);

  void setAuthToken(const std::string& authToken);
  void clearAuthToken(bool serverRejected);
  AuthTokenState::type getAuthTokenState() const;

 private:
  void prv_await(TokenCallback callback);
  void prv_refreshIfNeeded();
  void prv_fetch();
  void prv_onFetched(yul::qaid::Status::type status, const std::optional<std::string>& token,
                     const std::optional<std::string>& secret,
                     std::optional<std::chrono::milliseconds> lifetime);
  void prv_answer(yul::qaid::Status::type status, const std::optional<std::string>& token,
                  const std::optional<std::string>& secret,
                  std::optional<std::chrono::milliseconds> lifetime);
  void prv_store();
  void prv_clearToken();

  yul::io::AsyncLoop& loop_;
  db::MasterDb& db_;
  const std::function<void()> stateChanged_;
  const Fetch fetch_;
  const std::chrono::milliseconds maxLifetime_;
  DeferredFunction notifier_;
  std::string authToken_;
  bool serverRejected_ = false;
  std::vector<TokenCallback> pending_;
  std::string token_;
  std::string secret_;
  Clock::time_point expiry_;
  Clock::time_point bestBefore_;
};

std::ostream& operator<<(std::ostream& out, TokenClient::AuthTokenState::type state);

}  // namespace kmx::core
