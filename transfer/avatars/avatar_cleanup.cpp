#include <map>

#include "runtime/log/log.h"
#include "store/files.h"
#include "store/profile/profile.h"
#include "store/query.h"
#include "transfer/avatars/avatar_manager.h"

namespace kmx::core {

namespace fs = std::filesystem;
using db::Query;

namespace {

// All of them at once, as the caller goes on to delete some.
std::vector<fs::path> entriesOf(const fs::path& directory) {
  return {fs::directory_iterator(directory), fs::directory_iterator()};
}

void deletePath(const AvatarManager& self, const fs::path& path) {
  std::error_code error;
  fs::remove_all(path, error);
  if (error) {
    YUL_LOG(4) << self << ": Failed to delete orphaned avatar path " << path << ": "
               << error.message() << "; ignoring";
  } else {
    YUL_LOG(7) << self << ": Deleted avatar path" << path;
  }
}

void deleteOrphans(const AvatarManager& self, const fs::path& directory,
                   const std::string& hash) try {
  if (!fs::is_directory(directory)) return;
  for (const auto& path : entriesOf(directory)) {
    if (path.filename() != hash) deletePath(self, path);
  }
} catch (const fs::filesystem_error& error) {
  YUL_LOG(3) << self << ": Can't check for orphaned avatars in " << directory << ": "
             << error.what();
}

// The name for a picture from the database, whose hash may be one that no file can bear.
std::string fileHash(db::MasterDb& db, const std::string& stored, const std::string& image) {
  return data::avatar::isValidHash(stored) ? stored : data::avatar::hashAvatar(db.crypto(), image);
}

}  // namespace

void AvatarManager::cleanupLocalAvatars(const std::string& hash) { cleanupUserAvatars(0, hash); }

void AvatarManager::removeUserAvatars(std::int64_t userId) { cleanupUserAvatars(userId, ""); }

void AvatarManager::cleanupUserAvatars(std::int64_t userId, const std::string& hash) {
  if (hash.empty()) {
    YUL_LOG(5) << *this << ": Deleting any existing avatar files for userId=" << userId
               << " as none is set";
    return deletePath(*this, prv_userDirectory(userId));
  }
  for (const bool large : {false, true}) deleteOrphans(*this, prv_directory(userId, large), hash);
}

void AvatarManager::prv_migrateLocalAvatar() {
  if (const auto image = profile_->avatarData; !image.empty()) {
    data::Profile::Changes changes;
    changes.avatarHash = fileHash(db_, profile_->avatarHash, image);
    changes.avatarData = "";
    if (!recordLocalSmallAvatar(*changes.avatarHash, image) || !profile_.update(changes)) {
      YUL_LOG(2) << *this << ": Failed to migrate the avatar for the local user";
      return;
    }
    YUL_LOG(5) << *this << ": Migrated small avatar to file with hash=" << *changes.avatarHash
               << " for the local user";
  }
  cleanupLocalAvatars(profile_->avatarHash);
}

void AvatarManager::prv_checkContactAvatars() {
  const auto abort = [this](const std::exception& error) {
    YUL_LOG(3) << *this << ": Can't complete check for orphaned contact avatars: " << error.what()
               << "; aborting cleanup";
  };
  struct Owner {
    std::int64_t userId;
    std::string hash;
  };
  try {
    std::map<std::string, Owner> owners;  // by the name of the folder
    Query rows(db_, "select C.UserId, C.AvatarHash, C.AvatarImage from Contacts C");
    while (rows.next()) {
      Owner owner;
      std::string image;
      rows >> owner.userId >> owner.hash >> yul::db::blob(image);
      if (!image.empty()) {
        owner.hash = fileHash(db_, owner.hash, image);
        if (!prv_record(owner.userId, false, owner.hash, image)) {
          YUL_LOG(2) << *this << ": Failed to migrate contact avatar for userId=" << owner.userId
                     << "; skipping";
          continue;
        }
        Query(db_, "update Contacts set AvatarImage = x'', AvatarHash = @hash where UserId = @id")
            .bind("@hash", owner.hash)
            .bind("@id", owner.userId)
            .run();
        YUL_LOG(5) << *this << ": Migrated contact avatar to file with hash=" << owner.hash
                   << " for userId=" << owner.userId;
      }
      owners.emplace(std::to_string(owner.userId), owner);
    }

    for (const auto& path : entriesOf(db_.config().avatarDirectory)) {
      if (path.filename() == "0") continue;
      const auto owner = owners.find(path.filename());
      if (owner != owners.end() && fs::is_directory(path)) {
        cleanupUserAvatars(owner->second.userId, owner->second.hash);
      } else {
        YUL_LOG(4) << *this << ": Deleting orphaned avatar path " << path;
        deletePath(*this, path);
      }
    }
  } catch (const yul::db::db_error& error) {
    abort(error);
  } catch (const fs::filesystem_error& error) {
    abort(error);
  }
}

}  // namespace kmx::core
