#include "groups/sync/relay/persisted_hvx_connection.h"

#include "groups/common/errors.h"
#include "groups/common/message_context.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/host/core.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/wire/framing.h"
#include "groups/sync/wire/kgxd_message.h"
#include "ports/relay/temporary_errors.h"
#include "runtime/db/transaction.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"

namespace kgx::hvx {

namespace {

using Error = yul::hvx::DeliveryInfo::Error;
using Status = yul::hvx::DeliveryInfo::Status;

constexpr char className[] = "KGX::hvx::PersistedHVXConnection";
constexpr char relayLogName[] = "KGX::hvx::HVXConnection[";
constexpr std::uint32_t retryBit = 0x8000;  // of the sub-type

utils::PinSet toPinSet(const std::vector<std::string>& texts) {
  utils::PinSet pins;
  for (const auto& text : texts) {
    try {
      pins.add(Pin(text));
    } catch (const yul::pin::invalid_pin& error) {
      YUL_LOG(6) << className << "::prv_toPinSet " << text << " not valid: " << error.what();
    }
  }
  return pins;
}

// Whether none is left. A report that names nobody is about all.
bool strikeOff(const utils::PinSet& settled, database::UnsentMessage& message) {
  if (!message.destinations || settled.pins().empty()) return true;
  message.destinations->removeAll(settled);
  return message.destinations->pins().empty();
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const PersistedHVXConnection& connection) {
  return out << className << '[' << connection.options.type << ']';
}

PersistedHVXConnection::PersistedHVXConnection(Neighbours neighbours, Options options)
    : PersistedConnection(neighbours.loop, neighbours.db, options.type, options.retries,
                          neighbours.outside.nextId),
      options(std::move(options)),
      core_(neighbours) {}

// Sending

bool PersistedHVXConnection::isSendingAllowed(const std::optional<std::string>& subtype) const {
  return PersistedConnection::isSendingAllowed(subtype) ||
         (options.type == unsent::kgxk && subtype == unsent::nack);
}

PersistedHVXConnection::SendResult::type PersistedHVXConnection::sendMessage(
    const utils::PinSet& destinations, const msg::OutgoingOuterMessage& message,
    const SendOptions& sendOptions, std::optional<std::uint64_t> expiry) {
  YUL_LOG(6) << *this << "::sendMessage to " << destinations;
  utils::DataBuffer out;
  try {
    message.serialize(out);
  } catch (const utils::io_error& error) {
    YUL_LOG(2) << className << "::serializeMessage cannot serialize: " << error.what();
    return SendResult::PermanentFailure;
  }
  Message unsent{.messageType = options.type,
                 .subtype = sendOptions.subtype,
                 .destinations = destinations,
                 .data = out.bytes(),
                 .ackRetries = 0,
                 .noDeliveryConfirmation = sendOptions.noDeliveryConfirmation,
                 .appType = message.appType,
                 .appSubType = message.appSubType,
                 .foreignKeyData = sendOptions.foreignKeyData};
  unsent.expiry = expiry;
  return prv_sendMessage(unsent, false);
}

// A new message, or a stored one under a new id.
PersistedHVXConnection::SendResult::type PersistedHVXConnection::prv_sendMessage(Message& message,
                                                                                 bool queueOnly) {
  if (message.expiry && *message.expiry < utils::certainNowMs()) {
    YUL_LOG(3) << *this << "::prv_sendMessage: message " << message.messageId
               << " will not be sent, message has expired";
    return SendResult::PermanentFailure;
  }
  if (const auto previous = std::exchange(message.messageId, nextMessageId())) {
    YUL_LOG(5) << *this << "::prv_sendMessage: retry old id=" << previous
               << " new id=" << message.messageId << " retryCount=" << message.sendRetries;
  }
  // The transport forgets what it couldn't send when the process ends. Data of groups go again
  // after a start, but a request to join may not, and waits here for the connection.
  queueOnly = queueOnly || !isSendingAllowed(message.subtype) ||
              (options.type == unsent::kgxk && !isConnected());
  message.state = queueOnly ? unsent::localFail : unsent::initial;
  YUL_LOG(6) << *this << "::prv_initMessage: initialising message with id " << message.messageId;
  message.rowId ? prv_updateNextSendTime(message, false) : prv_scheduleMessage(message);
  if (queueOnly) return SendResult::QueueFull;

  const auto result = prv_transmit(message);
  prv_handleSendResult(result, message);
  return result;
}

PersistedHVXConnection::SendResult::type PersistedHVXConnection::prv_transmit(
    const Message& message) {
  const auto& profile = core_.profile;
  if (profile.blocked) {
    YUL_LOG(2) << relayLogName << options.type
               << "]::sendMessage - PIN blocked. No messages will be sent";
    return SendResult::PermanentFailure;
  }
  YUL_LOG(5) << relayLogName << options.type << "]::sendMessage id=" << message.messageId
             << " pins=" << *message.destinations << " guid=" << profile.guid
             << " type=" << message.appType << " sub-type=" << message.appSubType;
  if (profile.guid.empty()) {
    YUL_LOG(2) << relayLogName << options.type
               << "]::sendMessage - missing GUID - we should have one by now - try again later";
    return SendResult::QueueFull;
  }
  yul::hvx::MessageOut out{.id = message.messageId,
                           .data = message.data,
                           .to = profile.guid,
                           .serverKey = options.serverKey,
                           .kind = {message.appType, message.appSubType},
                           .mode = yul::hvx::DeliveryInfoMode::All};
  for (const auto& pin : message.destinations->pins()) out.qualifiers.push_back(pin.text());
  return options.relay.send(out, [this](const auto& sent, auto reason) {
    yul::guarded(*this, [&] { prv_messageDequeued(sent, reason); });
  });
}

void PersistedHVXConnection::prv_handleSendResult(SendResult::type result, Message& message) {
  if (result == SendResult::PermanentFailure) {
    prv_resetNextSendTimeFor(message.messageId);
  } else if (result == SendResult::Sent && !settings().sentRetryTimeout.count()) {
    prv_finish(message);
  } else {
    if (result == SendResult::Sent) ++message.sendRetries;
    message.state = result == SendResult::Sent     ? unsent::sent
                    : result == SendResult::Queued ? unsent::queued
                                                   : unsent::localFail;
    prv_updateNextSendTime(message, false);
  }
  YUL_LOG(6) << *this << "::prv_handleSendResult result " << result << " for message "
             << message.messageId;
}

void PersistedHVXConnection::prv_messageDequeued(
    const yul::hvx::MessageOut& sent, yul::hvx::RateLimiter::DequeueReason::type reason) {
  YUL_LOG(6) << *this << "::pro_messageDequeued id=" << sent.id << " reason=" << reason
             << " appType=" << sent.kind.code << ':' << sent.kind.detail;
  auto message = prv_getUnsentMessage(sent.id);
  if (!message) {
    YUL_LOG(5) << *this << "::pro_messageDequeued Message " << sent.id << " not found";
    return;
  }
  if (reason == yul::hvx::RateLimiter::DequeueReason::Sent)
    return prv_handleSendResult(SendResult::Sent, *message);
  if (sendFailed_ && message->subtype && message->foreignKeyData)
    yul::guarded(*this, [&] { sendFailed_(*message->subtype, *message->foreignKeyData); });
  prv_handleSendResult(SendResult::PermanentFailure, *message);
}

// Sending again

bool PersistedHVXConnection::pro_retry() {
  options.relay.sendFromQueue();
  database::PersistedInterface::Messages due;
  const bool moreAreDue = prv_getRetryMessages(due);
  const std::uint64_t now = utils::certainNowMs();
  bool queueFull = false;
  for (auto& message : due) {
    if (!prv_prepareRetry(message, now)) {
      prv_resetNextSendTimeFor(message.messageId);
    } else if (prv_sendMessage(message, queueFull) == SendResult::QueueFull) {
      queueFull = true;
      YUL_LOG(7) << *this << "::pro_retry: "
                 << "queue is full, remaining messages will be retried after they timeout.";
    }
  }
  return moreAreDue;
}

// False: it is given up.
bool PersistedHVXConnection::prv_prepareRetry(Message& message, std::uint64_t now) {
  constexpr char operation[] = "::pro_retry: ";
  if (!message.destinations || !message.ackRetries) {
    YUL_LOG(2) << *this << operation << (message.destinations ? " " : "no message destinations ")
               << (message.ackRetries ? " " : "no ack retry counter ");
    return false;
  }
  if (message.expiry && *message.expiry < now) {
    YUL_LOG(5) << *this << operation << "deleting expired message id=" << message.messageId;
    return false;
  }
  if (message.sendRetries >= settings().maxSendRetries ||
      *message.ackRetries >= settings().maxAckRetries) {
    YUL_LOG(3) << *this << operation
               << "max send retries reached, delete message id=" << message.messageId;
    return false;
  }
  YUL_LOG(6) << *this << operation << "retry " << message.sendRetries << " for message "
             << message.messageId;
  if (!prv_getUnsentMessageData(message)) return false;
  if (message.appSubType & retryBit) return true;

  YUL_LOG(6) << *this << operation
             << "retrying packet for the first time so tagging packet with retry bit";
  message.appSubType |= retryBit;
  // In a protected message, the signature covers the sub-type.
  if (message.appType != msg::AppType::UnprotectedKgxd || !settings().ackedRetryTimeout.count())
    return true;
  try {
    msg::kgxd::OutgoingUnprotectedKgxdMessage::setRetryBit(message.data, message.appSubType);
  } catch (const utils::io_error& error) {
    YUL_LOG(2) << *this << operation << error.what();
    return false;
  }
  prv_updateNextSendTime(message, true);
  return true;
}

// Receiving

yul::hvx::DeliveryResult::type PersistedHVXConnection::receiveMessage(
    const yul::hvx::MessageIn& message) {
  const std::string& sender = message.from.address;
  YUL_LOG(6) << *this << ":receiveMessage from pin=" << sender;
  YUL_LOG(5) << relayLogName << options.type << "]::receiveMessage id=" << message.id
             << " from pin=" << sender;
  try {
    msg::MessageContext context{Pin(sender), utils::DataBuffer(std::string(message.data)),
                                message.id};
    yul::guarded(*this, [&] { options.receive(context); });
  } catch (const yul::pin::invalid_pin& error) {
    YUL_LOG(3) << relayLogName << options.type
               << "]::receiveMessage received message with invalid pin=" << sender
               << " id=" << message.id << ": " << error.what();
  }
  resumeSending();
  return yul::hvx::DeliveryResult::Delivered;
}

// The relay's reports

void PersistedHVXConnection::receiveDeliveryNotification(const DeliveryInfo& info) {
  const utils::PinSet pins = toPinSet(info.destinations);
  const auto log = [&](const auto&... rest) {
    YUL_LOG(5) << *this << "::receiveDeliveryNotification: id=" << info.id
               << " status=" << info.status << (std::string() + ... + yul::string::printed(rest));
  };
  if (info.status == Status::Delivered) {
    log(" pins=", pins);
    prv_handleDeliveryInfoDelivered(info.id, pins);
    prv_notifyDestinations(pins, true);
    return resumeSending();
  }
  auto message = prv_getUnsentMessage(info.id);
  if (message && info.status == Status::Acked) {
    log();
    return prv_handleDeliveryInfoAcked(*message);
  }
  if (message && info.status == Status::Error) {
    log(" pins=", pins);
    return prv_handleDeliveryInfoError(info.error, pins, *message);
  }
  log(" could not load message");
  const auto awaited = awaited_.find(info.id);
  if (info.status == Status::Error && awaited != awaited_.end() && strikeOff(pins, awaited->second))
    awaited_.erase(awaited);
}

void PersistedHVXConnection::prv_handleDeliveryInfoAcked(Message& message) {
  constexpr char operation[] = "::prv_handleDeliveryInfoAcked: ";
  const auto destinations = message.destinations.value_or(utils::PinSet());
  YUL_LOG(6) << *this << operation << " PINs=" << destinations;
  if (!message.noDeliveryConfirmation && settings().ackedRetryTimeout.count()) {
    message.state = unsent::acked;
    message.ackRetries = message.ackRetries.value_or(0) + 1;
    if (message.ackRetries == 1u) message.sendRetries = 1;
    prv_updateNextSendTime(message, false);
  } else {
    YUL_LOG(6) << *this << operation << "delivery confirmation not requested for message";
    prv_finish(message);
  }
  prv_notifyDestinations(destinations, false);
}

void PersistedHVXConnection::prv_handleDeliveryInfoDelivered(std::uint32_t id,
                                                             const utils::PinSet& pins) {
  auto awaited = awaited_.extract(id);
  auto message = awaited ? awaited.mapped() : prv_getUnsentMessage(id);
  if (!message) return;
  YUL_LOG(6) << *this << "::prv_handleDeliveryInfoDelivered:  PINs=" << pins;
  if (const auto* listener = prv_listenerOf(*message))
    yul::guarded(*this, [&] { (*listener)(pins, *message->foreignKeyData); });
  if (!awaited) return prv_updateMessageDestinations(pins, *message);
  if (!strikeOff(pins, awaited.mapped())) awaited_.insert(std::move(awaited));
}

void PersistedHVXConnection::prv_handleDeliveryInfoError(Error::type error,
                                                         const utils::PinSet& pins,
                                                         Message& message) {
  constexpr char operation[] = "::prv_handleDeliveryInfoError: ";
  if (yul::hvx::isTemporary(error)) {
    YUL_LOG(5) << *this << operation
               << "temporary network error for message id=" << message.messageId
               << " error=" << error << "; will retry later";
    message.state = error == Error::NotSent ? unsent::localFail : unsent::remoteFail;
    if (message.sendRetries) --message.sendRetries;  // that was no try
    return prv_updateNextSendTime(message, false);
  }
  YUL_LOG(2) << *this << operation << "permanent network error for message id=" << message.messageId
             << " error=" << error;
  prv_updateMessageDestinations(pins, message);
  core_.core.hvxErrorNotification(error);
}

void PersistedHVXConnection::prv_updateMessageDestinations(const utils::PinSet& settled,
                                                           Message& message) {
  constexpr char operation[] = "::prv_updateMessageDestinations: ";
  if (!strikeOff(settled, message)) return prv_updateNextSendTime(message, false);
  if (settled.pins().empty()) {
    YUL_LOG(3) << *this << operation
               << "no destinations included with DeliveryInfo - assume all destinations";
  } else {
    YUL_LOG(7) << *this << operation << "all destinations have been processed";
  }
  prv_resetNextSendTimeFor(message.messageId);
}

// The relay has it, which is enough.
void PersistedHVXConnection::prv_finish(const Message& message) {
  if (prv_listenerOf(message)) {
    awaited_[message.messageId] = {.subtype = message.subtype,
                                   .destinations = message.destinations,
                                   .foreignKeyData = message.foreignKeyData};
  }
  prv_resetNextSendTimeFor(message.messageId);
}

std::vector<database::UnsentMessage> PersistedHVXConnection::takeUndelivered(
    const std::string& subtype, const Matcher& hasKey) {
  const auto isOther = [&](const Message& message) {
    return message.subtype != subtype || !hasKey(message.foreignKeyData.value_or(""));
  };
  std::vector<Message> taken;
  prv_getUnsentMessages(taken, subtype);
  std::erase_if(taken, isOther);
  for (const auto& message : taken) prv_resetNextSendTimeFor(message.messageId);
  std::erase_if(awaited_, [&](const auto& awaited) {
    if (isOther(awaited.second)) return false;
    taken.push_back(awaited.second);
    return true;
  });
  return taken;
}

const PersistedHVXConnection::DeliveryListener* PersistedHVXConnection::prv_listenerOf(
    const Message& message) const {
  if (!message.subtype || !message.foreignKeyData) return nullptr;
  const auto listener = deliveryListeners_.find(*message.subtype);
  return listener == deliveryListeners_.end() ? nullptr : &listener->second;
}

// Each may be a row: all in one write.
void PersistedHVXConnection::prv_notifyDestinations(const utils::PinSet& pins, bool delivered) {
  yul::guarded(*this, [&] {
    yul::db::Transaction transaction(core_.db.database(), true);
    for (const auto& pin : pins.pins()) options.onDestination(pin, delivered);
    transaction.commit();
  });
}

}  // namespace kgx::hvx
