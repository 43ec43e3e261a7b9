/*
 * Retries the stored messages of one type on a single timer, holding in memory just the time and
 * id of the earliest one. Storing, updating or removing a message goes through the store, and the
 * earliest time is then read anew where it may have changed. The timer calls resumeSending(),
 * which leaves the sending to the subclass's pro_retry() and then judges by the first message
 * fetched whether the pass got anywhere. On a new connection setConnected() comes first, as it
 * marks the remembered time as stale, and resumeSending() reloads it.
 */
#include "groups/storage/outbox/persisted_connection.h"

#include <algorithm>
#include <ostream>
#include <utility>

#include "groups/common/text.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::database {

namespace {

using std::chrono::milliseconds;
constexpr milliseconds remoteFailRetryTimeout = std::chrono::minutes(10);
constexpr milliseconds longestWait = std::chrono::days(1);
constexpr milliseconds slack = std::chrono::days(1);  // by which the clock may have been ahead
constexpr milliseconds retryInterval = std::chrono::seconds(5);
constexpr auto pauseAfterFailure = std::chrono::minutes(10);

}  // namespace

PersistedConnection::PersistedConnection(yul::io::AsyncLoop& loop, PersistedInterface& store,
                                         std::string messageType, const Settings& settings,
                                         NextMessageId nextMessageId)
    : loop_(loop),
      store_(store),
      messageType_(std::move(messageType)),
      settings_(settings),
      nextMessageId_(std::move(nextMessageId)) {
  store_.bringBack(messageType_);
}

// The timer's callback holds a bare pointer to this object, so it must not outlive it.
PersistedConnection::~PersistedConnection() { prv_cancelRetry(); }

void PersistedConnection::prv_cancelRetry() {
  if (retryTimer_) retryTimer_->cancel();
  retryTimer_.reset();
}

bool PersistedConnection::isSendingAllowed(const std::optional<std::string>&) const {
  return enabled_;
}

void PersistedConnection::setConnected(bool connected) {
  const bool comes = connected && !connected_;
  connected_ = connected;
  if (!comes) return;
  // A time beyond the longest regular wait plus the slack can't come from a right clock. If no
  // configured timeout is above a day, the limit is two days from now.
  const auto longest = std::max({longestWait, settings_.unsentRetryTimeout,
                                 settings_.sentRetryTimeout, settings_.ackedRetryTimeout});
  store_.bringForward(messageType_, utils::nowMs() + (longest + slack).count());
  initialised_ = false;
}

void PersistedConnection::resumeSending() {
  prv_cancelRetry();
  if (!connected_ || !enabled_) {
    YUL_LOG(6) << *this << "::resumeSending: not connected or not enabled";
    return;
  }
  if (!initialised_) {
    YUL_LOG(5) << *this << "::resumeSending: initializing next message details";
    initialised_ = true;
    prv_loadNextSendTime();
  }
  if (!nextSendTime_) {
    YUL_LOG(6) << *this << "::resumeSending: no messages to retry";
    return;
  }
  if (const std::uint64_t now = utils::nowMs(); now < nextSendTime_) {
    YUL_LOG(6) << *this << "::resumeSending: no retries until " << nextSendTime_ << " in "
               << nextSendTime_ - now << " ms";
    return prv_awaitNextSendTime();
  }
  if (yul::io::Clock::now() < pauseEnd_) return prv_awaitNextSendTime();

  YUL_LOG(5) << *this << "::resumeSending: retrying ";
  firstRetried_ = 0;
  if (pro_retry()) YUL_LOG(6) << *this << "::resumeSending: more are due";
  // Updates during the pass may have armed it before the pause was known; it is set afresh below.
  prv_cancelRetry();  // set within the pass
  // A database that can't be written: the same messages would go out again and again.
  const auto first = firstRetried_ ? prv_getUnsentMessage(firstRetried_) : std::nullopt;
  // A message that was handled has a later time or is gone. If the first one is still due, or none
  // was fetched although one was due, the pass counts as failed and the next waits ten minutes
  // instead of five seconds.
  if (!firstRetried_ || (first && first->nextSendTime <= utils::nowMs()))
    pauseEnd_ = yul::io::Clock::now() + pauseAfterFailure;
  prv_awaitNextSendTime();
}

void PersistedConnection::prv_awaitNextSendTime() {
  if (!connected_ || !enabled_ || !nextSendTime_) return;
  const std::uint64_t now = utils::nowMs();
  // The pause runs on another clock than the message times, so it is turned into a duration.
  // Rounding up keeps the timer from firing just before the pause ends.
  const auto pause = std::chrono::ceil<milliseconds>(pauseEnd_ - yul::io::Clock::now());
  // A message due in 2 s waits 5 s and one due in 60 s waits 60 s; with 8 minutes of pause left,
  // both wait 8 minutes.
  const std::uint64_t due =
      std::max<std::uint64_t>(nextSendTime_, now + std::max(retryInterval, pause).count());
  // An earlier timer may stay: if nothing is due by then, resumeSending() sets it anew.
  if (retryTimer_ && retryTime_ <= due) return;
  prv_cancelRetry();
  YUL_LOG(6) << *this << "::resumeSending: scheduling retry for " << (due - now) / 1000
             << " seconds from now";
  retryTime_ = due;
  retryTimer_ = loop_.schedule([this] { yul::guarded(*this, [this] { resumeSending(); }); },
                               "PersistedConnection_retry", milliseconds(due - now));
}

