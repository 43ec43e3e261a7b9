/*
 * Moves pixel rows between images in memory and images reached through a row function, converting
 * the format where it differs. RowSource::open decides once whether to convert and whether a
 * staging buffer is needed; read and row rely on that, so open must have returned img_ok before.
 * writeRow never converts.
 */
#include "transfer/images/rows.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace kmx::img {

Bytes allocateBytes(std::uint64_t size) {
  // Where size_t has 32 bits, a larger size would be cut short on its way to new[], so it counts
  // as out of memory.
  return Bytes(size > SIZE_MAX ? nullptr : new (std::nothrow) std::uint8_t[size]);
}

std::uint32_t RowSource::open(const img_image& source, std::uint32_t format) {
  source_ = &source;
  converts_ = source.format != format;
  img_image target{};
  target.format = format;
  target.flags = img_has_format;
  if (converts_) {
    if (const auto result = img_converter_setup(source, target, converter_)) return result;
  }
  if (source.flags & img_uses_rows && converts_) {
    // Only this case needs staging: the row function delivers the source's format, which the
    // converter then reads. The buffer holds one full row, so no read may pass more.
    passed_ = allocateBytes(strideOf(source.format, source.width));
    if (!passed_) return img_no_memory;
  }
  return img_ok;
}

void RowSource::read(std::uint32_t x, std::uint32_t y, std::uint32_t count, void* out) {
  const bool isPassed = source_->flags & img_uses_rows;
  // Without conversion the row function fills out directly, and nothing is left to copy below.
  if (isPassed) callRowFunction(*source_, x, y, count, converts_ ? passed_.get() : out);
  const std::uint8_t* const pixels =
      isPassed ? passed_.get() : rowOf(*source_, y) + bytesOf(source_->format, x);
  if (converts_) {
    img_converter_apply(converter_, pixels, out, count);
  } else if (!isPassed) {
    std::memmove(out, pixels, bytesOf(source_->format, count));
  }
}

const std::uint8_t* RowSource::row(std::uint32_t y, std::uint8_t* buffer) {
  if (!converts_ && !(source_->flags & img_uses_rows)) return rowOf(*source_, y);
  read(0, y, source_->width, buffer);
  return buffer;
}

void writeRow(const img_image& target, std::uint32_t x, std::uint32_t y, std::uint32_t count,
              const std::uint8_t* pixels) {
  if (target.flags & img_uses_rows) {
    callRowFunction(target, x, y, count, const_cast<std::uint8_t*>(pixels));
  } else {
    std::memmove(rowOf(target, y) + bytesOf(target.format, x), pixels,
                 bytesOf(target.format, count));
  }
}

void Allocation::copyPalette(const img_image& source) {
  if (!(allocated_ & Allocated::Palette)) return;
  if (source.flags & img_owns_palette) {
    std::copy_n(source.palette, std::min(source.paletteCount, image_.paletteCount), image_.palette);
  }
  image_.flags |= source.flags & img_palette_has_alpha;
}

}  // namespace kmx::img
