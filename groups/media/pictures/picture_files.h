#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "groups/common/files.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/media/pictures/picture_responses.h"
#include "groups/storage/records/group_picture.h"
#include "runtime/concern.h"

namespace kgx::core {

// The files of pictures, in a folder for each group. Their names are made of numbers only.
class PictureFiles : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;
  using Path = std::filesystem::path;

  struct Paths {
    Path picture, thumbnail;
  };
  Paths getPicturePaths(data::PictureId id) const;

  // From the smaller copy, which is used up, or else from the source.
  data::PictureStatus createThumbnailPicture(const Path& source,
                                             const std::optional<Path>& smallerCopy,
                                             const Path& destination);
  // For one that came without.
  data::PictureStatus createThumbnailOfMember(const Paths& paths);
  // Makes such a copy in that folder, and tells the user interface.
  void makeTemporaryThumbnailPicture(const Path& source, const Path& directory);

  // For a picture that travels inside a chat message of that time.
  struct Thumbnail {
    Path file;
    std::string bytes;
  };
  std::optional<Thumbnail> createThumbnailPicture(std::uint32_t groupId, std::uint64_t time,
                                                  const Path& source);

  bool writePicture(const Path& file, const std::string& bytes);
  // Enters the picture's two paths, and gives a file that is missing the thumbnail of its record; a
  // path is empty when that failed. False: it has no file at all. The text is for the log, should
  // the record have no thumbnail.
  bool restoreFiles(data::GroupPicture& picture, const char* noData);

  void deletePictureFile(const Path& file);
  void deletePictureFiles(data::PictureId id);
  bool deleteGroupPictureFiles(std::uint32_t groupId);  // and their folder
  bool deleteAllPictureFiles();
  // For a host that used to keep the pictures elsewhere.
  void relocatePhotos(const Path& oldDirectory, const yul::os::Permissions& permissions);

 private:
  data::PictureStatus prv_makeThumbnail(const Path& source, const Path& destination,
                                        const char* caller, bool isFromMember = false);
  bool prv_write(const Path& file, const std::string& bytes, const char* failure);
};

}  // namespace kgx::core
