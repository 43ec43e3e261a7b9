/*
 * Compares each new version of the user's profile with the engine's copy, field by field, and
 * gives the core one mask of what differs. The avatar comes first: its file is written or removed,
 * so that the hash and path compared afterwards describe what is on disk. The core is called last,
 * when the copy is up to date, and even if the mask is empty.
 */
#include "groups/core/host/profile_subscriber.h"

#include <cerrno>
#include <utility>

#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/core/host/core.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/text/base64.h"
#include "runtime/text/files.h"

namespace kgx::core {

namespace {

constexpr char logName[] = "KGX::core::ProfileSubscriber";

// Answers the bit when the value is another one.
template <class T>
std::uint32_t take(T& stored, const T& value, std::uint32_t bit = 0) {
  // exchange stores the new value and returns the old one for the comparison. With the default bit
  // of 0 a field is updated without any report, as guid is.
  return std::exchange(stored, value) == value ? 0 : bit;
}

}  // namespace

ProfileSubscriber::ProfileSubscriber(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void ProfileSubscriber::handleKmxProfileUpdate(const Update& update) {
  YUL_LOG(6) << logName << "::handleKmxProfileUpdate pin=" << update.pin;
  Profile& profile = core_.profile;
  // A default PIN means none was set yet, so the first one causes no warning. A changed PIN is
  // still taken.
  if (profile.pin != update.pin && profile.pin != Pin())
    YUL_LOG(3) << logName << ": PIN changed after it was set";
  profile.pin = update.pin;

  std::string hash;
  yul::string::base64::encode(yul::string::base64::standard, hash, update.avatarHash);
  std::filesystem::path file = options.dataDirectory / "kmx_avatar";
  // Without a usable avatar the old file must go, or an earlier picture would remain. Clearing the
  // hash also makes the next update load the image again, as its hash then differs from the stored
  // one.
  if (hash.empty() || !prv_storeAvatar(update, hash, file)) {
    if (utils::file::exists(file)) utils::file::remove(file);
    hash.clear();
    file.clear();
  }
  pro_checkForProfileChanges(update, hash, file);
}

// Whether the file holds the avatar now.
bool ProfileSubscriber::prv_storeAvatar(const Update& update, const std::string& hash,
                                        const std::filesystem::path& file) const {
  // An unchanged hash spares loading the image. A file that is empty or whose size can't be read
  // counts as no avatar, and the caller removes it.
  if (hash == core_.profile.avatarHash && utils::file::exists(file))
    return utils::file::file_size(file).value_or(0) != 0;
  std::string image;
  if (!update.loadAvatar(image) || image.empty()) {
    YUL_LOG(5) << logName << ": Can't load KMX avatar, or avatar has length 0; using no avatar";
    return false;
  }
  if (yul::string::writeFile(file, image, 0600)) return true;
  YUL_LOG(2) << logName << ": Can't write KMX avatar: " << yul::os::errorText(errno)
             << "; using no avatar";
  return false;
}

void ProfileSubscriber::pro_checkForProfileChanges(const Update& update,
                                                   const std::string& avatarHash,
                                                   const std::filesystem::path& avatarLocation) {
  using Change = ProfileChange;
  Profile& profile = core_.profile;
  const bool disabled = update.setupState == "Disabled";
  std::uint32_t changes = take(profile.guid, update.guid);
  changes |= take(profile.registrationId, update.registrationId, Change::RegistrationId);
  changes |= take(profile.encryptedRegistrationKey, update.encryptedRegistrationKey,
                  Change::RegistrationKey);
  changes |= take(profile.displayName, update.displayName, Change::DisplayName);
  changes |= take(profile.personalMessage, update.personalMessage, Change::PersonalMessage);
  changes |= take(profile.avatarHash, avatarHash, Change::Avatar);
  changes |= take(profile.avatarLocation, avatarLocation, Change::Avatar);
  // A profile that is ready keeps its state when "Disabled" arrives, and nothing is reported. One
  // that isn't ready takes it over, but without the SetupState bit.
  if (!disabled || !profile.isReady())
    changes |=
        take(profile.setupState, update.setupState, disabled ? Change::None : Change::SetupState);
  changes |= take(profile.blocked, update.blocked, Change::Blocked);
  // Only the step from allowed to disallowed is reported; the way back is just stored.
  changes |= take(profile.isProtectionAllowed, update.isProtectionAllowed,
                  update.isProtectionAllowed ? Change::None : Change::ProtectionDisallowed);
  changes |= take(profile.isAutoPassphraseSupported, update.isAutoPassphraseSupported);
  changes |= take(profile.protectedMessageExpiry, update.protectedMessageExpiry,
                  Change::ProtectedMessageExpiry);
  // Must follow the assignments above, since it reads the profile and not the update.
  if (checkProfileComplete()) changes |= Change::Validated;
  if (profile.isReady() && !profile.registrationId)
    YUL_LOG(2) << logName << ": Invalid Profile State - RegistrationId=0 and SetupState=Success";
  core_.core.processProfileUpdates(changes);
}

// True only the first time that it is.
bool ProfileSubscriber::checkProfileComplete() {
  const Profile& profile = core_.profile;
  const bool complete = profile.pin != Pin() && profile.registrationId && !profile.guid.empty() &&
                        !profile.encryptedRegistrationKey.empty();
  // The flag is set only once the profile is complete, because && stops before the exchange
  // otherwise. It is never reset, so a profile that loses its registration and gets another isn't
  // reported as validated again.
  return complete && !std::exchange(reportedComplete_, true);
}

}  // namespace kgx::core
