/*
 * Ties the event loop to the C transport library. The library names its descriptors through
 * prv_fdCallback, the loop watches them, and prv_reportEvents hands back what occurred; from
 * inside that call the library can run its other callbacks. A message then goes through clock_,
 * held_ and prv_receive to a consumer, a delivery report through prv_findRoute to Route::report. A
 * fatal error on that way waits in fatal_ until the library has returned. The callbacks share
 * state_, pending_ and fatal_ without a lock, so they belong on the thread that built the object.
 */
#include "ports/relay/transport.h"

#include <algorithm>
#include <iterator>
#include <sstream>
#include <utility>

#include "platform/transport.h"
#include "ports/device/init_error.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/names.h"
#include "runtime/os/scoped_timer.h"
#include "runtime/pin/pin.h"
#include "runtime/text/hex.h"
#include "store/profile/profile.h"

namespace kmx::marlow {
namespace {

namespace content_type = yul::hvx::content_type;
using Error = yul::hvx::DeliveryInfo::Error;
using Status = yul::hvx::DeliveryInfo::Status;
using RelayResult = yul::hvx::SendResult;
using yul::io::Event;

constexpr char logName[] = "kmx::marlow::Transport";

// The library's numbers print by name.
std::string named(int value, yul::log::Names<int> names) {
  std::ostringstream out;
  yul::log::printName(out, value, names);
  return out.str();
}

std::string stateName(int state) {
  return named(state, {{MARLOW_TRANSPORT_DISCONNECTED, "Disconnected"},
                       {MARLOW_TRANSPORT_CONNECTED, "Connected"},
                       {MARLOW_TRANSPORT_NOT_INITIALIZED, "NotInitialized"}});
}

std::string eventNames(unsigned events) {
  std::ostringstream out;
  yul::log::printFlags(out, events,
                       {{MARLOW_TRANSPORT_READ, "Read"},
                        {MARLOW_TRANSPORT_WRITE, "Write"},
                        {MARLOW_TRANSPORT_HANGUP, "Disconnected"},
                        {MARLOW_TRANSPORT_ERROR, "Error"},
                        {MARLOW_TRANSPORT_IGNORE, "Ignore"}},
                       "None");
  return out.str();
}

// The caller passes its own name, since __PRETTY_FUNCTION__ in here would give logNull's. It
// returns void so that a callback can log and leave in one return statement.
void logNull(const char* field, const char* function) {
  YUL_LOG(2) << logName << ": Illegal nullptr value from transport API in " << field
             << " detected by " << function;
}

Status statusOf(int status) {
  switch (status) {
    case 0:
      return Status::Error;
    case 1:
      return Status::Acked;
    case 2:
      return Status::Delivered;
    default:
      YUL_LOG(3) << logName << ": Unknown delivery_status=" << status
                 << " from transport API; treating as " << Status::Error;
      return Status::Error;
  }
}

Error::type errorOf(int error) {
  // The position is the library's number: 0 is GeneralFailure, 16 is Stale. The order must not
  // change, and a new error goes at the end.
  constexpr Error::type errors[] = {Error::GeneralFailure,
                                    Error::RouteFailure,
                                    Error::FailureAtService,
                                    Error::UnhandledCommand,
                                    Error::BadFormat,
                                    Error::TooBig,
                                    Error::HvxTimeout,
                                    Error::InvalidServiceIdentifier,
                                    Error::DecryptionError,
                                    Error::HvxServiceBlocked,
                                    Error::TransportBlocked,
                                    Error::MfhServiceBlocked,
                                    Error::InvalidPin,
                                    Error::MessageBlocked,
                                    Error::Disabled,
                                    Error::InvalidHvxIdentifier,
                                    Error::Stale};
  // The sign is tested before the number is used as an index. Both -1 and 17 end as
  // GeneralFailure.
  if (error >= 0 && error < static_cast<int>(std::size(errors))) return errors[error];
  YUL_LOG(3) << logName << ": Unknown delivery_error=" << error
             << " from transport API; treating as " << Error::GeneralFailure;
  return Error::GeneralFailure;
}

// All or nothing: a null among the names clears those already copied, so that a report never
// carries part of a list. A count of 0 is a success with no names, whatever the pointer is.
bool copyDestinations(const marlow_transport_delivery_info& info,
                      yul::hvx::DeliveryInfo::Destinations& destinations) {
  if (info.num_destinations && !info.destinations) {
    logNull("info.destinations", __PRETTY_FUNCTION__);
    return false;
  }
  for (std::uint32_t i = 0; i < info.num_destinations; ++i) {
    if (!info.destinations[i]) {
      logNull("info.destinations[i]", __PRETTY_FUNCTION__);
      destinations.clear();
      return false;
    }
    destinations.emplace_back(info.destinations[i]);
  }
  return true;
}

// The library gives one time for each destination, in an array of the same length, so
// num_destinations counts both. Without the array the times stay empty and the report still goes
// out with its destinations.
void copyLastConnectedTimes(const marlow_transport_delivery_info& info,
                            yul::hvx::DeliveryInfo::LastConnectedTimes& times) {
  if (info.num_destinations && !info.last_active_timestamps) {
    logNull("info.last_active_timestamps", __PRETTY_FUNCTION__);
    return;
  }
  times.assign(info.last_active_timestamps, info.last_active_timestamps + info.num_destinations);
}

}  // namespace

// Ties a content type to who takes its messages and reports. It owns nothing: the consumer lies in
// consumers_ and the limiter is a member of the Transport, so neither may move or go before the
// route.
struct Transport::Route {
  const char* contentType;
  const Consumers::Channel& consumer;
  RateLimiter* limiter;  // null for what goes past the limiters
  bool withDestinations;

