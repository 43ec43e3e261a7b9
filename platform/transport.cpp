/*
 * Links the core's C calls to a relay on a Unix socket, through one Transport per handle. A
 * one-shot timer makes the connection, and the relay has to answer the greeting before queued
 * frames go out. Outgoing messages stay in the queue until the relay says it has taken them, and
 * are sent again after a reconnection. Incoming messages and reports go to the core's callbacks,
 * and their results are remembered by serial so that a repeat is answered without a second
 * callback. While there is a connection, each event ends in a flush, which also decides whether to
 * watch for writing.
 */
#include "platform/transport.h"

#include <sys/socket.h>
#include <sys/timerfd.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <memory>
#include <random>
#include <unordered_map>
#include <utility>

#include "platform/relay/connection.h"
#include "platform/settings.h"

namespace {

using platform::relay::Connection;
using platform::relay::Frame;
using platform::relay::Kind;

constexpr long retryDelay = 100'000'000;  // ns, between attempts to reach the relay
constexpr std::size_t maxQueued = 1000;
constexpr std::size_t maxQueuedBytes = 8 * 1024 * 1024;
constexpr std::size_t maxAnswers = 10000;

// The library's one kind of handle. A timer does what mustn't happen inside the core's calls: it
// connects, and sends what the core has handed over.
class Transport {
 public:
  Transport(void* context, marlow_transport_receive_cb receive,
            marlow_transport_delivery_cb deliver, marlow_transport_fd_cb watch,
            marlow_transport_status_cb tellStatus)
      : context_(context),
        receive_(receive),
        deliver_(deliver),
        watch_(watch),
        tellStatus_(tellStatus) {}

  // Frames that the relay hasn't taken go with the queue, which lives in memory alone. Descriptors
  // are taken off watch before they are closed, because the system may give their numbers out
  // again.
  ~Transport() {
    if (connection_) {
      connection_->flush();
      watch_(context_, connection_->descriptor(), MARLOW_TRANSPORT_IGNORE);
    }
    if (timer_ >= 0) {
      watch_(context_, timer_, MARLOW_TRANSPORT_IGNORE);
      ::close(timer_);
    }
  }

  bool start() {
    // Without a relay or a PIN this still succeeds, but there is no timer, so the handle never
    // connects and messages pile up until send() finds no room.
    if (settings_["relay.socket"].empty() || settings_["transport.pin"].empty()) return true;
    timer_ = ::timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
    if (timer_ < 0) return false;
    watch_(context_, timer_, MARLOW_TRANSPORT_READ);
    wakeAfter(1);
    return true;
  }

  int send(const marlow_transport_message_out& message) {
    enum { Ok, TemporaryFailure, PermanentFailure };
    // A body above the limit could never fit, so it fails for good, while a lack of room may pass:
    // with 5 MiB queued, a body of 4 MiB gets 1, but one of 9 MiB gets 2 in any case.
    if (!message.to || !message.content_type || (message.length && !message.data) ||
        message.length > maxQueuedBytes) {
      return PermanentFailure;
    }
    if (queue_.size() >= maxQueued || queuedBytes_ + message.length > maxQueuedBytes) {
      return TemporaryFailure;
    }
    platform::relay::Send record{
        .serial = nextSerial_++,
        .to = message.to,
        .destinations = {message.destinations, message.destinations + message.num_destinations},
        .contentType = message.content_type,
        .type = message.message_type,
        .subtype = message.message_subtype,
        .id = message.id,
        .data = {static_cast<const char*>(message.data), message.length},
        .reports = message.delivery_info_request};
    if (message.annotation) record.annotation = message.annotation;
    // The frame is built once and kept until forget() removes it, so a repeat carries the same
    // serial. queuedBytes_ counts whole frames, and forget() subtracts the same size.
    Queued& queued = queue_.emplace_back(Queued{record.serial, record.id, record.contentType, {}});
    writeFrame(queued.frame, record);
    queuedBytes_ += queued.frame.size();
    if (isConnected_) {
      connection_->writeRaw(queued.frame);
      flushSoon();
    }
    return Ok;
  }

  void answer(std::uint32_t receipt, int result) {
    // The receipt must be that of the message now in the callback; a second answer, or one after
    // the callback has returned, finds current_ empty and is dropped.
    if (!current_ || receipt != receipt_) return;
    remember(*current_, result);
    connection_->write(platform::relay::Result{*current_, result});
    current_.reset();
  }

  void configure(std::string bytes) {
    configuration_ = std::move(bytes);
    if (!isConnected_) return;
    connection_->write(platform::relay::Config{*configuration_});
    flushSoon();
  }

