#pragma once

#include <cstdint>
#include <filesystem>
#include <stdexcept>
#include <string>

#include "groups/forward.h"
#include "runtime/os/permissions.h"

namespace kgx::corvina {

// A picture couldn't be made; the destination is gone then.
struct img_error : virtual std::runtime_error {
  explicit img_error(const std::string& text) : std::runtime_error("img_error: " + text) {}
};

// Brings pictures within the limits of their use. All throw img_error.
class ImageHelper {
 public:
  struct Neighbours {
    kmx::img::ImageProcessor& images;
  };
  struct Options {
    yul::os::Permissions fileMode;  // of every picture file
    std::uint32_t maxSourceSize, maxCorvinaSize, maxThumbnailSize, maxAvatarSize;  // bytes
  };

  ImageHelper(Neighbours neighbours, Options options);
  ImageHelper(const ImageHelper&) = delete;
  ImageHelper& operator=(const ImageHelper&) = delete;

  void makeCorvinaPicture(const std::filesystem::path& source,
                          const std::filesystem::path& destination) const;
  void makeThumbnailPicture(const std::filesystem::path& source,
                            const std::filesystem::path& destination) const;
  void makeAvatarPicture(const std::filesystem::path& source,
                         const std::filesystem::path& destination) const;

  const Options options;

 private:
  const Neighbours core_;
};

}  // namespace kgx::corvina
