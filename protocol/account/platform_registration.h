#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Registers a partner application.
struct PlatformRegistrationRequest final
    : CodedServer<PlatformRegistrationRequest, Message::PlatformRegistrationRequest> {
  struct AppType {
    YUL_IM_VALUES(std::int32_t, YulDeveloped = 1);
  };

  std::int32_t requestId;
  std::optional<std::string> appId;
  std::string name;
  std::string vendor;
  std::optional<std::string> appVersion;
  std::string description;
  std::optional<AppType::type> appType;

  PlatformRegistrationRequest(std::int32_t requestId, std::string name, std::string vendor,
                              std::string description, std::optional<std::string> appId,
                              std::optional<std::string> appVersion,
                              std::optional<AppType::type> appType);
  PlatformRegistrationRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct PlatformRegistrationResponse final
    : CodedServer<PlatformRegistrationResponse, Message::PlatformRegistrationResponse> {
  std::int32_t requestId;
  std::unique_ptr<PluginInfo> pluginInfo;
  std::int64_t expirationDate;
  ResultCode::type resultCode;

  PlatformRegistrationResponse(std::int32_t requestId, std::unique_ptr<PluginInfo> pluginInfo,
                               std::int64_t expirationDate, ResultCode::type resultCode);
  PlatformRegistrationResponse(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

struct PlatformUnregistrationRequest final
    : CodedServer<PlatformUnregistrationRequest, Message::PlatformUnregistrationRequest> {
  std::int32_t requestId;
  std::unique_ptr<PluginInfo> pluginInfo;

  PlatformUnregistrationRequest(std::int32_t requestId, std::unique_ptr<PluginInfo> pluginInfo);
  PlatformUnregistrationRequest(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

struct PlatformUnregistrationResponse final
    : CodedServer<PlatformUnregistrationResponse, Message::PlatformUnregistrationResponse> {
  std::int32_t requestId;
  ResultCode::type resultCode;

  PlatformUnregistrationResponse(std::int32_t requestId, ResultCode::type resultCode);
  PlatformUnregistrationResponse(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
