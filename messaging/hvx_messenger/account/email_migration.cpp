#include "messaging/hvx_messenger/account/email_migration.h"

#include <cctype>

#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/key_negotiation.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "protocol/account/registration.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;
using Action = EmailAuthenticationRequest::Action;

// With what every step names; null when that can't be encrypted.
std::unique_ptr<EmailAuthenticationRequest> makeRequest(const HvxMessenger& messenger,
                                                        const data::Profile& profile,
                                                        Action::type action) {
  constexpr auto name = "EmailAuthenticationRequest";
  const auto pin = messenger.keyNegotiation->encryptPin(name);
  const auto address = pin ? messenger.emailMigration->encryptAddress(name) : std::nullopt;
  if (!address) return nullptr;
  const auto& key = profile->encryptedRegistrationKey;
  return std::make_unique<EmailAuthenticationRequest>(
      action, *pin, *address, messenger.requests->nextId(), profile->registrationId,
      key.empty() ? std::nullopt : std::optional(key), std::nullopt, std::nullopt, std::nullopt);
}

}  // namespace

std::optional<std::string> EmailMigration::encryptAddress(std::string_view request) const {
  auto address = core_.profile->migrationEmailAddress;
  for (char& c : address) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
  return owner_.keyNegotiation->encrypt(address, "email=*sensitive*", request);
}

SetupFailure EmailMigration::sendEmailAuthenticationRequest() {
  YUL_LOG(6) << owner_ << ": sendEmailAuthenticationRequest email=*sensitive*";
  const auto& token = core_.profile->migrationEmailAuthToken;
  const auto request = makeRequest(owner_, core_.profile,
                                   token.empty() ? Action::CheckPresence : Action::VerifyToken);
  if (!request) return SetupError::PermanentServerError;
  if (!token.empty()) request->encryptedAuthToken = token;
  if (owner_.requests->ensureSent(*request, true)) return {};
  return SetupError::TemporaryServerError;
}

void EmailMigration::receiveEmailAuthenticationResponse(const EnvelopeIn&,
                                                        const EmailAuthenticationResponse& message,
                                                        const yul::hvx::Endpoint&) {
  if (message.resultCode != ResultCode::Ok) {
    YUL_LOG(2) << owner_ << ": Error resultCode=" << message.resultCode
               << " received when processing " << message.name();
    auto error = SetupError::TemporaryServerError;
    if (message.resultCode == ResultCode::EmailAuthenticationFailed) {
      error = message.action == Action::VerifyToken ? SetupError::PermanentServerError
                                                    : SetupError::EmailNotValid;
    }
    return owner_.setup->fail(error, message.resultCode);
  }

  switch (message.action) {
    case Action::CheckPresence:
      if (message.checkPresenceResponseCode !=
          EmailAuthenticationResponse::CheckPresenceResponseCode::Found) {
        YUL_LOG(5) << owner_ << ": Received EmailAuthenticationResponse action=" << message.action
                   << " with CheckPresenceResponseCode=NotFound; sending error to UI";
        return owner_.setup->fail(SetupError::EmailNotValid);
      }
      YUL_LOG(5) << owner_
                 << ": Received successful EmailAuthenticationResponse action=" << message.action
                 << "; requesting authentication email from KMX Server";
      return prv_requestMail();
    case Action::RequestAuthenticationEmail:
      YUL_LOG(5) << owner_
                 << ": Received successful response when requesting authentication email; waiting "
                    "for email";
      lastMail_ = yul::io::Clock::now();
      return;
    case Action::VerifyToken:
      return prv_recordOldPin(message.encryptedOldDevicePIN);
    default:
      YUL_LOG(5) << owner_ << ": Received unexpected action=" << message.action << "; ignoring "
                 << message.name();
  }
}

void EmailMigration::prv_requestMail() {
  if (!listener_ && makeListener) {
    listener_ = makeListener([this](const std::string& token) {
      yul::guarded(owner_, [&] { prv_recordEmailMigrationToken(token); });
    });
  }
  if (!listener_) {
    YUL_LOG(2) << owner_ << ": Failed to construct EmailMigrationClient";
    return owner_.setup->fail(SetupError::PermanentServerError);
  }
  if (lastMail_ && yul::io::Clock::now() - *lastMail_ < owner_.options.retryDelay) {
    YUL_LOG(5) << owner_
               << ": Not sending request for validation email because another one was requested "
                  "recently";
    return;
  }
  const auto request = makeRequest(owner_, core_.profile, Action::RequestAuthenticationEmail);
  if (!request) return;
  const auto time = std::to_string(data::now());
  listener_->expect(time);
  request->emailSubject = core_.profile->migrationEmailSubject;
  request->emailBody = core_.profile->migrationEmailBody + "\n\n" + time + '\n';
  if (owner_.requests->sendYulImServerRequest(*request, true) >
      OutstandingRequests::Result::Queued) {
    owner_.setup->fail(SetupError::TemporaryServerError);
  }
}

void EmailMigration::prv_recordEmailMigrationToken(const std::string& token) {
  // It is our caller, and has to outlive the call.
  core_.loop.schedule([done = std::move(listener_)] {}, "Deleting EmailMigrationListener", {});
  if (token.empty()) {
    YUL_LOG(2) << owner_ << ": Parsed empty email authentication token";
    return owner_.setup->fail(SetupError::PermanentServerError);
  }
  YUL_LOG(6) << owner_ << ": Storing email authentication token=*sensitive*";
  if (!core_.profile.update({{.migrationEmailAuthToken = token}})) {
    YUL_LOG(2) << owner_ << ": Could not record email authentication token";
    return owner_.setup->fail(SetupError::TemporaryServerError);
  }
  owner_.setup->doServerRequests();
}

void EmailMigration::prv_recordOldPin(const std::optional<std::string>& encrypted) {
  if (!encrypted) {
    YUL_LOG(4) << owner_
               << ": EmailAuthenticationResponse VerifyToken missing required field: "
                  "EncryptedOldDevicePin";
    return owner_.setup->fail(SetupError::PermanentServerError);
  }
  data::Pin pin;
  try {
    pin = core_.crypto.decryptPin(core_.profile->keyNegoEncryptionKey, *encrypted);
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << owner_
               << ": Failed to decrypt EmailAuthenticationResponse EncryptedOldDevicePin: "
               << error.what() << "; sending error to UI";
    return owner_.setup->fail(SetupError::PermanentServerError);
  }
  YUL_LOG(5) << owner_ << ": Received oldDevicePin=" << pin << " in EmailAuthenticationResponse";
  if (!core_.profile.update({{.migrationPin = pin.text()}})) {
    YUL_LOG(2) << owner_
               << ": Failed to record OldDevicePin in EmailAuthenticationResponse; sending error "
                  "to UI";
    return owner_.setup->fail(SetupError::PermanentServerError);
  }
  YUL_LOG(6) << owner_
             << ": Validated EmailAuthenticationToken in EmailAuthenticationResponse; begin server "
                "registration";
  owner_.setup->doServerRequests();
}

}  // namespace kmx::core
