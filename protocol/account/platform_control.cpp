#include "protocol/account/platform_control.h"

#include <utility>

#include "protocol/fields.h"
#include "runtime/log/names.h"

namespace yul::yul_im {

PlatformControlRequest::PlatformControlRequest(std::int32_t requestId,
                                               std::unique_ptr<PluginInfo> pluginInfo,
                                               BlockCommand::type command)
    : requestId(requestId), pluginInfo(std::move(pluginInfo)), command(command) {
  checkArguments();
}

void PlatformControlRequest::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "pluginInfo", pluginInfo, Required);
  field(3, "command", command);
}

PlatformControlResponse::PlatformControlResponse(std::int32_t requestId,
                                                 PluginCommandResult::type resultCode)
    : requestId(requestId), resultCode(resultCode) {}

void PlatformControlResponse::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "resultCode", resultCode);
}

PlatformControlMultiRequest::PlatformControlMultiRequest(std::int32_t packetId,
                                                         List<PluginInfoCommand> pluginInfoCmd)
    : packetId(packetId), pluginInfoCmd(std::move(pluginInfoCmd)) {
  checkArguments();
}

void PlatformControlMultiRequest::describe(FieldVisitor& field) {
  field(1, "packetId", packetId);
  field(3, "pluginInfoCmd", pluginInfoCmd);
}

PlatformControlMultiResponse::PlatformControlMultiResponse(
    std::int32_t packetId, List<PluginInfoCommandResponse> pluginResponse)
    : packetId(packetId), pluginResponse(std::move(pluginResponse)) {
  checkArguments();
}

void PlatformControlMultiResponse::describe(FieldVisitor& field) {
  field(1, "packetId", packetId);
  field(3, "pluginResponse", pluginResponse);
}

PlatformNotification::PlatformNotification(std::int32_t platformState,
                                           List<PluginState> pluginState,
                                           std::optional<std::string> qaidEcoId)
    : pluginState(std::move(pluginState)),
      platformState(platformState),
      qaidEcoId(std::move(qaidEcoId)) {
  checkArguments();
}

void PlatformNotification::describe(FieldVisitor& field) {
  field(1, "pluginState", pluginState);
  field(2, "platformState", platformState);
  field(3, "qaidEcoId", qaidEcoId);
}

ConnectionManageBlob::ConnectionManageBlob(Type::type type, std::optional<std::string> message,
                                           std::optional<std::int32_t> invitationId,
                                           std::optional<std::int32_t> legacyLinkId,
                                           std::optional<std::int32_t> reasonCode,
                                           std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      type(type),
      message(std::move(message)),
      invitationId(invitationId),
      legacyLinkId(legacyLinkId),
      reasonCode(reasonCode) {}

void ConnectionManageBlob::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "type", type);
  field(3, "message", message);
  field(4, "invitationId", invitationId);
  field(6, "legacyLinkId", legacyLinkId);
  field(10, "reasonCode", reasonCode);
}

std::ostream& operator<<(std::ostream& out, PlatformNotification::PlatformState::type state) {
  using State = PlatformNotification::PlatformState;
  return log::printFlags(out, state,
                         {{State::RequestPluginState, "RequestPluginState"},
                          {State::RefreshPluginState, "RefreshPluginState"},
                          {State::RequestBlockState, "RequestBlockState"},
                          {State::RequestUnblockState, "RequestUnblockState"},
                          {State::RequestPlatformEnableState, "RequestPlatformEnableState"},
                          {State::RequestPlatformDisableState, "RequestPlatformDisableState"}},
                         "RequestNone");
}

}  // namespace yul::yul_im
