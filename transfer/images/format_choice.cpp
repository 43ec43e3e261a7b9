/*
 * Picks the format in a list that suits an image's own best. An exact match wins at once;
 * otherwise the convertible ones are scored, and the earlier wins a tie. The result is an index,
 * or count if none will do.
 */
#include "transfer/images/format_choice.h"

#include <algorithm>

namespace kmx::img {
namespace {

// Leaving a palette takes two parts: an expander and a converter from img_bgra32.
bool converts(std::uint32_t source, std::uint32_t target) {
  return isIndexed(source) && !isIndexed(target)
             ? img_palette_expander(source, target) && img_convert_find(img_bgra32, target)
             : static_cast<bool>(img_convert_find(source, target));
}

// Agreement on alpha gives 8, more than the 3 + 4 of the rest together. The least is 1, so any
// possible format beats none.
int score(std::uint32_t a, std::uint32_t b) {
  constexpr std::uint32_t kind = 0x3800, indexAndColour = 0x1800;
  const std::uint32_t difference = (a ^ b) & kind;
  return (bitsPerPixel(a) == bitsPerPixel(b) ? 3 : 1) +
         (!difference || difference == indexAndColour ? 4 : 0) + ((a ^ b) & img_alpha ? 0 : 8);
}

}  // namespace

std::uint32_t bestFormat(const std::uint32_t* formats, std::uint32_t count, std::uint32_t ofImage,
                         Direction::type direction) {
  const std::uint32_t* const same = std::find(formats, formats + count, ofImage);
  if (same != formats + count) return same - formats;
  std::uint32_t best = count;
  int most = 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    const bool isPossible = direction == Direction::Decoding ? converts(formats[i], ofImage)
                                                             : converts(ofImage, formats[i]);
    if (!isPossible || score(formats[i], ofImage) <= most) continue;
    most = score(formats[i], ofImage);
    best = i;
  }
  return best;
}

}  // namespace kmx::img
