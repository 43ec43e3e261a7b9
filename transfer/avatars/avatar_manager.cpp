/*
 * Keeps avatar pictures as files below a configured root, with a directory per user id, one below
 * it for each of two sizes, and the picture's hash as the file name. Loads and path lookups check
 * the hash before they build a path. recordSmallAvatar and recordLargeAvatar check the byte size,
 * then go through prv_recordFor and prv_record to prv_writeFile, which renames the finished file
 * into place. For a big picture of the local user, setLocalAvatar writes that file, has prv_shrink
 * make the small one from it, and keeps both or neither.
 */
#include "transfer/avatars/avatar_manager.h"

#include <fcntl.h>

#include <ostream>

#include "protocol/contacts/contact_messages.h"
#include "runtime/log/log.h"
#include "runtime/os/file.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/files.h"
#include "runtime/text/printed.h"
#include "store/files.h"
#include "store/master_db.h"
#include "store/people/user.h"
#include "store/profile/profile.h"
#include "transfer/images/image_processor.h"

namespace kmx::core {

namespace fs = std::filesystem;
using data::avatar::isValidHash;
using yul::os::errorText;
using yul::string::printed;

namespace {

// Words for the logs; the names of the directories are chosen in prv_directory.
const char* sizeName(bool large) { return large ? "large" : "small"; }

}  // namespace

std::ostream& operator<<(std::ostream& out, const AvatarManager&) {
  return out << "kmx::core::AvatarManager";
}

AvatarManager::AvatarManager(db::MasterDb& db, data::Profile& profile, img::ImageProcessor& images,
                             bool largeSupported)
    : db_(db), profile_(profile), images_(images), largeSupported_(largeSupported) {
  // The root has to exist before the next two steps, which work on the files below it.
  data::files::createDirectory(db.config().avatarDirectory, db.config().avatarDirectoryMode);
  prv_migrateLocalAvatar();
  prv_checkContactAvatars();
}

// Picks the biggest picture of each kind in one pass, whatever their order; of two with equal size
// the first stays. With sizes 10000, 30000, 50000 and 200000 the small one is 30000 and, if large
// avatars are supported, the large one is 50000, as 200000 is over the limit. Without that support
// largeUrl stays empty.
AvatarManager::CloudAvatars AvatarManager::selectCloudAvatars(
    const std::vector<std::unique_ptr<yul::yul_im::CloudImage>>& images) const {
  CloudAvatars chosen;
  std::size_t smallSize = 0, largeSize = maxSmallSize;
  for (const auto& image : images) {
    // The announced size can be negative. It then counts as 0, which passes neither test below, so
    // such a picture is not chosen.
    const std::size_t size = std::max(image->size, 0);
    if (size <= maxSmallSize && size > smallSize) {
      smallSize = size;
      chosen.smallHash = image->hash;
      chosen.smallUrl = image->url;
    } else if (size > largeSize && isAvatarSizeAllowed(size)) {
      largeSize = size;
      chosen.largeUrl = image->url;
    }
  }
  return chosen;
}

// The limit itself still passes: 131072 bytes with large avatars supported, else 32768.
bool AvatarManager::isAvatarSizeAllowed(std::uint32_t bytes) const {
  return bytes <= (largeSupported_ ? maxLargeSize : maxSmallSize);
}

// Where the files lie: root/userId/sm/hash and root/userId/lg/hash.

fs::path AvatarManager::prv_userDirectory(std::int64_t userId) const {
  return fs::path(db_.config().avatarDirectory) / std::to_string(userId);
}

fs::path AvatarManager::prv_directory(std::int64_t userId, bool large) const {
  return prv_userDirectory(userId) / (large ? "lg" : "sm");
}

// Makes the user's directory before the one for the size inside it, each with the configured mode.
// prv_record and setLocalAvatar catch the filesystem_error that this may throw.
fs::path AvatarManager::prv_createUserDirectory(std::int64_t userId, bool large) const {
  const auto directory = prv_directory(userId, large);
  data::files::createDirectory(directory.parent_path(), db_.config().avatarDirectoryMode);
  data::files::createDirectory(directory, db_.config().avatarDirectoryMode);
  return directory;
}

std::optional<std::string> AvatarManager::prv_path(std::int64_t userId, bool large,
                                                   const std::string& hash) const try {
  // The hash becomes a file name, so it is checked before it gets into a path.
  if (!isValidHash(hash)) return std::nullopt;
  const auto path = prv_directory(userId, large) / hash;
  // This form of exists() throws if the file's state can't be told; the handler below makes that
  // the same answer as a missing file.
  return fs::exists(path) ? std::optional(path.string()) : std::nullopt;
} catch (const fs::filesystem_error& error) {
  YUL_LOG(3) << *this << ": Can't obtain path to " << sizeName(large)
             << " avatar for userId=" << userId << ": " << error.what();
  return std::nullopt;
}

// Takes the hash that the profile holds at the time of the call, so the answer follows a change of
// avatar.
std::optional<std::string> AvatarManager::localSmallAvatarPath() const {
  return smallAvatarPath(0, profile_->avatarHash);
}

std::optional<std::string> AvatarManager::localLargeAvatarPath() const {
  return largeAvatarPath(0, profile_->avatarHash);
}

std::optional<std::string> AvatarManager::smallAvatarPath(std::int64_t userId,
                                                          const std::string& hash) const {
  return prv_path(userId, false, hash);
}

std::optional<std::string> AvatarManager::largeAvatarPath(std::int64_t userId,
                                                          const std::string& hash) const {
  return prv_path(userId, true, hash);
}

// Reading.

bool AvatarManager::loadSmallAvatar(std::int64_t userId, const std::string& hash,
                                    std::string& image) const {
  // Cleared ahead of the checks, so that true with an empty hash comes with an empty image and not
  // with what the caller's string held before.
  image.clear();
  if (hash.empty()) {
    YUL_LOG(5) << *this << ": Can't load small avatar for userId=" << userId << "; no avatar set";
    return true;
  }
  if (!isValidHash(hash)) {
    YUL_LOG(4) << *this << ": Can't load small avatar for userId=" << userId
               << " with invalid image hash='" << hash << "'";
    return false;
  }
  const auto path = prv_directory(userId, false) / hash;
  if (yul::string::readFile(path, image)) return true;
  YUL_LOG(3) << *this << ": Failed to load small avatar for userId=" << userId << " from file "
             << path << ": " << errorText(errno);
  return false;
}

bool AvatarManager::loadLocalAvatar(const std::string& hash, std::string& image) const {
  image.clear();
  if (hash.empty()) {
    YUL_LOG(6) << *this << ": Local user has no avatar";
    return true;
  }
  if (!isValidHash(hash)) {
    YUL_LOG(3) << *this << ": Failed to load avatar for the local user with invalid image hash='"
               << hash << "'";
    return false;
  }
  // The large file comes first, as setLocalAvatar writes one only for pictures over maxSmallSize.
  auto path = prv_directory(0, true) / hash;
  if (yul::string::readFile(path, image)) return true;
  // Only a missing large file leads on to the small one. With another error, such as denied
  // access, the load fails, and path still names the large file for the log.
  if (errno == ENOENT) {
    path = prv_directory(0, false) / hash;
    if (yul::string::readFile(path, image)) return true;
  }
  YUL_LOG(3) << *this << ": Failed to load avatar for the local user from file " << path << ": "
             << errorText(errno);
  return false;
}

// Writing. A file has its name only once it is whole.

bool AvatarManager::prv_writeFile(const fs::path& path, const std::string& image) const {
  const auto& permissions = db_.config().avatarFileMode;
  // The temporary file lies beside its target, so the rename stays within one directory. Until
  // release(), each return removes it.
  yul::os::Unlinker temporary(path.string() + ".tmp");
  // Permissions are set before the rename, so the file doesn't appear under its final name without
  // them.
  if (!yul::string::writeFile(temporary.path(), image, permissions.mode) ||
      !permissions.apply(temporary.path())) {
    YUL_LOG(3) << *this << ": Failed to write avatar to " << fs::path(temporary.path()) << ": "
               << errorText(errno) << "; discarding";
    return false;
  }
  // rename() replaces a file that has the name already, so recording the same hash twice is no
  // error.
  if (::rename(temporary.path().c_str(), path.c_str()) != 0) {
    YUL_LOG(3) << *this << ": Failed to rename temp avatar file to " << path << ": "
               << errorText(errno) << "; discarding";
    return false;
  }
  // After the rename nothing is left under the temporary name, so there is nothing to remove.
  temporary.release();
  YUL_LOG(7) << *this << ": Wrote avatar path " << path;
  return true;
}

// Whatever its size.
bool AvatarManager::prv_record(std::int64_t userId, bool large, const std::string& hash,
                               const std::string& image) const {
  const auto what = printed(sizeName(large), " avatar for userId=", userId);
  if (!isValidHash(hash)) {
    YUL_LOG(3) << *this << ": Refusing to record " << what << " with invalid image hash='" << hash
               << "'";
    return false;
  }
  // An empty file would later load as a success without a picture, so it is refused here.
  if (image.empty()) {
    YUL_LOG(3) << *this << ": Refusing to record " << what << " with empty image and hash=" << hash;
    return false;
  }
  try {
    return prv_writeFile(prv_createUserDirectory(userId, large) / hash, image);
  } catch (const fs::filesystem_error& error) {
    YUL_LOG(3) << *this << ": Unable to write " << what
               << "; can't create directory: " << error.what();
    return false;
  }
}

bool AvatarManager::prv_recordFor(const std::string& whom, std::int64_t userId, bool large,
                                  const std::string& hash, const std::string& image) const {
  if (!prv_record(userId, large, hash, image)) {
    YUL_LOG(3) << *this << ": Failed to record " << sizeName(large) << " avatar for " << whom;
    return false;
  }
  YUL_LOG(5) << *this << ": Recorded " << sizeName(large) << " avatar for " << whom
             << " with hash=" << hash;
  return true;
}

// The limit belongs to the small kind: 32768 bytes are recorded, 32769 are refused and have to go
// to recordLargeAvatar.
bool AvatarManager::recordSmallAvatar(const data::User& user, const std::string& hash,
                                      const std::string& image) {
  if (image.size() <= maxSmallSize)
    return prv_recordFor(printed(user), user.id, false, hash, image);
  YUL_LOG(3) << *this << ": Refusing to record small avatar for " << user
             << "; image (byte) size=" << image.size() << " exceeds maximum size=" << maxSmallSize;
  return false;
}

bool AvatarManager::recordLargeAvatar(const data::User& user, const std::string& hash,
                                      const std::string& image) {
  // Starts one byte above the small limit, so no size fits both kinds. largeSupported_ isn't
  // consulted here.
  if (image.size() > maxSmallSize && image.size() <= maxLargeSize) {
    return prv_recordFor(printed(user), user.id, true, hash, image);
  }
  YUL_LOG(3) << *this << ": Refusing to record large avatar for " << user
             << "; image (byte) size=" << image.size() << " is not within the size limits ["
             << maxSmallSize << ',' << maxLargeSize << "] for a large avatar";
  return false;
}

bool AvatarManager::recordLocalSmallAvatar(const std::string& hash, const std::string& image) {
  return prv_recordFor("the local user", 0, false, hash, image);
}

// Up to 32768 bytes the picture itself is the small avatar and no large file is made. Above that,
// both files get the hash of the large picture, so one hash in the profile finds either.
bool AvatarManager::setLocalAvatar(const std::string& hash, const std::string& image) try {
  if (image.size() <= maxSmallSize) return recordLocalSmallAvatar(hash, image);
  if (!largeSupported_) {
    YUL_LOG(4) << *this << ": Refusing to process large avatar when not supported";
    return false;
  }
  if (!isValidHash(hash)) {
    YUL_LOG(3) << *this
               << ": Refusing to record avatar for the local user with invalid image hash='" << hash
               << "'";
    return false;
  }
  // Both directories are made before the first write, so if one can't be, no picture has been
  // written yet.
  const auto largePath = prv_createUserDirectory(0, true) / hash;
  const auto smallPath = prv_createUserDirectory(0, false) / hash;
  if (!prv_writeFile(largePath, image)) return false;
  // Takes the large file away again if the small one can't be made or written. It is released only
  // when both are there.
  yul::os::Unlinker large(largePath);
  std::string small;
  if (!prv_shrink(largePath, small) || !prv_writeFile(smallPath, small)) return false;
  large.release();
  YUL_LOG(5) << *this
             << ": Recorded large (and re-sized small) avatar for the local user with hash="
             << hash;
  return true;
} catch (const fs::filesystem_error& error) {
  YUL_LOG(3) << *this << ": Unable to write avatar for the local user; can't create directory: "
             << error.what();
  return false;
}

// Reads the large picture from its file, so that must be written already. The result comes back in
// small, and the caller stores it.
bool AvatarManager::prv_shrink(const fs::path& path, std::string& small) const {
  const img::PictureRules rules{.maxWidth = 333,
                                .maxHeight = 333,
                                .maxBytes = maxSmallSize,
                                .qualities = {80, 65, 50, 35, 10}};
  try {
    // Declared before target, so it is destroyed after it: the file is closed first and then
    // removed. prv_writeFile has used the same name, but has renamed its file by now.
    const yul::os::Unlinker temporary(path.string() + ".tmp");
    const yul::os::File target(temporary.path(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    img::ImageProcessor::Picture picture;
    const auto result =
        images_.process(path, yul::os::File(path, O_RDONLY), rules, target, picture);
    // A success that left the picture unchanged counts as a failure, too. The result is read back
    // here because the temporary file is gone once this block ends.
    if (result == img::ImageProcessor::Result::Success && picture.isChanged &&
        yul::string::readFile(temporary.path(), small)) {
      return true;
    }
  } catch (const yul::os::system_error&) {
  }
  YUL_LOG(3) << *this << ": Can't resize large avatar=" << path
             << " to a smaller version; discarding";
  return false;
}

}  // namespace kmx::core
