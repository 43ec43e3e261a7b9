/*
 * Leads the setup from the user's credentials through his choice of a new start, a device switch
 * or a restore, to the report of a failure. Credentials come first, and the choice is accepted
 * only while the setup state is NotRequested. Each choice gathers its values, stores them together
 * with the userInitiatedSetup flag and lets the account setup send its requests. Failures meet in
 * setupFailed, which tells the UI and, for errors that can't be continued from, resets the profile
 * for another try.
 */
#include "ui_service/ui_messenger/account/setup_requests.h"

#include <cstring>

#include "channels/messenger/account/resync.h"
#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/key_negotiation.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "runtime/log/log.h"
#include "runtime/text/files.h"
#include "runtime/text/utf.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/people/text_limits.h"
#include "store/stats.h"
#include "ui_service/ui_messenger/elements.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {
namespace {

using data::SyncState;
using Changes = data::Profile::Changes;

// After the others it can go on where it was.
bool startsAnew(SetupError::type error) {
  // For example, TemporaryServerError keeps the profile as it is, while FileNotValid makes
  // setupFailed reset it.
  return error != SetupError::TemporaryServerError && error != SetupError::UpgradeRequired &&
         error != SetupError::VerifyDeviceTime;
}

}  // namespace

// After the set-up, only this repeats what the messaging server hasn't answered.
void SetupRequests::windowState(const UiRequest& request) {
  // Other window states are ignored. While the setup is Disabled, becoming visible does nothing
  // but check whether that still holds.
  if (request.body.get("state").asString() != "Visible") return;
  auto& messenger = core_.hvxMessenger;
  if (core_.profile.setupState() == SyncState::Disabled) {
    return messenger.keyNegotiation->checkServiceDisabled();
  }
  // Cleared before doServerRequests, so that requests left without an answer can go out again.
  messenger.requests->clearOutstandingRequests(false);
  // Without a known QAID state there is nothing to ask the server yet; the UI is told of the state
  // instead.
  if (core_.profile.qaidState() == data::QaidState::Unknown) {
    owner_.globals->publish("qaidState");
  } else {
    messenger.setup->doServerRequests();
  }
  core_.channels.resync->resyncIfDue();
}

// Who the user is.

void SetupRequests::qaidCredentials(const UiRequest& request) {
  const auto ecoId = request.body.get("ecoId").asString();
  prv_qaidCredentials(ecoId, request.body.getOptional<data::Pin>("pin"));
}

void SetupRequests::authToken(const UiRequest& request) {
  // The handler is optional, and without it even the userId is left unused.
  if (!core_.setAuthToken) {
    YUL_LOG(2) << owner_ << ": Ignoring unsupported " << request.name;
    return;
  }
  const auto userId = request.body.get("userId").asString();
  const auto token = request.body.get("authToken").asString();
  // No PIN comes with a token, so this counts only if the profile has a PIN already or is
  // whitelabel. The token is passed on after it, whatever became of the credentials.
  prv_qaidCredentials(userId, std::nullopt);
  core_.setAuthToken(token);
}

