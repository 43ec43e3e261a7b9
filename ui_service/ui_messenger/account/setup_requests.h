#pragma once

#include <optional>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "store/profile/profile.h"
#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// The user sets the account up, anew or from another device.
class SetupRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void windowState(const UiRequest& request);      // state
  void qaidCredentials(const UiRequest& request);  // ecoId, [pin]
  void authToken(const UiRequest& request);        // userId, authToken
  void setupSkip(const UiRequest& request);
  void setupDeviceSwitch(const UiRequest& request);      // migrationMessage, [restoreFile]
  void setupRestoreFromFile(const UiRequest& request);   // migrationMessage, filename
  void setupRestoreFromEmail(const UiRequest& request);  // migrationMessage, address, subject, body

  // Tells the user that it failed; some errors start it anew. The code is the server's.
  void setupFailed(SetupError::type error, std::optional<std::int32_t> code = {},
                   bool force = false);

 private:
  void prv_qaidCredentials(const std::string& ecoId, const std::optional<data::Pin>& pin);
  bool prv_storeMigrationMessage(const UiRequest& request);
  bool prv_checkSetupMessage();
  void prv_begin(data::Profile::Changes changes, const char* failure);
};

}  // namespace kmx::core
