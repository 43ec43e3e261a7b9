#pragma once

#include <cstdint>
#include <optional>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "store/profile/states.h"

namespace kmx::core {

// Leads the account through its set-up, and keeps it in step with the servers afterwards. It
// remembers nothing of the way: each step is stored in the profile, which tells what is due next.
//
//   a key with the server → who the user is → (the user agrees) → registration
//     → profile and contacts → a backup → the old device lets go → Success
class AccountSetup : public yul::Concern<HvxMessenger> {
 public:
  AccountSetup(HvxMessenger& owner, const HvxMessenger::Neighbours& core);

  // Sends what is due, here and in the components that have requests of their own. Called whenever
  // something may have become due; what is outstanding isn't sent twice.
  void doServerRequests();

  // Tells all that depend on it when the set-up has moved on.
  void checkSetupStateChange();

  // The profile service's answer to a registration; none for success.
  void onRegistrationResult(SetupFailure failure);

  // For the user interface: all that it shows of the user, and whether his account is new.
  void publishLocalUser(bool withDevicePin = false) const;  // else only a registered PIN
  void publishSetupAccount() const;

  // Tells the user, unless the account is set up. Some errors start the set-up anew.
  void fail(SetupError::type error, std::optional<std::int32_t> resultCode = {},
            bool force = false);
  void reportSetupResult(SetupFailure ofSending);  // the same, for a request that couldn't be sent

 private:
  void prv_beforeConsent();
  void prv_afterConsent();
  bool prv_register();
  void prv_bringAccountHere();
  void prv_restoreBackup();
  void prv_upkeep();
  void prv_pokePolicies();
  void prv_greetContacts() const;
  bool prv_waitForQaidToken();

  data::SyncState::type lastState_;
  bool isWaitingForToken_ = false;
};

}  // namespace kmx::core
