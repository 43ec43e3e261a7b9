#pragma once

#include <pthread.h>

#include <functional>
#include <string>
#include <string_view>

#include "messaging/relay/rate_limiter.h"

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
      std::function<DeliveryResult::type(const MessageIn&)> receive;
      std::function<void(const DeliveryInfo&)> report;
    };
    Channel yulIm, cmime, keyNego, kgxk, kgxd;
    std::function<bool(const std::string& contentType)> isPush;
    std::function<void(const std::string& id, const std::string& data)> push;
    std::function<void()> doServerRequests;  // the connection stands, and the account may use it
    std::function<void(bool connected)> connectivity;  // whatever the account may do
  };

  // Throws kmx::core::init_error when the library can't be used.
  Transport(yul::io::AsyncLoop& loop, const data::Profile& profile, Consumers consumers,
            RateLimiter::Options yulImOptions, RateLimiter::Options cmimeOptions);
  ~Transport();
  Transport(const Transport&) = delete;
  Transport& operator=(const Transport&) = delete;

  RateLimiter::SendResult::type sendCmime(const MessageOut& message,
                                          RateLimiter::DequeueFunction onDequeue, bool mayQueue);
  RateLimiter::SendResult::type sendYulIm(const MessageOut& message,
                                          RateLimiter::DequeueFunction onDequeue, bool mayQueue);
  RateLimiter::SendResult::type sendKgxk(const MessageOut& message,
                                         RateLimiter::DequeueFunction onDequeue, bool mayQueue);
  RateLimiter::SendResult::type sendKgxd(const MessageOut& message,
                                         RateLimiter::DequeueFunction onDequeue, bool mayQueue);
  void sendKgxkFromQueue();
  void sendKgxdFromQueue();

  // Past the limiters.
  yul::hvx::SendResult::type sendKeyNego(const MessageOut& message);
  yul::hvx::SendResult::type send(const char* contentType, const MessageOut& message);

  bool isConnected() const;
  void setRemoteConfiguration(const std::string& configuration);
  bool setUserInfo();  // whether the profile has what the relay needs to know the user

  // Answers the message that a consumer is just receiving, before it returns; false when there is
  // none, or when it has been answered.
  bool ackCurrentMessage(DeliveryResult::type result);

  // Reports what the library still holds as not sent; for the end of the run.
  void ackQueuedMsgsAsNotSent();

 private:
  struct Route;

  static void prv_receiveCallback(void* context, const marlow_transport_message_in* message);
  static void prv_deliveryCallback(void* context, const marlow_transport_delivery_info* info);
  static void prv_fdCallback(void* context, int fd, unsigned events);
  static void prv_statusCallback(void* context, int state);

  void prv_receive(const marlow_transport_message_in& message);
  void prv_deliver(const marlow_transport_delivery_info& info);
  void prv_onStatus(int state);
  void prv_reportEvents(int fd, unsigned events);
  void prv_checkThread() const;

  yul::io::AsyncLoop& loop_;
  const data::Profile& profile_;
  const Consumers consumers_;
  const pthread_t thread_;
  RateLimiter cmime_, yulIm_, kgxk_, kgxd_;
  void* handle_ = nullptr;
  int state_;
  const marlow_transport_message_in* pending_ = nullptr;  // while its consumer has it
};

}  // namespace kmx::marlow
