#include "host/command_pipe.h"

#include <unistd.h>

#include <cerrno>
#include <tuple>

#include "host/ui_communicator.h"
#include "ports/device/init_error.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"

namespace kmx::marlow {

CommandPipe::CommandPipe() {
  constexpr auto name = "kmx::marlow::CommandPipe: ";
  YUL_LOG(5) << name << "Creating command pipe";
  int ends[2];
  if (::pipe(ends) != 0) {
    YUL_LOG(2) << name << "Failed to create command pipe; errno=" << errno;
    throw core::init_error("Failed to create command pipe");
  }
  readEnd_ = yul::io::SocketDescriptor(ends[0]);
  writeEnd_ = yul::io::SocketDescriptor(ends[1]);
  if (!yul::io::setNonBlock(ends[0]) || !yul::io::setNonBlock(ends[1])) {
    throw core::init_error("Failed to set pipe non-blocking");
  }
}

bool CommandPipe::write(char command) const {
  while (yul::os::retry([&] { return ::write(writeEnd_.descriptor(), &command, 1); }) != 1) {
    if (errno != EAGAIN || command != SocketUiCommunicator::Command::Stop) return false;
    // The pipe is full of announced messages. The core fetches several for each, so that it can do
    // without some of them, but not without the stop.
    char dropped[4096];
    std::ignore = ::read(readEnd_.descriptor(), dropped, sizeof dropped);
  }
  return true;
}

}  // namespace kmx::marlow
