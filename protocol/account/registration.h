#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Registers a client for the first time.
struct NewRegistrationRequest final
    : CodedServer<NewRegistrationRequest, Message::NewRegistrationRequest> {
  ClientVersion::type clientVersion;
  std::string encryptedDevicePIN;
  std::string displayName;
  std::int32_t clientCapabilities;  // Capabilities bits
  std::string hriMCCMNC;
  std::string registrationPassword;
  std::optional<std::string> clientBundle;
  std::optional<std::string> osVersion;
  std::int32_t requestId;
  std::optional<std::string> encryptedEcoId;
  std::optional<std::string> QaidAuthNToken;

  NewRegistrationRequest(ClientVersion::type clientVersion, std::string encryptedDevicePIN,
                         std::string displayName, std::int32_t clientCapabilities,
                         std::string hriMCCMNC, std::string registrationPassword,
                         std::int32_t requestId, std::optional<std::string> clientBundle,
                         std::optional<std::string> osVersion,
                         std::optional<std::string> encryptedEcoId,
                         std::optional<std::string> QaidAuthNToken);
  NewRegistrationRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct RegistrationResponse final
    : CodedServer<RegistrationResponse, Message::RegistrationResponse> {
  ResultCode::type resultCode;
  std::optional<std::int64_t> registrationId;
  std::optional<std::string> encryptedRegistrationKey;
  std::optional<std::string> registeredSUID;
  std::optional<std::int32_t> serverCapabilities;
  std::optional<std::string> encryptedEmail;
  std::optional<std::string> registeredGUID;
  std::int32_t requestId;
  std::optional<std::string> encryptedEcoId;

  RegistrationResponse(ResultCode::type resultCode, std::int32_t requestId,
                       std::optional<std::int64_t> registrationId,
                       std::optional<std::string> encryptedRegistrationKey,
                       std::optional<std::string> registeredSUID,
                       std::optional<std::int32_t> serverCapabilities,
                       std::optional<std::string> encryptedEmail,
                       std::optional<std::string> registeredGUID,
                       std::optional<std::string> encryptedEcoId);
  RegistrationResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Registers a client for an account that it recovers.
struct RecoveryRegistrationRequest final
    : CodedServer<RecoveryRegistrationRequest, Message::RecoveryRegistrationRequest> {
  ClientVersion::type clientVersion;
  std::string encryptedDevicePIN;
  std::int32_t clientCapabilities;  // Capabilities bits
  std::string hriMCCMNC;
  std::string encryptedEmailAddress;
  std::optional<std::string> clientBundle;
  std::optional<std::string> osVersion;
  std::int32_t requestId;
  std::string encryptedEcoId;
  std::string QAIDAuthNToken;

  RecoveryRegistrationRequest(ClientVersion::type clientVersion, std::string encryptedDevicePIN,
                              std::int32_t clientCapabilities, std::string hriMCCMNC,
                              std::string encryptedEmailAddress, std::int32_t requestId,
                              std::string encryptedEcoId, std::string QAIDAuthNToken,
                              std::optional<std::string> clientBundle,
                              std::optional<std::string> osVersion);
  RecoveryRegistrationRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Renews a registration; the server may ask for it with the same message.
struct ReRegistrationRequest final
    : CodedServer<ReRegistrationRequest, Message::ReRegistrationRequest> {
  struct Type {
    YUL_IM_VALUES(std::int32_t, Restore = 0, DeviceSwitch = 2, ServerRequested = 3);
  };

  std::optional<ClientVersion::type> clientVersion;
  std::optional<std::string> encryptedDevicePIN;
  std::optional<std::int64_t> registrationId;
  std::optional<std::string> encryptedRegistrationKey;
  std::optional<std::int32_t> clientCapabilities;  // Capabilities bits
  std::optional<std::string> hriMCCMNC;
  std::optional<std::string> registeredSUID;
  std::optional<std::string> clientBundle;
  std::optional<std::string> osVersion;
  std::optional<std::string> registeredGUID;
  std::int32_t requestId;
  std::optional<std::string> encryptedEcoId;
  std::optional<std::string> QaidAuthNToken;
  std::optional<Type::type> type;

  ReRegistrationRequest(
      std::int32_t requestId, std::optional<ClientVersion::type> clientVersion,
      std::optional<std::string> encryptedDevicePIN, std::optional<std::int64_t> registrationId,
      std::optional<std::string> encryptedRegistrationKey,
      std::optional<std::int32_t> clientCapabilities, std::optional<std::string> hriMCCMNC,
      std::optional<std::string> registeredSUID, std::optional<std::string> clientBundle,
      std::optional<std::string> osVersion, std::optional<std::string> registeredGUID,
      std::optional<std::string> encryptedEcoId, std::optional<std::string> QaidAuthNToken,
      std::optional<Type::type> type);
  ReRegistrationRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Answers a contact's ServiceRequest for the registration password.
struct RegistrationInfo final : Coded<Message::RegistrationInfo> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::string password;
  std::int64_t registrationId;

  RegistrationInfo(std::string password, std::int64_t registrationId,
                   std::unique_ptr<PluginInfo> pluginInfo);
  RegistrationInfo(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// One step of authentication by e-mail.
struct EmailAuthenticationRequest final
    : CodedServer<EmailAuthenticationRequest, Message::EmailAuthenticationRequest> {
  struct Action {
    YUL_IM_VALUES(std::int32_t, VerifyOwnership = 1, CheckPresence = 2,
                  RequestAuthenticationEmail = 3, VerifyToken = 4);
  };

  Action::type action;
  std::optional<std::int64_t> registrationId;
  std::optional<std::string> encryptedRegistrationKey;
  std::string encryptedDevicePIN;
  std::string encryptedEmailAddress;
  std::optional<std::string> emailSubject;
  std::optional<std::string> emailBody;
  std::optional<std::string> encryptedAuthToken;
  std::int32_t requestId;

  EmailAuthenticationRequest(Action::type action, std::string encryptedDevicePIN,
                             std::string encryptedEmailAddress, std::int32_t requestId,
                             std::optional<std::int64_t> registrationId,
                             std::optional<std::string> encryptedRegistrationKey,
                             std::optional<std::string> emailSubject,
                             std::optional<std::string> emailBody,
                             std::optional<std::string> encryptedAuthToken);
  EmailAuthenticationRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct EmailAuthenticationResponse final
    : CodedServer<EmailAuthenticationResponse, Message::EmailAuthenticationResponse> {
  struct CheckPresenceResponseCode {
    YUL_IM_VALUES(std::int32_t, Found = 1, NotFound = 2);
  };

  EmailAuthenticationRequest::Action::type action;
  std::optional<std::int64_t> registrationId;
  ResultCode::type resultCode;
  std::string encryptedEmailAddress;
  std::optional<std::string> encryptedOldDevicePIN;
  std::optional<CheckPresenceResponseCode::type> checkPresenceResponseCode;
  std::optional<bool> assignedToUser;
  std::int32_t requestId;

  EmailAuthenticationResponse(
      EmailAuthenticationRequest::Action::type action, ResultCode::type resultCode,
      std::string encryptedEmailAddress, std::int32_t requestId,
      std::optional<std::int64_t> registrationId, std::optional<std::string> encryptedOldDevicePIN,
      std::optional<CheckPresenceResponseCode::type> checkPresenceResponseCode,
      std::optional<bool> assignedToUser);
  EmailAuthenticationResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Authenticates with the identity account.
struct QaidAuthenticationRequest final
    : CodedServer<QaidAuthenticationRequest, Message::QaidAuthenticationRequest> {
  std::string encryptedDevicePIN;
  std::string encryptedEcoId;
  std::string QaidAuthNToken;
  std::int32_t requestId;
  std::optional<std::int64_t> registrationId;

  QaidAuthenticationRequest(std::string encryptedDevicePIN, std::string encryptedEcoId,
                            std::string QaidAuthNToken, std::int32_t requestId,
                            std::optional<std::int64_t> registrationId);
  QaidAuthenticationRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct QaidAuthenticationResponse final
    : CodedServer<QaidAuthenticationResponse, Message::QaidAuthenticationResponse> {
  ResultCode::type resultCode;
  std::optional<std::string> encryptedEcoId;
  std::optional<std::int64_t> registrationId;
  std::optional<std::string> encryptedRegistrationKey;
  std::int32_t requestId;
  std::vector<std::string> encryptedPins;

  QaidAuthenticationResponse(ResultCode::type resultCode, std::int32_t requestId,
                             std::optional<std::string> encryptedEcoId,
                             std::optional<std::int64_t> registrationId,
                             std::optional<std::string> encryptedRegistrationKey,
                             std::vector<std::string> encryptedPins);
  QaidAuthenticationResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
