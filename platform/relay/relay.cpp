/*
 * Passes messages between devices that connect over a local socket, and keeps them until each
 * receiver has given a result. One thread does the work: it polls the sockets, handles frames,
 * runs posted commands, commits the journal and only then sends. The public methods of Relay just
 * post a command, so they can be called from other threads and from the listener, which runs on
 * the relay's thread. What waits for a device lies in the mailbox of its PIN, which outlasts its
 * connections. Letters are also in the journal; reports live in memory only.
 */
#include "platform/relay/relay.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <deque>
#include <list>
#include <map>
#include <mutex>
#include <random>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/relay/connection.h"
#include "platform/relay/journal.h"

namespace platform::relay {
namespace {

constexpr std::int32_t acked = 1, delivered = 2;
constexpr std::int32_t failureAtService = 2;  // an error

// Eight lower-case digits, or nothing for a text that is no PIN.
std::string normalPin(const std::string& text) {
  constexpr std::size_t digits = 8;
  if (text.empty() || text.size() > digits) return {};
  // Short texts get zeros in front: "2B2" becomes "000002b2".
  std::string pin(digits - text.size(), '0');
  for (const char c : text) {
    if (!std::isxdigit(static_cast<unsigned char>(c))) return {};
    pin += static_cast<char>(std::tolower(c));
  }
  return pin;
}

[[noreturn]] void fail(const std::string& what) {
  throw std::system_error(errno, std::generic_category(), what);
}

int listenAt(const std::string& path) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  if (path.size() >= sizeof address.sun_path) {
    errno = ENAMETOOLONG;
    fail(path);
  }
  path.copy(address.sun_path, sizeof address.sun_path - 1);
  const auto* const there = reinterpret_cast<const sockaddr*>(&address);
  const int fd = ::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  // Tries the path as a client would. A connection, or EAGAIN for a full queue, shows that another
  // relay is listening; otherwise the path is a leftover and may be removed.
  if (!::connect(fd, there, sizeof address) || errno == EAGAIN) {
    ::close(fd);
    errno = EADDRINUSE;
    fail(path + " is served already");
  }
  ::unlink(address.sun_path);  // of one that was killed
  if (fd < 0 || ::bind(fd, there, sizeof address) || ::listen(fd, SOMAXCONN)) fail(path);
  return fd;
}

}  // namespace

class Relay::Worker {
 public:
  Worker(const std::string& socket, Listener listener, const std::string& journal)
      : path_(socket), listener_(std::move(listener)), journal_(journal) {
    socket_ = listenAt(path_);  // first: the journal is that of whoever has the socket
    for (const Letter& letter : journal_.load()) mailboxes_[letter.pin].letters.push_back(letter);
    wake_ = ::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
  }

  void start() {
    thread_ = std::thread([this] { run(); });
  }

  ~Worker() {
    // Commands run in the order in which they were posted, so those before this one are still
    // carried out, and the last round still commits and sends.
    post([this] { stop_ = true; });
    thread_.join();
    ::close(wake_);
    ::close(socket_);
    ::unlink(path_.c_str());
  }

  // Has a function run on the relay's thread.
  void post(std::function<void()> command) {
    // The only lock in the relay. Once the thread runs, the other state that changes belongs to it
    // alone.
    const std::lock_guard lock(mutex_);
    commands_.push_back(std::move(command));
    ::eventfd_write(wake_, 1);
  }

  void deliver(const std::string& pin, Message message) {
    message.serial = nextSerial_++;
    if (!message.timestamp) message.timestamp = static_cast<std::int32_t>(std::time(nullptr));
    mail({.pin = normalPin(pin), .reports = 0, .message = std::move(message)});
  }

  void report(const std::string& pin, Report report) {
    Mailbox& mailbox = mailboxes_[normalPin(pin)];
    report.serial = nextSerial_++;
    // Written before the report is moved into the mailbox. It stays there until the device answers
    // with Taken, and comes again at the next connection.
    if (mailbox.device) mailbox.device->connection.write(report);
    mailbox.reports.push_back(std::move(report));
  }

  void release() {
    // The list is emptied first, because take() can change held_ and must not do so under the
    // loop.
    for (const auto& [pin, send] : std::exchange(held_, {})) take(pin, send, {});
  }

  void disconnect(const std::string& pin) {
    // Looks the PIN up without creating a mailbox for it. The letters and reports of a dropped
    // device stay.
    const auto mailbox = mailboxes_.find(normalPin(pin));
    if (mailbox != mailboxes_.end() && mailbox->second.device) drop(*mailbox->second.device);
  }

 private:
  struct Device {
    explicit Device(int descriptor) : connection(descriptor) {}

