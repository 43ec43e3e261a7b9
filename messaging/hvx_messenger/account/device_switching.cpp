#include "messaging/hvx_messenger/account/device_switching.h"

#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "ports/ui/message_sender.h"
#include "protocol/account/device_switch.h"
#include "protocol/contacts/notifications.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "runtime/text/printed.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"

namespace kmx::core {

using namespace yul::yul_im;

SetupFailure DeviceSwitching::sendDeviceSwitch() {
  const auto& profile = core_.profile;
  if (!profile->registrationId || !profile->migrationPin) {
    YUL_LOG(2) << owner_ << ": Can't send DeviceSwitch without a registrationId and migrationPin";
    return {};
  }
  std::vector<RecipientAddress> oldClients;
  if (!data::Contact::loadAddressesByClientVersion(core_.db, oldClients, 0,
                                                   ClientVersion::Version2_5 - 1)) {
    YUL_LOG(2) << owner_
               << ": Error retrieving contacts to send ChangeInfoBlob for a device switch; will "
                  "retry later";
    return {};
  }
  if (!profile->isRegistered) {
    YUL_LOG(2) << owner_
               << ": Attempt to send ChangeInfoBlob to change our Pin without being registered; "
                  "ignoring";
  } else {
    core_.sender.send(ChangeInfoBlob(profile.pin().text(), profile->displayName,
                                     profile->migrationPin, {}, {}, {}, {}, {}, nullptr),
                      oldClients);
  }

  YUL_LOG(5) << owner_ << ": Sending DeviceSwitch request with oldPin=" << *profile->migrationPin;
  const DeviceSwitch request(*profile->registrationId, profile->encryptedRegistrationKey,
                             *profile->migrationPin, owner_.requests->nextId());
  if (owner_.requests->ensureSent(request, false)) return {};
  return SetupError::TemporaryServerError;
}

void DeviceSwitching::receiveDeviceSwitchResponse(const EnvelopeIn&,
                                                  const DeviceSwitchResponse& message,
                                                  const yul::hvx::Endpoint&) {
  if (message.resultCode != ResultCode::Ok) {
    YUL_LOG(4) << owner_ << ": DeviceSwitchResponse failure resultCode=" << message.resultCode;
    return owner_.setup->fail(SetupError::TemporaryServerError, message.resultCode);
  }
  data::Profile::Changes changes;
  changes.migrationPin.emplace();
  if (!core_.profile.update(changes)) return owner_.setup->fail(SetupError::TemporaryServerError);
  owner_.setup->doServerRequests();
  // This device only knows what the server's list says of them.
  std::vector<data::Contact> contacts;
  data::Contact::loadAll(core_.db, contacts);
  owner_.profileBroadcast->sendNewContactNotifications(contacts);
  if (const auto& text = core_.profile->migrationPersonalMessage; !text.empty()) {
    core_.uiMessenger.recentUpdates->broadcast(
        {.type = data::RecentUpdate::Type::PersonalMessage, .newData = text});
  }
}

void DeviceSwitching::receiveDeviceSwitchConfirm(const EnvelopeIn& envelope,
                                                 const DeviceSwitchConfirm& message,
                                                 const data::Pin& from) {
  const auto& profile = core_.profile;
  const auto& claimedId = message.contactRegistrationId;
  if (!profile->registrationId) {
    YUL_LOG(4) << owner_
               << ": Received DeviceSwitchConfirm when profile has no registrationId; ignoring";
    return;
  }
  std::optional<data::User> named;
  if (const auto id = envelope.registrationId()) {
    data::succeeds([&] { named = data::User::find(core_.db, {.regId = id}); });
  }
  if (named && named->regId != claimedId) {
    YUL_LOG(4) << owner_ << ": Received " << message.name()
               << " which includes a different registrationId than that of the " << *named
               << "; ignoring";
    return;
  }

  std::vector<data::Contact> contact;
  try {
    contact.emplace_back(core_.db, *owner_.getSenderUser(from, envelope));
  } catch (const yul::db::db_error& error) {
    YUL_LOG(dynamic_cast<const data::not_found*>(&error) ? 4 : 2)
        << owner_ << ": Could not retrieve contact for " << from << ": " << error.what();
  }

  // The words about the move show in the contact's feed; then the usual ones are put back.
  const auto& broadcast = *owner_.profileBroadcast;
  const bool announces = !contact.empty() && !profile->migrationPersonalMessage.empty();
  if (announces) {
    auto moved = broadcast.ownProfile();
    moved.personalMessage = profile->migrationPersonalMessage;
    moved.pcid.reset();
    broadcast.makeProfileNotification({contact[0].user.address()}, NotificationSource::User, moved);
  }
  broadcast.sendNewContactNotifications(contact);
  // The server tells that contact nothing more.
  if (claimedId && !data::User::isElsewhere(core_.db, *claimedId, from)) {
    core_.sender.sendToServer(DeviceSwitchConfirmResponse(*profile->registrationId, *claimedId,
                                                          profile->encryptedRegistrationKey),
                              false, {}, true);
  }
  if (announces) {
    broadcast.makeProfileNotification({contact[0].user.address()}, NotificationSource::Client,
                                      broadcast.ownProfile());
  }
}

void DeviceSwitching::receiveDeviceSwitched(const EnvelopeIn&, const DeviceSwitched& message,
                                            const yul::hvx::Endpoint&) {
  if (!prv_isAboutThisDevice(message)) return;
  std::string digest, hash;
  try {
    core_.crypto.md5(core_.profile->registrationPassword, digest);
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(3) << owner_
               << ": Can't hash registration password; ignoring received DeviceSwitched message: "
               << error.what();
    return;
  }
  yul::string::hex::encode(hash, digest);
  if (message.hashedRegistrationPassword != hash) {
    YUL_LOG(4) << owner_
               << ": Received DeviceSwitched message with hashedRegistrationPassword=*sensitive* "
                  "that doesn't matches the hashed device registrationPassword=*sensitive*; "
                  "ignoring";
    return;
  }
  YUL_LOG(5) << owner_
             << ": Received DeviceSwitched message; notifying KMXDS clients and wiping KMX data";
  core_.ui.sendMessage(R"({"goAway":null})", "goAway", {});
  core_.profile.wipeData();
}

bool DeviceSwitching::prv_isAboutThisDevice(const DeviceSwitched& message) const {
  const auto ignore = [&](const auto&... why) {
    YUL_LOG(4) << owner_ << ": Received DeviceSwitched message " << yul::string::printed(why...)
               << "; ignoring";
    return false;
  };
  if (!yul::pin::isValid(message.oldPin) || !yul::pin::isValid(message.newPin)) {
    return ignore("with invalid Pin oldPin=", message.oldPin, " newPin=", message.newPin);
  }
  const data::Pin oldPin(message.oldPin), newPin(message.newPin), &pin = core_.profile.pin();
  const auto& id = core_.profile->registrationId;
  if (oldPin != pin)
    return ignore("with oldPin=", oldPin, " that doesn't match the device pin=", pin);
  if (newPin == pin) return ignore("with newPin=", newPin, " that matches the device pin=", pin);
  if (!id) return ignore("while not registered");
  if (message.registrationId == id) return true;
  return ignore("with registrationId=", message.registrationId,
                " that doesn't match the device registrationId=", *id);
}

}  // namespace kmx::core
