#pragma once

#include <chrono>
#include <optional>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"

namespace kmx::core {

// Agrees on a key with the server, before anything else can be registered. Has a content type of
// its own on the relay.
class KeyNegotiation : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  std::optional<SetupError::type> start();
  // Forgets one without an answer: when it has waited too long, or with force at once.
  void clear(bool force, std::chrono::steady_clock::time_point now);
  void receive(const yul::hvx::MessageIn& message);
  void onDeliveryInfo(const yul::hvx::DeliveryInfo& info);

  // Finds out whether a disabled service is back.
  void checkServiceDisabled();
};

}  // namespace kmx::core