  void onEvent(int fd, unsigned events) {
    isHandling_ = true;
    if (fd == timer_) {
      std::uint64_t expirations;
      // Reading clears the expiry, or the timer would stay readable. With a connection in place,
      // the timer has only served to reach the flush below.
      if (::read(timer_, &expirations, sizeof expirations) > 0 && !connection_) connect();
    } else if (connection_ && fd == connection_->descriptor()) {
      constexpr unsigned readable =
          MARLOW_TRANSPORT_READ | MARLOW_TRANSPORT_HANGUP | MARLOW_TRANSPORT_ERROR;
      // A hang-up or an error goes through receive() as well. Disconnecting waits until receive()
      // has returned, since it destroys the object that receive() runs on. Writability needs no
      // case, because the flush below deals with it.
      if (events & readable &&
          !connection_->receive([this](const Frame& frame) { handle(frame); })) {
        disconnect();
      }
    }
    isHandling_ = false;
    if (connection_) flush();
  }

  void listQueued(marlow_transport_queued_message_list& list) const {
    list = {static_cast<std::uint32_t>(queue_.size()), nullptr};
    if (queue_.empty()) return;
    auto* item = list.queued_messages = static_cast<marlow_transport_queued_message*>(
        std::calloc(queue_.size(), sizeof *list.queued_messages));
    for (const Queued& queued : queue_) *item++ = {queued.id, ::strdup(queued.contentType.c_str())};
  }

 private:
  struct Queued {
    std::uint64_t serial;
    std::uint32_t id;
    std::string contentType;
    std::string frame;
  };

  void wakeAfter(long nanoseconds) const {
    // No interval, so it fires once, and a new call replaces a time still pending. The value must
    // be 1 to 999999999: zero would disarm the timer.
    const itimerspec time{.it_interval = {}, .it_value = {0, nanoseconds}};
    ::timerfd_settime(timer_, 0, &time, nullptr);
  }

  void flushSoon() const {
    // During an event, onEvent() flushes at its end anyway. Outside one, the timer brings the
    // flush about, so that a failure is noticed there and not inside send().
    if (!isHandling_) wakeAfter(1);
  }

  void connect() {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    settings_["relay.socket"].copy(address.sun_path, sizeof address.sun_path - 1);
    const int fd = ::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    // On a Unix socket, connect() succeeds or fails at once even without blocking, so a busy or
    // absent relay means closing the socket and trying again in 0.1 s.
    if (fd >= 0 && !::connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address)) {
      connection_ = std::make_unique<Connection>(fd);
      connection_->write(platform::relay::Hello{settings_["transport.pin"]});
      watch_(context_, fd, MARLOW_TRANSPORT_READ);
      return;
    }
    if (fd >= 0) ::close(fd);
    wakeAfter(retryDelay);
  }

  void disconnect() {
    watch_(context_, connection_->descriptor(), MARLOW_TRANSPORT_IGNORE);
    connection_.reset();
    isWatchingOutput_ = false;
    wakeAfter(retryDelay);
    // The flag is cleared before the callback, so a send() from inside it only queues and doesn't
    // touch the missing connection. If the relay never answered the greeting, the core hears
    // nothing.
    if (std::exchange(isConnected_, false)) tellStatus_(context_, MARLOW_TRANSPORT_DISCONNECTED);
  }

  void flush() {
    if (!connection_->flush()) return disconnect();
    // Writing is watched only while output is left over, because a socket with room is always
    // writable and would keep waking the core.
    if (connection_->hasOutput() == isWatchingOutput_) return;
    isWatchingOutput_ = !isWatchingOutput_;
    watch_(context_, connection_->descriptor(),
           MARLOW_TRANSPORT_READ | (isWatchingOutput_ ? MARLOW_TRANSPORT_WRITE : 0));
  }

  void handle(const Frame& frame) {
    using namespace platform::relay;
    switch (frame.kind) {
      case Kind::Hello:
        if (configuration_) connection_->write(Config{*configuration_});
        // Queued frames go out in their order before isConnected_ is set, so messages that the
        // core sends from the status callback follow them.
        for (const Queued& queued : queue_) connection_->writeRaw(queued.frame);
        isConnected_ = true;
        tellStatus_(context_, MARLOW_TRANSPORT_CONNECTED);
        break;
      case Kind::Taken:
        forget(frame.read<Taken>().serial);
        break;
      case Kind::Message:
        receive(frame.read<Message>());
        break;
      case Kind::Report:
        report(frame.read<Report>());
        break;
      default:
        break;
    }
  }

  void forget(std::uint64_t serial) {
    const auto queued = std::find_if(queue_.begin(), queue_.end(),
                                     [&](const Queued& q) { return q.serial == serial; });
    if (queued == queue_.end()) return;
    queuedBytes_ -= queued->frame.size();
    queue_.erase(queued);
  }

