#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

#include "ports/relay/envelope.h"
#include "ports/relay/message.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io
namespace yul::yul_im {
struct PlatformControlMultiRequest;
struct PlatformControlRequest;
}  // namespace yul::yul_im
namespace kmx::data {
class Profile;
}
namespace kmx::db {
class MasterDb;
}
namespace kmx::hvx {
class YulImSender;
}

namespace kmx::core {

// Reports this client and the registered applications to the server once a day, and blocks or
// unblocks them when the server says so.
class ClientStatusManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    data::Profile& profile;
    hvx::YulImSender& sender;
  };
  struct Options {
    std::chrono::seconds sendDelay;
    std::chrono::seconds retryDelay;
  };

  ClientStatusManager(Neighbours neighbours, Options options);
  ~ClientStatusManager();

  void start();  // does nothing when it has started

  void receivePlatformControlRequest(const EnvelopeIn& envelope,
                                     const yul::yul_im::PlatformControlRequest& message,
                                     const yul::hvx::Endpoint& from);
  void receivePlatformControlMultiRequest(const EnvelopeIn& envelope,
                                          const yul::yul_im::PlatformControlMultiRequest& message,
                                          const yul::hvx::Endpoint& from);

 private:
  struct Order;

  void prv_schedule(const char* label, std::chrono::seconds delay);
  void prv_send();
  void prv_onSent();
  void prv_recordTime();
  bool prv_isThisClient(std::int64_t pcid, std::int64_t appInstId) const;
  void prv_obey(const Order& order, const std::function<void()>& answer);

  const Neighbours core_;
  const Options options_;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
