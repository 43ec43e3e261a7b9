#include "host/ui_communicator.h"

#include <unistd.h>

#include "host/ui_message_router.h"
#include "runtime/io/async_loop.h"
#include "runtime/io/descriptor.h"
#include "runtime/log/log.h"
#include "runtime/main/config.h"
#include "runtime/os/system_error.h"

namespace kmx::marlow {

using std::chrono::nanoseconds;
using yul::io::Event;

SocketUiCommunicator::SocketUiCommunicator(yul::io::AsyncLoop& loop, UiMessageRouter& router,
                                           const yul::main::Config& config,
                                           std::function<void()> onShutdown, Link& link)
    : loop_(loop),
      router_(router),
      onShutdown_(std::move(onShutdown)),
      link_(link),
      readsPerSpin_(std::max(1u, config.get<std::uint32_t>("kmxds.readsPerSpin"))) {
  loop_.monitor(link_.commandDescriptor().descriptor(), Event::Read,
                [this](Event::type events) { prv_onCommandPipe(events); });
  // Messages may have been queued before there was a pipe to announce them.
  loop_.schedule([this] { prv_poll(); }, "Messages from UI startup poll", nanoseconds(0));
  YUL_LOG(5) << *this << ": Command pipe created";
}

SocketUiCommunicator::~SocketUiCommunicator() {
  loop_.unmonitor(link_.commandDescriptor().descriptor());
}

void SocketUiCommunicator::prv_onCommandPipe(Event::type events) {
  YUL_LOG(7) << *this << ": Handling command pipe events=" << events;
  if (!(events & Event::Read)) return;
  bool drained = true;
  for (std::uint32_t i = 0; i < readsPerSpin_; ++i) {
    char command = 0;
    const auto count =
        yul::os::retry([&] { return ::read(link_.commandDescriptor().descriptor(), &command, 1); });
    if (count == -1 && errno == EAGAIN) break;
    if (count != 1) {
      YUL_LOG(2) << *this << ": Read from command pipe failed: "
                 << (count ? yul::os::errorText(errno) : "end of file") << "; stopping main loop";
      return prv_shutdown();
    }
    switch (command) {
      case Command::Message:
        drained = prv_readMessages();
        break;
      case Command::Stop:
        YUL_LOG(4) << *this << ": [SHUTDOWN] Received shutdown command; starting shutdown";
        return prv_shutdown();
      default:
        YUL_LOG(4) << *this << ": Unknown command '" << command << "'; ignoring";
    }
  }
  if (!drained) prv_deferPoll();
}

bool SocketUiCommunicator::prv_readMessages() {
  auto type = Service::MessageType::Core;
  std::string message;
  for (std::uint32_t i = 0; i < readsPerSpin_; ++i) {
    if (!link_.receiveUiMessage(type, message)) return true;
    router_.route(message, type);
  }
  return false;
}

void SocketUiCommunicator::prv_poll() {
  if (!prv_readMessages()) prv_deferPoll();
}

void SocketUiCommunicator::prv_deferPoll() {
  YUL_LOG(4) << *this
             << ": Read maximum number of messages in single spin; deferring possible further "
                "messages to next spin";
  loop_.schedule([this] { prv_poll(); }, "Deferred poll after max messages", nanoseconds(0));
}

void SocketUiCommunicator::prv_shutdown() {
  if (onShutdown_) onShutdown_();
  loop_.stop();
}

std::ostream& operator<<(std::ostream& out, const SocketUiCommunicator&) {
  return out << "kmx::marlow::SocketUiCommunicator";
}

}  // namespace kmx::marlow
