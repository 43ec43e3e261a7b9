#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "groups/media/pictures/picture_manager.h"
#include "runtime/concern.h"

namespace kgx::core {

// The files of pictures, in a folder for each group.
class PictureFiles : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;

  struct Thumbnail {
    std::filesystem::path file;
    std::string bytes;
  };

  // For a picture that travels inside a chat message of that time.
  std::optional<Thumbnail> createThumbnailPicture(std::uint32_t groupId, std::uint64_t time,
                                                  const std::filesystem::path& source);
  bool writePicture(const std::filesystem::path& file, const std::string& bytes);

  void deletePictureFile(const std::filesystem::path& file);
  bool deleteGroupPictureFiles(std::uint32_t groupId);  // and their folder
  bool deleteAllPictureFiles();
};

}  // namespace kgx::core
