#pragma once

#include <cstdint>

#include "groups/common/data_buffer.h"
#include "runtime/pin/pin.h"

namespace kgx::msg {

// A message that came over the relay.
struct MessageContext {
  yul::pin::Pin sender;
  utils::DataBuffer message;
  std::uint32_t messageId;
  std::uint16_t retryCount = 0;  // how often it was taken from the database
};

}  // namespace kgx::msg