  void report(const DeliveryInfo& info) const {
    if (limiter) limiter->onDeliveryInfo(info);  // first, so that its slot is free
    consumer.report(info);
  }
};

// Members are built in the order of their declaration, not of this list: routes_ refers to
// consumers_ and the limiters and has to come after them. handle_ starts as null and gets the
// library's handle only in the body, when everything that the callbacks touch is there.
Transport::Transport(yul::io::AsyncLoop& loop, const data::Profile& profile, Consumers consumers,
                     RateLimiter::Options yulImOptions, RateLimiter::Options cmimeOptions,
                     const std::filesystem::path& directory)
    : loop_(loop),
      profile_(profile),
      consumers_(std::move(consumers)),
      thread_(::pthread_self()),
      clock_(directory / "clock"),
      held_(loop, directory,
            [this](const auto& message, auto& type) { return prv_receive(message, type); }),
      cmime_(
          loop, [this](const auto& message) { return send(content_type::cmime, message); },
          std::move(cmimeOptions)),
      yulIm_(
          loop, [this](const auto& message) { return send(content_type::yulIm, message); },
          std::move(yulImOptions)),
      kgxk_(loop, [this](const auto& message) { return send(content_type::kgxk, message); },
            {.name = content_type::kgxk}),
      kgxd_(loop, [this](const auto& message) { return send(content_type::kgxd, message); },
            {.name = content_type::kgxd}),
      routes_{{content_type::yulIm, consumers_.yulIm, &yulIm_, true},
              {content_type::cmime, consumers_.cmime, &cmime_, false},
              {content_type::keyNego, consumers_.keyNego, nullptr, false},
              {content_type::kgxk, consumers_.kgxk, &kgxk_, true},
              {content_type::kgxd, consumers_.kgxd, &kgxd_, true}},
      state_(MARLOW_TRANSPORT_NOT_INITIALIZED),
      handle_(nullptr, marlow_transport_shutdown) {
  YUL_LOG(5) << logName
             << ": Constructing with threadId=" << yul::string::Hex{&thread_, sizeof thread_};
  YUL_LOG(5) << logName << ": Creating API handle";
  // The library hands this back as the context of each callback, so the object must keep its
  // address as long as the handle lives.
  handle_.reset(marlow_transport_get_transport_handle(
      this, prv_receiveCallback, prv_deliveryCallback, prv_fdCallback, prv_statusCallback));
  // With a null handle, handle_ doesn't call marlow_transport_shutdown.
  if (!handle_) throw core::init_error("Failed to create transport handle");
  YUL_LOG(5) << logName << ": API handle created";

  // Only 1 is success. When this throws, ~Transport doesn't run, but handle_ is already a complete
  // member, and its deleter shuts the library's handle down.
  if (const int result = marlow_transport_initialize(handle_.get()); result != 1) {
    YUL_LOG(2) << logName << ": Failed to initialize transport handle; result="
               << named(result, {{1, "True"}, {0, "False"}});
    throw core::init_error("Failed to initialize transport handle");
  }
  YUL_LOG(5) << logName << ": Handle initialized";
}

Transport::~Transport() {
  YUL_LOG(5) << logName << ": Shutting down transport";
  // Done here and not left to the member's destructor, so that the shutdown falls between the two
  // log lines. The other members are still alive while it runs.
  handle_.reset();
  YUL_LOG(5) << logName << ": Transport shut down";
}

yul::hvx::SendResult::type Transport::sendKeyNego(const MessageOut& message) {
  return send(content_type::keyNego, message);
}

// All outgoing messages end here, those of the limiters through the lambdas that the constructor
// gave them. The record only borrows: its pointers lead into message and destinations, which both
// last until the library's call has returned.
yul::hvx::SendResult::type Transport::send(const char* contentType, const MessageOut& message) {
  YUL_LOG(5) << logName << ": Sending " << contentType << ' ' << message;
  std::vector<const char*> destinations;
  for (const std::string& qualifier : message.qualifiers) destinations.push_back(qualifier.c_str());
  // Mode 1 becomes request 3, mode 2 becomes 1 and mode 3 becomes 2. The mode is used as an index
  // without a check, so a new one needs its entry here.
  constexpr std::uint32_t requests[] = {0, 3, 1, 2};  // by DeliveryInfoMode
  const marlow_transport_message_out record{
      .to = message.to.c_str(),
      .destinations = destinations.empty() ? nullptr : destinations.data(),
      .num_destinations = static_cast<std::uint32_t>(destinations.size()),
      .content_type = contentType,
      .message_type = message.kind.code,
      .message_subtype = message.kind.detail,
      .id = message.id,
      .data = message.data.data(),
      .length = static_cast<std::uint32_t>(message.data.size()),
      .delivery_info_request = requests[message.mode],
      .annotation = message.serverKey ? message.serverKey->c_str() : nullptr};

  const int answer = marlow_transport_send(handle_.get(), &record);
  // The raw answer is kept for the log. An answer of 7 is returned as PermanentFailure and logged
  // as "PermanentFailure (*unknown* [code=7])".
  auto result = static_cast<RelayResult::type>(answer);
  if (result > RelayResult::PermanentFailure) {
    result = RelayResult::PermanentFailure;
    YUL_LOG(2) << logName << ": Unknown transport send result=" << answer << "; treating as "
               << result;
  }
  YUL_LOG(result == RelayResult::Ok ? 6 : 3)
      << logName << ": send() result=" << result << " (" << static_cast<RelayResult::type>(answer)
      << ") for " << message;
  return result;
}

bool Transport::isConnected() const { return state_ == MARLOW_TRANSPORT_CONNECTED; }

void Transport::setRemoteConfiguration(const std::string& configuration) {
  YUL_LOG(5) << logName << ": Update platform config";
  const int error = marlow_transport_set_remote_configuration(
      handle_.get(), configuration.data(), static_cast<std::uint32_t>(configuration.size()));
  // Here 0 is success, while marlow_transport_initialize and marlow_transport_get_queued_messages
  // answer 1 for it.
  if (error) {
    YUL_LOG(2) << logName << ": Failed to update platform config; error=" << error;
  } else {
    YUL_LOG(5) << logName << ": Successfully updated platform config";
  }
}

bool Transport::setUserInfo() {
  // The PIN comes first, so a profile that lacks both is logged as having no PIN. An ecoId that
  // isn't set counts the same as an empty one.
  const char* const missing = profile_.pin() == yul::pin::nullPin               ? "PIN"
                              : profile_->ecoId.value_or(std::string()).empty() ? "ecoId"
                                                                                : nullptr;
  if (!missing) return true;
  YUL_LOG(2) << logName << ": cannot set user info with no profile " << missing << " set; ignoring";
  return false;
}

bool Transport::ackCurrentMessage(DeliveryResult::type result) {
  if (!pending_) {
    YUL_LOG(6) << logName << ": No unacked message outstanding; ignored explicit ack with "
               << result;
    return false;
  }
  // Cleared before the answer goes out, so that a message is answered once: a second call finds
  // null and returns false, and prv_receiveCallback then drops the result that the consumer
  // returns.
  const auto& message = *std::exchange(pending_, nullptr);
  marlow_transport_send_delivery_result(handle_.get(), message.receipt_id, result, message.id,
                                        message.content_type);
  return true;
}

void Transport::ackQueuedMsgsAsNotSent() {
  marlow_transport_queued_message_list list{};
  // Only 1 means that the list has been filled.
  if (marlow_transport_get_queued_messages(handle_.get(), &list) != 1) {
    YUL_LOG(4) << logName
               << ": Failed to get the list of queued messages to mark as not sent; ignoring";
    return;
  }
  if (!list.num_queued_messages) return;
  if (!list.queued_messages) return logNull("msgs.queued_messages", __PRETTY_FUNCTION__);
  YUL_LOG(5) << logName << ": Failing the delivery of " << list.num_queued_messages
             << " queued message(s) as not sent";
  yul::os::ScopedTimer timer("fail_queued_messages");
  for (std::uint32_t i = 0; i < list.num_queued_messages; ++i) {
    const auto& [id, contentType] = list.queued_messages[i];
    if (!contentType) {
      logNull("msgs.queued_messages[i].content_type", __PRETTY_FUNCTION__);
      continue;
    }
    const Route* const route = prv_findRoute(contentType);
    // Key negotiation has a route but no limiter, so its messages are passed over just like those
    // of an unknown type.
    if (!route || !route->limiter) {
      YUL_LOG(4) << logName << ": Can't fail the delivery of queued message id=" << id
                 << " with unknown content type=" << contentType << "; ignoring";
      continue;
    }
    // Guarded one by one, so that a consumer that throws on one report doesn't keep the others
    // from theirs. The id is copied into the lambda because it is a structured binding, which not
    // every compiler lets a lambda capture by reference.
    prv_guarded([&, id = id] {
      route->report({.id = id, .status = Status::Error, .error = Error::NotSent});
    });
  }
  timer.stop();
  // Freed only after the loop, which reads each id and content type out of the list.
  marlow_transport_free_queued_message_list(&list);
}

// Nothing may be thrown through the library. What has to end the run goes on behind it.
template <class Call>
void Transport::prv_guarded(Call call) {
  // yul::guarded logs an ordinary exception and ends it there; a yul::fatal_error comes through
  // and is kept here.
  try {
    yul::guarded(logName, call);
  } catch (const yul::fatal_error&) {
    // prv_reportEvents throws it again once marlow_transport_fd_event has returned. A second fatal
    // error before that takes the place of the first.
    fatal_ = std::current_exception();
  }
}

// Only logs: a callback on another thread still runs to its end. The right thread is the one that
// built the object.
void Transport::prv_checkThread() const {
  const pthread_t thread = ::pthread_self();
  if (::pthread_equal(thread, thread_)) return;
  YUL_LOG(1) << logName << ": Callback called from unexpected threadId="
             << yul::string::Hex{&thread, sizeof thread}
             << "; expected from threadId=" << yul::string::Hex{&thread_, sizeof thread_};
}

// The parameter is a std::string so that == compares the text; two const char pointers would be
// compared by address, and the library's differ from ours. The result stays valid as long as the
// Transport, since routes_ never changes. Null means that no route has this type.
const Transport::Route* Transport::prv_findRoute(const std::string& contentType) const {
  const auto route = std::find_if(routes_.begin(), routes_.end(),
                                  [&](const Route& r) { return r.contentType == contentType; });
  return route == routes_.end() ? nullptr : &*route;
}

void Transport::prv_receiveCallback(void* context, const marlow_transport_message_in* message) {
  Transport& self = *static_cast<Transport*>(context);
  self.prv_checkThread();
  if (!message->addr) return logNull("message->addr", __PRETTY_FUNCTION__);
  if (!message->qual) return logNull("message->qual", __PRETTY_FUNCTION__);
  // Null data is fine when the length is 0. A message refused by one of these three checks gets no
  // answer at all, and the clock doesn't hear of it.
  if (!message->data && message->length) return logNull("message->data", __PRETTY_FUNCTION__);

  self.prv_guarded([&] {
    const MessageIn in{{message->addr, message->qual},
                       message->id,
                       {static_cast<const char*>(message->data), message->length},
                       static_cast<std::uint32_t>(message->timestamp)};
    YUL_LOG(7) << logName << ": Received " << in << " ts=" << in.timestamp;
    // The clock comes before the consumer, which so already works with the corrected time of day.
    if (self.clock_.onMessage(in.timestamp)) {
      YUL_LOG(5) << logName << ": The time of day has jumped; ts=" << in.timestamp;
      // Has a guard of its own: when this consumer throws an ordinary exception, the message is
      // still received.
      yul::guarded(logName, self.consumers_.timeJumped);
    }
    // From here until the callback ends, ackCurrentMessage can answer this message. It needs the
    // library's record for that, since the receipt_id isn't in MessageIn.
    self.pending_ = message;
    const auto result = self.held_.receive(in, message->content_type);
    // Null when the consumer has answered by itself; its own answer counts then, and the result is
    // dropped.
    if (self.pending_) self.ackCurrentMessage(result);
  });
  // Needed after an exception, when the line above was skipped and the message stays without an
  // answer. The pointer is the library's and must not be used once this callback has returned.
  self.pending_ = nullptr;
}

// held_ calls this through the lambda from the constructor. The routes are asked first, so isPush
// decides only on types that have none.
yul::hvx::DeliveryResult::type Transport::prv_receive(const MessageIn& message,
                                                      const std::string& contentType) {
  if (const Route* const route = prv_findRoute(contentType))
    return route->consumer.receive(message);
  if (!consumers_.isPush(contentType)) {
    YUL_LOG(4) << logName << ": Ignoring message id=" << message.id
               << " with unknown content type=" << contentType << "; replying with "
               << DeliveryResult::NotDelivered;
    return DeliveryResult::NotDelivered;
  }
  if (yul::pin::isValid(message.from.address)) {  // only servers push
    YUL_LOG(3) << logName << ": Dropping " << contentType << " push from a user: " << message;
  } else {
    consumers_.push(std::to_string(message.id), std::string(message.data));
  }
  // A push that was dropped gets the same answer as one that was handed on; only an unknown type
  // is answered with NotDelivered.
  return DeliveryResult::Delivered;
}

void Transport::prv_deliveryCallback(void* context, const marlow_transport_delivery_info* info) {
  Transport& self = *static_cast<Transport*>(context);
  self.prv_checkThread();
  if (!info->content_type) return logNull("info->content_type", __PRETTY_FUNCTION__);

  self.prv_guarded([&] {
    YUL_LOG(7) << logName << ": Delivery for " << info->content_type << ": id=" << info->id
               << " status="
               << named(info->delivery_status, {{0, "Error"}, {1, "Acked"}, {2, "Delivered"}})
               << " error=" << info->delivery_error;
    // The code keeps the library's number beside the translated error, so that one which errorOf
    // doesn't know can still be told from a real GeneralFailure.
    DeliveryInfo report{.id = info->id,
                        .status = statusOf(info->delivery_status),
                        .code = static_cast<std::uint32_t>(info->delivery_error)};
    // Read only for a failure: the 0 in a good report would otherwise turn into GeneralFailure.
    if (info->delivery_status == 0) report.error = errorOf(info->delivery_error);

    const Route* const route = self.prv_findRoute(info->content_type);
    if (!route) {
      YUL_LOG(4) << logName << ": Ignoring unexpected " << report;
      return;
    }
    // The order counts: copyDestinations fills the report for each route that wants names, and
    // only then is it asked whether the times are wanted too. That is so for a Stale error of
    // yulIm_ alone. If the names can't be copied, the report goes out without them.
    if (route->withDestinations && copyDestinations(*info, report.destinations) &&
        route->limiter == &self.yulIm_ && report.status == Status::Error &&
        report.error == Error::Stale) {
      copyLastConnectedTimes(*info, report.lastConnectedTimes);
    }
    route->report(report);
  });
}

void Transport::prv_statusCallback(void* context, int state) {
  Transport& self = *static_cast<Transport*>(context);
  self.prv_checkThread();
  self.prv_guarded([&] { self.prv_onStatus(state); });
}

void Transport::prv_onStatus(int state) {
  YUL_LOG(5) << logName << ": Status: state=" << stateName(state);
  // Set before any consumer is called, so that isConnected() already gives them the new state.
  state_ = state;
  constexpr int reserved = 128;
  switch (state) {
    case MARLOW_TRANSPORT_CONNECTED:
      // A disabled account leaves the queues waiting and asks for no server requests, but
      // connectivity is told all the same.
      if (!profile_->isDisabled) {
        // Only these two queues start by themselves. Those of kgxk_ and kgxd_ wait for
        // sendKgxkFromQueue and sendKgxdFromQueue.
        cmime_.sendFromQueue();
        yulIm_.sendFromQueue();
        // Guarded by itself, so that an ordinary exception here doesn't keep connectivity from
        // hearing of the connection.
        yul::guarded(logName, consumers_.doServerRequests);
      }
      consumers_.connectivity(true);
      break;
    case MARLOW_TRANSPORT_DISCONNECTED:
      consumers_.connectivity(false);
      break;
    case MARLOW_TRANSPORT_NOT_INITIALIZED:
      YUL_LOG(2) << logName
                 << ": Transport API reports that initialization failed asynchronously via state="
                 << stateName(state) << "; stopping loop to shutdown and try again";
      loop_.stop();
      break;
    case reserved:
      YUL_LOG(4) << logName << ": Ignoring unexpected Status: state=" << stateName(state);
      break;
  }
}

// The library's bits for what happens on descriptors are the loop's, too.
void Transport::prv_fdCallback(void* context, int fd, unsigned events) {
  Transport& self = *static_cast<Transport*>(context);
  self.prv_checkThread();
  self.prv_guarded([&] {
    YUL_LOG(7) << logName << ": Fd callback: fd=" << fd << " events=" << eventNames(events);
    // Ignore outweighs the other bits: Read together with Ignore ends the watch.
    if (events & MARLOW_TRANSPORT_IGNORE) return self.loop_.unmonitor(fd);
    self.loop_.monitor(fd, static_cast<Event::type>(events),
                       [&self, fd](Event::type occurred) { self.prv_reportEvents(fd, occurred); });
  });
}

void Transport::prv_reportEvents(int fd, Event::type events) {
  YUL_LOG(7) << logName << ": Reporting events=" << events << " on fd=" << fd;
  // The library may call back from in here, which is why prv_guarded holds fatal errors back.
  marlow_transport_fd_event(handle_.get(), fd, events);
  // Now only the loop's frames are above, and the error may pass. It is taken out of fatal_ first,
  // so that the next event doesn't throw it again.
  if (fatal_) std::rethrow_exception(std::exchange(fatal_, nullptr));
}

}  // namespace kmx::marlow
