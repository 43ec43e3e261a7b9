#include "services/identity/token_client.h"

#include <algorithm>
#include <utility>

#include "ports/device/init_error.h"
#include "runtime/db/errors.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/names.h"
#include "runtime/os/text.h"
#include "store/query.h"

namespace kmx::core {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using yul::os::durationText;
using yul::qaid::Status;

constexpr char logName[] = "kmx::core::TokenClient";

std::chrono::nanoseconds until(TokenClient::Clock::time_point time) {
  return std::max<std::chrono::nanoseconds>(time - TokenClient::Clock::now(), 0ns);
}

std::int64_t toMilliseconds(TokenClient::Clock::time_point time) {
  return std::chrono::duration_cast<milliseconds>(time.time_since_epoch()).count();
}

const char* text(bool value) { return value ? "true" : "false"; }

}  // namespace

TokenClient::TokenClient(yul::io::AsyncLoop& loop, db::MasterDb& db,
                         std::function<void()> stateChanged, Fetch fetch, milliseconds maxLifetime)
    : loop_(loop),
      db_(db),
      stateChanged_(std::move(stateChanged)),
      fetch_(std::move(fetch)),
      maxLifetime_(maxLifetime),
      notifier_(loop, {0s, 5s, 30s, 300s}, stateChanged_, "sendAuthTokenState") {
  try {
    db::Query row(db_, "select Token, Secret, Expiry, BestBefore from KmxToken");
    std::int64_t expiry = 0, bestBefore = 0;
    if (row.next()) row >> token_ >> secret_ >> expiry >> bestBefore;
    expiry_ = Clock::time_point(milliseconds(expiry));
    bestBefore_ = Clock::time_point(milliseconds(bestBefore));
  } catch (const yul::db::db_error& error) {
    throw init_error(std::string("Failed to load KMX token; ") + error.what());
  }
  if (token_.empty()) {
    YUL_LOG(5) << logName << ": Constructed with no KMX token set";
  } else {
    YUL_LOG(5) << logName << ": Constructed with a KMX token that expires in "
               << durationText(until(expiry_)) << " with a best before of "
               << durationText(until(bestBefore_));
  }
}

bool TokenClient::getKmxToken(TokenCallback callback, bool serverRejected) {
  YUL_LOG(6) << logName
             << ": getKmxToken: m_token=*sensitive* now=" << Clock::now().time_since_epoch().count()
             << " m_expiry=" << expiry_.time_since_epoch().count();
  const bool held = !token_.empty();
  const auto expiresIn = held ? until(expiry_) : 0ns;
  const auto bestBeforeIn = held ? until(bestBefore_) : 0ns;
  YUL_LOG(5) << logName << ": KMX Token requested. serverRejected=" << text(serverRejected)
             << " authToken=" << text(!authToken_.empty()) << " kmxToken=" << text(held)
             << " expires in " << durationText(expiresIn) << " bestBefore in "
             << durationText(bestBeforeIn);
  if (held && (serverRejected || expiresIn == 0ns)) {
    YUL_LOG(6) << logName
               << (serverRejected ? ": Clearing server rejected KMX token"
                                  : ": Clearing expired KMX token");
    prv_clearToken();
  }
  if (token_.empty()) {
    prv_await(std::move(callback));
    return true;
  }
  YUL_LOG(6) << logName << ": Returning KMX token expiring in " << durationText(bestBeforeIn);
  loop_.schedule(
      [this, callback = std::move(callback),
       lifetime = std::chrono::duration_cast<milliseconds>(bestBeforeIn)] {
        if (token_.empty()) return prv_await(callback);  // it was refused in the meantime
        yul::guarded(logName, [&] { callback(Status::Ok, token_, secret_, lifetime); });
      },
      "Token response", 0ns);
  prv_refreshIfNeeded();
  return true;
}

void TokenClient::setAuthToken(const std::string& authToken) {
  YUL_LOG(6) << logName << ": Setting authToken=*sensitive*";
  const auto before = getAuthTokenState();
  authToken_ = authToken;
  serverRejected_ = false;
  if (getAuthTokenState() != before) stateChanged_();
  prv_refreshIfNeeded();
}

