#include "protocol/account/registration.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

NewRegistrationRequest::NewRegistrationRequest(
    ClientVersion::type clientVersion, std::string encryptedDevicePIN, std::string displayName,
    std::int32_t clientCapabilities, std::string hriMCCMNC, std::string registrationPassword,
    std::int32_t requestId, std::optional<std::string> clientBundle,
    std::optional<std::string> osVersion, std::optional<std::string> encryptedEcoId,
    std::optional<std::string> QaidAuthNToken)
    : clientVersion(clientVersion),
      encryptedDevicePIN(std::move(encryptedDevicePIN)),
      displayName(std::move(displayName)),
      clientCapabilities(clientCapabilities),
      hriMCCMNC(std::move(hriMCCMNC)),
      registrationPassword(std::move(registrationPassword)),
      clientBundle(std::move(clientBundle)),
      osVersion(std::move(osVersion)),
      requestId(requestId),
      encryptedEcoId(std::move(encryptedEcoId)),
      QaidAuthNToken(std::move(QaidAuthNToken)) {}

void NewRegistrationRequest::describe(FieldVisitor& field) {
  field(1, "clientVersion", clientVersion);
  field(2, "encryptedDevicePIN", encryptedDevicePIN);
  field(3, "displayName", displayName);
  field(4, "clientCapabilities", clientCapabilities);
  field(5, "hriMCCMNC", hriMCCMNC);
  field(8, "registrationPassword", registrationPassword, Secret);
  field(9, "clientBundle", clientBundle);
  field(10, "osVersion", osVersion);
  field(11, "requestId", requestId);
  field(12, "encryptedEcoId", encryptedEcoId);
  field(13, "QaidAuthNToken", QaidAuthNToken, Secret);
}

RegistrationResponse::RegistrationResponse(
    ResultCode::type resultCode, std::int32_t requestId, std::optional<std::int64_t> registrationId,
    std::optional<std::string> encryptedRegistrationKey, std::optional<std::string> registeredSUID,
    std::optional<std::int32_t> serverCapabilities, std::optional<std::string> encryptedEmail,
    std::optional<std::string> registeredGUID, std::optional<std::string> encryptedEcoId)
    : resultCode(resultCode),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      registeredSUID(std::move(registeredSUID)),
      serverCapabilities(serverCapabilities),
      encryptedEmail(std::move(encryptedEmail)),
      registeredGUID(std::move(registeredGUID)),
      requestId(requestId),
      encryptedEcoId(std::move(encryptedEcoId)) {}

