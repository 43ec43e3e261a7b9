/*
 * Allocates, frees and copies images. Pixels and a newly made palette share one block, with the
 * palette behind the pixels, and the ownership flags in the image tell what may be freed. img_copy
 * settles the target's format and size first, then gets its memory and moves the rows through a
 * converting reader.
 */
#include "transfer/images/img_image.h"

#include <algorithm>
#include <cstdlib>

#include "transfer/images/rows.h"

namespace kmx::img {

Image::~Image() { img_image_free(*this); }

void img_image_free(img_image& image) {
  img_image_undo(image, Allocated::Pixels | Allocated::Palette);
}

std::uint32_t img_image_alloc(img_image& image, std::uint32_t& allocated) {
  allocated = Allocated::Nothing;
  if (image.flags & (img_owns_pixels | img_uses_rows)) return img_ok;
  const std::uint64_t stride = strideOf(image.format, image.width);
  // Dividing the check this way keeps the product within 64 bits. Three bytes a pixel at 60000 by
  // 60000 make 180000 * 60000 = 10.8 billion bytes, which is refused.
  if (stride > INT32_MAX || stride * image.height > UINT32_MAX) return img_no_memory;
  const std::uint64_t size = stride * image.height;
  const bool needsPalette = isIndexed(image.format) && !(image.flags & img_owns_palette);
  const std::uint64_t all = size + (needsPalette ? std::uint64_t{4} * image.paletteCount : 0);
  if (all > SIZE_MAX) return img_no_memory;
  if (!all) return img_ok;
  // Zeroed, since a damaged picture may not fill it, and what lay there before would be sent.
  image.pixels = std::calloc(1, all);
  if (!image.pixels) return img_no_memory;
  image.stride = stride;
  image.flags |= img_owns_pixels;
  allocated = Allocated::Pixels;
  if (needsPalette) {
    image.palette = reinterpret_cast<std::uint32_t*>(static_cast<char*>(image.pixels) + size);
    image.flags |= img_owns_palette;
    allocated |= Allocated::Palette;
  }
  return img_ok;
}

void img_image_undo(img_image& image, std::uint32_t allocated) {
  // It has no block of its own, so the pointer is dropped, not freed.
  if (allocated & Allocated::Palette) {  // lies behind the pixels
    image.palette = nullptr;
    image.flags &= ~img_owns_palette;
  }
  if (allocated & Allocated::Pixels && image.flags & img_owns_pixels) {
    std::free(image.pixels);
    image.pixels = nullptr;
    image.flags &= ~img_owns_pixels;
  }
}

std::uint32_t img_copy(const img_image& source, img_image& target) {
  if ((source.flags & isSized) != isSized) return img_invalid;
  if (!(target.flags & img_has_format)) target.format = source.format;
  if (!(target.flags & img_has_width)) target.width = source.width;
  if (!(target.flags & img_has_height)) target.height = source.height;
  if (!(target.flags & img_owns_palette)) target.paletteCount = source.paletteCount;
  target.flags |= isSized;

  RowSource rows;
  // Opened before any memory is allocated, so an unsupported conversion costs nothing.
  if (const auto result = rows.open(source, target.format)) return result;
  Allocation memory(target);
  if (const auto result = memory.allocate()) return result;
  memory.copyPalette(source);

  // Beyond the common area nothing is written; in newly allocated memory it stays zero.
  const std::uint32_t width = std::min(source.width, target.width);
  const std::uint32_t height = std::min(source.height, target.height);
  const bool handsOn = target.flags & img_uses_rows;
  const Bytes row = handsOn ? allocateBytes(strideOf(target.format, width)) : nullptr;
  if (handsOn && !row) return img_no_memory;
  // Between two row functions the rows go from last to first: a height of 3 gives 2, 1, 0.
  const bool fromLast = handsOn && source.flags & img_uses_rows;
  for (std::uint32_t i = 0; i < height; ++i) {
    const std::uint32_t y = fromLast ? height - 1 - i : i;
    rows.read(0, y, width, handsOn ? row.get() : rowOf(target, y));
    if (handsOn) callRowFunction(target, 0, y, width, row.get());
  }
  memory.keep();
  return img_ok;
}

}  // namespace kmx::img
