#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <string>

namespace yul::io {
class AsyncLoop;
}
namespace yul::main {
class Config;
}

namespace kmx::marlow {

struct DeviceInfo;
class UiCommunicator;
class UiMessageRouter;

// What the core asks of the device and of the application that hosts it. All of it is called on the
// loop's thread. What the core is given by reference stays the same while it runs.
class Service {
 public:
  // The engine that a message of the user interface is for, or that sends one to it.
  struct MessageType {
    enum type : std::uint32_t { Core, Groups, Ads };
  };

  Service() = default;
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;
  virtual ~Service() = default;

  virtual std::uintptr_t ztlHandle() = 0;                // of the analytics library
  virtual const std::string& homeDir() = 0;              // for all that the core stores
  virtual const std::string& resourceDir() = 0;          // certificates and other files to read
  virtual const std::string& whitelabelId() = 0;         // of the edition of the application
  virtual const DeviceInfo& deviceInfo() = 0;            // with the key of the databases
  virtual std::uint32_t clientCapabilities();            // bits that contacts and servers are told
  virtual bool isPokeEnabled() { return false; }         // whether an enterprise may set policies
  virtual bool isProtectionRequired() { return false; }  // then nothing is sent unprotected

  // The channel on which the user interface's messages arrive; it hands them to the router. The
  // function is called when the user interface ends the run, before the loop stops.
  virtual std::unique_ptr<UiCommunicator> makeUiCommunicator(yul::io::AsyncLoop& loop,
                                                             UiMessageRouter& router,
                                                             const yul::main::Config& config,
                                                             std::function<void()> onShutdown) = 0;
  virtual void sendUiMessage(MessageType::type type, const std::string& json) const = 0;
  virtual void notifyReady() = 0;  // the core is up

  // Since Sunday 00:00 of that time's week in a time zone; the time is in seconds since the epoch.
  virtual unsigned secondsSinceSunday(const std::string& zone, std::int64_t time) const = 0;

  bool sqliteConfigured = false;  // the host has configured the SQLite library itself
};

std::ostream& operator<<(std::ostream& out, Service::MessageType::type type);

}  // namespace kmx::marlow
