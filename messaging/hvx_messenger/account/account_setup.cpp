#include "messaging/hvx_messenger/account/account_setup.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void AccountSetup::doServerRequests() { yul::unbuilt("kmx::core::AccountSetup::doServerRequests"); }

void AccountSetup::checkStateChange() { yul::unbuilt("kmx::core::AccountSetup::checkStateChange"); }

void AccountSetup::onRegistrationResult(std::optional<SetupError::type>) {
  yul::unbuilt("kmx::core::AccountSetup::onRegistrationResult");
}

void AccountSetup::sendUserProfileUpdateRequest() {
  yul::unbuilt("kmx::core::AccountSetup::sendUserProfileUpdateRequest");
}

void AccountSetup::receiveRegistrationResponse(const EnvelopeIn&,
                                               const yul::yul_im::RegistrationResponse&,
                                               const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::AccountSetup::receiveRegistrationResponse");
}

void AccountSetup::receiveQaidAuthenticationResponse(const EnvelopeIn&,
                                                     const yul::yul_im::QaidAuthenticationResponse&,
                                                     const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::AccountSetup::receiveQaidAuthenticationResponse");
}

void AccountSetup::receiveUserProfileResponse(const EnvelopeIn&,
                                              const yul::yul_im::UserProfileResponse&,
                                              const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::AccountSetup::receiveUserProfileResponse");
}

void AccountSetup::receiveEmailAuthenticationResponse(
    const EnvelopeIn&, const yul::yul_im::EmailAuthenticationResponse&, const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::core::AccountSetup::receiveEmailAuthenticationResponse");
}

}  // namespace kmx::core
