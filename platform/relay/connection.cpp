/*
 * Moves bytes between a socket and two buffers, and cuts what has come in into frames. A partial
 * send or an incomplete frame stays in its buffer for the next call.
 */
#include "platform/relay/connection.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace platform::relay {

Connection::~Connection() { ::close(descriptor_); }

bool Connection::flush() {
  while (hasOutput()) {
    const auto count =
        ::send(descriptor_, &output_[written_], output_.size() - written_, MSG_NOSIGNAL);
    if (count < 0 && errno == EINTR) continue;
    // A full socket isn't a loss: written_ remembers how far it got, and the next flush() goes on
    // from there.
    if (count < 0) return errno == EAGAIN;
    written_ += static_cast<std::size_t>(count);
  }
  output_.clear();
  written_ = 0;
  return true;
}

bool Connection::receive(const std::function<void(const Frame&)>& handle) {
  constexpr std::size_t chunk = 64 * 1024;
  const auto old = input_.size();
  input_.resize(old + chunk);
  const auto count = ::recv(descriptor_, &input_[old], chunk, 0);
  input_.resize(old + static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
  if (count < 0) return errno == EAGAIN || errno == EINTR;
  if (count == 0) return false;
  try {
    // The frames are views into input_, so it may only be shortened after the last one was
    // handled.
    std::string_view rest = input_;
    while (const auto frame = takeFrame(rest)) handle(*frame);
    input_.erase(0, input_.size() - rest.size());
  } catch (const std::runtime_error&) {
    return false;
  }
  return true;
}

}  // namespace platform::relay
