/*
 * Stores outgoing messages, hands them to the core, and decides from the result whether they are
 * kept for another attempt. A message enters through send(), which checks its expiry and keys,
 * asks prv_turnOf whether it may go, saves it, and then passes the core's answer to
 * prv_handleOutboundMessageResponse. What stays stored comes back through pro_retry(), which takes
 * the old entry out and calls send() again, so a repeated message gets a new id. The stored
 * messages are the shared state: both the choice of turn and the handling of results read them.
 */
#include "groups/sync/server/persisted_proxy.h"

#include <algorithm>

#include "groups/common/log_prefix.h"
#include "groups/common/text.h"
#include "groups/core/host/outside.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"

namespace kgx::proxy {
namespace {

using database::UnsentMessage;
constexpr char logName[] = "KGX::proxy::PersistedProxy";

const char* contentOf(const UnsentMessage& message) {
  return message.subtype == unsent::cmime ? unsent::cmime : unsent::yulIm;
}

bool hasExpired(const UnsentMessage& message) {
  // A message without an expiry doesn't expire, and one whose expiry equals the present
  // millisecond still goes.
  return message.expiry && *message.expiry < utils::certainNowMs();
}

}  // namespace

// The base is given options.retries before the parameter is moved into the member; inside this
// list, options means the parameter.
PersistedProxy::PersistedProxy(Neighbours neighbours, Options options)
    : PersistedConnection(neighbours.loop, neighbours.db, unsent::proxy, options.retries,
                          neighbours.outside.nextId),
      options(std::move(options)),
      core_(neighbours) {
  // These are asked anew, and the last run's would keep that from happening for a while.
  removeMessages(unsent::access);
  // While such a request is stored in a state other than localFail, prv_turnOf answers Never and a
  // new one is dropped.
  removeMessages(unsent::membership);
}

// Handshakes need a foreign key, access and backup requests also the group's server id. Other
// subtypes pass unchecked. prv_turnOf relies on this check when it dereferences groupServerId for
// a backup.
bool PersistedProxy::prv_hasItsKeys(const UnsentMessage& message) const {
  constexpr utils::LogPrefix at{logName, "::prv_send: invalid "};
  if (message.subtype == unsent::handshake)
    return message.foreignKeyData || at.fail("PeerHandshakeRequest - ", " missing foreignKey");
  const bool isAccess = message.subtype == unsent::access;
  if (!isAccess && message.subtype != unsent::backup) return true;
  return (message.groupServerId && message.foreignKeyData) ||
         at.fail(isAccess ? "AccessRequest" : "BackupRequest", " - missing",
                 message.groupServerId ? "" : " groupServerId",
                 message.foreignKeyData ? "" : " foreignKey");
}

// One request for the user's groups, and one for access to each, is enough; a group's backup
// requests go in their order.
PersistedProxy::Turn PersistedProxy::prv_turnOf(const UnsentMessage& message) {
  const std::string& subtype = *message.subtype;
  const bool isOfGroup = subtype == unsent::access || subtype == unsent::backup;
  if (!isOfGroup && subtype != unsent::membership) return Turn::Now;

  database::PersistedInterface::Messages stored;
  prv_getUnsentMessages(stored, subtype, message.groupServerId);
  if (subtype == unsent::backup) {
    const auto numberOf = [](const UnsentMessage& request) {
      return utils::toNumberOr<std::uint32_t>(request.foreignKeyData.value_or(""), 0);
    };
    // Request numbers decide, not the order of storing. With 7 stored, a new request 9 has to
    // wait; with 9 stored, a new 7 goes at once. An equal number isn't older, and a key that is no
    // number counts as 0.
    const auto isOlder = [&](const auto& other) { return numberOf(other) < numberOf(message); };
    if (std::ranges::none_of(stored, isOlder)) return Turn::Now;
    YUL_LOG(6) << logName << "::prv_send: Message " << message.messageId
               << " is being queued due to an older undelivered Backup request for group "
               << *message.groupServerId;
    return Turn::Later;
  }
  if (stored.empty()) return Turn::Now;
  if (stored.front().state == unsent::localFail) {
    // The stored request is still waiting to go out, so the new one takes its place instead of
    // being dropped.
    prv_resetNextSendTimeFor(stored.front().messageId);
    return Turn::Now;
  }
  YUL_LOG(6) << logName << "::prv_send: dropping extra "
             << (isOfGroup ? "access request for group" : "membership request");
  return Turn::Never;
}

// The subtype must be set, as it is dereferenced at once; pro_retry checks that before it calls.
bool PersistedProxy::send(UnsentMessage message) {
  const std::string what = std::string(contentOf(message)) + " - " + *message.subtype;
  if (hasExpired(message)) {
    YUL_LOG(3) << logName << "::prv_send: message " << what
               << " will not be sent, message has expired";
    return true;
  }
  YUL_LOG(6) << logName << "::prv_send: Sending proxy message: " << what;
  if (!prv_hasItsKeys(message)) return false;
  message.messageId = nextMessageId();
  message.messageType = messageType();
  // The id is assigned first because prv_turnOf logs it, and the new message is not stored yet, so
  // it can't be found there as its own predecessor.
  const Turn turn = prv_turnOf(message);
  if (turn == Turn::Never) return true;

  // The transport forgets what it couldn't send when the process ends. What nobody will confirm
  // stays here until there is a connection.
  const bool goesNow = turn == Turn::Now && isSendingAllowed(message.subtype) &&
                       (isConnected() || !message.noDeliveryConfirmation);
  // A message that has to wait is stored as localFail, the same state as after a failure that may
  // be retried, so pro_retry can pick it up later.
  message.state = goesNow ? unsent::initial : unsent::localFail;
  YUL_LOG(6) << logName << "::prv_send: saving proxy message: " << what << " - " << message.state;
  // Saved before it is sent: the handler of the result loads the message by its id, and without
  // the entry could do no more than log the result.
  prv_scheduleMessage(message);
  if (goesNow) {
    prv_handleOutboundMessageResponse(message.messageId, pro_sendOutboundMessage(message));
    YUL_LOG(6) << logName << "::prv_send: Sent proxy message: " << message.messageId;
  }
  // True means accepted, not delivered: the core may have refused the message just now.
  return true;
}

std::string PersistedProxy::pro_sendOutboundMessage(const UnsentMessage& message) {
  constexpr char operation[] = "KGX::proxy::HvxProxy::HvxProxy::pro_sendOutboundMessage: ";
  // Copied, not bound to a reference, because pins() is called on the temporary that value_or
  // returns. Without destinations the set is empty, which is passed on for YUL IM but refused for
  // CMIME.
  const auto destinations = message.destinations.value_or(utils::PinSet()).pins();
  if (message.subtype != unsent::cmime) {
    YUL_LOG(5) << operation << "Proxing outbound YUL IM message id=" << message.messageId;
    std::vector<std::string> pins;
    for (const Pin& pin : destinations) pins.push_back(pin.text());
    return core_.outside.sendYulIm(pins, message.data);
  }
  if (destinations.size() != 1) {
    YUL_LOG(3) << operation << "failing CMIME message id=" << message.messageId
               << " with not exactly one destination in pins.";
    // Spelled like the core's own result, so that the handler takes it for a permanent failure and
    // doesn't retry.
    return "RequestError";
  }
  const Pin& invitee = *destinations.begin();
  YUL_LOG(5) << operation << "Proxing outbound CMIME message id=" << message.messageId
             << " for pin=" << invitee;
  return yul::string::printed(core_.outside.sendCmime(invitee, message.data));
}

// Sorts results into three: permanent failures leave the store, NotRegistered and QueueFull wait
// for a retry, and everything else counts as sent. An unknown result name therefore counts as sent
// too.
void PersistedProxy::prv_handleOutboundMessageResponse(std::uint32_t messageId,
                                                       const std::string& result) {
  constexpr char operation[] = "::prv_handleOutboundMessageResponse: ";
  auto message = prv_getUnsentMessage(messageId);
  if (!message) {
    YUL_LOG(5) << logName << operation << "unable to load message " << messageId << '(' << result
               << ')';
  } else if (result == "RequestError" || result == "PermanentFailure") {
    YUL_LOG(2) << logName << operation << "message " << messageId << " failed permanently";
    prv_resetNextSendTimeFor(messageId);
  } else if (result == "NotRegistered" || result == "QueueFull") {
    YUL_LOG(2) << logName << operation << "message " << messageId << " failed - will retry";
    // sendRetries stays as it is, so attempts that the core turned away for now don't use up the
    // limit.
    message->state = unsent::localFail;
    prv_updateNextSendTime(*message, false);
  } else if (!settings().sentRetryTimeout.count() || message->noDeliveryConfirmation) {
    // Nobody will confirm it, or no time is set for waiting, so there is nothing to keep it for.
    prv_resetNextSendTimeFor(messageId);
  } else {
    YUL_LOG(6) << logName << operation << "message " << messageId
               << " (type=" << message->subtype.value_or("") << ") was sent or queued";
    message->state = unsent::sent;
    // Counts the sends that the core took. With maxSendRetries at 3, the count goes 1, 2, 3 over
    // three sends, and pro_retry gives up when the message is due once more.
    ++message->sendRetries;
    prv_updateNextSendTime(*message, false);
  }
}

void PersistedProxy::requestDone(const char* subtype,
                                 const std::optional<std::string>& foreignKey) {
  YUL_LOG(5) << logName << "::requestDone messageType=" << subtype;
  removeMessages(subtype, foreignKey);
}

// Goes through the messages that are due and returns whether there are more, as
// prv_getRetryMessages reported it.
bool PersistedProxy::pro_retry() {
  constexpr char operation[] = "::pro_retry: ";
  database::PersistedInterface::Messages due;
  const bool hasMore = prv_getRetryMessages(due);
  for (auto& message : due) {
    bool goesAgain = false;
    if (hasExpired(message)) {
      YUL_LOG(3) << logName << operation
                 << "message has expired, deleting message id=" << message.messageId;
    } else if (message.sendRetries >= settings().maxSendRetries) {
      YUL_LOG(3) << logName << operation
                 << "max send retries reached, deleting message id=" << message.messageId;
    } else {
      YUL_LOG(5) << logName << operation << "retry message id=" << message.messageId;
      // The data is loaded while the entry still exists, since the next step takes it out of the
      // store.
      goesAgain = message.subtype && prv_getUnsentMessageData(message);
    }
    // Must come before send(): an access or membership request that was sent earlier would
    // otherwise meet its own entry in prv_turnOf and be dropped as a duplicate.
    prv_resetNextSendTimeFor(message.messageId);
    // send() doesn't touch sendRetries, so the count goes along to the new entry.
    if (goesAgain) send(std::move(message));
  }
  return hasMore;
}

}  // namespace kgx::proxy
