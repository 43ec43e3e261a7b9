/*
 * Changes the user's own avatar and records the avatars that arrive for him or for a contact. A
 * change from the UI is read from a file, hashed, stored and marked for upload, and then the
 * recent updates and the server requests follow. Both storing methods keep one order: the image
 * goes to the avatar manager, then its hash into the profile or contact, and cleanup and the
 * notices to UI and SDK come last. An empty hash stands for no avatar.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>

#include "messaging/hvx_messenger/account/account_setup.h"
#include "ports/device/sdk_receiver.h"
#include "runtime/os/file.h"
#include "runtime/text/files.h"
#include "store/files.h"
#include "store/people/emittable_user.h"
#include "transfer/avatars/avatar_manager.h"
#include "ui_service/ui_messenger/account/profile_requests.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {
namespace {

data::RecentUpdate::New avatarUpdate(std::optional<std::int64_t> contactId,
                                     const std::string& hash) {
  // Without a contactId the update is the user's own. A removed avatar gets no feedId, while hash
  // "ab12" gives "avatar:ab12".
  return {.contactId = contactId,
          .type = data::RecentUpdate::Type::Avatar,
          .feedId = hash.empty() ? std::nullopt : std::optional("avatar:" + hash)};
}

}  // namespace

void ProfileRequests::requestChangeAvatar(const UiRequest& request) {
  const auto path = request.body.get("file").asString();
  const auto type = request.body.get("type").asString();
  const bool autoDelete = request.body.getOptionalBool("autoDelete").value_or(false);
  if (path.empty()) {
    YUL_LOG(5) << owner_ << ": Removing profile avatar";
    return prv_setProfileAvatar("", "");
  }

  YUL_LOG(5) << owner_ << ": Updating profile avatar from file=" << path;
  // An optional, because the file is opened inside the try block but read after it.
  std::optional<yul::os::File> file;
  try {
    file.emplace(path, O_RDONLY | O_NONBLOCK);  // a named pipe would wait for its writer
  } catch (const yul::os::system_error& error) {
    YUL_LOG(2) << owner_ << ": Could not open profile avatar file=" << path << ": " << error.what()
               << "; ignoring request";
    return;
  }
  struct stat status;
  // The open descriptor is examined, not the path, so size and kind belong to the very file that
  // is read next. Directories, pipes and devices fail S_ISREG and end in the last branch.
  const bool isFile = ::fstat(file->descriptor(), &status) == 0 && S_ISREG(status.st_mode);
  // A file of exactly maxLargeSize bytes still passes; one byte more is refused before anything is
  // read into memory.
  if (isFile && status.st_size > static_cast<off_t>(AvatarManager::maxLargeSize)) {
    YUL_LOG(2) << owner_ << ": Refusing to update profile avatar; file size=" << status.st_size
               << " exceeds limit of " << AvatarManager::maxLargeSize << " bytes; ignoring request";
  } else if (std::string image; isFile && yul::string::readExactly(*file, image, status.st_size)) {
    prv_setProfileAvatar(image, type);
  } else {
    YUL_LOG(2) << owner_ << ": Could not read profile avatar from file=" << path
               << "; ignoring request";
    return;
  }
  // Reached once the image was handed on, whatever prv_setProfileAvatar made of it, and also after
  // a refusal for size. A file that couldn't be opened or read has returned earlier and stays.
  if (autoDelete && ::unlink(path.c_str()) != 0) {
    YUL_LOG(2) << owner_ << ": Failed to delete avatar file after processing change request: "
               << yul::os::errorText(errno);
  }
}

void ProfileRequests::prv_setProfileAvatar(const std::string& image, const std::string& type) {
  const auto hash = data::avatar::hashAvatar(core_.crypto, image);
  if (hash.empty() && !image.empty()) return;  // it couldn't be computed
  if (hash == core_.profile->avatarHash) {
    YUL_LOG(5) << owner_
               << ": No profile avatar update required, avatar hash equals existing; ignoring "
                  "request";
    return;
  }
  // UploadNeeded is in the profile before doServerRequests is called, and nobody hears of an
  // avatar that couldn't be stored.
  if (!storeProfileAvatar(type, image, hash, data::AvatarState::UploadNeeded)) return;
  owner_.recentUpdates->broadcast(avatarUpdate(std::nullopt, hash));
  core_.hvxMessenger.setup->doServerRequests();
}

bool ProfileRequests::storeProfileAvatar(const std::string& type, const std::string& image,
                                         const std::string& hash, data::AvatarState::type state) {
  // The image is saved before the profile names its hash, so a failure here leaves the profile as
  // it was. A removal has no image to save and skips this.
  if (!hash.empty() && !core_.avatars.setLocalAvatar(hash, image)) {
    YUL_LOG(2) << owner_ << ": Failed to update profile avatar; ignoring request";
    return false;
  }
  data::Profile::Changes changes;
  changes.avatarType = type;
  changes.avatarHash = hash;
  changes.avatarState = state;
  if (!core_.profile.update(changes)) return false;
  // Cleanup waits until the profile has taken the new hash; had the update failed, the former
  // image would still be in use.
  core_.avatars.cleanupLocalAvatars(hash);
  data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  core_.sdk.profileAvatarChanged(hash);
  return true;
}

bool ProfileRequests::updateContactAvatar(std::int64_t registrationId, const std::string& type,
                                          const std::string& image, const std::string& hash,
                                          const std::optional<std::string>& smallUrl,
                                          const std::optional<std::string>& largeUrl) try {
  auto contact = data::Contact::byRegistrationId(core_.db, registrationId);
  auto& user = contact.user;
  // The image was fetched for a URL that the contact no longer has, so it is dropped. The answer
  // is true because false would ask for this same outdated image again. Callers without a smallUrl
  // skip the check.
  if (smallUrl && smallUrl != contact.smallAvatarUrl) {
    YUL_LOG(5) << owner_ << ": Avatar URL has changed for " << contact
               << " ignoring update; will retry later";
    return true;
  }
  if (!hash.empty() && !core_.avatars.recordSmallAvatar(user, hash, image)) {
    YUL_LOG(2) << owner_ << ": Could not update avatar for " << contact
               << "; will retry again later";
    return false;
  }
  // Without a new largeUrl the contact keeps the one it has.
  if (!data::Contact::setAvatar(core_.db, contact.id, type, hash,
                                largeUrl ? largeUrl : contact.largeAvatarUrl)) {
    YUL_LOG(2) << owner_ << ": Could not update avatar for " << contact
               << (contact.avatarState ? "; will retry again later" : "");
    return false;
  }
  core_.avatars.cleanupUserAvatars(user.id, hash);

  data::EmittableUser change(user.uri());
  change.avatarHash = hash;
  sendList(core_.ui, ListMessage::listChange, list::user, std::array{change});
  // The contact was loaded before setAvatar, so this is the state from before the write. Other
  // avatars are stored and shown without entering the recent updates.
  if (contact.avatarState == data::ContactAvatarState::ChangedByUser) {
    owner_.recentUpdates->broadcast(avatarUpdate(contact.id, hash));
  }
  if (user.pin) core_.sdk.contactAvatarChanged(data::ContactWithPin(user), hash);
  return true;
} catch (const DbError& error) {
  YUL_LOG(2) << owner_
             << ": Failed to process avatar update for contact registrationId=" << registrationId
             << ": " << error.what();
  return false;
}

}  // namespace kmx::core
