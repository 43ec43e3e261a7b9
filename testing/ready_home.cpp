/*
 * Writes the master database of an account that has already registered, filling in the profile and
 * contacts through the store's own classes. The profile comes first, since the contacts' flags are
 * set with it. Keys and password come from the messaging server's key functions and constants, so
 * no registration has to run to create them.
 */
#include "testing/ready_home.h"

#include "programs/server/services/messaging/keys.h"
#include "protocol/packet.h"
#include "store/people/category.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"
#include "store/profile/server_requests_state.h"
#include "testing/master_db.h"

namespace testing_support {

using namespace kmx::data;
namespace keys = server::keys;

void ReadyHome::write(const std::filesystem::path& home) const {
  const auto data = home / "kmxcore";
  kmx::db::MasterDb::Config config;
  config.autoReceiveDirectory = data / "files";
  config.avatarDirectory = data / "avatars";
  MasterDbFile file(data / "master.db", config);
  kmx::db::MasterDb& db = file.db;

  ServerRequestsState requests(db);
  Profile profile(db, requests, 0,
                  {.pin = "",
                   .guids = {"KMX_P2P"},
                   .osVersion = osVersion,
                   .appVersion = yul::version::Version(appVersion),
                   .clientCapabilities = capabilities,
                   .whitelabelId = whitelabelId});
  Profile::Changes changes;
  changes.storedPin = Pin(pin);
  changes.registrationId = registrationId;
  changes.ecoId = ecoId;
  changes.displayName = displayName;
  changes.qaidAuthorized = true;
  changes.userInitiatedSetup = true;
  changes.isRegistered = true;
  changes.isProfileSetup = true;
  changes.contactListVersion = 1;
  changes.keyNegoEncryptionKey = keys::readyDeviceKey;
  // The registration key is derived from registrationId and encrypted with the device key that is
  // stored just above; change that key in both places or in neither.
  changes.encryptedRegistrationKey =
      keys::encrypt(keys::readyDeviceKey, keys::registrationKey(registrationId));
  changes.registrationPassword = keys::readyPassword;
  changes.guid = "KMX_P2P";
  changes.suid = "srv1";
  changes.isDisplayNameSynced = ServerValueState::Synced;
  changes.isPersonalMessageSynced = ServerValueState::Synced;
  changes.isRegistrationPasswordSynced = ServerValueState::Synced;
  changes.isOsVersionSynced = ServerValueState::Synced;
  changes.isClientBundleSynced = ServerValueState::Synced;
  changes.isClientCapabilitiesSynced = true;
  // If setLocalPin fails, update isn't tried. Either failure throws, before any contact is
  // written.
  if (!profile.setLocalPin(Pin(pin)) || !profile.update(changes)) {
    throw std::runtime_error("Can't write the profile");
  }

  Category::addOrUpdate(db, 1, "Contacts", true);
  for (const auto& contact : contacts) {
    // The contact key is derived from this account's ecoId, not from anything of the contact's.
    auto stored = kmx::data::Contact::addOrUpdate(
        db,
        {.regId = contact.registrationId,
         .pin = Pin(contact.pin),
         .displayName = contact.displayName,
         .clientVersion = 2560},
        contact.pin, std::nullopt, keys::readyContactKey(ecoId), keys::readyPassword, 1);
    // Contacts get the account's own capabilities, so both ends count as the same kind of client.
    stored.user.setFlags(db, capabilities, profile);
  }
}

}  // namespace testing_support
