#include "transfer/images/image_processor.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ostream>
#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/text.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/files.h"
#include "transfer/images/exif.h"
#include "transfer/images/img_image.h"
#include "transfer/images/img_lib.h"
#include "transfer/images/img_stream.h"

namespace kmx::img {
namespace {

using Result = ImageProcessor::Result;
using yul::os::BasicDescriptor;
using yul::os::errorText;

constexpr char name[] = "kmx::img::ImageProcessor: ";

std::string nameWith(const std::string& path) {
  return "kmx::img::ImageProcessor[" + yul::os::quotedPath(path) + "]: ";
}

bool fitsIn31Bits(const struct stat& status) {
  if (status.st_size <= INT32_MAX) return true;
  errno = EFBIG;
  return false;
}

// The file's use is for the log.
bool goToStart(const BasicDescriptor& file, const char* use) {
  if (::lseek(file.descriptor(), 0, SEEK_SET) != -1) return true;
  YUL_LOG(2) << name << "Can't lseek() " << use << " fd=" << file.descriptor() << ": "
             << errorText(errno);
  return false;
}

std::optional<std::uint32_t> sizeOf(const BasicDescriptor& file) {
  struct stat status;
  if (!::fstat(file.descriptor(), &status) && fitsIn31Bits(status)) return status.st_size;
  YUL_LOG(2) << name << "Can't determine size of file fd=" << file.descriptor() << ": "
             << errorText(errno);
  return {};
}

// What the rules mean for the header of a picture.
struct Judge {
  const PictureRules& rules;
  const std::uint32_t fileSize;
  bool isGoodAsItIs = false, isTooLarge = false;

