#include "ui_service/ui_messenger/account/setup_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void SetupRequests::windowState(const UiRequest&) {
  yul::unbuilt("kmx::core::SetupRequests::windowState");
}

void SetupRequests::qaidCredentials(const UiRequest&) {
  yul::unbuilt("kmx::core::SetupRequests::qaidCredentials");
}

void SetupRequests::authToken(const UiRequest&) {
  yul::unbuilt("kmx::core::SetupRequests::authToken");
}

void SetupRequests::setupSkip(const UiRequest&) {
  yul::unbuilt("kmx::core::SetupRequests::setupSkip");
}

void SetupRequests::setupDeviceSwitch(const UiRequest&) {
  yul::unbuilt("kmx::core::SetupRequests::setupDeviceSwitch");
}

void SetupRequests::setupRestoreFromFile(const UiRequest&) {
  yul::unbuilt("kmx::core::SetupRequests::setupRestoreFromFile");
}

void SetupRequests::setupRestoreFromEmail(const UiRequest&) {
  yul::unbuilt("kmx::core::SetupRequests::setupRestoreFromEmail");
}

void SetupRequests::setupFailed(SetupError::type, std::optional<std::int32_t>, bool) {
  yul::unbuilt("kmx::core::SetupRequests::setupFailed");
}

}  // namespace kmx::core
