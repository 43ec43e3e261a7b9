#include "transfer/avatars/avatar_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

AvatarManager::AvatarManager(db::MasterDb& db, data::Profile& profile, img::ImageProcessor& images,
                             bool largeSupported)
    : db_(db), profile_(profile), images_(images), largeSupported_(largeSupported) {}

AvatarManager::CloudAvatars AvatarManager::selectCloudAvatars(
    const std::vector<std::unique_ptr<yul::yul_im::CloudImage>>&) const {
  yul::unbuilt("kmx::core::AvatarManager::selectCloudAvatars", db_, profile_, images_,
               largeSupported_);
}

bool AvatarManager::isAvatarSizeAllowed(std::uint32_t) const {
  yul::unbuilt("kmx::core::AvatarManager::isAvatarSizeAllowed");
}

bool AvatarManager::loadSmallAvatar(std::int64_t, const std::string&, std::string&) const {
  yul::unbuilt("kmx::core::AvatarManager::loadSmallAvatar");
}

bool AvatarManager::loadLocalAvatar(const std::string&, std::string&) const {
  yul::unbuilt("kmx::core::AvatarManager::loadLocalAvatar");
}

bool AvatarManager::recordSmallAvatar(std::int64_t, const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::AvatarManager::recordSmallAvatar");
}

bool AvatarManager::recordLargeAvatar(std::int64_t, const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::AvatarManager::recordLargeAvatar");
}

bool AvatarManager::recordLocalSmallAvatar(const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::AvatarManager::recordLocalSmallAvatar");
}

bool AvatarManager::setLocalAvatar(const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::AvatarManager::setLocalAvatar");
}

std::optional<std::string> AvatarManager::localSmallAvatarPath() const {
  yul::unbuilt("kmx::core::AvatarManager::localSmallAvatarPath");
}

std::optional<std::string> AvatarManager::localLargeAvatarPath() const {
  yul::unbuilt("kmx::core::AvatarManager::localLargeAvatarPath");
}

std::optional<std::string> AvatarManager::smallAvatarPath(std::int64_t, const std::string&) const {
  yul::unbuilt("kmx::core::AvatarManager::smallAvatarPath");
}

std::optional<std::string> AvatarManager::largeAvatarPath(std::int64_t, const std::string&) const {
  yul::unbuilt("kmx::core::AvatarManager::largeAvatarPath");
}

void AvatarManager::cleanupLocalAvatars(const std::string&) {
  yul::unbuilt("kmx::core::AvatarManager::cleanupLocalAvatars");
}

void AvatarManager::cleanupUserAvatars(std::int64_t, const std::string&) {
  yul::unbuilt("kmx::core::AvatarManager::cleanupUserAvatars");
}

void AvatarManager::removeUserAvatars(std::int64_t) {
  yul::unbuilt("kmx::core::AvatarManager::removeUserAvatars");
}

}  // namespace kmx::core
