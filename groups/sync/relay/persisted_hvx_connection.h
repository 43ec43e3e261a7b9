#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "groups/core/host/outside.h"
#include "groups/forward.h"
#include "groups/storage/outbox/persisted_connection.h"
#include "groups/sync/relay/send_options.h"

namespace kgx::hvx {

// One of the engine's two content types on the relay. What goes out is stored first, and sent again
// until the relay's reports settle it.
class PersistedHVXConnection : public database::PersistedConnection {
 public:
  using SendResult = yul::hvx::RateLimiter::SendResult;
  using DeliveryListener =
      std::function<void(const utils::PinSet& delivered, const std::string& foreignKeyData)>;
  using SendFailedListener =
      std::function<void(const std::string& subtype, const std::string& foreignKeyData)>;
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const core::Outside& outside;
    const core::Profile& profile;
    database::DatabaseManager& db;
    core::Core& core;
  };
  struct Options {
    std::string type;  // unsent::kgxk or unsent::kgxd
    std::string serverKey;
    Settings retries;
    core::Outside::Relay relay;
    std::function<void(msg::MessageContext& message)> receive;
    // The relay has a message for this PIN, or has delivered it.
    std::function<void(const Pin& destination, bool delivered)> onDestination;
  };

  PersistedHVXConnection(Neighbours neighbours, Options options);

  SendResult::type sendMessage(
      const utils::PinSet& destinations, const msg::OutgoingOuterMessage& message,
      const SendOptions& sendOptions = {},
      std::optional<std::uint64_t> expiry = {});  // else by its time to live

  // Each replaces the one before.
  void addDeliveryListener(const std::string& subtype, DeliveryListener listener) {
    deliveryListeners_[subtype] = std::move(listener);
  }
  void setSendFailedListener(SendFailedListener listener) { sendFailed_ = std::move(listener); }

  // Forgets the messages of a sub-type that haven't reached everybody, with this key; each has the
  // destinations that are left.
  using Matcher = std::function<bool(const std::string& foreignKeyData)>;
  std::vector<database::UnsentMessage> takeUndelivered(const std::string& subtype,
                                                       const Matcher& hasKey);

  yul::hvx::DeliveryResult::type receiveMessage(const yul::hvx::MessageIn& message);
  void receiveDeliveryNotification(const yul::hvx::DeliveryInfo& info);

  bool isSendingAllowed(const std::optional<std::string>& subtype) const override;

  const Options options;

 private:
  using Message = database::UnsentMessage;
  using DeliveryInfo = yul::hvx::DeliveryInfo;

  bool pro_retry() override;
  bool prv_prepareRetry(Message& message, std::uint64_t now);
  SendResult::type prv_sendMessage(Message& message, bool queueOnly);
  SendResult::type prv_transmit(const Message& message);
  void prv_handleSendResult(SendResult::type result, Message& message);
  void prv_messageDequeued(const yul::hvx::MessageOut& sent,
                           yul::hvx::RateLimiter::DequeueReason::type reason);

  void prv_handleDeliveryInfoAcked(Message& message);
  void prv_handleDeliveryInfoDelivered(std::uint32_t id, const utils::PinSet& pins);
  void prv_handleDeliveryInfoError(DeliveryInfo::Error::type error, const utils::PinSet& pins,
                                   Message& message);
  void prv_updateMessageDestinations(const utils::PinSet& settled, Message& message);
  void prv_finish(const Message& message);
  const DeliveryListener* prv_listenerOf(const Message& message) const;
  void prv_notifyDestinations(const utils::PinSet& pins, bool delivered);

  friend std::ostream& operator<<(std::ostream& out, const PersistedHVXConnection& connection);

  const Neighbours core_;
  std::map<std::string, DeliveryListener> deliveryListeners_;  // by sub-type
  SendFailedListener sendFailed_;
  // Those that need no resending any more, but whose delivery a listener waits for; by id.
  std::map<std::uint32_t, Message> awaited_;
};

}  // namespace kgx::hvx
