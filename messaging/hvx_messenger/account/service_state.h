#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "runtime/io/clock.h"

namespace yul::io {
class TimerTask;
}

namespace kmx::core {

struct ServerRequest;

// What the relay's reports say of the service: that it is disabled for this account, that it is
// back, or that the server has gone away.
class ServiceState : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;
  ~ServiceState();

  // Two errors disable the service; every other one shows that it is there.
  void updateServiceDisabled(yul::hvx::DeliveryInfo::Error::type error, const char* source,
                             const yul::hvx::DeliveryInfo* info = nullptr);
  void resumeAtOnce();  // when it is back next, however often it was lately: the user waits for it

  // The report on any message.
  void onDeliveryInfo(const yul::hvx::DeliveryInfo& info, const char* contentType);
  // On one of the protocol's: it may have been a request to the server.
  void onYulImDeliveryInfo(const yul::hvx::DeliveryInfo& info);

 private:
  void prv_resume();
  bool prv_findNewServer(const yul::hvx::DeliveryInfo& info, const ServerRequest& request);

  std::optional<yul::io::Clock::time_point> lastResumed_, lastServerReset_;
  std::shared_ptr<yul::io::TimerTask> timer_;  // to resume later
};

}  // namespace kmx::core
