#pragma once

#include "runtime/io/descriptor.h"

namespace kmx::marlow {

// Carries the commands of SocketUiCommunicator from any thread to the loop.
class CommandPipe {
 public:
  CommandPipe();  // throws kmx::core::init_error

  const yul::io::SocketDescriptor& readEnd() const { return readEnd_; }
  bool write(char command) const;  // false when the pipe is full, but for a stop; never waits

 private:
  yul::io::SocketDescriptor readEnd_, writeEnd_;
};

}  // namespace kmx::marlow
