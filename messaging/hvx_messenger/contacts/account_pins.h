#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "runtime/pin/pin.h"
#include "store/people/waiting_packet.h"

namespace yul::hvx {
struct MessageIn;
}
namespace yul::io {
class TimerTask;
}
namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// Which PIN an account is on. Its registration id is no secret and proves nothing, so a known
// account moves only when the server's contact list, the user or the profile service says so. Who
// writes from another PIN under its id waits for the service, and counts as somebody without an id
// when that denies it or stays silent.
class AccountPins : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Takes a packet that has to wait: for the service, or behind what its sender has sent before.
  // False when it needn't. Throws hvx::not_delivered when too much waits already, or it can't be
  // stored.
  bool postpone(std::optional<std::int64_t> registrationId, const char* contentType,
                const yul::hvx::MessageIn& packet);
  void handleKnown();  // what waits for an answer that the contact list has brought
  void resume();       // what waited when the last run ended
  // Whether an invitation to it waits, or can't come yet.
  bool mayInviteTo(const std::string& conference) const;

  // What the profile service knows of accounts that were looked up.
  void update(const yul::json::parser::Array& pins);

 private:
  struct Question {
    std::vector<data::WaitingPacket> packets;  // that wait for its answer
    std::size_t bytes = 0;                     // of them
    bool isUnderWay = false;
    unsigned attempts = 0;
    std::shared_ptr<yul::io::TimerTask> timer;

    bool isAskedBy(const yul::pin::Pin& pin) const;
  };
  using Questions = std::map<std::int64_t, Question>;  // by registration id

  bool prv_isElsewhere(std::int64_t registrationId, const yul::pin::Pin& pin) const;
  void prv_add(data::WaitingPacket packet);
  bool prv_isSettled(const Question& question) const;
  void prv_ask(std::int64_t registrationId);
  void prv_awaitAnswer(std::int64_t registrationId);
  void prv_onTimer(std::int64_t registrationId);
  void prv_onAnswer(std::int64_t registrationId, const yul::pin::Pin& asker,
                    const yul::json::parser::Array* pins);
  void prv_handle(std::int64_t registrationId);
  void prv_move(std::int64_t registrationId, const yul::pin::Pin& pin);

  Questions questions_;
  bool isHandling_ = false;  // what has waited
};

}  // namespace kmx::core
