#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace yul::yul_im {
struct CloudImage;
}
namespace kmx::data {
class Profile;
}
namespace kmx::db {
class MasterDb;
}
namespace kmx::img {
class ImageProcessor;
}

namespace kmx::core {

// The files with the avatars of all users, by user id and hash: a small picture, and perhaps a
// large one. The local user has the id 0.
class AvatarManager {
 public:
  struct CloudAvatars {
    std::string smallHash;
    std::string smallUrl;
    std::string largeUrl;
  };

  AvatarManager(db::MasterDb& db, data::Profile& profile, img::ImageProcessor& images,
                bool largeSupported);

  // What to download of the pictures that a user offers.
  CloudAvatars selectCloudAvatars(
      const std::vector<std::unique_ptr<yul::yul_im::CloudImage>>& images) const;
  bool isAvatarSizeAllowed(std::uint32_t bytes) const;

  bool loadSmallAvatar(std::int64_t userId, const std::string& hash, std::string& image) const;
  bool loadLocalAvatar(const std::string& hash, std::string& image) const;  // the large one, if any

  bool recordSmallAvatar(std::int64_t userId, const std::string& hash, const std::string& image);
  bool recordLargeAvatar(std::int64_t userId, const std::string& hash, const std::string& image);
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
  db::MasterDb& db_;
  data::Profile& profile_;
  img::ImageProcessor& images_;
  const bool largeSupported_;
};

}  // namespace kmx::core
