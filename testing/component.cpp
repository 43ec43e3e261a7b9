/*
 * Plays a component of the handset through a Unix datagram socket, bound under its name in the
 * home's "publish" folder, where the core's socket is "kmxcore". A datagram has four parts with
 * zero bytes between them: receiver, sender, "internal" and the JSON. Failures to bind, to send or
 * to hear something in time are thrown.
 */
#include "testing/component.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "programs/server/server.h"

namespace testing_support {
namespace {

// The copy stops one byte short of the array, which began as zeros, so the path stays terminated;
// a longer one is cut.
sockaddr_un addressOf(const std::filesystem::path& path) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  path.native().copy(address.sun_path, sizeof address.sun_path - 1);
  return address;
}

}  // namespace

// As platform/publish.cpp has it, whose settings are those of one home for each process.
Component::Component(const std::filesystem::path& home, std::string name)
    : folder_(home / "publish"),
      name_(std::move(name)),
      socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
  // bind() makes the socket's file, so the folder must be there first.
  std::filesystem::create_directories(folder_);
  const auto own = addressOf(folder_ / name_);
  if (::bind(socket_.descriptor(), reinterpret_cast<const sockaddr*>(&own), sizeof own)) {
    throw std::runtime_error(name_ + " can't subscribe");
  }
}

void Component::say(const std::string& json) {
  // The zeros are added as single characters, because a string literal would end at them.
  const auto datagram = std::string("kmxcore") + '\0' + name_ + '\0' + "internal" + '\0' + json;
  const auto core = addressOf(folder_ / "kmxcore");
  if (::sendto(socket_.descriptor(), datagram.data(), datagram.size(), 0,
               reinterpret_cast<const sockaddr*>(&core), sizeof core) < 0) {
    throw std::runtime_error(name_ + " can't reach the core");
  }
}

server::Json Component::hears() {
  pollfd wanted{socket_.descriptor(), POLLIN, 0};
  if (::poll(&wanted, 1, std::chrono::milliseconds(server::patience()).count()) != 1) {
    throw std::runtime_error(name_ + " waited in vain");
  }
  std::string datagram(65536, '\0');
  datagram.resize(::recv(socket_.descriptor(), datagram.data(), datagram.size(), 0));
  // JSON has no raw zero bytes, so the last one stands right before it.
  return server::Json(std::string_view(datagram).substr(datagram.rfind('\0') + 1));
}

}  // namespace testing_support