  void receive(const platform::relay::Message& message) {
    // The relay didn't hear the answer, or had died between taking the message and saying so.
    if (const auto known = answers_.find(message.serial); known != answers_.end()) {
      connection_->write(platform::relay::Result{known->first, known->second});
      return;
    }
    const marlow_transport_message_in record{.addr = message.from.c_str(),
                                             .qual = message.qualifier.c_str(),
                                             .id = message.id,
                                             .content_type = message.contentType.c_str(),
                                             .data = message.data.data(),
                                             .length = std::uint32_t(message.data.size()),
                                             .timestamp = message.timestamp,
                                             .receipt_id = ++receipt_};
    // Set before the callback, because the core answers from inside it. If it did, current_ is
    // empty again and the answer below does nothing.
    current_ = message.serial;
    receive_(context_, &record);
    answer(receipt_, 1);  // when the core hasn't
  }

  void remember(std::uint64_t serial, int result) {
    answers_[serial] = result;
    answered_.push_back(serial);
    // Both containers hold the same serials; the 10001st pushes out the oldest, after which a
    // repeat of that one would count as new.
    if (answered_.size() <= maxAnswers) return;
    answers_.erase(answered_.front());
    answered_.pop_front();
  }

  void report(platform::relay::Report report) {
    const platform::relay::Taken taken{report.serial};
    if (answers_.contains(report.serial)) return connection_->write(taken);
    std::vector<const char*> destinations;
    for (const std::string& destination : report.destinations) {
      destinations.push_back(destination.c_str());
    }
    // Gives each destination a timestamp: with three destinations and one time, the other two are
    // 0.
    report.lastActive.resize(destinations.size());
    const marlow_transport_delivery_info record{
        .id = report.id,
        .content_type = report.contentType.c_str(),
        .delivery_status = report.status,
        .delivery_error = report.error,
        .destinations = destinations.data(),
        .num_destinations = std::uint32_t(destinations.size()),
        .last_active_timestamps = report.lastActive.data()};
    deliver_(context_, &record);
    remember(taken.serial, 0);
    connection_->write(taken);
  }

  const platform::Settings settings_;
  void* const context_;
  const marlow_transport_receive_cb receive_;
  const marlow_transport_delivery_cb deliver_;
  const marlow_transport_fd_cb watch_;
  const marlow_transport_status_cb tellStatus_;

  int timer_ = -1;
  std::unique_ptr<Connection> connection_;
  bool isConnected_ = false;  // the relay has answered
  bool isWatchingOutput_ = false;
  bool isHandling_ = false;
  std::optional<std::string> configuration_;

  std::deque<Queued> queue_;  // what the relay hasn't taken yet
  std::size_t queuedBytes_ = 0;
  // The upper half is random, so serials from different handles rarely meet; the lower half counts
  // messages from 0.
  std::uint64_t nextSerial_ = std::uint64_t{std::random_device{}()} << 32;

  std::uint32_t receipt_ = 0;
  std::optional<std::uint64_t> current_;  // the message that the core is receiving
  std::unordered_map<std::uint64_t, int> answers_;
  std::deque<std::uint64_t> answered_;  // oldest first
};

Transport& of(marlow_transport_handle handle) { return *static_cast<Transport*>(handle); }

}  // namespace

marlow_transport_handle marlow_transport_get_transport_handle(void* ctx,
                                                              marlow_transport_receive_cb receive,
                                                              marlow_transport_delivery_cb deliver,
                                                              marlow_transport_fd_cb watch,
                                                              marlow_transport_status_cb status) {
  return new Transport(ctx, receive, deliver, watch, status);
}

int marlow_transport_initialize(marlow_transport_handle handle) { return of(handle).start(); }

int marlow_transport_send(marlow_transport_handle handle,
                          const marlow_transport_message_out* message) {
  return of(handle).send(*message);
}

void marlow_transport_send_delivery_result(marlow_transport_handle handle, uint32_t receipt_id,
                                           int result, uint32_t, const char*) {
  of(handle).answer(receipt_id, result);
}

void marlow_transport_fd_event(marlow_transport_handle handle, int fd, unsigned events) {
  of(handle).onEvent(fd, events);
}

int marlow_transport_get_queued_messages(marlow_transport_handle handle,
                                         marlow_transport_queued_message_list* list) {
  of(handle).listQueued(*list);
  return 1;
}

void marlow_transport_free_queued_message_list(marlow_transport_queued_message_list* list) {
  for (uint32_t i = 0; i < list->num_queued_messages; ++i) {
    std::free(const_cast<char*>(list->queued_messages[i].content_type));
  }
  // Clearing the list afterwards leaves a second call nothing to free.
  std::free(list->queued_messages);
  *list = {};
}

int marlow_transport_set_remote_configuration(marlow_transport_handle handle, const void* data,
                                              uint32_t length) {
  of(handle).configure({static_cast<const char*>(data), length});
  return 0;
}

void marlow_transport_shutdown(marlow_transport_handle handle) { delete &of(handle); }
