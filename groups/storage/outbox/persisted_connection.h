#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>

#include "groups/storage/outbox/persisted_interface.h"
#include "runtime/io/clock.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace kgx::database {

// The base of all senders that must not lose a message. It keeps the messages of one type in the
// database, knows when the first of them is due again, and then has the sender retry, every five
// seconds while more are due. Nothing is retried unless the sender is connected and enabled. What
// failed waits as long as it is old by then, so that it is tried ever more rarely until it expires.
class PersistedConnection {
 public:
  // How long until a message is sent again, at least, by how far it has come.
  struct Settings {
    std::chrono::milliseconds unsentRetryTimeout;
    std::chrono::milliseconds sentRetryTimeout;
    std::chrono::milliseconds ackedRetryTimeout = {};  // 0: an acknowledged one is done
    std::chrono::milliseconds timeToLive;
    std::uint32_t maxSendRetries;
    std::uint32_t maxAckRetries;
  };
  using NextMessageId = std::function<std::uint32_t()>;

  PersistedConnection(const PersistedConnection&) = delete;
  PersistedConnection& operator=(const PersistedConnection&) = delete;

  // Either is followed by resumeSending(), once all senders know.
  void setConnected(bool connected);
  void enable(bool enabled = true) { enabled_ = enabled; }

  void resumeSending();  // retries what is due

  virtual bool isSendingAllowed(const std::optional<std::string>& subtype) const;

  // Forgets the messages of a sub-type: those with this key, or all.
  void removeMessages(const std::string& subtype,
                      const std::optional<std::string>& foreignKeyData = {});

 protected:
  PersistedConnection(yul::io::AsyncLoop& loop, PersistedInterface& store, std::string messageType,
                      const Settings& settings, NextMessageId nextMessageId);
  virtual ~PersistedConnection();

  // Sends messages that are due again; true asks for another pass.
  virtual bool pro_retry() = 0;

  bool isConnected() const { return connected_; }
  const std::string& messageType() const { return messageType_; }
  const Settings& settings() const { return settings_; }
  std::uint32_t lastMessageId() const { return lastMessageId_; }
  std::uint32_t nextMessageId() { return lastMessageId_ = nextMessageId_(); }

  void prv_scheduleMessage(UnsentMessage& message);  // stores a new one
  // Stores what became of one, or removes it when it is done.
  void prv_updateNextSendTime(UnsentMessage& message, bool withData);
  void prv_resetNextSendTimeFor(std::uint32_t messageId);  // removes it

  // From the store, for this type of messages.
  bool prv_getRetryMessages(PersistedInterface::Messages& due);
  void prv_getUnsentMessages(PersistedInterface::Messages& messages,
                             const std::optional<std::string>& subtype = {},
                             const std::optional<std::string>& groupServerId = {});
  std::optional<UnsentMessage> prv_getUnsentMessage(std::uint32_t messageId);
  bool prv_getUnsentMessageData(UnsentMessage& message);

 private:
  std::uint64_t prv_calculateNextSendTime(const UnsentMessage& message, std::uint64_t now) const;
  void prv_loadNextSendTime();
  void prv_awaitNextSendTime();
  void prv_cancelRetry();

  friend std::ostream& operator<<(std::ostream& out, const PersistedConnection& connection);

  yul::io::AsyncLoop& loop_;
  PersistedInterface& store_;
  const std::string messageType_;
  const Settings settings_;
  const NextMessageId nextMessageId_;
  std::uint32_t lastMessageId_ = 0;
  bool connected_ = false;
  bool enabled_ = false;
  bool initialised_ = false;  // the two below were read
  std::uint32_t awaitedMessageId_ = 0;
  std::uint64_t nextSendTime_ = 0;  // of the awaited message; 0: there is none
  std::uint32_t firstRetried_ = 0;  // in this pass
  std::shared_ptr<yul::io::TimerTask> retryTimer_;
  std::uint64_t retryTime_ = 0;  // for which it is set
  yul::io::Clock::time_point pauseEnd_{};
};

}  // namespace kgx::database
