#include "services/identity/token_manager.h"

#include <algorithm>
#include <ostream>
#include <utility>

#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace yul::qaid {
namespace {

constexpr char logName[] = "yul::qaid::TokenManager";

}  // namespace

TokenManager::TokenManager(bool enabled, io::AsyncLoop& loop, Fetchers fetchers,
                           std::function<void()> onPermanentFailure,
                           std::chrono::milliseconds retryInterval)
    : retryInterval_(retryInterval),
      loop_(loop),
      kmx_(*this, "kmx", std::move(fetchers.kmx), std::move(onPermanentFailure)) {
  if (fetchers.channels) channels_.emplace(*this, "channels", std::move(fetchers.channels));
  if (fetchers.tag) tag_.emplace(*this, "tag", std::move(fetchers.tag));
  if (fetchers.ad) ad_.emplace(*this, "ad", std::move(fetchers.ad));
  if (enabled) {
    enable();
  } else {
    YUL_LOG(5) << logName << ": Starting disabled";
  }
}

void TokenManager::enable() {
  if (std::exchange(enabled_, true)) return;
  YUL_LOG(5) << logName << ": Enabled";
  for (Token* const token : {&kmx_, channels(), tag(), ad()}) {
    if (token) token->getToken();
  }
}

void TokenManager::disable() {
  if (!std::exchange(enabled_, false)) return;
  YUL_LOG(5) << logName << ": Disabled";
  for (Token* const token : {&kmx_, channels(), tag(), ad()}) {
    if (token) token->reset(true);
  }
}

TokenManager::Token::Token(TokenManager& manager, const char* name, TokenFetcher fetcher,
                           Function onPermanentFailure)
    : manager_(manager),
      name_(name),
      fetcher_(std::move(fetcher)),
      onPermanentFailure_(std::move(onPermanentFailure)) {}

void TokenManager::Token::getToken(Function onToken, bool serverRejected) {
  const bool withCallback = static_cast<bool>(onToken);
  if (withCallback) pending_.push_back(std::move(onToken));
  prv_refresh(false, withCallback, serverRejected);
}

TokenManager::Token::Listener TokenManager::Token::addListener(Function listener) {
  return listeners_.insert(listeners_.end(), std::move(listener));
}

void TokenManager::Token::removeListener(Listener listener) {
  if (listener == nextListener_) ++nextListener_;
  listeners_.erase(listener);
}

void TokenManager::Token::reset(bool markDiscard) {
  token_.reset();
  secret_.reset();
  if (markDiscard && requestOutstanding_) discardResult_ = true;
}

void TokenManager::Token::prv_refresh(bool onTimer, bool withCallback, bool serverRejected) {
  const char* const with = withCallback ? " with callback" : "";
  if (!manager_.enabled_ || requestOutstanding_) {
    const char* const why = manager_.enabled_ ? "; request outstanding" : "; disabled";
    if (onTimer) {
      YUL_LOG(5) << *this << ": Ignoring refresh on timer expiry" << why;
    } else {
      YUL_LOG(manager_.enabled_ ? 5 : 6)
          << *this << ": Ignoring explicit refresh request" << with << why;
    }
    return;
  }
  if (onTimer) {
    YUL_LOG(5) << *this << ": Refreshing on timer expiry";
  } else {
    YUL_LOG(5) << *this << ": Explicit refresh request" << with
               << " serverRejected=" << (serverRejected ? "true" : "false");
  }
  requestOutstanding_ = true;
  const auto receive = [this](auto status, const auto& token, const auto& secret, auto lifetime) {
    prv_receiveToken(status, token, secret, lifetime);
  };
  if (fetcher_(receive, serverRejected)) return;
  requestOutstanding_ = false;
  prv_schedule(retryTimerScheduled_, "refreshAfterSyncFailure", manager_.retryInterval_,
               serverRejected);
}

void TokenManager::Token::prv_receiveToken(Status::type status,
                                           const std::optional<std::string>& token,
                                           const std::optional<std::string>& secret,
                                           std::optional<std::chrono::milliseconds> lifetime) {
  using namespace std::chrono_literals;
  requestOutstanding_ = false;
  if (std::exchange(discardResult_, false)) {
    if (manager_.enabled_) prv_refresh(false, false, false);
    return;
  }
  if (!manager_.enabled_) {
    YUL_LOG(5) << *this << ": Ignored refresh result when disabled";
    return;
  }
  if (status != Status::Ok) {
    const bool permanent = status == Status::PermanentFailure;
    YUL_LOG(4) << *this << ": Refresh" << (permanent ? " permanently" : " temporarily")
               << " failed to obtain token";
    if (permanent) {
      reset(false);
      if (onPermanentFailure_) guarded(*this, onPermanentFailure_);
    }
    prv_schedule(retryTimerScheduled_, "refreshAfterFailure", manager_.retryInterval_);
    return;
  }
  token_ = token;
  secret_ = secret;
  YUL_LOG(5) << *this << ": Refreshed";
  for (const Function& onToken : std::exchange(pending_, {})) guarded(*this, onToken);
  for (nextListener_ = listeners_.begin(); nextListener_ != listeners_.end();) {
    const Function listener = *nextListener_++;  // it may remove itself, and others
    guarded(*this, listener);
  }
  constexpr std::chrono::milliseconds forever = 24h * 365;  // more may be too much for a timer
  const auto delay = !lifetime                              ? 24h
                     : *lifetime >= manager_.retryInterval_ ? std::min(*lifetime, forever) + 2000ms
                                                            : manager_.retryInterval_;
  prv_schedule(refreshTimerScheduled_, "refreshToken", delay);
}

// One timer of a kind at a time.
void TokenManager::Token::prv_schedule(bool& scheduled, const char* name,
                                       std::chrono::milliseconds delay, bool serverRejected) {
  if (std::exchange(scheduled, true)) return;
  manager_.loop_.schedule(
      [this, &scheduled, serverRejected] {
        scheduled = false;
        prv_refresh(true, false, serverRejected);
      },
      name, delay);
}

std::ostream& operator<<(std::ostream& out, const TokenManager::Token& token) {
  return out << "yul::qaid::TokenManager::Token[" << token.name_ << ']';
}

}  // namespace yul::qaid