  std::uint32_t choose(img_image& image, const std::uint32_t* formats, std::uint32_t count) {
    if (fileSize <= rules.maxBytes && image.width <= rules.maxWidth &&
        image.height <= rules.maxHeight) {
      isGoodAsItIs = true;
      return count;
    }
    if (std::uint64_t{image.width} * image.height > rules.maxSourcePixels) {
      YUL_LOG(3) << name << "Refusing a picture of " << image.width << 'x' << image.height;
      isTooLarge = true;
      return count;
    }
    const std::uint32_t chosen = std::find_if_not(formats, formats + count, isIndexed) - formats;
    if (chosen == count) {  // the library makes colours of the indexes
      image.format = img_bgra32;
      image.flags |= img_has_format | img_apply_transparent;
    }
    return chosen;
  }
};

std::uint16_t orientationOf(const std::string& path, const BasicDescriptor& source) {
  YUL_LOG(6) << nameWith(path) << "Looking for EXIF orientation";
  if (::lseek(source.descriptor(), 0, SEEK_SET) == -1) {
    YUL_LOG(3) << name << "Can't seek to start of file to get EXIF data: " << errorText(errno);
    return 0;
  }
  std::string bytes;
  if (!yul::string::readAll(source, bytes)) {
    YUL_LOG(3) << name << "Can't read file contents to get EXIF data: " << errorText(errno);
    return 0;
  }
  ExifInfo exif;
  if (const auto result = exif.parse(bytes)) {
    YUL_LOG(result == ExifResult::NoExif ? 6 : 3)
        << name << "Can't read EXIF data from file; error=" << result;
    return 0;
  }
  if (!exif.orientation) YUL_LOG(6) << nameWith(path) << "No EXIF orientation tag in image";
  return exif.orientation;
}

// A JPEG has no transparency, and would show what lies under it.
void layOnWhite(const img_image& image) {
  if (image.format != img_bgra32) return;
  for (std::uint32_t y = 0; y < image.height; ++y) {
    auto* pixel = static_cast<std::uint8_t*>(image.pixels) + y * image.stride;
    for (std::uint32_t x = 0; x < image.width; ++x, pixel += 4) {
      const unsigned alpha = std::exchange(pixel[3], 255);
      for (int i = 0; i < 3 && alpha != 255; ++i) pixel[i] = 255 - (255 - pixel[i]) * alpha / 255;
    }
  }
}

// The smallest picture that touches the box, in the orientation in which it is stored.
std::uint32_t shrink(const img_image& source, const PictureRules& rules, img_image& target) {
  if (static_cast<double>(source.width) / source.height >
      static_cast<double>(rules.maxWidth) / rules.maxHeight) {
    target.width = std::min(rules.maxWidth, source.width);
    target.flags = img_has_width;
  } else {
    target.height = std::min(rules.maxHeight, source.height);
    target.flags = img_has_height;
  }
  const auto result = img_resize(source, target);
  if (result) {
    YUL_LOG(4) << name << "Can't resize: error=" << result;
  } else {
    YUL_LOG(5) << name << "Resized image to " << target.width << 'x' << target.height;
  }
  return result;
}

bool turn(const img_image& source, std::uint16_t orientation, img_image& target) {
  const std::uint32_t angle = orientation == 6   ? quarterTurn
                              : orientation == 8 ? threeQuarterTurn
                              : orientation == 3 ? halfTurn
                                                 : 0;
  if (!angle) return false;
  const auto result = img_rotate(source, target, angle);
  if (result) {
    YUL_LOG(3) << name << "Can't rotate image to canonical orientation using rule=" << angle
               << ": result=" << result << "; will proceed with unrotated image";
  } else {
    YUL_LOG(5) << name << "Rotated image to canonical orientation";
  }
  return !result;
}

bool cut(const BasicDescriptor& file) {
  const int fd = file.descriptor();
  if (!goToStart(file, "write")) return false;
  if (yul::os::retry([&] { return ::ftruncate(fd, 0); })) {
    YUL_LOG(2) << name << "Can't ftruncate() write fd=" << fd << ": " << errorText(errno);
    return false;
  }
  return true;
}

std::uint32_t encode(const img_image& picture, img_codec& codec, const BasicDescriptor& file) {
  const img_stream stream =
      img_stream_open(img_stream_fd_init, img_stream_state::Write, file.descriptor());
  if (!stream) return img_no_memory;
  const auto result = img_encode(stream, {}, picture, codec);
  const bool isWhole = !img_stream_close(stream);  // a full disk may show only now
  return result || isWhole ? result : img_failed;
}

// Tries one quality after the other.
Result::type encodeWithin(const PictureRules& rules, img_image& picture, img_codec& codec,
                          const BasicDescriptor& target) {
  picture.flags |= img_has_quality;
  for (const std::uint32_t quality : rules.qualities) {
    YUL_LOG(5) << name << "Encoding image/jpeg at quality=" << quality;
    picture.quality = quality;
    if (!cut(target)) return Result::Failure;
    if (const auto error = encode(picture, codec, target)) {
      YUL_LOG(2) << name << "Couldn't write image/jpeg to write fd=" << target.descriptor()
                 << ": error=" << error;
      return Result::Failure;
    }
    if (!yul::os::fsync(target.descriptor())) {
      YUL_LOG(2) << name << "Can't fsync() write fd=" << target.descriptor() << ": "
                 << errorText(errno);
      return Result::Failure;
    }
    const auto size = sizeOf(target);
    if (!size) return Result::Failure;
    if (*size <= rules.maxBytes) {
      YUL_LOG(5) << name << "Successfully resized into " << picture.width << 'x' << picture.height
                 << " image/jpeg quality=" << quality << " size=" << *size;
      return Result::Success;
    }
    YUL_LOG(5) << name << "Resulting image/jpeg at quality=" << quality
               << " is too large; size=" << *size << " (> " << rules.maxBytes << ") bytes";
  }
  YUL_LOG(4) << name
             << "No reduction in quality will allow image to be encoded as <= " << rules.maxBytes
             << " bytes; giving up";
  return Result::Failure;
}

}  // namespace

ImageProcessor::ImageProcessor(const std::string& directory)
    : temporaryFile_(directory + "/temp"), library_(nullptr, img_lib_free) {
  img_lib* library;
  if (const auto error = img_lib_init(library)) {
    throw init_error("Can't initialize image library; error=" + std::to_string(error));
  }
  library_.reset(library);
  if (!img_codec_find_by_mime(*library, "image/jpeg", &jpegCodec_, 1)) {
    throw init_error("Can't find image/jpeg codec");
  }
}

ImageProcessor::~ImageProcessor() = default;

std::optional<ImageInfo> ImageProcessor::identify(const std::string& path) {
  YUL_LOG(6) << nameWith(path) << "Identifying";
  struct stat status;
  if (::stat(path.c_str(), &status)) {
    YUL_LOG(2) << name << "Can't stat(): " << errorText(errno);
    return {};
  }
  img_image header{};
  const img_decode_hooks hooks{
      .negotiate =
          [](void* user, img_image* image, const std::uint32_t*, std::uint32_t count) {
            *static_cast<img_image*>(user) = *image;
            return count;  // the codec ends here
          },
      .user = &header};
  Image image;
  const auto error = img_decode_file(*library_, path.c_str(), hooks, image);
  constexpr std::uint32_t hasSize = img_has_width | img_has_height;
  if ((error && error != img_unsupported) || (header.flags & hasSize) != hasSize) {
    YUL_LOG(4) << name << "Can't identify image: error=" << error;
    return {};
  }
  if (!fitsIn31Bits(status)) {
    YUL_LOG(2) << name << "Cannot get file size: " << errorText(errno);
    return {};
  }
  const ImageInfo info{header.width, header.height, static_cast<std::uint32_t>(status.st_size)};
  YUL_LOG(6) << nameWith(path) << "Identified image as " << info;
  return info;
}

bool ImageProcessor::isSupported(const std::string& mimeType) {
  constexpr std::string_view types[] = {"image/bmp", "image/gif",  "image/jpeg",
                                        "image/png", "image/tiff", "application/tif"};
  return std::count(std::begin(types), std::end(types), mimeType);
}

Result::type ImageProcessor::process(const std::string& path, const BasicDescriptor& source,
                                     const PictureRules& rules, const BasicDescriptor& target,
                                     Picture& picture, bool simulateLowMemory) {
  picture.isChanged = false;
  const int fd = source.descriptor();
  if (!goToStart(source, "read")) return Result::Failure;
  const auto fileSize = sizeOf(source);
  if (!fileSize) return Result::Failure;

  YUL_LOG(5) << name << "Attempting to load as picture";
  Stream stream(img_stream_open(img_stream_fd_init, img_stream_state::Read, fd));
  if (!stream) {
    YUL_LOG(2) << name << "Can't open I/O stream on read fd=" << fd << ": " << errorText(errno);
    return Result::Failure;
  }
  const auto cantLoad = [](std::uint32_t error) {
    YUL_LOG(5) << name << "Unable to load as a picture: result=" << error;
    return error == img_no_memory ? Result::OutOfMemory : Result::Failure;
  };
  img_codec* codec;
  if (const auto error = img_identify(*library_, stream.get(), codec)) {
    cantLoad(error);
    return Result::Failure;
  }
  picture.mimeType = codec->mimeTypes.c_str();
  YUL_LOG(7) << name << "Detected MIME type: " << picture.mimeType;
  if (picture.mimeType == "application/tif") {
    picture.mimeType = "image/tiff";
    YUL_LOG(7) << name << "Repaired TIFF MIME type: " << picture.mimeType;
  }
  if (!isSupported(picture.mimeType)) {
    YUL_LOG(5) << name << "MIME type=\"" << picture.mimeType
               << "\" is not a supported picture MIME type";
    return Result::Failure;
  }
  if (simulateLowMemory) {
    YUL_LOG(4) << name << "Configured to simulate low memory failure!";
    return Result::OutOfMemory;
  }

  Judge judge{rules, *fileSize};
  const img_decode_hooks hooks{
      .negotiate =
          [](void* user, img_image* image, const std::uint32_t* formats, std::uint32_t count) {
            return static_cast<Judge*>(user)->choose(*image, formats, count);
          },
      .user = &judge};
  Image decoded;
  const auto error = img_decode(*library_, stream.get(), hooks, decoded);
  stream.reset();
  if (judge.isGoodAsItIs) {
    YUL_LOG(5) << name << "Image is " << decoded.width << 'x' << decoded.height
               << " size=" << *fileSize << ' ' << picture.mimeType
               << " which is already <= " << rules.maxWidth << 'x' << rules.maxHeight
               << " size=" << rules.maxBytes;
    return Result::Success;
  }
  if (judge.isTooLarge) return cantLoad(img_no_memory);
  if (error) return cantLoad(error);

  const std::uint16_t orientation = orientationOf(path, source);
  YUL_LOG(5) << name << "Loaded " << decoded.width << 'x' << decoded.height
             << " image size=" << *fileSize << ' ' << picture.mimeType
             << " exifOrientation=" << (orientation ? std::to_string(orientation) : "none");
  picture.mimeType = "image/jpeg";

  layOnWhite(decoded);
  Image resized, turned;
  if (shrink(decoded, rules, resized)) return Result::Failure;
  img_image_free(decoded);
  img_image& upright = turn(resized, orientation, turned) ? turned : resized;
  const auto result = encodeWithin(rules, upright, *jpegCodec_, target);
  picture.isChanged = result == Result::Success;
  return result;
}

Result::type ImageProcessor::readAndProcess(const std::string& path, const BasicDescriptor& source,
                                            const PictureRules& rules, std::string& bytes,
                                            Picture& picture, bool simulateLowMemory) try {
  const yul::os::Unlinker unlinker(temporaryFile_);
  {
    const yul::os::File file(temporaryFile_, O_RDWR | O_CREAT | O_TRUNC, 0600);
    const auto result = process(path, source, rules, file, picture, simulateLowMemory);
    if (result) return result;
  }
  bytes.clear();
  if (picture.isChanged) {
    if (yul::string::readFile(temporaryFile_, bytes)) return Result::Success;
    YUL_LOG(2) << name << "Can't read file=" << yul::os::quotedPath(temporaryFile_);
    return Result::Failure;
  }
  const int fd = source.descriptor();
  if (!goToStart(source, "read")) return Result::Failure;
  if (yul::string::readAll(source, bytes)) return Result::Success;
  YUL_LOG(2) << name << "Can't read from read fd=" << fd;
  return Result::Failure;
} catch (const yul::os::system_error& error) {
  YUL_LOG(2) << name << "Can't open temporary file=" << yul::os::quotedPath(temporaryFile_) << ": "
             << error.what();
  return Result::Failure;
}

std::ostream& operator<<(std::ostream& out, const ImageInfo& info) {
  return out << info.width << 'x' << info.height << " size=" << info.size;
}

}  // namespace kmx::img