void SetupRequests::prv_qaidCredentials(const std::string& ecoId,
                                        const std::optional<data::Pin>& pin) {
  auto& profile = core_.profile;
  // A copy of its own, so the comparison below still sees the old ecoId after the profile is
  // reset.
  const auto stored = profile->ecoId.value_or("");
  YUL_LOG(5) << owner_
             << ": Received QAID credentials from UI when setupState=" << profile.setupState()
             << ": ecoId is " << (ecoId.empty() ? "" : "not ") << "empty (was "
             << (stored.empty() ? "" : "not ")
             << "empty); pin=" << (pin ? pin->text() : "*unspecified*") << " (was " << profile.pin()
             << ')';
  // Checked before anything is changed, so credentials that come again later find the profile as
  // it was.
  if (!pin && profile.pin() == data::Pin() && !profile.isWhitelabel()) {
    YUL_LOG(2)
        << owner_
        << ": Failed to process QAID credentials with missing PIN; KMX setup will be retried "
           "when correct credentials are received again";
    return;
  }
  // Data of one user must not pass to another. With "A" stored, "B" or an empty ecoId wipes
  // everything and records nothing; "A" again goes on below.
  if (!stored.empty() && stored != ecoId) {
    YUL_LOG(2) << owner_ << ": QAID ecoId changed; wiping KMX data";
    return profile.wipeData();
  }

  Changes changes{{.qaidAuthorized = true}};
  // Only a profile without an ecoId gets here with a difference: the first credentials reset it,
  // so that the setup starts from a clean state. The new ecoId is stored later, in the same update
  // as qaidAuthorized.
  if (stored != ecoId) {
    YUL_LOG(5) << owner_ << ": QAID ecoId set; resetting profile to start KMX setup";
    if (!profile.reset()) {
      YUL_LOG(2)
          << owner_
          << ": Failed to reset profile; KMX setup will be retried when QAID credentials are "
             "received again";
      return;
    }
    changes.ecoId = ecoId;
  }
  // A PIN that is absent or the same as the profile's isn't recorded again.
  const bool hasNewPin = pin && pin != profile.pin();
  if (hasNewPin) {
    if (!profile.setLocalPin(*pin)) {
      YUL_LOG(3) << owner_ << ": Couldn't record pin=" << *pin << " from UI";
      return;
    }
    owner_.globals->publish("localPin");
  }
  if (!profile.update(changes)) {
    YUL_LOG(3) << owner_ << ": Couldn't record QAID credentials from UI";
    return;
  }

  // Read after the update, as the credentials just stored may have settled the state.
  if (profile.qaidState() != data::QaidState::Unknown) core_.tokens.enable();
  owner_.globals->publish("qaidState");
  auto& setup = *core_.hvxMessenger.setup;
  // Repeated credentials with the same ecoId and PIN don't publish the user again, but they still
  // set off the server requests.
  if (changes.ecoId || hasNewPin) setup.publishLocalUser(hasNewPin);
  setup.doServerRequests();
}

// Which way he chooses.

void SetupRequests::setupSkip(const UiRequest& request) {
  if (!prv_checkSetupMessage()) return;
  prv_begin({{.restoreFile = request.body.getOptionalString("restoreFile")}},
            ": Error saving userInitiatedSetup flag; failing setup");
}

// The server has told already whether the account is elsewhere.
void SetupRequests::setupDeviceSwitch(const UiRequest& request) {
  // Apart from the migration message this is the same as a skipped setup, with the same optional
  // restoreFile.
  if (prv_storeMigrationMessage(request)) setupSkip(request);
}

void SetupRequests::setupRestoreFromEmail(const UiRequest& request) {
  if (!prv_storeMigrationMessage(request)) return;
  const Changes changes{{.migrationEmailAddress = request.body.get("address").asString(),
                         .migrationEmailSubject = request.body.get("subject").asString(),
                         .migrationEmailBody = request.body.get("body").asString()}};
  if (!prv_checkSetupMessage()) return;
  // Tested after the state, so that a late message with an empty address is ignored instead of
  // being reported as a failure.
  if (changes.migrationEmailAddress->empty()) return setupFailed(SetupError::EmailNotValid);
  prv_begin(changes, ": Failed to update profile; failing setupRestoreFromEmail");
}

