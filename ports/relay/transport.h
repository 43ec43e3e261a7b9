#pragma once

#include <pthread.h>

#include <exception>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "ports/relay/held_messages.h"
#include "ports/relay/rate_limiter.h"
#include "ports/relay/relay_clock.h"
#include "runtime/io/event.h"

struct marlow_transport_delivery_info;
struct marlow_transport_message_in;

namespace kmx::data {
class Profile;
}

namespace kmx::marlow {

// The road to the relay and back, over the platform's transport library. What goes out passes a
// rate limiter for each content type; what comes in, messages and delivery reports, goes to the
// consumer of its content type.
class Transport {
 public:
  using MessageOut = yul::hvx::MessageOut;
  using MessageIn = yul::hvx::MessageIn;
  using DeliveryInfo = yul::hvx::DeliveryInfo;
  using DeliveryResult = yul::hvx::DeliveryResult;
  using RateLimiter = yul::hvx::RateLimiter;

  // Who takes what comes from the relay. None is called before the loop runs, so they may lead to
  // components that are built later.
  struct Consumers {
    struct Channel {
      std::function<DeliveryResult::type(const MessageIn&)> receive = {};
      std::function<void(const DeliveryInfo&)> report = {};
    };
    Channel yulIm = {}, cmime = {}, keyNego = {}, kgxk = {}, kgxd = {};
    std::function<bool(const std::string& contentType)> isPush = {};
    std::function<void(const std::string& id, const std::string& data)> push = {};
    // The connection stands, and the account may use it.
    std::function<void()> doServerRequests = {};
    // The connection has come or gone, whatever the account may do.
    std::function<void(bool connected)> connectivity = {};
    // The time of day has jumped: who waits for one has to look again.
    std::function<void()> timeJumped = {};
  };

  // The directory is for what it has to keep. Throws kmx::core::init_error when the library can't
  // be used.
  Transport(yul::io::AsyncLoop& loop, const data::Profile& profile, Consumers consumers,
            RateLimiter::Options yulImOptions, RateLimiter::Options cmimeOptions,
            const std::filesystem::path& directory);
  ~Transport();
  Transport(const Transport&) = delete;
  Transport& operator=(const Transport&) = delete;

  using SendResult = RateLimiter::SendResult;
  using DequeueFunction = RateLimiter::DequeueFunction;
  SendResult::type sendCmime(const MessageOut& message, DequeueFunction onDequeue, bool mayQueue) {
    return cmime_.send(message, std::move(onDequeue), mayQueue);
  }
  SendResult::type sendYulIm(const MessageOut& message, DequeueFunction onDequeue, bool mayQueue) {
    return yulIm_.send(message, std::move(onDequeue), mayQueue);
  }
  SendResult::type sendKgxk(const MessageOut& message, DequeueFunction onDequeue, bool mayQueue) {
    return kgxk_.send(message, std::move(onDequeue), mayQueue);
  }
  SendResult::type sendKgxd(const MessageOut& message, DequeueFunction onDequeue, bool mayQueue) {
    return kgxd_.send(message, std::move(onDequeue), mayQueue);
  }
  void sendKgxkFromQueue() { kgxk_.sendFromQueue(); }
  void sendKgxdFromQueue() { kgxd_.sendFromQueue(); }

  // Past the limiters.
  yul::hvx::SendResult::type sendKeyNego(const MessageOut& message);
  yul::hvx::SendResult::type send(const char* contentType, const MessageOut& message);

  bool isConnected() const;
  void setRemoteConfiguration(const std::string& configuration);
  bool setUserInfo();  // only checks that the profile has what the relay knows the user by

  // Answers the message that a consumer is just receiving, before it returns; false when there is
  // none, or when it has been answered.
  bool ackCurrentMessage(DeliveryResult::type result);

  // At the end of the run: reports what the library still holds as not sent, so that the next run
  // sends texts again.
  void ackQueuedMsgsAsNotSent();

 private:
  struct Route;

  static void prv_receiveCallback(void* context, const marlow_transport_message_in* message);
  static void prv_deliveryCallback(void* context, const marlow_transport_delivery_info* info);
  static void prv_fdCallback(void* context, int fd, unsigned events);
  static void prv_statusCallback(void* context, int state);

  template <class Call>
  void prv_guarded(Call call);
  void prv_checkThread() const;
  const Route* prv_findRoute(const std::string& contentType) const;
  DeliveryResult::type prv_receive(const MessageIn& message, const std::string& contentType);
  void prv_onStatus(int state);
  void prv_reportEvents(int fd, yul::io::Event::type events);

  yul::io::AsyncLoop& loop_;
  const data::Profile& profile_;
  const Consumers consumers_;
  const pthread_t thread_;
  yul::hvx::RelayClock clock_;
  yul::hvx::HeldMessages held_;
  RateLimiter cmime_, yulIm_, kgxk_, kgxd_;
  const std::vector<Route> routes_;  // by content type
  int state_;
  const marlow_transport_message_in* pending_ = nullptr;  // while its consumer has it
  std::exception_ptr fatal_;                              // on its way past the library's frames
  std::unique_ptr<void, void (*)(void*)> handle_;
};

}  // namespace kmx::marlow
