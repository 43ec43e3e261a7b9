#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "runtime/log/log.h"
#include "runtime/os/file.h"
#include "runtime/text/files.h"
#include "testing/pictures.h"
#include "transfer/images/image_processor.h"
#include "transfer/images/img_image.h"
#include "transfer/images/img_lib.h"
#include "transfer/images/img_stream.h"

// The body of a fuzz target for one codec: any bytes, through the library's stream, then as a
// picture that is to be made smaller. The includer defines what to start with, pictures of all the
// kinds that the codec reads.
std::vector<std::string> firstPictures();

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
  for (int i = 1; i < *argc; ++i) {
    const std::filesystem::path folder = (*argv)[i];
    if (!std::filesystem::is_directory(folder)) continue;
    int number = 0;
    for (const std::string& file : firstPictures()) {
      yul::string::writeFile(folder / ("first" + std::to_string(number++)), file, 0600);
    }
    break;
  }
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace kmx::img;
  static img_lib* const library = [] {
    img_lib* library;
    if (img_lib_init(library)) std::abort();
    return library;
  }();
  constexpr std::uint32_t maxPixels = 1 << 14;
  static const int fd = ::memfd_create("picture", MFD_CLOEXEC);
  if (::ftruncate(fd, 0) || ::pwrite(fd, data, size, 0) != static_cast<ssize_t>(size)) std::abort();
  // Into the format that the codec speaks, and into one that is made of it. Larger pictures take
  // long and show nothing new.
  for (std::uint32_t format : {0u, 0x1510u}) {
    const img_decode_hooks hooks{
        .negotiate =
            [](void* user, img_image* image, const std::uint32_t*, std::uint32_t count) {
              if (std::uint64_t{image->width} * image->height > maxPixels) return count;
              image->format = *static_cast<std::uint32_t*>(user);
              if (image->format) image->flags |= img_has_format;
              return image->format ? count : 0;
            },
        .user = &format};
    ::lseek(fd, 0, SEEK_SET);
    const Stream stream(img_stream_open(img_stream_fd_init, img_stream_state::Read, fd));
    Image image;
    image.flags = img_apply_transparent;
    if (img_decode(*library, stream.get(), hooks, image) && image.pixels) std::abort();
  }

  yul::log::setThreshold(0);
  static ImageProcessor processor(std::filesystem::temp_directory_path());
  static const yul::os::Descriptor source(fd), smaller(::memfd_create("smaller", MFD_CLOEXEC));
  ImageProcessor::Picture picture;
  processor.process("", source, {11, 5, 1000, {80, 10}, maxPixels}, smaller, picture);
  return 0;
}
