#pragma once

#include <optional>
#include <string>

namespace kgx::hvx {

// How a message is kept until it has arrived.
struct SendOptions {
  bool noDeliveryConfirmation = false;             // it is done when the relay has it
  std::optional<std::string> subtype = {};         // of kgx::unsent: whose listener hears of it
  std::optional<std::string> foreignKeyData = {};  // what that listener is told
};

}  // namespace kgx::hvx
