#include <algorithm>
#include <set>

#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/account/registration.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "ports/device/sdk_receiver.h"
#include "ports/ui/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/messages/conversations/conversation.h"
#include "store/people/emittable_user.h"
#include "store/profile/server_requests_state.h"
#include "store/profile/settings.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;
using data::EmittableUser;

SetupError::type errorOfRegistration(ResultCode::type code) {
  switch (code) {
    case ResultCode::ServerBusy:
    case ResultCode::DatabaseDown:
    case ResultCode::TemporaryServerFailure:
    case ResultCode::PlatformRegistrationTemporaryFailure:
    case ResultCode::InternalServerError:
      return SetupError::TemporaryServerError;
    case ResultCode::RegistrationidQaidMismatched:
      return SetupError::QaidMismatch;
    case ResultCode::UpgradeRequired:
      return SetupError::UpgradeRequired;
    default:
      return SetupError::PermanentServerError;
  }
}

std::string textOf(std::optional<std::int64_t> id, const char* none) {
  return id ? std::to_string(*id) : none;
}

}  // namespace

// Who the user is.

void Registration::receiveQaidAuthenticationResponse(const EnvelopeIn&,
                                                     const QaidAuthenticationResponse& message,
                                                     const yul::hvx::Endpoint&) {
  const auto& profile = core_.profile;
  if (message.resultCode != ResultCode::Ok) {
    prv_checkTokenRefused(message.resultCode, "QaidAuthenticationResponse");
    YUL_LOG(4) << owner_
               << ": QaidAuthenticationResponse failure resultCode=" << message.resultCode;
    return owner_.setup->fail(SetupError::PermanentServerError, message.resultCode);
  }
  if (!message.registrationId || !message.encryptedRegistrationKey) {  // he has no account
    return core_.uiMessenger.globals->publish("qaidState");
  }

  std::set<data::Pin> pins;
  std::string list;
  for (const auto& encrypted : message.encryptedPins) {
    try {
      pins.insert(core_.crypto.decryptPin(profile->keyNegoEncryptionKey, encrypted));
    } catch (const yul::crypto::crypto_error& error) {
      YUL_LOG(2) << owner_ << ": Unable to decrypt encryptedPins pin=" << encrypted
                 << " in QaidAuthenticationResponse using KeyNego encryption key: " << error.what();
      return owner_.setup->fail(SetupError::PermanentServerError);
    }
  }
  for (const auto& pin : pins) list.append(list.empty() ? "" : ", ").append(pin.text());
  YUL_LOG(5) << owner_ << ": Received QaidAuthenticationResponse pins=[" << list
             << "] registrationId=" << *message.registrationId << "; our pin=" << profile.pin()
             << " registrationId=" << textOf(profile->registrationId, "<none>");

  std::optional<data::Pin> pin;
  if (!pins.empty()) pin = pins.contains(profile.pin()) ? profile.pin() : *pins.begin();
  prv_adoptAccount(message, pin);
}

// The PIN is that of the account's device, if it has one.
void Registration::prv_adoptAccount(const QaidAuthenticationResponse& message,
                                    const std::optional<data::Pin>& pin) {
  auto& profile = core_.profile;
  const bool isElsewhere = pin && pin != profile.pin();
  data::Profile::Changes changes{{.storedPin = pin,
                                  .registrationId = message.registrationId,
                                  .encryptedRegistrationKey = message.encryptedRegistrationKey}};
  if (!pin) changes.migrationPin.emplace();
  if (isElsewhere) {
    changes.migrationPin = pin->text();
  } else if (!pin || data::Conversation::exists(core_.db)) {  // nothing to ask the user
    changes.userInitiatedSetup = true;
  }

  if (!profile.update(changes)) {
    YUL_LOG(2) << owner_
               << ": Couldn't save profile updates received in QaidAuthenticationResponse";
    if (!prv_wipeIfRegistrationIdTaken(*message.registrationId)) {
      owner_.setup->fail(SetupError::PermanentServerError);
    }
    return;
  }
  EmittableUser::emitProfileChange(core_.ui, profile, changes);
  core_.uiMessenger.globals->publish("qaidState");
  if (isElsewhere) return;
  YUL_LOG(5) << owner_
             << (profile->userInitiatedSetup
                     ? ": Proceeding with setup, no UI action needed"
                     : ": Awaiting UI confirmation before restoring KMX account");
  owner_.setup->doServerRequests();
}

