#include "messaging/hvx_messenger/account/account_setup.h"

#include <array>

#include "channels/messenger/account/resync.h"
#include "messaging/client_status/client_status_manager.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/hvx_messenger/account/device_switching.h"
#include "messaging/hvx_messenger/account/email_migration.h"
#include "messaging/hvx_messenger/account/key_negotiation.h"
#include "messaging/hvx_messenger/account/registration.h"
#include "messaging/hvx_messenger/account/server_profile.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/invitations/invitation_manager.h"
#include "messaging/users/user_manager.h"
#include "ports/device/notifier.h"
#include "ports/device/sdk_receiver.h"
#include "ports/relay/transport.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/packet.h"
#include "runtime/guarded.h"
#include "services/backup/backup_manager.h"
#include "services/goods/virtual_goods_manager.h"
#include "services/policy/intersect_messenger.h"
#include "services/profile_service/bus_client.h"
#include "services/upgrade/version_upgrade_monitor.h"
#include "services/vanity_pins/vanity_pin_manager.h"
#include "store/messages/conversations/conversation.h"
#include "store/people/emittable_user.h"
#include "store/profile/profile.h"
#include "store/profile/settings.h"
#include "store/stats.h"
#include "transfer/cloud/cloud_transfer_manager.h"
#include "ui_service/ui_messenger/account/setup_requests.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {

using data::Globals;
using data::SyncState;
using yul::guarded;

AccountSetup::AccountSetup(HvxMessenger& owner, const HvxMessenger::Neighbours& core)
    : Concern(owner, core), lastState_(core.profile.setupState()) {}

void AccountSetup::doServerRequests() {
  checkSetupStateChange();
  switch (lastState_) {
    case SyncState::NotRequested:
      return prv_beforeConsent();
    case SyncState::Ongoing:
      return prv_afterConsent();
    case SyncState::Success:
      if (core_.profile->isRegistered) return prv_upkeep();
      if (!prv_waitForQaidToken())
        reportSetupResult(owner_.registration->sendReRegistrationRequest());
      return;
    case SyncState::Error:
    case SyncState::Disabled:
      return;
  }
}

// Finds out whether the user has an account, so that he can be asked what to do.
void AccountSetup::prv_beforeConsent() {
  const auto& profile = core_.profile;
  guarded(owner_, [&] { core_.upgrades.check(); });
  if (profile.qaidState() == data::QaidState::Unknown || prv_waitForQaidToken()) return;

  if (profile.isWhitelabel()) {
    if (profile.pin() == data::Pin() && !profile->storedPin) core_.bus.registrationRequest(false);
  } else if (profile->keyNegoEncryptionKey.empty()) {
    reportSetupResult(owner_.keyNegotiation->sendKeyNegoNego());
  } else if (!profile->registrationId) {
    reportSetupResult(owner_.registration->sendQaidAuthenticationRequest());
  }
}

void AccountSetup::prv_afterConsent() {
  if (!prv_waitForQaidToken() && prv_register()) prv_bringAccountHere();
}

// True when that is done.
bool AccountSetup::prv_register() {
  const auto& profile = core_.profile;
  auto& registration = *owner_.registration;
  if (profile.isWhitelabel()) {
    if (profile.pin() != data::Pin()) return true;
    core_.bus.registrationRequest(true);
  } else if (!profile->migrationEmailAddress.empty()) {
    reportSetupResult(profile->migrationPin
                          ? registration.sendRecoveryRegistrationRequest()
                          : owner_.emailMigration->sendEmailAuthenticationRequest());
  } else if (!profile->registrationId && !registration.hasMigrationData()) {
    reportSetupResult(registration.sendNewRegistrationRequest());
  } else if (!profile->isRegistered) {
    reportSetupResult(registration.sendReRegistrationRequest());
  } else {
    prv_pokePolicies();
    if (!profile->isProfileSetup)
      reportSetupResult(owner_.serverProfile->sendUserProfileGetRequest());
    return true;
  }
  return false;
}

