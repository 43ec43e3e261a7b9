/*
 * Offers pictures in three reduced forms, each written from a source file to a destination file,
 * and the exceptions that tell a caller why that failed. The specific exceptions share the base
 * img_error, so a caller may catch that alone or pick out the causes it treats differently.
 */
#pragma once

#include <cstdint>
#include <filesystem>
#include <stdexcept>
#include <string>

#include "groups/forward.h"
#include "runtime/os/permissions.h"

namespace kmx::img {
struct PictureRules;
}

namespace kgx::corvina {

struct exception : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// A picture couldn't be made; nothing half-written is left.
struct img_error : exception {
  // Each level puts its name in front, so img_excess_size("x") reads "img_error: img_excess_size:
  // x".
  explicit img_error(const std::string& text) : exception("img_error: " + text) {}
};
struct img_excess_size : img_error {
  explicit img_excess_size(const std::string& text) : img_error("img_excess_size: " + text) {}
};
// For EPERM and EACCES, whether on the source or the destination.
struct img_file_permission : img_error {
  explicit img_file_permission(const std::string& text)
      : img_error("img_file_permission: " + text) {}
};
// For ENOENT: the source is missing, or the directory of the destination.
struct img_doesnt_exist : img_error {
  explicit img_doesnt_exist(const std::string& text) : img_error("img_doesnt_exist: " + text) {}
};
struct img_resize_error : img_error {
  explicit img_resize_error(const std::string& text) : img_error("img_resize_error: " + text) {}
};

// Brings pictures within the limits of their use. All throw img_error.
class ImageHelper {
 public:
  struct Neighbours {
    // Held by reference, so it must outlive the helper.
    kmx::img::ImageProcessor& images;
  };
  struct Options {
    yul::os::Permissions fileMode;  // of every picture file
    // The first limits the source file before it is processed; each of the others goes into the
    // rules of one kind of picture.
    std::uint32_t maxSourceSize, maxCorvinaSize, maxThumbnailSize, maxAvatarSize;  // bytes
  };

  ImageHelper(Neighbours neighbours, Options options);
  ImageHelper(const ImageHelper&) = delete;
  ImageHelper& operator=(const ImageHelper&) = delete;

  void makeCorvinaPicture(const std::filesystem::path& source,
                          const std::filesystem::path& destination) const;
  void makeThumbnailPicture(const std::filesystem::path& source,
                            const std::filesystem::path& destination,
                            bool isFromMember = false) const;
  void makeAvatarPicture(const std::filesystem::path& source,
                         const std::filesystem::path& destination, bool isFromMember = false) const;

  const Options options;

 private:
  void prv_resize(const std::filesystem::path& source, const std::filesystem::path& destination,
                  const kmx::img::PictureRules& rules) const;

  const Neighbours core_;
};

}  // namespace kgx::corvina
