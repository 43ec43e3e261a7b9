#include "messaging/hvx_messenger/account/outstanding_requests.h"

#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/key_negotiation.h"
#include "protocol/tle.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/os/text.h"
#include "store/id_generator.h"
#include "store/people/contact_list_request.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::ContactListRequest;
using yul::yul_im::Message;

std::ostream& operator<<(std::ostream& out, const ServerRequest& request) {
  out << "kmx::core::HvxMessenger::ServerRequest[" << request.type
      << " requestId=" << request.requestId << " hvxId=" << request.hvxId;
  if (request.sentTime) out << " sentTime=" << request.sentTime->time_since_epoch().count();
  return out << ']';
}

OutstandingRequests::~OutstandingRequests() {
  if (timer_) timer_->cancel();
}

std::int32_t OutstandingRequests::nextId() const {
  return static_cast<std::int32_t>(core_.ids.next());
}

OutstandingRequests::Result::type OutstandingRequests::sendYulImServerRequest(
    const yul::yul_im::ServerMessageTle& request, bool allowUnregistered) {
  const auto type = request.type();
  if (outstanding_.contains(type)) return Result::MessageOutstanding;

  const auto requestId = request.requestId();
  const auto onDequeue = [this, requestId, type](const auto&, auto reason) {
    if (typeOf(requestId) != type) return;
    if (reason == yul::hvx::RateLimiter::DequeueReason::Sent) {
      startWaiting(type);
    } else {
      forget(requestId);
    }
  };
  const auto outcome = core_.sender.sendToServer(request, allowUnregistered, onDequeue, true);
  if (outcome) {
    outstanding_[type] = {requestId, outcome.id, type, {}};
    if (outcome.result == Result::Sent) startWaiting(type);
  } else {
    YUL_LOG(5) << owner_ << ": Could not send " << type << " result=" << outcome.result
               << "; will retry later";
  }
  return outcome.result;
}

bool OutstandingRequests::ensureSent(const yul::yul_im::ServerMessageTle& request,
                                     bool allowUnregistered) {
  const auto result = sendYulImServerRequest(request, allowUnregistered);
  return result <= Result::Queued || result == Result::MessageOutstanding;
}

std::optional<OutstandingRequests::MessageType> OutstandingRequests::typeOf(
    std::uint32_t requestId) const {
  for (const auto& [type, request] : outstanding_) {
    if (request.requestId == requestId) return type;
  }
  return std::nullopt;
}

std::optional<ServerRequest> OutstandingRequests::carriedBy(std::uint32_t hvxId) const {
  for (const auto& [type, request] : outstanding_) {
    if (request.hvxId == hvxId) return request;
  }
  return std::nullopt;
}

bool OutstandingRequests::take(std::uint32_t requestId, MessageType type) {
  return typeOf(requestId) == type && outstanding_.erase(type);
}

void OutstandingRequests::forget(std::uint32_t requestId) {
  if (const auto type = typeOf(requestId)) forgetType(*type);
}

void OutstandingRequests::forgetType(MessageType type) {
  const auto entry = outstanding_.extract(type);
  if (entry && (type == Message::ContactListUpdate || type == Message::ContactListUpdateRequest)) {
    ContactListRequest::clearRequestId(core_.db, entry.mapped().requestId);
  }
}

void OutstandingRequests::startWaiting(MessageType type) {
  outstanding_.at(type).sentTime = Clock::now();
  startTimer();
}

void OutstandingRequests::startTimer() {
  if (timer_ || core_.profile.setupState() == data::SyncState::Success) return;
  auto oldest = owner_.keyNegotiation->since();
  for (const auto& [type, request] : outstanding_) {
    if (request.sentTime && (!oldest || *request.sentTime < *oldest)) oldest = request.sentTime;
  }
  if (!oldest) return;
  timer_ = core_.loop.schedule(
      [this] {
        timer_ = nullptr;
        yul::guarded(owner_, [this] {
          // Without one, the set-up waits for the user.
          if (clearOutstandingRequests(false)) owner_.setup->doServerRequests();
        });
        startTimer();  // for those that haven't waited long enough
      },
      "Server requests", owner_.options.retryDelay, *oldest);
}

bool OutstandingRequests::clearOutstandingRequests(bool force, Clock::time_point now) {
  // First, as a failing database would keep it here, where it is due again at once.
  bool isAny = owner_.keyNegotiation->clear(force, now);
  for (const auto& [type, request] : std::map(outstanding_)) {
    if (!request.sentTime) continue;
    const auto waited = now - *request.sentTime;
    if (!force && waited < owner_.options.retryDelay) continue;
    YUL_LOG(5) << owner_ << ": Cleared " << type << " that was sent "
               << yul::os::durationText(waited) << " ago, so it can be retried";
    forgetType(type);
    isAny = true;
  }

  // What an earlier run has sent. Another request may be on its way already.
  if (const auto row = ContactListRequest::loadNextSent(core_.db);
      row && !typeOf(*row->requestId)) {
    YUL_LOG(4) << owner_ << ": Found outstanding " << *row << "; clearing requestId";
    ContactListRequest::clearRequestId(core_.db, *row->requestId);
    isAny = true;
  }
  return isAny;
}

}  // namespace kmx::core