void AccountSetup::prv_bringAccountHere() {
  const auto& profile = core_.profile;
  if (!profile.isContactListSetUp()) {
    if (!owner_.contactList->processContactListRequests()) fail(SetupError::TemporaryServerError);
  } else if (!profile->restoreFile.empty()) {
    return prv_restoreBackup();
  } else if (profile->migrationPin) {
    reportSetupResult(owner_.deviceSwitching->sendDeviceSwitch());
  }
  guarded(owner_, [&] { core_.bus.doAvatarRequests(); });
}

void AccountSetup::prv_restoreBackup() {
  data::DataBackup::Changes backups{.restoredChats = std::optional<std::int64_t>()};
  guarded(owner_, [&] {
    const auto stored = data::DataBackup::load(core_.db);
    if (!stored.restoredChats && data::Conversation::exists(core_.db)) {
      YUL_LOG(5) << owner_ << ": Ignoring restore file since conversations already exist";
    } else if (core_.backup.restore(core_.profile->restoreFile)) {
      backups.path = core_.profile->restoreFile;
    } else if (stored.path == core_.profile->restoreFile) {
      backups.path = "";  // no backup may replace what isn't here
    }
  });
  try {
    data::DataBackup::update(core_.db, backups);
    if (backups.path) {
      kmxds::sendList(core_.ui, kmxds::ListMessage::listChange, kmxds::list::global,
                      std::array{backups});
    }
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << owner_
               << ": Failed to enable saving chats after restoring from backup: " << error.what();
  }
  if (!core_.profile.update({{.restoreFile = ""}})) return;
  YUL_LOG(5) << owner_ << ": Re-checking server requests after restore file";
  doServerRequests();
}

// When one fails, those behind it still have their turn.
void AccountSetup::prv_upkeep() {
  guarded(owner_, [&] { owner_.serverProfile->sendUserProfileUpdateRequest(); });
  guarded(owner_, [&] { owner_.contactList->processContactListRequests(); });
  guarded(owner_, [&] { owner_.contactKeys->repeatDeleteContactBlobs(); });
  guarded(owner_, [&] { owner_.profileBroadcast->repeatChanges(); });
  guarded(owner_, [&] { core_.conversations.removal->repeatShreds(); });
  guarded(owner_, [&] { core_.invitations.repeatInvitations(); });
  guarded(owner_, [&] { core_.bus.doRequests(); });
  guarded(owner_, [&] { core_.goods.startTransfers(); });
  guarded(owner_, [&] { core_.goods.startContentUpdateCheck(); });
  guarded(owner_, [&] { core_.transfers.cloud->retry(); });
  guarded(owner_, [&] { core_.upgrades.check(); });
  prv_pokePolicies();
  guarded(owner_, [&] { core_.vanityPins.refreshVanityPin(); });
  guarded(owner_, [&] { core_.users.processBlockedUserRequests(); });
  guarded(owner_, [&] { core_.clientStatus.start(); });
}

void AccountSetup::prv_pokePolicies() {
  if (core_.policies) guarded(owner_, [&] { core_.policies->poke(); });
}

// True while there is none; the pass is repeated when it has come.
bool AccountSetup::prv_waitForQaidToken() {
  if (core_.token.token()) return false;
  YUL_LOG(5) << owner_ << ": Can't doServerRequests(); requesting QAID token refresh";
  if (std::exchange(isWaitingForToken_, true)) {
    core_.token.getToken();
  } else {
    core_.token.getToken([this] {
      YUL_LOG(5) << owner_ << ": QAID token refreshed; calling doServerRequests()";
      isWaitingForToken_ = false;
      guarded(owner_, [this] { doServerRequests(); });
    });
  }
  return true;
}

