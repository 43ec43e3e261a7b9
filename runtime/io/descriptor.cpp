/*
 * Makes descriptors non-blocking and closes owned ones just once, as each way of giving one up
 * goes through release(), which leaves -1 behind.
 */
#include "runtime/io/descriptor.h"

#include <fcntl.h>

#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/file.h"

namespace yul::io {

bool setNonBlock(int descriptor) {
  const auto fail = [&](const char* action) {
    YUL_LOG(2) << "yul::io::setNonBlock(): "
               << "Can't " << action << " fcntl() flags for fd=" << descriptor << ": "
               << os::errorText(errno);
    return false;
  };
  // F_SETFL replaces the whole set, so the present flags are read first and kept.
  const int flags = ::fcntl(descriptor, F_GETFL);
  if (flags == -1) return fail("get");
  return ::fcntl(descriptor, F_SETFL, flags | O_NONBLOCK) == 0 || fail("set");
}

SocketDescriptor::~SocketDescriptor() {
  const os::SavedErrno saved;
  close();
}

SocketDescriptor& SocketDescriptor::operator=(SocketDescriptor&& other) noexcept {
  // Otherwise a move to itself would close the socket.
  if (this != &other) {
    close();
    descriptor_ = other.release();
  }
  return *this;
}

int SocketDescriptor::release() { return std::exchange(descriptor_, -1); }

bool SocketDescriptor::close() {
  // Emptied before the attempt, lest the destructor repeat a failed close on a number that may by
  // then belong to another file.
  const int descriptor = release();
  if (descriptor == -1 || os::closeNoIntr(descriptor)) return true;
  YUL_LOG(2) << "yul::io::SocketDescriptor: Can't close socket fd=" << descriptor << ": "
             << os::errorText(errno) << "; it will be leaked!";
  return false;
}

}  // namespace yul::io
