/*
 * Turns an image by 90, 180 or 270 degrees, converting it to the target's format as its rows are
 * read. Each source row is scattered along a column or a reversed row. It goes straight into the
 * target's memory in one pass or, when the target takes rows through a function, into a small
 * strip that is handed on piece by piece.
 */
#include <algorithm>
#include <cstring>

#include "transfer/images/rows.h"

namespace kmx::img {
namespace {

using Byte = std::uint8_t;

// Writes pixels at a distance from each other.
template <int bytes>
void scatter(const Byte* from, Byte* to, std::ptrdiff_t step, std::uint32_t count) {
  // step is in bytes; when it is negative, to is the far end of the line.
  for (std::uint32_t i = 0; i < count; ++i) {
    std::memcpy(to + i * step, from + std::size_t{i} * bytes, bytes);
  }
}
constexpr decltype(&scatter<1>) scatters[] = {scatter<1>, scatter<2>, scatter<3>, scatter<4>};

// scatters is indexed by the bytes per pixel less one, so a format listed here must take one to
// four whole bytes.
constexpr std::uint32_t writable[] = {0x8,    0x808,  0x1018, 0x1001018, 0x1110,
                                      0x1210, 0x1510, 0x1610, 0x1001110, 0x1001210,
                                      0x1120, 0x1220, 0x1520, 0x1620,    0x1001520};

}  // namespace

std::uint32_t img_rotate(const img_image& source, img_image& target, std::uint32_t angle) {
  if (!angle) return img_copy(source, target);
  if ((source.flags & isSized) != isSized) return img_invalid;
  const bool isQuarter = angle == quarterTurn || angle == threeQuarterTurn;
  if (!isQuarter && angle != halfTurn) return img_unsupported;
  const std::uint32_t turnedWidth = isQuarter ? source.height : source.width;
  const std::uint32_t turnedHeight = isQuarter ? source.width : source.height;
  if (!(target.flags & img_has_format)) target.format = source.format;
  if (!(target.flags & img_has_width)) target.width = turnedWidth;
  if (!(target.flags & img_has_height)) target.height = turnedHeight;
  if (!(target.flags & img_owns_palette)) target.paletteCount = source.paletteCount;
  target.flags |= isSized;
  if (!std::count(std::begin(writable), std::end(writable), target.format)) return img_unsupported;

  RowSource rows;
  if (const auto result = rows.open(source, target.format)) return result;
  Allocation memory(target);
  if (const auto result = memory.allocate()) return result;
  memory.copyPalette(source);

  // A row function gets what 8 rows become in a quarter turn, and one row after the other else.
  const std::uint32_t width = std::min(turnedWidth, target.width);
  // A smaller target gets the part that starts at the source's top left corner; in a larger one
  // the rest isn't written.
  const std::uint32_t height = std::min(turnedHeight, target.height);
  // all is the number of source rows used, count the pixels taken from each.
  const std::uint32_t all = isQuarter ? width : height, count = isQuarter ? height : width;
  const bool handsOn = target.flags & img_uses_rows;
  const std::uint32_t atOnce = !handsOn ? all : isQuarter ? 8 : 1;
  const std::ptrdiff_t bytes = bitsPerPixel(target.format) / 8;
  const std::ptrdiff_t stride = !handsOn ? target.stride : (isQuarter ? atOnce : width) * bytes;
  const Bytes row = allocateBytes(strideOf(target.format, source.width));
  const Bytes strip =
      handsOn ? allocateBytes(std::uint64_t(stride) * (isQuarter ? height : 1)) : nullptr;
  if (!row || (handsOn && !strip)) return img_no_memory;
  Byte* const to = handsOn ? strip.get() : static_cast<Byte*>(target.pixels);
  const auto scatterRow = scatters[bytes - 1];

  for (std::uint32_t first = 0; first < all; first += atOnce) {
    const std::uint32_t part = std::min(atOnce, all - first);
    for (std::uint32_t i = 0; i < part; ++i) {
      const Byte* const from = rows.row(first + i, row.get());
      const std::ptrdiff_t mirrored = part - 1 - i;
      // With the rows abc and def, this case gives da, eb, fc; the next one gives cf, be, ad, and
      // the half turn fed, cba.
      if (angle == quarterTurn) {
        scatterRow(from, to + mirrored * bytes, stride, count);
      } else if (angle == threeQuarterTurn) {
        scatterRow(from, to + i * bytes + (height - 1) * stride, -stride, count);
      } else {
        scatterRow(from, to + mirrored * stride + (width - 1) * bytes, -bytes, count);
      }
    }
    if (!handsOn) continue;
    if (!isQuarter) {
      callRowFunction(target, 0, height - 1 - first, width, to);
      continue;
    }
    // A quarter turn fills the strips from the right: for width 20, x is 12, 4 and 0, the last one
    // 4 pixels wide. The other way it is 0, 8 and 16.
    const std::uint32_t x = angle == quarterTurn ? width - first - part : first;
    for (std::uint32_t y = 0; y < height; ++y) {
      callRowFunction(target, x, y, part, to + y * stride);
    }
  }
  // Reached only once the rows are all written; the error returns come before it.
  memory.keep();
  return img_ok;
}

}  // namespace kmx::img
