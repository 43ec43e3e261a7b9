#include "groups/media/pictures/picture_files.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<PictureFiles::Thumbnail> PictureFiles::createThumbnailPicture(
    std::uint32_t groupId, std::uint64_t time, const std::filesystem::path& source) {
  yul::unbuilt("kgx::core::PictureFiles::createThumbnailPicture", groupId, time, source);
}

bool PictureFiles::writePicture(const std::filesystem::path& file, const std::string& bytes) {
  yul::unbuilt("kgx::core::PictureFiles::writePicture", file, bytes);
}

void PictureFiles::deletePictureFile(const std::filesystem::path& file) {
  yul::unbuilt("kgx::core::PictureFiles::deletePictureFile", file);
}

bool PictureFiles::deleteGroupPictureFiles(std::uint32_t groupId) {
  yul::unbuilt("kgx::core::PictureFiles::deleteGroupPictureFiles", groupId);
}

bool PictureFiles::deleteAllPictureFiles() {
  yul::unbuilt("kgx::core::PictureFiles::deleteAllPictureFiles");
}

}  // namespace kgx::core