bool Registration::prv_wipeIfRegistrationIdTaken(std::int64_t registrationId) {
  std::int64_t holder = 0;
  data::succeeds([&] { holder = data::User::find(core_.db, {.regId = registrationId}).id; });
  if (holder == 0) return false;
  YUL_LOG(2) << owner_ << ": Found registrationId=" << registrationId
             << " associated with another User; must wipe to continue KMX setup";
  core_.profile.wipeData();
  return true;
}

void Registration::prv_checkTokenRefused(ResultCode::type code, const std::string& request) {
  if (code < ResultCode::KmxQaidTokenAuthenticationFailedFormatInvalid ||
      code > ResultCode::KmxQaidTokenAuthenticationFailedPublicKeyMismatch) {
    return;
  }
  if (!core_.profile.update({{.qaidAuthorized = false}})) {
    YUL_LOG(2) << owner_
               << ": Couldn't set QAID credentials as unauthorized in response to resultCode="
               << code << " for " << request << "; ignoring error";
  }
  core_.token.getToken({}, true);
}

// The registration.

void Registration::receiveRegistrationResponse(const EnvelopeIn& envelope,
                                               const RegistrationResponse& message,
                                               const yul::hvx::Endpoint& from) {
  const auto request = owner_.requests->typeOf(message.requestId);
  if (!request) return core_.sdk.receiveRegistrationResponse(envelope, message, from);
  owner_.requests->forget(message.requestId);
  if (message.resultCode != ResultCode::Ok) return prv_refused(message.resultCode, *request);

  const bool isNew = request == Message::NewRegistrationRequest;
  if (!isNew && request != Message::ReRegistrationRequest &&
      request != Message::RecoveryRegistrationRequest) {
    YUL_LOG(4) << owner_ << ": Received RegistrationResponse resultCode=" << message.resultCode
               << " in response to unexpected message=" << *request << "; ignoring";
    return;
  }
  if (!message.registrationId || !message.encryptedRegistrationKey) {
    YUL_LOG(4) << owner_ << ": RegistrationResponse missing required fields:"
               << (message.registrationId ? "" : " registrationId")
               << (message.encryptedRegistrationKey ? "" : " encryptedRegistrationKey");
    return owner_.setup->fail(SetupError::TemporaryServerError);
  }

  data::Profile::Changes changes{{.storedPin = core_.profile.pin(),
                                  .registrationId = message.registrationId,
                                  .isRegistered = true,
                                  .encryptedRegistrationKey = message.encryptedRegistrationKey,
                                  .migrationEncryptedRegistrationKey = "",
                                  .migrationEmailAddress = "",
                                  .migrationEmailAuthToken = ""}};
  changes.migrationRegistrationId.emplace();
  if (isNew) changes.isProfileSetup = true;
  const Address address{message.registeredGUID, message.registeredSUID, from};
  const bool isUsable = prv_applyRegisteredServerAddress(changes, address);
  if (!prv_storeRegistration(isNew, changes)) {
    return owner_.setup->fail(SetupError::TemporaryServerError);
  }
  prv_logServerAddress(message.name(), address, isUsable);
  EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  owner_.setup->doServerRequests();
}

void Registration::prv_refused(ResultCode::type code, MessageType request) {
  if (code == ResultCode::InvalidCredentials || code == ResultCode::InvalidSessionKey) {
    YUL_LOG(5) << owner_ << ": Received RegistrationResponse resultCode=" << code
               << " in response to message=" << request;
    return owner_.setup->fail(SetupError::PermanentServerError, code, true);
  }
  YUL_LOG(4) << owner_ << ": RegistrationResponse failure resultCode=" << code
             << " in response to message=" << request;
  prv_checkTokenRefused(code, "message=" + std::string(nameOf(request)));
  owner_.setup->fail(errorOfRegistration(code), code);
}

