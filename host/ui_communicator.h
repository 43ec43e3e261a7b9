#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>

#include "ports/device/service.h"
#include "runtime/io/event.h"

namespace yul::io {
class SocketDescriptor;
}

namespace kmx::marlow {

// The channel on which messages of the user interface arrive, for as long as it lives.
class UiCommunicator {
 public:
  UiCommunicator() = default;
  UiCommunicator(const UiCommunicator&) = delete;
  UiCommunicator& operator=(const UiCommunicator&) = delete;
  virtual ~UiCommunicator() = default;
};

// A channel that is told by single bytes on a pipe, which any thread may write, that a message
// waits or that the run shall end. It fetches the messages on the loop's thread, some at a time, so
// that a busy user interface leaves the loop time for everything else.
class SocketUiCommunicator : public UiCommunicator {
 public:
  struct Command {
    static constexpr char Message = 'm', Stop = 's';
  };

  // The other end, which a platform provides.
  class Link {
   public:
    virtual const yul::io::SocketDescriptor& commandDescriptor() = 0;  // to read; non-blocking
    // Takes the next message that waits; false when there is none.
    virtual bool receiveUiMessage(Service::MessageType::type& type, std::string& message) = 0;

   protected:
    ~Link() = default;
  };

  SocketUiCommunicator(yul::io::AsyncLoop& loop, UiMessageRouter& router,
                       const yul::main::Config& config, std::function<void()> onShutdown,
                       Link& link);
  ~SocketUiCommunicator() override;

 private:
  void prv_onCommandPipe(yul::io::Event::type events);
  bool prv_readMessages();  // whether that was all
  void prv_poll();
  void prv_deferPoll();
  void prv_shutdown();

  yul::io::AsyncLoop& loop_;
  UiMessageRouter& router_;
  const std::function<void()> onShutdown_;
  Link& link_;
  const std::uint32_t readsPerSpin_;
};

std::ostream& operator<<(std::ostream& out, const SocketUiCommunicator& communicator);

}  // namespace kmx::marlow
