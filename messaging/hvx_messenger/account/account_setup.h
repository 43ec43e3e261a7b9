#pragma once

#include <optional>
#include <string>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct EmailAuthenticationResponse;
struct QaidAuthenticationResponse;
struct RegistrationResponse;
struct UserProfileResponse;
}  // namespace yul::yul_im

namespace kmx::core {

// Gets the account registered, and its profile to the server.
class AccountSetup : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Sends what is due, here and in the components that have requests of their own. Called whenever
  // something may have become due; what is outstanding isn't sent twice.
  void doServerRequests();

  // Tells all that depend on it when the set-up has moved on.
  void checkStateChange();

  // The profile service's answer to a registration; none for success.
  void onRegistrationResult(std::optional<SetupError::type> error);
  void sendUserProfileUpdateRequest();

  void receiveRegistrationResponse(const EnvelopeIn& envelope,
                                   const yul::yul_im::RegistrationResponse& message,
                                   const yul::hvx::Endpoint& from);
  void receiveQaidAuthenticationResponse(const EnvelopeIn& envelope,
                                         const yul::yul_im::QaidAuthenticationResponse& message,
                                         const yul::hvx::Endpoint& from);
  void receiveUserProfileResponse(const EnvelopeIn& envelope,
                                  const yul::yul_im::UserProfileResponse& message,
                                  const yul::hvx::Endpoint& from);
  void receiveEmailAuthenticationResponse(const EnvelopeIn& envelope,
                                          const yul::yul_im::EmailAuthenticationResponse& message,
                                          const yul::hvx::Endpoint& from);
};

}  // namespace kmx::core