// Whole or not at all: a registered account without its first request for the contact list would
// never finish its set-up.
bool Registration::prv_storeRegistration(bool isNew, const data::Profile::Changes& changes) {
  try {
    UiTransaction transaction(core_.db, core_.ui);
    if (isNew) {
      owner_.contactList->addDefaultCategory();
    } else {
      owner_.contactList->queueRestore();
    }
    const auto account = isNew ? data::SetupAccount::New : data::SetupAccount::Existing;
    data::Globals::set(core_.db, data::Globals::setupAccount, account);
    owner_.setup->publishSetupAccount();
    if (!core_.profile.update(changes)) {
      YUL_LOG(2) << owner_ << ": Couldn't save result of successful registration";
      return false;
    }
    transaction.commit();
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << owner_ << ": Couldn't complete setup after registration: " << error.what();
    return false;
  }
  try {
    if (!isNew) core_.dueRequests.policy.setDirty(true);
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << owner_ << ": Can't update policy request flag state: " << error.what();
  }
  return true;
}

// The server's address.

void Registration::receiveReRegistrationRequest(const EnvelopeIn&,
                                                const ReRegistrationRequest& message,
                                                const yul::hvx::Endpoint& from) {
  if (!prv_isForThisDevice(message)) return;
  data::Profile::Changes changes;
  const Address address{message.registeredGUID, message.registeredSUID, from};
  const bool isUsable = prv_applyRegisteredServerAddress(changes, address);
  if (!core_.profile.update(changes)) {
    YUL_LOG(2) << owner_ << ": Can't record GUID and SUID for re-registration";
    return;
  }
  prv_logServerAddress(message.name(), address, isUsable);
  if (!isUsable) return;
  prv_sendReRegistration(ReRegistrationRequest::Type::ServerRequested,
                         {.pin = message.encryptedDevicePIN}, *message.registrationId,
                         core_.profile->encryptedRegistrationKey);
}

bool Registration::prv_isForThisDevice(const ReRegistrationRequest& message) const {
  const auto& profile = core_.profile;
  const auto& encrypted = message.encryptedDevicePIN;
  if (!encrypted || !message.registrationId) {
    YUL_LOG(4) << owner_ << ": ReRegistrationRequest missing required fields:"
               << (encrypted ? "" : " encryptedDevicePIN")
               << (message.registrationId ? "" : " registrationId");
    return false;
  }
  if (message.registrationId != profile->registrationId) {
    YUL_LOG(4) << owner_ << ": ReRegistrationRequest registrationId=" << *message.registrationId
               << " does not match profile registrationId=" << textOf(profile->registrationId, "")
               << "; ignoring request";
    return false;
  }
  try {
    const auto pin = core_.crypto.decryptPin(profile->keyNegoEncryptionKey, *encrypted);
    if (pin == profile.pin()) return true;
    YUL_LOG(4) << owner_ << ": ReRegistrationRequest decrypted pin=" << pin
               << " doesn't match profile pin=" << profile.pin() << "; ignoring " << message.name();
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Unable to decrypt ReRegistrationRequest encryptedDevicePIN="
               << yul::string::Hex{encrypted->data(), encrypted->size()} << ": " << error.what()
               << "; ignoring " << message.name();
  }
  return false;
}

// False for one at a relay service that we don't know; then the sender's own has to do.
bool Registration::prv_applyRegisteredServerAddress(data::Profile::Changes& changes,
                                                    const Address& address) const {
  const auto isKnown = [&](const std::string& guid) {
    return std::ranges::count(owner_.options.guids, guid) > 0;
  };
  if (!address.guid || isKnown(*address.guid)) {
    changes.guid = address.guid;
    changes.suid = address.suid.value_or("");
    return true;
  }
  if (isKnown(address.from.address) && !address.from.qualifier.empty()) {
    changes.guid = address.from.address;
    changes.suid = address.from.qualifier;
  }
  return false;
}

void Registration::prv_logServerAddress(std::string_view message, const Address& address,
                                        bool isUsable) const {
  YUL_LOG(isUsable ? 5 : 3) << owner_ << ": Received registeredGuid=" << address.guid.value_or("")
                            << " registeredSuid=" << address.suid.value_or("") << " in " << message
                            << "; using guid=" << core_.profile->guid
                            << " suid=" << core_.profile->suid
                            << (isUsable ? "" : " since server address wasn't usable");
}

}  // namespace kmx::core
