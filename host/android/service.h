#pragma once

#include <cstdint>
#include <string>

#include "host/android/java.h"
#include "host/command_pipe.h"
#include "host/ui_communicator.h"
#include "ports/device/device_info.h"
#include "ports/device/service.h"

namespace kmx::android {

// The Java application as the core's platform. It is made on the main-loop thread, which it
// attaches to the VM, and asks at once for all that doesn't change.
class Service final : public marlow::Service, public marlow::SocketUiCommunicator::Link {
 public:
  explicit Service(jobject javaService);  // throws kmx::core::init_error
  ~Service() override;

  bool writeCommand(char command) const { return pipe_.write(command); }  // from any thread
  void notifyStopped();

  std::uintptr_t ztlHandle() override { return ztl_; }
  const std::string& homeDir() override { return homeDir_; }
  const std::string& resourceDir() override { return homeDir_; }
  const std::string& whitelabelId() override { return whitelabelId_; }
  const marlow::DeviceInfo& deviceInfo() override { return deviceInfo_; }
  bool isPokeEnabled() override { return true; }
  std::unique_ptr<marlow::UiCommunicator> makeUiCommunicator(
      yul::io::AsyncLoop& loop, marlow::UiMessageRouter& router, const yul::main::Config& config,
      std::function<void()> onShutdown) override;
  void notifyReady() override;
  unsigned secondsSinceSunday(const std::string& zone, std::int64_t time) const override;
  void sendUiMessage(MessageType::type type, const std::string& json) const override;

  const yul::io::SocketDescriptor& commandDescriptor() override { return pipe_.readEnd(); }
  bool receiveUiMessage(MessageType::type& type, std::string& message) override;

  // Throws kmx::core::init_error when Java threw in place of telling the home or the key: the core
  // would take that for none, and begin anew on an unencrypted database.
  void requireEssentials() const;

 private:
  std::string prv_text(Callback callback);
  int prv_number(Callback callback) const;
  std::string prv_staticText(const char* path, const char* field) const;
  marlow::DeviceInfo prv_collectDeviceInfo();

  const jobject object_;
  const marlow::CommandPipe pipe_;
  const AttachedThread thread_;
  JNIEnv& env_;
  const char* unanswered_ = nullptr;  // a callback without which the core must not run
  const std::string homeDir_, whitelabelId_;
  const marlow::DeviceInfo deviceInfo_;
  const std::uintptr_t ztl_;
};

}  // namespace kmx::android
