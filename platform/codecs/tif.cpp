#include <tiffio.h>

#include <algorithm>
#include <vector>

#include "platform/codecs/codec.h"

namespace {

constexpr size_t maxFileSize = 1 << 28;

// From the library's pixel, whose colours are multiplied by its alpha.
void toBgra(uint8_t* place) {
  uint32_t pixel;
  std::memcpy(&pixel, place, 4);
  const uint32_t alpha = TIFFGetA(pixel);
  const auto plain = [&](uint32_t colour) {
    return uint8_t(alpha % 255 ? std::min(255u, colour * 255 / alpha) : colour);
  };
  const uint8_t bytes[] = {plain(TIFFGetB(pixel)), plain(TIFFGetG(pixel)), plain(TIFFGetR(pixel)),
                           uint8_t(alpha)};
  std::memcpy(place, bytes, 4);
}

// Of a picture whose stored rows are its columns.
uint32_t putTurned(const img_image& header, const uint8_t* stored, uint16_t orientation) {
  const bool fromRight = orientation == ORIENTATION_RIGHTTOP || orientation == ORIENTATION_RIGHTBOT;
  const bool fromBottom = orientation >= ORIENTATION_RIGHTBOT;
  std::vector<uint8_t> row(size_t{4} * header.width);
  for (uint32_t y = 0; y < header.height; ++y) {
    const size_t column = fromBottom ? header.height - 1 - y : y;
    for (uint32_t x = 0; x < header.width; ++x) {
      const size_t line = fromRight ? header.width - 1 - x : x;
      std::memcpy(&row[4 * x], stored + 4 * (line * header.height + column), 4);
    }
    codecs::put(header, y, row.data());
  }
  return img_ok;
}

// Directories may lie anywhere in a file, so all of it is kept.
class Decoder {
 public:
  ~Decoder() {
    if (tiff_) TIFFClose(tiff_);
  }

  uint32_t operator()(img_stream stream, const img_callbacks& to, img_image& header) try {
    while (const size_t got = readMore(stream)) {
      if ((size_ += got) > maxFileSize) return img_no_memory;
    }
    unread_ = uint64_t{8} * size_ + (1 << 20);
    open();
    char text[1024];
    uint32_t width = 0, height = 0;
    if (!tiff_ || !TIFFGetField(tiff_, TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(tiff_, TIFFTAG_IMAGELENGTH, &height) || !TIFFRGBAImageOK(tiff_, text)) {
      return img_failed;
    }
    // The library mirrors a picture as its orientation says, but doesn't turn it.
    uint16_t orientation = ORIENTATION_TOPLEFT;
    TIFFGetField(tiff_, TIFFTAG_ORIENTATION, &orientation);
    const bool isSideways = orientation >= ORIENTATION_LEFTTOP;
    if (const auto result = codecs::agree(to, header, isSideways ? height : width,
                                          isSideways ? width : height, {img_bgra32})) {
      return result;
    }
    if (const auto result = to.begin(to.ctx, &header, img_from_top)) return result;

    // Made where the picture is to be, when that is in memory without gaps.
    const uint64_t pixels = uint64_t{width} * height;
    const bool isInPlace = !isSideways && !(header.flags & img_uses_rows) &&
                           uint64_t(header.stride) == uint64_t{4} * width;
    codecs::Bytes buffer = isInPlace ? nullptr : codecs::allocate(4 * pixels);
    if (!isInPlace && !buffer) return img_no_memory;
    uint8_t* const all = isInPlace ? static_cast<uint8_t*>(header.pixels) : buffer.get();
    if (!TIFFReadRGBAImageOriented(tiff_, width, height, reinterpret_cast<uint32_t*>(all),
                                   isSideways ? orientation : ORIENTATION_TOPLEFT,
                                   true)) {  // stops at an error
      return img_failed;
    }
    for (uint64_t i = 0; i < pixels; ++i) toBgra(all + 4 * i);
    if (isSideways) return putTurned(header, all, orientation);
    for (uint32_t y = 0; y < height && !isInPlace; ++y) {
      codecs::put(header, y, all + uint64_t{4} * width * y);
    }
    return img_ok;
  } catch (const std::bad_alloc&) {
    return img_no_memory;
  }

 private:
  size_t readMore(img_stream stream) {
    if (file_.size() < size_ + 65536) file_.resize(2 * size_ + 65536);
    return img_read(stream, file_.data() + size_, file_.size() - size_);
  }

  void open() {
    TIFFOpenOptions* const options = TIFFOpenOptionsAlloc();
    if (!options) return;
    TIFFOpenOptionsSetMaxSingleMemAlloc(options, tmsize_t{4} * img_max_pixels);
    const auto silent = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    TIFFOpenOptionsSetErrorHandlerExtR(options, silent, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, silent, nullptr);
    tiff_ = TIFFClientOpenExt(
        "", "rm", this,
        [](thandle_t handle, void* out, tmsize_t count) -> tmsize_t {
          Decoder& self = *static_cast<Decoder*>(handle);
          const size_t part =
              std::min<uint64_t>({uint64_t(count), self.size_ - self.position_, self.unread_});
          std::memcpy(out, self.file_.data() + self.position_, part);
          self.position_ += part;
          self.unread_ -= part;
          return part;
        },
        [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; },
        [](thandle_t handle, toff_t offset, int whence) -> toff_t {
          Decoder& self = *static_cast<Decoder*>(handle);
          if (whence == SEEK_CUR) offset += self.position_;
          if (whence == SEEK_END) offset += self.size_;
          if (offset > self.size_) return -1;
          return self.position_ = offset;
        },
        [](thandle_t) { return 0; },
        [](thandle_t handle) -> toff_t { return static_cast<Decoder*>(handle)->size_; }, nullptr,
        nullptr, options);
    TIFFOpenOptionsFree(options);
  }

  std::vector<uint8_t> file_;
  size_t size_ = 0, position_ = 0;
  // What may still be read: the parts of a picture may all claim the same bytes.
  uint64_t unread_ = 0;
  TIFF* tiff_ = nullptr;
};

uint32_t identify(img_stream stream) {
  return codecs::identify<4>(stream, [](const uint8_t* start) {
    return !std::memcmp(start, "II*\0", 4) || !std::memcmp(start, "MM\0*", 4);
  });
}

}  // namespace

int img_codec_getfuncs(img_codec_funcs* table, size_t size) {
  return codecs::give(codecs::decoder<Decoder>(identify), table, size);
}
