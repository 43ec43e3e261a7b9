#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "runtime/pin/pin.h"
#include "runtime/quota.h"
#include "store/people/account_move.h"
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

// Settles which account is on the device that a packet comes from, before anybody handles it: then
// its PIN alone tells who its sender is. An id that a packet names is no secret and proves nothing
// (see store/people/account_move.h), so the profile service is asked. What would make somebody
// another waits for the answer; the id of somebody who has none yet is stored when it comes.
class AccountPins : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Takes a packet that has to wait: for the service, or behind what its sender has sent before.
  // False when it needn't. Throws hvx::not_delivered when too much waits already, or it can't be
  // stored.
  bool postpone(std::optional<std::int64_t> registrationId, const char* contentType,
                const yul::hvx::MessageIn& packet);
  void handleKnown();  // what waits for an answer that the contact list has brought
  void resume(std::span<data::WaitingPacket> packets);  // that waited when the last run ended
  // Whether an invitation to it waits, or can't come yet.
  bool mayInviteTo(const std::string& conference) const;

  // Asks whether an account is on a device. Who is already known under its id, without proof, loses
  // that when the service says no.
  void ask(std::int64_t registrationId, const yul::pin::Pin& pin);
  // What the profile service knows of accounts that were looked up.
  void update(const yul::json::parser::Array& pins);

 private:
  struct Question {
    std::int64_t registrationId;
    std::vector<data::WaitingPacket> packets = {};  // of the device, that wait for the answer
    bool isUnderWay = false;
    unsigned attempts = 0;
    std::shared_ptr<yul::io::TimerTask> timer = {};
  };

  bool prv_isSettled(const yul::pin::Pin& pin) const;
  void prv_ask(const yul::pin::Pin& pin);
  void prv_awaitAnswer(const yul::pin::Pin& pin);
  void prv_onTimer(yul::pin::Pin pin);
  void prv_onAnswer(std::int64_t registrationId, const yul::pin::Pin& pin,
                    const yul::json::parser::Array* pins);
  void prv_handle(const yul::pin::Pin& pin, std::optional<data::User> user);
  std::optional<data::User> prv_move(std::int64_t registrationId, const yul::pin::Pin& pin);
  void prv_deny(std::int64_t registrationId, const yul::pin::Pin& pin);

  std::map<yul::pin::Pin, Question> questions_;  // by the device
  yul::Quota asked_{5, std::chrono::minutes(1)};
  bool isHandling_ = false;  // what has waited
};

}  // namespace kmx::core
