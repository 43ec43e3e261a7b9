#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "runtime/io/clock.h"

namespace kmx::key_nego {
class Serx;
}

namespace kmx::core {

// Agrees on a key with the server, before anything else can be registered. Has a content type of
// its own on the relay: our Nego, the server's Serx, our Devy with the key, and an empty answer.
class KeyNegotiation : public yul::Concern<HvxMessenger> {
 public:
  using Clock = yul::io::Clock;

  using Concern::Concern;

  SetupFailure sendKeyNegoNego();                  // unless one is under way
  std::optional<Clock::time_point> since() const;  // when one is
  // Forgets one without an answer: when it has waited too long, or with force at once. Answers
  // whether there was one.
  bool clear(bool force, Clock::time_point now);
  void receiveKeyNego(const yul::hvx::MessageIn& message);
  void onKeyNegoDeliveryInfo(const yul::hvx::DeliveryInfo& info);

  // Finds out whether a disabled service is back.
  void checkServiceDisabled();

  // With the key that was agreed on. What can't be encrypted is logged: what it is, and which
  // request fails for it.
  std::optional<std::string> encrypt(const std::string& text, const std::string& what,
                                     std::string_view request) const;
  std::optional<std::string> encryptPin(std::string_view request) const;

 private:
  struct Negotiation {
    Clock::time_point start;
    std::optional<std::uint32_t> negoId;  // of the relay message, while its failure counts
    std::string key = {};                 // once the Devy is sent
  };

  void prv_receiveSerx(const yul::hvx::MessageIn& message);
  SetupFailure prv_sendKeyNegoDevy(const key_nego::Serx& serx);
  void prv_complete(const yul::hvx::Endpoint& from);
  // The id of the relay message; none when it wasn't sent.
  std::optional<std::uint32_t> prv_sendKeyNegoMessage(const char* name,
                                                      const yul::hvx::Endpoint& to,
                                                      std::string_view payload);

  std::optional<Negotiation> negotiation_;
  std::optional<Clock::time_point> lastDisabledCheck_;
};

}  // namespace kmx::core
