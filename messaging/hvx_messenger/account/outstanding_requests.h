#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/message_type.h"

namespace yul::yul_im {
class ServerMessageTle;
}

namespace kmx::core {

// The requests that the messaging server hasn't answered yet: at most one of each type.
class OutstandingRequests : public yul::Concern<HvxMessenger> {
 public:
  using Clock = std::chrono::steady_clock;
  using MessageType = yul::yul_im::Message::type;

  using Concern::Concern;

  // Sends nothing but MessageOutstanding while there is one of the type.
  hvx::YulImSender::Result::type send(const yul::yul_im::ServerMessageTle& request,
                                      bool allowUnregistered);

  // Whether a response answers a request of that type, which is settled then.
  bool take(std::uint32_t requestId, MessageType type);

  // Forgets those that have waited too long, or with force all that have left the queue; and the
  // negotiation of a key.
  void clear(bool force, Clock::time_point now = Clock::now());

  // Whether the report was on one of them.
  bool onDeliveryInfo(const yul::hvx::DeliveryInfo& info);

 private:
  struct Request {
    std::uint32_t hvxId;  // of the relay message that carried it
    MessageType type;
    std::optional<Clock::time_point> sentTime;  // none while it is queued
  };

  std::map<std::uint32_t, Request> outstanding_;  // by request id
};

}  // namespace kmx::core
