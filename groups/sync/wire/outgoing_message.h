#pragma once

#include <cstdint>

#include "groups/forward.h"

namespace kgx::msg {

// What goes over the relay as one message, of keys (KGXK) or of data (KGXD).
class OutgoingOuterMessage {
 public:
  virtual ~OutgoingOuterMessage() = default;

  virtual void serialize(utils::DataBuffer& out) const = 0;  // throws utils::io_error

  // How the transport classes it.
  std::uint32_t appType = 0;
  std::uint32_t appSubType = 0;
};

}  // namespace kgx::msg