std::uint64_t PersistedConnection::prv_calculateNextSendTime(const UnsentMessage& message,
                                                             std::uint64_t now) const {
  // The wait equals the age, kept between the two bounds. With bounds of 1 and 10 minutes, a new
  // message waits 1 minute, one of 3 minutes waits 3, and one of 25 waits 10.
  const auto in = [&](milliseconds shortest, milliseconds longest) {
    // Birth is derived from the expiry. Without an expiry, the age comes out as the whole time to
    // live.
    const std::uint64_t born = message.expiry.value_or(now) - settings_.timeToLive.count();
    // The numbers are unsigned: with a clock set back to before the birth, a plain difference
    // would be a huge age.
    const milliseconds age(now > born ? now - born : 0);
    return now + std::max(shortest, std::min(age, longest)).count();
  };
  const std::string& state = message.state;
  if (state == unsent::localFail || state == unsent::initial)
    return in(settings_.unsentRetryTimeout, remoteFailRetryTimeout);
  if (state == unsent::sent || state == unsent::queued)
    return in(settings_.sentRetryTimeout, longestWait);
  if (state == unsent::remoteFail) return in(remoteFailRetryTimeout, longestWait);
  if (state != unsent::acked) {
    YUL_LOG(2) << *this << "::prv_calculateNextSendTime: invalid message state";
    // 0 means no further try: prv_scheduleMessage() then stores nothing, and
    // prv_updateNextSendTime() removes the message.
    return 0;
  }
  const milliseconds timeout = settings_.ackedRetryTimeout;
  YUL_LOG(6) << *this << "::prv_calculateNextSendTime: " << (timeout.count() ? "" : "no ")
             << "acked retry timeout configured";
  return timeout.count() ? now + timeout.count() : 0;
}

void PersistedConnection::prv_loadNextSendTime() {
  nextSendTime_ = store_.getNextSendTime(messageType_, awaitedMessageId_);
  // Between setConnected() and resumeSending() a change is only noted, and no timer starts.
  if (initialised_) prv_awaitNextSendTime();
}

void PersistedConnection::prv_scheduleMessage(UnsentMessage& message) {
  const std::uint64_t now = utils::nowMs();
  // Must come before the calculation, which reckons the age from the expiry: a new message then
  // has age 0 and gets the shortest wait.
  if (!message.expiry) message.expiry = now + settings_.timeToLive.count();
  message.nextSendTime = prv_calculateNextSendTime(message, now);
  if (!message.nextSendTime) return;
  store_.addUnsentMessage(message);
  prv_loadNextSendTime();
}

void PersistedConnection::prv_updateNextSendTime(UnsentMessage& message, bool withData) {
  message.nextSendTime = prv_calculateNextSendTime(message, utils::nowMs());
  if (!message.nextSendTime) return prv_resetNextSendTimeFor(message.messageId);
  store_.updateUnsentMessage(message, withData);
  prv_loadNextSendTime();
}

void PersistedConnection::prv_resetNextSendTimeFor(std::uint32_t messageId) {
  store_.deleteUnsentMessage(messageType_, messageId);
  if (messageId == awaitedMessageId_) prv_loadNextSendTime();
}

void PersistedConnection::removeMessages(const std::string& subtype,
                                         const std::optional<std::string>& foreignKeyData) {
  PersistedInterface::Messages messages;
  prv_getUnsentMessages(messages, subtype);
  for (const auto& message : messages) {
    if (!foreignKeyData || message.foreignKeyData == foreignKeyData) {
      prv_resetNextSendTimeFor(message.messageId);
    }
  }
}

bool PersistedConnection::prv_getRetryMessages(PersistedInterface::Messages& due) {
  const bool more = store_.getRetryMessages(messageType_, due);
  // resumeSending() looks this message up after the pass to see whether it has moved on.
  if (!due.empty()) firstRetried_ = due.front().messageId;
  return more;
}

void PersistedConnection::prv_getUnsentMessages(PersistedInterface::Messages& messages,
                                                const std::optional<std::string>& subtype,
                                                const std::optional<std::string>& groupServerId) {
  store_.getUnsentMessages(messageType_, messages, subtype, groupServerId);
}

std::optional<UnsentMessage> PersistedConnection::prv_getUnsentMessage(std::uint32_t messageId) {
  return store_.getUnsentMessage(messageType_, messageId);
}

bool PersistedConnection::prv_getUnsentMessageData(UnsentMessage& message) {
  return store_.getUnsentMessageData(message);
}

std::ostream& operator<<(std::ostream& out, const PersistedConnection& connection) {
  return out << "KGX::database::PersistedConnection[" << connection.messageType_ << ']';
}

}  // namespace kgx::database
