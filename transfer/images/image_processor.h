#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "runtime/os/file.h"

namespace kmx::img {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmx::img::exception") {}
};

struct init_error : virtual exception {
  explicit init_error(const std::string& text)
      : std::runtime_error("kmx::img::init_error: " + text) {}
};

struct PictureRules {
  std::uint32_t maxWidth;  // pixels
  std::uint32_t maxHeight;
  std::uint32_t maxBytes;                   // of the result
  std::vector<std::uint32_t> qualities;     // of JPEG, to try in order
  std::uint64_t maxSourcePixels = 1 << 26;  // more aren't decoded
};

struct ImageInfo {
  std::uint32_t width;
  std::uint32_t height;
  std::uint32_t size;  // bytes
};

struct img_codec;
struct img_lib;

// Turns pictures upright and shrinks them until they fit.
class ImageProcessor {
 public:
  struct Result {
    enum type : std::uint32_t { Success, Failure, OutOfMemory };
  };
  struct Picture {
    std::string mimeType;
    bool isChanged = false;  // else the source is as good
  };

  // With a folder for temporary files; throws init_error.
  explicit ImageProcessor(const std::string& directory);
  ~ImageProcessor();
  ImageProcessor(const ImageProcessor&) = delete;
  ImageProcessor& operator=(const ImageProcessor&) = delete;

  std::optional<ImageInfo> identify(const std::string& path);
  static bool isSupported(const std::string& mimeType);

  // Brings a picture within the rules, as a JPEG without the source's private fields; one that
  // meets them already stays as it is. The path is for the log. A changed picture is written to the
  // target, whose bytes mean nothing after a failure, or into the bytes, where an unchanged one
  // comes too. A test switch answers OutOfMemory for every picture.
  Result::type process(const std::string& path, const yul::os::BasicDescriptor& source,
                       const PictureRules& rules, const yul::os::BasicDescriptor& target,
                       Picture& picture, bool simulateLowMemory = false);
  Result::type readAndProcess(const std::string& path, const yul::os::BasicDescriptor& source,
                              const PictureRules& rules, std::string& bytes, Picture& picture,
                              bool simulateLowMemory = false);

 private:
  const std::string temporaryFile_;
  std::unique_ptr<img_lib, void (*)(img_lib*)> library_;
  img_codec* jpegCodec_ = nullptr;
};

std::ostream& operator<<(std::ostream& out, const ImageInfo& info);

}  // namespace kmx::img
