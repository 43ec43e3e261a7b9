/*
 * Carries messages between processes as datagrams on local sockets. Opening a subscription binds a
 * socket to a path made from the folder and the name, and writing sends to the path made from the
 * receiver's name, so the two sides need the same folder setting. Reading finds the descriptor by
 * name and turns one datagram back into a record. The map of subscriptions is shared by the
 * threads of the process; reading and writing do their socket work without its lock.
 */
#include "platform/publish.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "platform/settings.h"

// Each subscriber is a datagram socket in one folder, with the subscriber's name. A datagram holds
// the three texts, each with its final zero, and then the data. Without a folder all are alone.
namespace {

std::mutex mutex;
// From name to descriptor. The map owns the descriptors: they are closed when a subscription is
// closed or opened anew, not by whoever got one from platform_publish_open().
std::map<std::string, int> subscriptions;  // guarded by the mutex

std::string meetingPlace() { return platform::Settings()["publish.dir"]; }

bool makeAddress(const std::string& subscriber, sockaddr_un& address) {
  const std::string folder = meetingPlace();
  const auto allowed = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-'; };
  const std::string path = folder + '/' + subscriber;
  address = {.sun_family = AF_UNIX, .sun_path = {}};
  // The path must be shorter than sun_path, to leave room for its final zero. The allowed
  // characters include neither a dot nor a slash, so a name can't lead out of the folder.
  if (folder.empty() || subscriber.empty() || path.size() >= sizeof address.sun_path ||
      !std::all_of(subscriber.begin(), subscriber.end(), allowed)) {
    return false;
  }
  ::mkdir(folder.c_str(), 0700);
  // The final zero isn't copied; it is there because the address was zeroed above.
  path.copy(address.sun_path, path.size());
  return true;
}

int descriptorOf(const char* subscriber) {
  const std::lock_guard lock(mutex);
  const auto found = subscriptions.find(subscriber);
  return found == subscriptions.end() ? -1 : found->second;
}

// The added zero ends a text, and it also makes the size at least 1, so that null means a lack of
// memory even for empty data.
char* duplicate(const char* text, std::size_t size) {
  char* const copy = static_cast<char*>(std::malloc(size + 1));
  if (copy) std::memcpy(copy, text, size);
  if (copy) copy[size] = 0;
  return copy;
}

}  // namespace

int platform_publish_open(const char* subscriber) {
  const int fd = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (fd < 0) return -1;
  if (!meetingPlace().empty()) {
    sockaddr_un address;
    const bool isNamed = makeAddress(subscriber, address);
    // Binding fails while the path exists, even if nobody listens there any more.
    if (isNamed) ::unlink(address.sun_path);  // of an earlier process
    if (!isNamed || ::bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof address)) {
      ::close(fd);
      return -1;
    }
  }
  const std::lock_guard lock(mutex);
  const auto [entry, isNew] = subscriptions.try_emplace(subscriber, fd);
  // The name was open already: the new descriptor takes its place, and the old one is no longer
  // valid for its users.
  if (!isNew) ::close(std::exchange(entry->second, fd));
  return fd;
}

int platform_publish_read(const char* subscriber, platform_publish_msg** msg) {
  const int fd = descriptorOf(subscriber);
  if (fd < 0) return PLATFORM_PUBLISH_FATAL;
  // Asks for the full length of the next datagram without taking it. Should another reader take
  // that one first, the lengths may differ below, which gives EIO.
  const auto size = ::recv(fd, nullptr, 0, MSG_PEEK | MSG_TRUNC);
  if (size < 0) return errno == EAGAIN ? PLATFORM_PUBLISH_EMPTY : PLATFORM_PUBLISH_FATAL;
  std::string datagram(static_cast<std::size_t>(size), '\0');
  if (::recv(fd, datagram.data(), datagram.size(), 0) != size) return EIO;

  auto* const record =
      static_cast<platform_publish_msg*>(std::calloc(1, sizeof(platform_publish_msg)));
  if (!record) return ENOMEM;
  *msg = record;
  std::size_t start = 0;
  // With to "a", from "b", type "t" and data "xy" the datagram has 8 bytes: the texts start at 0,
  // 2 and 4, the data at 6. The record was zeroed, so it can be freed however many texts are set.
  for (char** text : {&record->to, &record->from, &record->type}) {
    const auto end = datagram.find('\0', start);
    if (end == std::string::npos) {
      platform_publish_free_msg(msg);
      return EBADMSG;
    }
    *text = duplicate(&datagram[start], end - start);
    start = end + 1;
  }
  record->size = static_cast<uint32_t>(datagram.size() - start);
  record->data = duplicate(&datagram[start], record->size);
  if (record->to && record->from && record->type && record->data) return PLATFORM_PUBLISH_MESSAGE;
  platform_publish_free_msg(msg);
  return ENOMEM;
}

int platform_publish_write(platform_publish_msg* msg) {
  std::string datagram;
  for (const char* text : {msg->to, msg->from, msg->type}) datagram.append(text, strlen(text) + 1);
  if (msg->size) datagram.append(static_cast<const char*>(msg->data), msg->size);
  sockaddr_un address;
  const bool known = makeAddress(msg->to, address);
  // The message is gone from here on, also when sending fails, so the address had to be made
  // before.
  platform_publish_free_msg(&msg);
  if (!known) return EINVAL;

  const int fd = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  // The error is kept before close() can change errno. A receiver whose queue is full gives
  // EAGAIN, as the socket doesn't block.
  const int error = fd >= 0 && ::sendto(fd, datagram.data(), datagram.size(), MSG_NOSIGNAL,
                                        reinterpret_cast<sockaddr*>(&address), sizeof address) >= 0
                        ? 0
                        : errno;
  if (fd >= 0) ::close(fd);
  return error;
}

int platform_publish_close(const char* subscriber) {
  const std::lock_guard lock(mutex);
  const auto found = subscriptions.find(subscriber);
  if (found == subscriptions.end()) return -1;
  sockaddr_un address;
  if (makeAddress(subscriber, address)) ::unlink(address.sun_path);
  ::close(found->second);
  subscriptions.erase(found);
  return 0;
}

void platform_publish_free_msg(platform_publish_msg** msg) {
  if (!*msg) return;
  // The list holds copies of the pointers, so the record itself can be freed along with its parts.
  // Parts that are null do no harm.
  for (void* part : {static_cast<void*>((*msg)->to), static_cast<void*>((*msg)->from),
                     static_cast<void*>((*msg)->type), (*msg)->data, static_cast<void*>(*msg)}) {
    std::free(part);
  }
  *msg = nullptr;
}
