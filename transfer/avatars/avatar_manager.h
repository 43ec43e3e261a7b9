#pragma once

#include <cstdint>
#include <filesystem>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace yul::yul_im {
struct CloudImage;
}
namespace kmx::data {
class Profile;
class User;
}  // namespace kmx::data
namespace kmx::db {
class MasterDb;
}
namespace kmx::img {
class ImageProcessor;
}

namespace kmx::core {

// The files with the avatars of all users, by user id and hash: a small picture, and perhaps a
// large one. The local user has the id 0. Failures are logged, and told by the result.
class AvatarManager {
 public:
  static constexpr std::size_t maxSmallSize = 32768;  // bytes; what has more is large
  static constexpr std::size_t maxLargeSize = 131072;

  struct CloudAvatars {  // empty where none fits
    std::string smallHash;
    std::string smallUrl;
    std::string largeUrl;
  };

  // Moves pictures that old versions have kept in the database into files, and deletes the files
  // that belong to nobody. Throws std::filesystem::filesystem_error when there can be no folder.
  AvatarManager(db::MasterDb& db, data::Profile& profile, img::ImageProcessor& images,
                bool largeSupported);

  // What to download of the pictures that a user offers.
  CloudAvatars selectCloudAvatars(
      const std::vector<std::unique_ptr<yul::yul_im::CloudImage>>& images) const;
  bool isAvatarSizeAllowed(std::uint32_t bytes) const;

  // With an empty hash there is no picture, which is no failure.
  bool loadSmallAvatar(std::int64_t userId, const std::string& hash, std::string& image) const;
  bool loadLocalAvatar(const std::string& hash, std::string& image) const;  // the large one, if any

  bool recordSmallAvatar(const data::User& user, const std::string& hash, const std::string& image);
  bool recordLargeAvatar(const data::User& user, const std::string& hash, const std::string& image);
  bool recordLocalSmallAvatar(const std::string& hash, const std::string& image);
  bool setLocalAvatar(const std::string& hash, const std::string& image);  // makes the small one

  // Of files that exist.
  std::optional<std::string> localSmallAvatarPath() const;
  std::optional<std::string> localLargeAvatarPath() const;
  std::optional<std::string> smallAvatarPath(std::int64_t userId, const std::string& hash) const;
  std::optional<std::string> largeAvatarPath(std::int64_t userId, const std::string& hash) const;

  // Delete all but those with the hash.
  void cleanupLocalAvatars(const std::string& hash);
  void cleanupUserAvatars(std::int64_t userId, const std::string& hash);
  void removeUserAvatars(std::int64_t userId);

 private:
  std::filesystem::path prv_userDirectory(std::int64_t userId) const;
  std::filesystem::path prv_directory(std::int64_t userId, bool large) const;
  std::filesystem::path prv_createUserDirectory(std::int64_t userId, bool large) const;
  std::optional<std::string> prv_path(std::int64_t userId, bool large,
                                      const std::string& hash) const;
  bool prv_record(std::int64_t userId, bool large, const std::string& hash,
                  const std::string& image) const;
  bool prv_recordFor(const std::string& whom, std::int64_t userId, bool large,
                     const std::string& hash,
                     const std::string& image) const;  // and logs the result
  bool prv_writeFile(const std::filesystem::path& path, const std::string& image) const;
  bool prv_shrink(const std::filesystem::path& path, std::string& small) const;

  // avatar_cleanup.cpp
  void prv_migrateLocalAvatar();
  void prv_checkContactAvatars();

  db::MasterDb& db_;
  data::Profile& profile_;
  img::ImageProcessor& images_;
  const bool largeSupported_;
};

std::ostream& operator<<(std::ostream& out, const AvatarManager&);

}  // namespace kmx::core