void SetupRequests::setupRestoreFromFile(const UiRequest& request) {
  constexpr auto failing = "; failing setupRestoreFromFile";
  if (!prv_storeMigrationMessage(request)) return;
  const auto file = request.body.get("filename").asString();
  if (!prv_checkSetupMessage()) return;
  std::string text;
  if (!yul::string::readFile(file, text)) {
    // Taken at once, since the logging could overwrite errno before it is printed.
    const int error = errno;
    YUL_LOG(2) << owner_ << ": Failed to read restore file " << file << ": " << std::strerror(error)
               << failing;
    return setupFailed(SetupError::FileNotValid);
  }

  Changes changes;
  try {
    const auto database = data::JsonReader(text).get("Database").asObject();
    // Only the first record is used. Its values collect in local changes, so a file that proves
    // bad halfway leaves no migration values in the profile.
    const auto record = database.get("Records").asArray().at(0).asObject();
    changes.migrationRegistrationId = record.get("RegistrationIdKey").asInt64();
    // The key is stored only in encrypted form, under the key that prv_checkSetupMessage has
    // looked for. The emplace makes the string that receives the result.
    core_.crypto.encryptToBase64(core_.profile->keyNegoEncryptionKey,
                                 record.get("RegistrationKey").asString(),
                                 changes.migrationEncryptedRegistrationKey.emplace(), true);
    changes.migrationPin = record.get("ContactIdKey").as<data::Pin>().text();
  } catch (const JsonError& error) {
    YUL_LOG(2) << owner_ << ": Error parsing restore file " << file << ": " << error.what()
               << failing;
    return setupFailed(SetupError::FileNotValid);
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Failed to encrypt migration registration key: " << error.what()
               << failing;
    return setupFailed(SetupError::PermanentServerError);
  }
  prv_begin(changes, ": Error saving profile with migration values; failing setupRestoreFromFile");
}

// What his contacts are to read of the move.
bool SetupRequests::prv_storeMigrationMessage(const UiRequest& request) {
  // Cut to the limit of a personal message. On failure the setup has been failed here already, so
  // callers just return.
  auto text = request.body.get("migrationMessage").asString();
  yul::string::utf8::truncate(text, data::maxPersonalMessage);
  if (core_.profile.update({{.migrationPersonalMessage = text}})) return true;
  YUL_LOG(2) << owner_ << ": Error saving migrationMessage to profile; failing setup";
  setupFailed(SetupError::PermanentServerError);
  return false;
}

bool SetupRequests::prv_checkSetupMessage() {
  const auto& profile = core_.profile;
  // Two refusals that differ: in another state the message is dropped without a word to the UI,
  // while a missing encryption key below fails the setup. A whitelabel profile needs no such key.
  if (const auto state = profile.setupState(); state != SyncState::NotRequested) {
    YUL_LOG(2) << owner_ << ": Setup message ignored in state=" << state;
    return false;
  }
  if (profile.isWhitelabel() || !profile->keyNegoEncryptionKey.empty()) return true;
  YUL_LOG(2) << owner_ << ": Failing setup on premature setup message from UI";
  setupFailed(SetupError::PermanentServerError);
  return false;
}

void SetupRequests::prv_begin(Changes changes, const char* failure) {
  // The flag joins the caller's values in one update, so it is never stored without them. The
  // server requests follow only if that succeeded.
  changes.userInitiatedSetup = true;
  if (core_.profile.update(changes)) return core_.hvxMessenger.setup->doServerRequests();
  YUL_LOG(2) << owner_ << failure;
  setupFailed(SetupError::PermanentServerError);
}

void SetupRequests::setupFailed(SetupError::type error, std::optional<std::int32_t> code,
                                bool force) {
  // A late error can't undo a finished setup unless the caller forces it.
  if (core_.profile.setupState() == SyncState::Success && !force) return;
  const std::string name(data::nameOf(error));
  YUL_LOG(5) << owner_ << ": KMX setup failed with setupError=" << name;
  core_.stats.count("setup.err", name);
  // The UI is told before any reset and whether or not one follows. A code is passed on if there
  // is one.
  sendReply(core_.ui, "setupError", {},
            [&](auto& members) { members.add("error", name).addOptionalQuoted("code", code); });
  if (!startsAnew(error)) return;

  if (!core_.profile.reset()) {
    YUL_LOG(2) << owner_ << ": Failed to reset Profile; KMX setup will retry automatically";
    return;
  }
  auto& messenger = core_.hvxMessenger;
  // The reset has changed who the user is, so the user and the QAID state are published again and
  // the old requests cleared before the setup state is checked.
  messenger.setup->publishLocalUser();
  owner_.globals->publish("qaidState");
  messenger.requests->clearOutstandingRequests(true);
  messenger.setup->checkSetupStateChange();
}

}  // namespace kmx::core
