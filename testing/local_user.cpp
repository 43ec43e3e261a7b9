/*
 * Builds the profile of a test user, registered or not, and writes it to his database in one
 * update.
 */
#include "testing/local_user.h"

namespace testing_support {

LocalUser::LocalUser(const Options& options)
    : profile(db, dueRequests, 0,
              {.pin = "",
               .guids = {"KMX_P2P"},
               .osVersion = "4.4.2.0",
               .appVersion = yul::version::Version("3.1.0.5"),
               .clientCapabilities = 0x313dd,
               .whitelabelId = options.whitelabelId}) {
  kmx::data::Profile::Changes changes;
  changes.ecoId = "abc";
  changes.locale = "en_US";
  // An empty key leaves out the PIN, the registration id and the key below in both its forms.
  if (!options.registrationKey.empty()) {
    changes.storedPin = kmx::data::Pin("2a000001");
    changes.registrationId = 1001;
    changes.keyNegoEncryptionKey = std::string(32, 'k');
    // emplace() makes the optional string first, so that the call has one to fill.
    crypto().encryptToBase64(*changes.keyNegoEncryptionKey, options.registrationKey,
                             changes.encryptedRegistrationKey.emplace(), true);
    profile.setLocalPin(**changes.storedPin);
  }
  if (!profile.update(changes)) throw std::runtime_error("Can't write the profile");
}

}  // namespace testing_support
