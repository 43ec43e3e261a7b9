#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "host/command_pipe.h"
#include "host/ui_communicator.h"
#include "ports/device/device_info.h"
#include "ports/device/service.h"

namespace programs {

// A platform for the core without a Java VM: starts in milliseconds and runs under sanitizers.
class Host : public kmx::marlow::Service, public kmx::marlow::SocketUiCommunicator::Link {
 public:
  struct Options {
    std::filesystem::path home;
    kmx::marlow::DeviceInfo::Report device = {};
    std::string whitelabelId = {};
    std::optional<std::uint32_t> capabilities = {};  // in place of those of a handset
    bool policies = false;                           // whether an enterprise may set them
  };
  // Called by the core, on the thread that runs it.
  struct Listener {
    std::function<void()> ready = {};
    std::function<void(MessageType::type type, const std::string& json)> message = {};
  };

  Host(const Options& options, Listener listener);

  int run();  // until stop; returns the core's exit status

  // From any thread, also before the core runs.
  void post(MessageType::type type, std::string json);
  void stop() { pipe_.write(kmx::marlow::SocketUiCommunicator::Command::Stop); }

  std::uintptr_t ztlHandle() override;
  const std::string& homeDir() override { return home_; }
  const std::string& resourceDir() override { return home_; }
  const std::string& whitelabelId() override { return whitelabelId_; }
  const kmx::marlow::DeviceInfo& deviceInfo() override { return device_; }
  std::uint32_t clientCapabilities() override { return capabilities_; }
  bool isPokeEnabled() override { return policies_; }
  std::unique_ptr<kmx::marlow::UiCommunicator> makeUiCommunicator(
      yul::io::AsyncLoop& loop, kmx::marlow::UiMessageRouter& router,
      const yul::main::Config& config, std::function<void()> onShutdown) override;
  void notifyReady() override;
  unsigned secondsSinceSunday(const std::string& zone, std::int64_t time) const override;
  void sendUiMessage(MessageType::type type, const std::string& json) const override;

  const yul::io::SocketDescriptor& commandDescriptor() override { return pipe_.readEnd(); }
  bool receiveUiMessage(MessageType::type& type, std::string& message) override;

 private:
  const std::string home_, whitelabelId_;
  const kmx::marlow::DeviceInfo device_;
  const std::uint32_t capabilities_;
  const bool policies_;
  const Listener listener_;
  const kmx::marlow::CommandPipe pipe_;
  std::mutex mutex_;  // over the queue
  std::deque<std::pair<MessageType::type, std::string>> queue_;
};

}  // namespace programs