void RegistrationResponse::describe(FieldVisitor& field) {
  field(1, "resultCode", resultCode);
  field(2, "registrationId", registrationId);
  field(3, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(4, "registeredSUID", registeredSUID);
  field(5, "serverCapabilities", serverCapabilities);
  field(6, "encryptedEmail", encryptedEmail);
  field(8, "registeredGUID", registeredGUID);
  field(9, "requestId", requestId);
  field(10, "encryptedEcoId", encryptedEcoId);
}

RecoveryRegistrationRequest::RecoveryRegistrationRequest(
    ClientVersion::type clientVersion, std::string encryptedDevicePIN,
    std::int32_t clientCapabilities, std::string hriMCCMNC, std::string encryptedEmailAddress,
    std::int32_t requestId, std::string encryptedEcoId, std::string QAIDAuthNToken,
    std::optional<std::string> clientBundle, std::optional<std::string> osVersion)
    : clientVersion(clientVersion),
      encryptedDevicePIN(std::move(encryptedDevicePIN)),
      clientCapabilities(clientCapabilities),
      hriMCCMNC(std::move(hriMCCMNC)),
      encryptedEmailAddress(std::move(encryptedEmailAddress)),
      clientBundle(std::move(clientBundle)),
      osVersion(std::move(osVersion)),
      requestId(requestId),
      encryptedEcoId(std::move(encryptedEcoId)),
      QAIDAuthNToken(std::move(QAIDAuthNToken)) {}

void RecoveryRegistrationRequest::describe(FieldVisitor& field) {
  field(1, "clientVersion", clientVersion);
  field(2, "encryptedDevicePIN", encryptedDevicePIN);
  field(3, "clientCapabilities", clientCapabilities);
  field(4, "hriMCCMNC", hriMCCMNC);
  field(5, "encryptedEmailAddress", encryptedEmailAddress);
  field(7, "clientBundle", clientBundle);
  field(8, "osVersion", osVersion);
  field(9, "requestId", requestId);
  field(12, "encryptedEcoId", encryptedEcoId);
  field(13, "QAIDAuthNToken", QAIDAuthNToken, Secret);
}

ReRegistrationRequest::ReRegistrationRequest(
    std::int32_t requestId, std::optional<ClientVersion::type> clientVersion,
    std::optional<std::string> encryptedDevicePIN, std::optional<std::int64_t> registrationId,
    std::optional<std::string> encryptedRegistrationKey,
    std::optional<std::int32_t> clientCapabilities, std::optional<std::string> hriMCCMNC,
    std::optional<std::string> registeredSUID, std::optional<std::string> clientBundle,
    std::optional<std::string> osVersion, std::optional<std::string> registeredGUID,
    std::optional<std::string> encryptedEcoId, std::optional<std::string> QaidAuthNToken,
    std::optional<Type::type> type)
    : clientVersion(clientVersion),
      encryptedDevicePIN(std::move(encryptedDevicePIN)),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      clientCapabilities(clientCapabilities),
      hriMCCMNC(std::move(hriMCCMNC)),
      registeredSUID(std::move(registeredSUID)),
      clientBundle(std::move(clientBundle)),
      osVersion(std::move(osVersion)),
      registeredGUID(std::move(registeredGUID)),
      requestId(requestId),
      encryptedEcoId(std::move(encryptedEcoId)),
      QaidAuthNToken(std::move(QaidAuthNToken)),
      type(type) {}

void ReRegistrationRequest::describe(FieldVisitor& field) {
  field(1, "clientVersion", clientVersion);
  field(2, "encryptedDevicePIN", encryptedDevicePIN);
  field(3, "registrationId", registrationId);
  field(4, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(5, "clientCapabilities", clientCapabilities);
  field(6, "hriMCCMNC", hriMCCMNC);
  field(7, "registeredSUID", registeredSUID);
  field(8, "clientBundle", clientBundle);
  field(9, "osVersion", osVersion);
  field(10, "registeredGUID", registeredGUID);
  field(11, "requestId", requestId);
  field(12, "encryptedEcoId", encryptedEcoId);
  field(13, "QaidAuthNToken", QaidAuthNToken, Secret);
  field(14, "type", type);
}

RegistrationInfo::RegistrationInfo(std::string password, std::int64_t registrationId,
                                   std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      password(std::move(password)),
      registrationId(registrationId) {}

void RegistrationInfo::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "password", password, Secret);
  field(2, "registrationId", registrationId);
}

EmailAuthenticationRequest::EmailAuthenticationRequest(
    Action::type action, std::string encryptedDevicePIN, std::string encryptedEmailAddress,
    std::int32_t requestId, std::optional<std::int64_t> registrationId,
    std::optional<std::string> encryptedRegistrationKey, std::optional<std::string> emailSubject,
    std::optional<std::string> emailBody, std::optional<std::string> encryptedAuthToken)
    : action(action),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      encryptedDevicePIN(std::move(encryptedDevicePIN)),
      encryptedEmailAddress(std::move(encryptedEmailAddress)),
      emailSubject(std::move(emailSubject)),
      emailBody(std::move(emailBody)),
      encryptedAuthToken(std::move(encryptedAuthToken)),
      requestId(requestId) {}

void EmailAuthenticationRequest::describe(FieldVisitor& field) {
  field(1, "action", action);
  field(2, "registrationId", registrationId);
  field(3, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(4, "encryptedDevicePIN", encryptedDevicePIN);
  field(5, "encryptedEmailAddress", encryptedEmailAddress);
  field(6, "emailSubject", emailSubject);
  field(7, "emailBody", emailBody);
  field(8, "encryptedAuthToken", encryptedAuthToken, Secret);
  field(10, "requestId", requestId);
}

EmailAuthenticationResponse::EmailAuthenticationResponse(
    EmailAuthenticationRequest::Action::type action, ResultCode::type resultCode,
    std::string encryptedEmailAddress, std::int32_t requestId,
    std::optional<std::int64_t> registrationId, std::optional<std::string> encryptedOldDevicePIN,
    std::optional<CheckPresenceResponseCode::type> checkPresenceResponseCode,
    std::optional<bool> assignedToUser)
    : action(action),
      registrationId(registrationId),
      resultCode(resultCode),
      encryptedEmailAddress(std::move(encryptedEmailAddress)),
      encryptedOldDevicePIN(std::move(encryptedOldDevicePIN)),
      checkPresenceResponseCode(checkPresenceResponseCode),
      assignedToUser(assignedToUser),
      requestId(requestId) {}

void EmailAuthenticationResponse::describe(FieldVisitor& field) {
  field(1, "action", action);
  field(2, "registrationId", registrationId);
  field(3, "resultCode", resultCode);
  field(4, "encryptedEmailAddress", encryptedEmailAddress);
  field(5, "encryptedOldDevicePIN", encryptedOldDevicePIN);
  field(6, "checkPresenceResponseCode", checkPresenceResponseCode);
  field(7, "assignedToUser", assignedToUser);
  field(9, "requestId", requestId);
}

QaidAuthenticationRequest::QaidAuthenticationRequest(std::string encryptedDevicePIN,
                                                     std::string encryptedEcoId,
                                                     std::string QaidAuthNToken,
                                                     std::int32_t requestId,
                                                     std::optional<std::int64_t> registrationId)
    : encryptedDevicePIN(std::move(encryptedDevicePIN)),
      encryptedEcoId(std::move(encryptedEcoId)),
      QaidAuthNToken(std::move(QaidAuthNToken)),
      requestId(requestId),
      registrationId(registrationId) {}

void QaidAuthenticationRequest::describe(FieldVisitor& field) {
  field(1, "encryptedDevicePIN", encryptedDevicePIN);
  field(2, "encryptedEcoId", encryptedEcoId);
  field(3, "QaidAuthNToken", QaidAuthNToken, Secret);
  field(4, "requestId", requestId);
  field(5, "registrationId", registrationId);
}

QaidAuthenticationResponse::QaidAuthenticationResponse(
    ResultCode::type resultCode, std::int32_t requestId, std::optional<std::string> encryptedEcoId,
    std::optional<std::int64_t> registrationId, std::optional<std::string> encryptedRegistrationKey,
    std::vector<std::string> encryptedPins)
    : resultCode(resultCode),
      encryptedEcoId(std::move(encryptedEcoId)),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      requestId(requestId),
      encryptedPins(std::move(encryptedPins)) {
  checkArguments();
}

void QaidAuthenticationResponse::describe(FieldVisitor& field) {
  field(1, "resultCode", resultCode);
  field(2, "encryptedEcoId", encryptedEcoId);
  field(3, "registrationId", registrationId);
  field(4, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(5, "requestId", requestId);
  field(6, "encryptedPins", encryptedPins);
}

}  // namespace yul::yul_im
