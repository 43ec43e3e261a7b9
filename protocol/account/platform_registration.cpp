#include "protocol/account/platform_registration.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

PlatformRegistrationRequest::PlatformRegistrationRequest(std::int32_t requestId, std::string name,
                                                         std::string vendor,
                                                         std::string description,
                                                         std::optional<std::string> appId,
                                                         std::optional<std::string> appVersion,
                                                         std::optional<AppType::type> appType)
    : requestId(requestId),
      appId(std::move(appId)),
      name(std::move(name)),
      vendor(std::move(vendor)),
      appVersion(std::move(appVersion)),
      description(std::move(description)),
      appType(appType) {}

void PlatformRegistrationRequest::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "appId", appId);
  field(3, "name", name);
  field(4, "vendor", vendor);
  field(5, "appVersion", appVersion);
  field(6, "description", description);
  field(7, "appType", appType);
}

PlatformRegistrationResponse::PlatformRegistrationResponse(std::int32_t requestId,
                                                           std::unique_ptr<PluginInfo> pluginInfo,
                                                           std::int64_t expirationDate,
                                                           ResultCode::type resultCode)
    : requestId(requestId),
      pluginInfo(std::move(pluginInfo)),
      expirationDate(expirationDate),
      resultCode(resultCode) {
  checkArguments();
}

void PlatformRegistrationResponse::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "pluginInfo", pluginInfo, Required);
  field(3, "expirationDate", expirationDate);
  field(4, "resultCode", resultCode);
}

PlatformUnregistrationRequest::PlatformUnregistrationRequest(std::int32_t requestId,
                                                             std::unique_ptr<PluginInfo> pluginInfo)
    : requestId(requestId), pluginInfo(std::move(pluginInfo)) {
  checkArguments();
}

void PlatformUnregistrationRequest::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "pluginInfo", pluginInfo, Required);
}

PlatformUnregistrationResponse::PlatformUnregistrationResponse(std::int32_t requestId,
                                                               ResultCode::type resultCode)
    : requestId(requestId), resultCode(resultCode) {}

void PlatformUnregistrationResponse::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "resultCode", resultCode);
}

}  // namespace yul::yul_im
