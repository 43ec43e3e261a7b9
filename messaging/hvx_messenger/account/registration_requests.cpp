#include "messaging/hvx_messenger/account/email_migration.h"
#include "messaging/hvx_messenger/account/key_negotiation.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/account/registration.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;

constexpr char noNetwork[] = "-1";  // in place of the codes of a mobile network

auto versionOf(const data::Profile& profile) {
  return static_cast<ClientVersion::type>(profile.clientVersion());
}

auto capabilitiesOf(const data::Profile& profile) {
  return static_cast<std::int32_t>(profile->clientCapabilities);
}

}  // namespace

bool Registration::hasMigrationData() const {
  return core_.profile->migrationRegistrationId &&
         !core_.profile->migrationEncryptedRegistrationKey.empty();
}

SetupFailure Registration::sendQaidAuthenticationRequest() {
  Credentials who;
  if (const auto failure = prv_credentials("QaidAuthenticationRequest", who)) return failure;
  return prv_send(
      QaidAuthenticationRequest(*who.pin, *who.ecoId, *who.token, owner_.requests->nextId(), {}),
      SetupError::PermanentServerError);
}

SetupFailure Registration::sendNewRegistrationRequest() {
  Credentials who;
  if (const auto failure = prv_credentials("NewRegistrationRequest", who)) return failure;
  if (!prv_newPassword()) return SetupError::PermanentServerError;
  const auto& profile = core_.profile;
  return prv_send(NewRegistrationRequest(
      versionOf(profile), *who.pin, profile->displayName, capabilitiesOf(profile), noNetwork,
      profile->registrationPassword, owner_.requests->nextId(), profile->clientBundle,
      profile->osVersion, who.ecoId, who.token));
}

// When the request of an earlier pass is the one that counts, the profile's update brings the
// server this password.
bool Registration::prv_newPassword() {
  constexpr auto failure =
      ": Unable to generate a password for the profile; NewRegistrationRequest will not be sent";
  std::string bytes, password;
  try {
    core_.crypto.randomBytes(16, bytes);
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << owner_ << failure << ": " << error.what();
    return false;
  }
  yul::string::hex::encode(password, bytes);
  if (core_.profile.update({{.registrationPassword = password,
                             .isRegistrationPasswordSynced = data::ServerValueState::NotSynced}})) {
    return true;
  }
  YUL_LOG(2) << owner_ << failure;
  return false;
}

SetupFailure Registration::sendReRegistrationRequest() {
  Credentials who;
  if (const auto failure = prv_credentials("ReRegistrationRequest", who)) return failure;
  const auto& profile = core_.profile;
  const bool migrates = hasMigrationData();
  const auto id = migrates ? profile->migrationRegistrationId : profile->registrationId;
  if (!id) {
    YUL_LOG(2) << owner_
               << ": Can't send ReRegistrationRequest without a registrationId, or migration data";
    return {};
  }
  using Type = ReRegistrationRequest::Type;
  const auto type = profile->migrationPin ? Type::DeviceSwitch : Type::Restore;
  YUL_LOG(5) << owner_ << ": Sending ReRegistration for " << type << " using "
             << (migrates ? "migration " : "") << "registrationId=" << *id;
  return prv_sendReRegistration(
      type, who, *id,
      migrates ? profile->migrationEncryptedRegistrationKey : profile->encryptedRegistrationKey);
}

SetupFailure Registration::prv_sendReRegistration(ReRegistrationRequest::Type::type type,
                                                  const Credentials& who,
                                                  std::int64_t registrationId,
                                                  const std::string& encryptedRegistrationKey) {
  const auto& profile = core_.profile;
  return prv_send(ReRegistrationRequest(
      owner_.requests->nextId(), versionOf(profile), who.pin, registrationId,
      encryptedRegistrationKey, capabilitiesOf(profile), noNetwork, {}, profile->clientBundle,
      profile->osVersion, {}, who.ecoId, who.token, type));
}

SetupFailure Registration::sendRecoveryRegistrationRequest() {
  constexpr auto name = "RecoveryRegistrationRequest";
  Credentials who;
  if (const auto failure = prv_credentials(name, who)) return failure;
  const auto address = owner_.emailMigration->encryptAddress(name);
  if (!address) return SetupError::PermanentServerError;
  const auto& profile = core_.profile;
  return prv_send(RecoveryRegistrationRequest(versionOf(profile), *who.pin, capabilitiesOf(profile),
                                              noNetwork, *address, owner_.requests->nextId(),
                                              *who.ecoId, *who.token, profile->clientBundle,
                                              profile->osVersion));
}

SetupFailure Registration::prv_credentials(const char* request, Credentials& who) const {
  who.token = core_.token.token();
  if (!who.token) {
    YUL_LOG(2) << owner_ << ": Can't send " << request << "; no QAID token available";
    return SetupError::TemporaryServerError;
  }
  const auto& key = *owner_.keyNegotiation;
  const auto ecoId = core_.profile->ecoId.value_or("");
  who.pin = key.encryptPin(request);
  if (who.pin)
    who.ecoId = key.encrypt(ecoId, "ecoId size=" + std::to_string(ecoId.size()), request);
  return who.ecoId ? SetupFailure() : SetupError::PermanentServerError;
}

SetupFailure Registration::prv_send(const ServerMessageTle& request, SetupError::type failure) {
  return owner_.requests->ensureSent(request, true) ? SetupFailure() : failure;
}

}  // namespace kmx::core