void AccountSetup::checkSetupStateChange() {
  const auto state = core_.profile.setupState();
  const auto before = std::exchange(lastState_, state);
  if (state == before) return;

  YUL_LOG(5) << owner_ << ": Setup state changed from " << before << " to " << state;
  if (before == SyncState::NotRequested) core_.stats.count("setup", "try");
  if (state == SyncState::Success) {
    try {
      Globals::set(core_.db, Globals::setupCompleteTimestamp, data::now());
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << owner_ << ": Couldn't record setup complete timestamp: " << error.what();
    }
    YUL_LOG(4) << owner_ << ": KMX setup complete";
    core_.notifier.setupStateChanged();
    core_.stats.count("setup", "ok");
  }
  core_.uiMessenger.globals->publish("setupState");
  core_.sdk.setupStateChanged(state == SyncState::Success);
  guarded(owner_, [&] { core_.channels.resync->onSetupStateChanged(state); });
  if (before == SyncState::Ongoing && state == SyncState::Success) {
    guarded(owner_, [&] { prv_greetContacts(); });
  }
}

// What the contacts of a known account show of the user is older than what he shows now.
void AccountSetup::prv_greetContacts() const {
  if (Globals::get(core_.db, Globals::setupAccount) != data::SetupAccount::Existing) return;
  ProfileBroadcast::Addresses contacts;
  if (!data::Contact::loadAddresses(core_.db, contacts) || contacts.empty()) return;
  const auto& broadcast = *owner_.profileBroadcast;
  broadcast.makeProfileNotification(contacts, yul::yul_im::NotificationSource::Client,
                                    broadcast.ownProfile());
  broadcast.sendChangeInfo(contacts);
}

void AccountSetup::onRegistrationResult(SetupFailure failure) {
  const auto& profile = core_.profile;
  if (failure) {
    fail(*failure);
  } else if (profile.pin() != data::Pin()) {
    YUL_LOG(5) << owner_ << ": Registration completed successfully";
    publishLocalUser();
    core_.uiMessenger.globals->publish("localPin");
    core_.uiMessenger.globals->publish("qaidState");
    publishSetupAccount();
    if (!core_.transport.setUserInfo()) {
      YUL_LOG(2) << owner_
                 << ": Failed to set Transport user info. Transport will not attempt to connect "
                    "until restarted";
    }
    doServerRequests();
  } else if (profile->storedPin) {
    data::EmittableUser::emitProfileChange(
        core_.ui, profile,
        {{.storedPin = profile->storedPin, .displayName = profile->displayName}});
    YUL_LOG(5) << owner_ << ": A device switch from PIN=" << *profile->storedPin
               << " is required; waiting for user consent";
  } else {
    YUL_LOG(2) << owner_ << ": Failed to process a successful registration with missing PIN";
    fail(SetupError::PermanentServerError);
  }
}

void AccountSetup::publishLocalUser(bool withDevicePin) const {
  std::array user{data::EmittableUser(data::User(core_.db, 0))};
  core_.profile.emitProfileApps(user[0]);
  if (withDevicePin) user[0].pin = core_.profile.pin().text();
  kmxds::sendList(core_.ui, kmxds::ListMessage::listChange, kmxds::list::user, user);
}

void AccountSetup::publishSetupAccount() const {
  std::string element;
  yul::json::Object(element)
      .add("name", "setupAccount")
      .add("value", data::nameOf(Globals::get(core_.db, Globals::setupAccount)));
  core_.ui.sendGlobal("setupAccount", element);
}

void AccountSetup::fail(SetupError::type error, std::optional<std::int32_t> resultCode,
                        bool force) {
  core_.uiMessenger.setup->setupFailed(error, resultCode, force);
}

void AccountSetup::reportSetupResult(SetupFailure ofSending) {
  if (!ofSending) return;
  const bool isOffline =
      ofSending == SetupError::PermanentServerError && !core_.transport.isConnected();
  fail(isOffline ? SetupError::NoQuillstoneData : *ofSending);
}

}  // namespace kmx::core
