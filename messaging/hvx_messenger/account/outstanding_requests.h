#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/message_type.h"
#include "runtime/io/clock.h"

namespace yul::io {
class TimerTask;
}
namespace yul::yul_im {
class ServerMessageTle;
}

namespace kmx::core {

struct ServerRequest {
  std::uint32_t requestId;
  std::uint32_t hvxId;  // of the relay message that carried it
  yul::yul_im::Message::type type;
  std::optional<yul::io::Clock::time_point> sentTime;  // none while it is queued
};

std::ostream& operator<<(std::ostream& out, const ServerRequest& request);

// The requests that the messaging server hasn't answered yet: at most one of each type. Once
// one is forgotten here, the next AccountSetup::doServerRequests() repeats it.
class OutstandingRequests : public yul::Concern<HvxMessenger> {
 public:
  using Clock = yul::io::Clock;
  using MessageType = yul::yul_im::Message::type;
  using Result = hvx::YulImSender::Result;

  using Concern::Concern;
  ~OutstandingRequests();

  std::int32_t nextId() const;

  // Sends nothing but MessageOutstanding while there is one of the type.
  Result::type sendYulImServerRequest(const yul::yul_im::ServerMessageTle& request,
                                      bool allowUnregistered);
  // The same; answers whether one of its type is on its way now, this or an earlier one.
  bool ensureSent(const yul::yul_im::ServerMessageTle& request, bool allowUnregistered);

  std::optional<MessageType> typeOf(std::uint32_t requestId) const;
  std::optional<ServerRequest> carriedBy(std::uint32_t hvxId) const;

  // Whether a response answers a request of that type, which is settled then.
  bool take(std::uint32_t requestId, MessageType type);

  // No answer is expected any more, and the request may be sent again.
  void forget(std::uint32_t requestId);
  void forgetType(MessageType type);
  // Forgets those that have waited too long, or with force all that have left the queue; and the
  // negotiation of a key. Answers whether there was any.
  bool clearOutstandingRequests(bool force, Clock::time_point now = Clock::now());

  // It has left, or a part of its answer has come: the time that it may wait begins.
  void startWaiting(MessageType type);
  // For it and the negotiation of a key. During the set-up, where the user looks on, what has
  // waited too long is repeated; later, when he next looks at the application.
  void startTimer();

 private:
  std::map<MessageType, ServerRequest> outstanding_;
  std::shared_ptr<yul::io::TimerTask> timer_;
};

}  // namespace kmx::core