void TokenClient::clearAuthToken(bool serverRejected) {
  YUL_LOG(5) << logName << ": Clearing authToken[serverRejected=" << text(serverRejected) << ']';
  const auto before = getAuthTokenState();
  authToken_.clear();
  serverRejected_ = serverRejected;
  if (getAuthTokenState() != before) notifier_.call();
}

TokenClient::AuthTokenState::type TokenClient::getAuthTokenState() const {
  if (serverRejected_) return AuthTokenState::Rejected;
  if (!authToken_.empty()) return AuthTokenState::Ok;
  return token_.empty() || Clock::now() >= bestBefore_ ? AuthTokenState::Needed
                                                       : AuthTokenState::Ok;
}

void TokenClient::prv_await(TokenCallback callback) {
  YUL_LOG(6) << logName << ": Recording callback";
  pending_.push_back(std::move(callback));
  prv_fetch();
}

void TokenClient::prv_refreshIfNeeded() {
  if (!token_.empty()) {
    const auto bestBeforeIn = until(bestBefore_);
    if (bestBeforeIn > 0ns) {
      YUL_LOG(6) << logName << ": No refresh needed";
      return;
    }
    YUL_LOG(6) << logName << ": Considering refresh of token that is best before "
               << durationText(bestBeforeIn);
  }
  prv_fetch();
}

void TokenClient::prv_fetch() {
  if (authToken_.empty()) {
    YUL_LOG(5) << logName << ": No refresh. AuthToken needed";
    return notifier_.call();
  }
  YUL_LOG(5) << logName << ": Refreshing token";
  fetch_(authToken_, [this](auto status, const auto& token, const auto& secret, auto lifetime) {
    prv_onFetched(status, token, secret, lifetime);
  });
}

void TokenClient::prv_onFetched(Status::type status, const std::optional<std::string>& token,
                                const std::optional<std::string>& secret,
                                std::optional<milliseconds> lifetime) {
  YUL_LOG(5) << logName << ": Fetch token result=" << static_cast<int>(status);
  if (status == Status::PermanentFailure) return clearAuthToken(true);
  if (status != Status::Ok || !token || !secret || !lifetime) {
    YUL_LOG(3) << logName << ": Failed to fetch KMX token";
    return prv_answer(Status::TemporaryFailure, {}, {}, {});  // Ok would promise a token
  }
  const milliseconds life = std::clamp(*lifetime, 0ms, maxLifetime_);
  const milliseconds best = life - life / 4;
  token_ = *token;
  secret_ = *secret;
  expiry_ = Clock::now() + life;
  bestBefore_ = Clock::now() + best;
  prv_store();
  clearAuthToken(false);
  YUL_LOG(5) << logName << ": Recorded new KMX token that expires in " << durationText(life)
             << " with a best before of " << durationText(best) << " Calling " << pending_.size()
             << " callbacks";
  prv_answer(Status::Ok, token, secret, best);
}

void TokenClient::prv_answer(Status::type status, const std::optional<std::string>& token,
                             const std::optional<std::string>& secret,
                             std::optional<milliseconds> lifetime) {
  for (const TokenCallback& callback : std::exchange(pending_, {})) {
    yul::guarded(logName, [&] { callback(status, token, secret, lifetime); });
  }
}

void TokenClient::prv_store() {
  try {
    db::Update(db_, "KmxToken")
        .put("Token", token_)
        .put("Secret", secret_)
        .put("Expiry", toMilliseconds(expiry_))
        .put("BestBefore", toMilliseconds(bestBefore_))
        .run();
  } catch (const yul::db::db_error& error) {
    YUL_LOG(3) << logName << ": Unable to record KMX token in the database: " << error.what();
  }
}

void TokenClient::prv_clearToken() {
  token_.clear();
  secret_.clear();
  expiry_ = bestBefore_ = {};
  serverRejected_ = false;
  prv_store();  // or the next start would offer it again
}

std::ostream& operator<<(std::ostream& out, TokenClient::AuthTokenState::type state) {
  using State = TokenClient::AuthTokenState;
  return yul::log::printName(
      out, state, {{State::Ok, "Ok"}, {State::Needed, "Needed"}, {State::Rejected, "Rejected"}});
}

}  // namespace kmx::core