    Connection connection;
    std::string pin;  // empty until it has said it
  };
  struct Mailbox {
    // Points into devices_. The nodes of a std::map don't move, so the pointer holds until drop()
    // erases the device and clears it.
    Device* device = nullptr;  // while it is connected
    std::deque<Letter> letters = {};
    std::deque<Report> reports = {};
  };

  void run() {
    while (!stop_) {
      std::vector<pollfd> polled{{wake_, POLLIN, 0}, {socket_, POLLIN, 0}};
      for (const auto& [fd, device] : devices_) {
        // POLLOUT is asked for only while output waits; otherwise poll() would return at once in
        // each round.
        polled.push_back(
            {fd, static_cast<short>(POLLIN | (device.connection.hasOutput() ? POLLOUT : 0)), 0});
      }
      ::poll(polled.data(), polled.size(), -1);

      // The first two entries are the wake-up descriptor and the listening socket. A device may be
      // gone by its turn, since a Hello handled before it can drop another connection, so each is
      // looked up again.
      for (auto entry = polled.begin() + 2; entry != polled.end(); ++entry) {
        const auto device = devices_.find(entry->fd);
        if (device == devices_.end() || !(entry->revents & ~POLLOUT)) continue;
        if (!device->second.connection.receive(
                [&](const Frame& frame) { handle(device->second, frame); })) {
          drop(device->second);
        }
      }
      runCommands();
      // Comes after the loop over the devices: a new connection may get the number of one closed
      // there and would be taken for it. If more are waiting, the next poll() returns at once.
      const int fd = ::accept4(socket_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
      if (fd >= 0) devices_.try_emplace(fd, fd);

      // Until here answers have only gone into output buffers. With the journal written first, no
      // device hears Taken for a message that the end of the process could still lose.
      journal_.commit();
      for (auto device = devices_.begin(); device != devices_.end();) {
        // The iterator moves on before drop() can erase the element it stood on.
        Device& current = (device++)->second;
        if (!current.connection.flush()) drop(current);
      }
    }
  }

  void runCommands() {
    // Reset before the commands are fetched: one that is posted in between wakes the next poll()
    // once more, so none is left lying.
    eventfd_t count;
    ::eventfd_read(wake_, &count);
    std::vector<std::function<void()>> commands;
    {
      const std::lock_guard lock(mutex_);
      // The commands run without the lock, since they may lead to the listener, which may post
      // again.
      commands.swap(commands_);
    }
    for (const auto& command : commands) command();
  }

  void drop(Device& device) {
    if (!device.pin.empty()) mailboxes_[device.pin].device = nullptr;
    // Closes the socket and destroys the device, so the caller must not use its reference
    // afterwards.
    devices_.erase(device.connection.descriptor());
  }

  // Runs within Connection::receive(), which catches a std::runtime_error and answers false. So a
  // bad frame, or one that comes before the Hello, costs this device its connection and nothing
  // else.
  void handle(Device& device, const Frame& frame) {
    if (frame.kind == Kind::Hello) return welcome(device, normalPin(frame.read<Hello>().pin));
    if (device.pin.empty()) throw std::runtime_error("a device without a PIN");
    if (frame.kind == Kind::Send) {
      const auto send = frame.read<Send>();
      const Verdict verdict = listener_.onSend ? listener_.onSend(device.pin, send) : Verdict{};
      take(device.pin, send, verdict);
    } else if (frame.kind == Kind::Result) {
      settle(device.pin, frame.read<Result>());
    } else if (frame.kind == Kind::Taken) {
      auto& reports = mailboxes_[device.pin].reports;
      const auto report = std::ranges::find(reports, frame.read<Taken>().serial, &Report::serial);
      if (report != reports.end()) reports.erase(report);
    } else if (frame.kind == Kind::Config && listener_.onConfig) {
      listener_.onConfig(device.pin, frame.read<Config>().bytes);
    }
  }

  void welcome(Device& device, const std::string& pin) {
    if (pin.empty() || !device.pin.empty()) throw std::runtime_error("no PIN to meet");
    Mailbox& mailbox = mailboxes_[pin];
    // Must come before the new pointer is set, as drop() clears the one in the mailbox. It can't
    // hit the current device, which had no PIN until now.
    if (mailbox.device) drop(*mailbox.device);  // it has come back before its end was noticed
    mailbox.device = &device;
    device.pin = pin;
    device.connection.write(Hello{pin});
    // Whatever has not been answered is sent again, with the same serial numbers.
    for (const Report& report : mailbox.reports) device.connection.write(report);
    for (const Letter& letter : mailbox.letters) device.connection.write(letter.message);
    if (listener_.onHello) listener_.onHello(pin);
  }

  void take(const std::string& pin, const Send& send, Verdict verdict) {
    if (verdict.fate == Fate::Hold) {
      // The device gets no Taken for a held message and sends it again after a reconnection. The
      // new copy replaces the old, so that release() takes it once.
      std::erase_if(held_, [&](const auto& held) { return held.second.serial == send.serial; });
      held_.emplace_back(pin, send);
      return;
    }
    if (Device* const device = mailboxes_[pin].device) device->connection.write(Taken{send.serial});
    // The device believes that the message went out, and no report says otherwise.
    if (verdict.fate == Fate::Lose) return;
    const bool refuse = verdict.fate == Fate::Refuse;
    if (send.reports) {
      report(pin, {.id = send.id,
                   .contentType = send.contentType,
                   .status = refuse ? 0 : acked,
                   .error = verdict.error,
                   .destinations = send.destinations});
    }
    if (refuse) return;

    std::vector<std::string> pins;
    for (const std::string& destination : send.destinations) pins.push_back(normalPin(destination));
    // Texts that are no PIN have become empty and are dropped: "2B000002" and "x" leave only
    // "2b000002". If nothing is left, the message goes to the device in the field to, if that is a
    // PIN.
    std::erase(pins, "");
    if (pins.empty()) pins.push_back(normalPin(send.to));
    for (const std::string& recipient : pins) {
      if (recipient.empty()) continue;  // the server, and it has been told
      mail({.pin = recipient,
            .reports = send.reports,
            .message = {.serial = send.serial,
                        .from = pin,
                        .id = send.id,
                        .contentType = send.contentType,
                        .data = send.data,
                        .timestamp = static_cast<std::int32_t>(std::time(nullptr))}});
    }
  }

  void mail(const Letter& letter) {
    Mailbox& mailbox = mailboxes_[letter.pin];
    // Also catches a recipient that is listed twice in one message.
    if (find(mailbox, letter.message.serial) != mailbox.letters.end()) return;  // it came again
    journal_.add(letter);
    mailbox.letters.push_back(letter);
    if (mailbox.device) mailbox.device->connection.write(letter.message);
  }

  void settle(const std::string& pin, const Result& result) {
    Mailbox& mailbox = mailboxes_[pin];
    const auto found = find(mailbox, result.serial);
    // Happens when a result comes twice. Returning here keeps the journal from settling a letter a
    // second time.
    if (found == mailbox.letters.end()) return;
    // Moved out before the erase destroys it, as it is needed to the end.
    const Letter letter = std::move(*found);
    mailbox.letters.erase(found);
    journal_.settle(letter);
    if (listener_.onResult) listener_.onResult(pin, letter.message, result.result);

    constexpr std::uint32_t ackedOrError = 2, all = 3;
    // With reports at 2 a failure is reported, since 2 < 2 is false, but a delivery isn't, since 2
    // < 3. Letters from deliver() have 0, so they never lead to a report to their sender.
    if (letter.reports < (result.result ? ackedOrError : all)) return;
    report(letter.message.from, {.id = letter.message.id,
                                 .contentType = letter.message.contentType,
                                 .status = result.result ? 0 : delivered,
                                 .error = result.result ? failureAtService : 0,
                                 .destinations = {pin}});
  }

  static std::deque<Letter>::iterator find(Mailbox& mailbox, std::uint64_t serial) {
    return std::find_if(mailbox.letters.begin(), mailbox.letters.end(),
                        [&](const Letter& letter) { return letter.message.serial == serial; });
  }

  const std::string path_;
  const Listener listener_;
  Journal journal_;
  int wake_ = -1, socket_ = -1;
  bool stop_ = false;
  std::map<int, Device> devices_;             // by descriptor
  std::map<std::string, Mailbox> mailboxes_;  // by PIN
  std::vector<std::pair<std::string, Send>> held_;
  // The upper half is random and the lower counts up, so that after a restart new numbers are
  // unlikely to meet those of letters from the journal.
  std::uint64_t nextSerial_ = std::uint64_t{std::random_device{}()} << 32;
  std::mutex mutex_;
  std::vector<std::function<void()>> commands_;  // guarded by the mutex
  std::thread thread_;
};

Relay::Relay(const std::string& socket, Listener listener, const std::string& journal)
    : worker_(std::make_unique<Worker>(socket, std::move(listener), journal)) {
  worker_->start();  // the listener may need this object, complete
}

Relay::~Relay() = default;

void Relay::deliver(const std::string& pin, Message message) {
  // The arguments are copied, because the command runs later and on another thread. The plain
  // pointer is enough, since the worker finishes its commands before it is destroyed.
  worker_->post([worker = worker_.get(), pin, message] { worker->deliver(pin, message); });
}

void Relay::report(const std::string& pin, Report report) {
  worker_->post([worker = worker_.get(), pin, report] { worker->report(pin, report); });
}

void Relay::release() {
  worker_->post([worker = worker_.get()] { worker->release(); });
}

void Relay::disconnect(const std::string& pin) {
  worker_->post([worker = worker_.get(), pin] { worker->disconnect(pin); });
}

}  // namespace platform::relay
