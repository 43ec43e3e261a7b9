#pragma once

#include "transfer/images/pixel_format.h"

namespace kmx::img {

// Between what a codec speaks and what an image has.
struct Direction {
  enum type { Decoding, Encoding };
};

// The index of the codec's format that suits the image's best, or the count when none can be
// converted.
std::uint32_t bestFormat(const std::uint32_t* formats, std::uint32_t count, std::uint32_t ofImage,
                         Direction::type direction);

}  // namespace kmx::img
