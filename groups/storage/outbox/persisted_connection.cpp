#include "groups/storage/outbox/persisted_connection.h"

#include <ostream>

#include "groups/common/text.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::database {

namespace {

constexpr std::uint64_t remoteFailRetryTimeout = 600000;  // milliseconds
constexpr std::chrono::seconds retryInterval{5};

}  // namespace

PersistedConnection::PersistedConnection(yul::io::AsyncLoop& loop, PersistedInterface& store,
                                         std::string messageType, const Settings& settings,
                                         NextMessageId nextMessageId)
    : loop_(loop),
      store_(store),
      messageType_(std::move(messageType)),
      settings_(settings),
      nextMessageId_(std::move(nextMessageId)) {}

PersistedConnection::~PersistedConnection() { prv_cancelRetry(); }

void PersistedConnection::prv_cancelRetry() {
  if (retryTimer_) retryTimer_->cancel();
  retryTimer_.reset();
}

bool PersistedConnection::isSendingAllowed(const std::optional<std::string>&) const {
  return enabled;
}

void PersistedConnection::resumeSending() {
  prv_cancelRetry();
  if (!connected || !enabled) {
    YUL_LOG(6) << *this << "::resumeSending: not connected or not enabled";
    return;
  }
  if (!initialised_) {
    YUL_LOG(5) << *this << "::resumeSending: initializing next message details";
    prv_loadNextSendTime();
    initialised_ = true;
  }
  if (!nextSendTime_) {
    YUL_LOG(6) << *this << "::resumeSending: no messages to retry";
    return;
  }
  if (const std::uint64_t now = utils::nowMs(); now < nextSendTime_) {
    YUL_LOG(6) << *this << "::resumeSending: no retries until " << nextSendTime_ << " in "
               << nextSendTime_ - now << " ms";
    return;
  }
  YUL_LOG(5) << *this << "::resumeSending: retrying ";
  if (!pro_retry()) return;
  prv_cancelRetry();  // of a pass within the pass
  YUL_LOG(6) << *this << "::resumeSending: scheduling retry for " << retryInterval.count()
             << " seconds from now";
  retryTimer_ = loop_.schedule([this] { yul::guarded(*this, [this] { resumeSending(); }); },
                               "PersistedConnection_retry", retryInterval);
}

std::uint64_t PersistedConnection::prv_calculateNextSendTime(const std::string& state,
                                                             std::uint64_t now) const {
  if (state == unsent::localFail || state == unsent::initial) {
    return now + settings_.unsentRetryTimeout.count();
  }
  if (state == unsent::sent || state == unsent::queued)
    return now + settings_.sentRetryTimeout.count();
  if (state == unsent::remoteFail) return now + remoteFailRetryTimeout;
  if (state != unsent::acked) {
    YUL_LOG(2) << *this << "::prv_calculateNextSendTime: invalid message state";
    return 0;
  }
  const std::uint64_t timeout = settings_.ackedRetryTimeout.count();
  YUL_LOG(6) << *this << "::prv_calculateNextSendTime: " << (timeout ? "" : "no ")
             << "acked retry timeout configured";
  return timeout ? now + timeout : 0;
}

void PersistedConnection::prv_loadNextSendTime() {
  nextSendTime_ = store_.getNextSendTime(messageType_, awaitedMessageId_);
}

void PersistedConnection::prv_scheduleMessage(UnsentMessage& message) {
  const std::uint64_t now = utils::nowMs();
  if (!message.expiry) message.expiry = now + settings_.timeToLive.count();
  message.nextSendTime = prv_calculateNextSendTime(message.state, now);
  if (!message.nextSendTime) return;
  store_.addUnsentMessage(message);
  prv_loadNextSendTime();
}

void PersistedConnection::prv_updateNextSendTime(UnsentMessage& message, bool withData) {
  message.nextSendTime = prv_calculateNextSendTime(message.state, utils::nowMs());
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
  return store_.getRetryMessages(messageType_, due);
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
