#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/relay/protocol.h"

namespace platform::relay {

// Carries messages between the devices that connect to its socket. Messages go to the PINs among
// their destinations, or else to the PIN they are addressed to; all others are for the server,
// which is whoever listens to the relay. A message for a device that isn't there waits for it.
//
// A relay runs on a thread of its own until it is destroyed; all functions may be called from any
// thread, from the listener too.
class Relay {
 public:
  // What happens to a message that a device hands in.
  struct Fate {
    enum type {
      Pass,    // the relay takes it: the device is told, and it goes its way
      Refuse,  // the relay takes it and reports an error
      Hold,    // the device has to keep it until release()
      Lose,    // the relay takes it, and that's the last anybody hears of it
    };
  };
  struct Verdict {
    Fate::type fate = Fate::Pass;
    std::int32_t error = 0;  // for Refuse
  };

  // Is told what happens, on the relay's thread. All functions may be empty.
  struct Listener {
    std::function<Verdict(const std::string& pin, const Send&)> onSend = {};
    std::function<void(const std::string& pin)> onHello = {};
    std::function<void(const std::string& pin, const std::string& bytes)> onConfig = {};
    std::function<void(const std::string& pin, const Message&, std::int32_t result)> onResult = {};
  };

  // With a journal, messages that were taken survive the end of the process. Throws
  // std::system_error when the socket or the journal can't be opened.
  explicit Relay(const std::string& socket) : Relay(socket, {}) {}
  Relay(const std::string& socket, Listener listener, const std::string& journal = {});
  ~Relay();
  Relay(const Relay&) = delete;
  Relay& operator=(const Relay&) = delete;

  // What the server, or anybody else, sends to a device. The relay numbers the message.
  void deliver(const std::string& pin, Message message);
  void report(const std::string& pin, Report report);
  void release();                           // passes on what was held
  void disconnect(const std::string& pin);  // the device will come back

 private:
  class Worker;
  const std::unique_ptr<Worker> worker_;
};

}  // namespace platform::relay
