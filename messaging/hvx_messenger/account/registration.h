#pragma once

#include <optional>
#include <string>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "protocol/account/registration.h"
#include "store/profile/profile.h"

namespace kmx::core {

// Asks the server who the user is, and registers this device for his account: a new one, or one
// that he has had. The requests are in registration_requests.cpp, what the server says in
// registration_answers.cpp.
class Registration : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  bool hasMigrationData() const;  // an account's id and key, from the file of an old device

  SetupFailure sendQaidAuthenticationRequest();
  SetupFailure sendNewRegistrationRequest();
  SetupFailure sendReRegistrationRequest();
  SetupFailure sendRecoveryRegistrationRequest();  // for the account of an e-mail address

  void receiveQaidAuthenticationResponse(const EnvelopeIn& envelope,
                                         const yul::yul_im::QaidAuthenticationResponse& message,
                                         const yul::hvx::Endpoint& from);
  void receiveRegistrationResponse(const EnvelopeIn& envelope,
                                   const yul::yul_im::RegistrationResponse& message,
                                   const yul::hvx::Endpoint& from);
  // The server wants a registration at another address.
  void receiveReRegistrationRequest(const EnvelopeIn& envelope,
                                    const yul::yul_im::ReRegistrationRequest& message,
                                    const yul::hvx::Endpoint& from);

 private:
  using Text = std::optional<std::string>;
  using MessageType = yul::yul_im::Message::type;
  using ResultCode = yul::yul_im::ResultCode;

  // Who asks: the PIN and the eco id, encrypted.
  struct Credentials {
    Text pin = {}, ecoId = {}, token = {};
  };
  // Where the server wants to be reached, as a message gives it.
  struct Address {
    const Text &guid, &suid;
    const yul::hvx::Endpoint& from;
  };

  SetupFailure prv_credentials(const char* request, Credentials& credentials) const;
  bool prv_newPassword();
  SetupFailure prv_sendReRegistration(yul::yul_im::ReRegistrationRequest::Type::type type,
                                      const Credentials& credentials, std::int64_t registrationId,
                                      const std::string& encryptedRegistrationKey);
  SetupFailure prv_send(const yul::yul_im::ServerMessageTle& request,
                        SetupError::type failure = SetupError::TemporaryServerError);

  void prv_adoptAccount(const yul::yul_im::QaidAuthenticationResponse& message,
                        const std::optional<data::Pin>& pin);
  bool prv_wipeIfRegistrationIdTaken(std::int64_t registrationId);
  void prv_refused(ResultCode::type code, MessageType request);
  void prv_checkTokenRefused(ResultCode::type code, const std::string& request);
  bool prv_storeRegistration(bool isNew, const data::Profile::Changes& changes);
  bool prv_isForThisDevice(const yul::yul_im::ReRegistrationRequest& message) const;
  bool prv_applyRegisteredServerAddress(data::Profile::Changes& changes,
                                        const Address& address) const;
  void prv_logServerAddress(std::string_view message, const Address& address, bool isUsable) const;
};

}  // namespace kmx::core
