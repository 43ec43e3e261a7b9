#pragma once

#include "transfer/images/pixel_format.h"

// Memory and geometry of pictures. Results are those of img_codec.h.
namespace kmx::img {

// A picture that frees what it owns.
struct Image : img_image {
  Image() : img_image{} {}
  ~Image();
  Image(const Image&) = delete;
  Image& operator=(const Image&) = delete;
};

void img_image_free(img_image& image);  // what img_image_alloc allocated

constexpr std::uint64_t strideOf(std::uint32_t format, std::uint32_t width) {
  return (bytesOf(format, width) + 3) / 4 * 4;
}

// Gives an image that has neither pixels nor a row function zeroed memory for its format and size,
// with a palette for an indexed format that lacks one. Tells what it allocated, for img_image_undo.
struct Allocated {
  enum type : std::uint32_t { Nothing = 0, Pixels = 1, Palette = 2 };
};
std::uint32_t img_image_alloc(img_image& image, std::uint32_t& allocated);
void img_image_undo(img_image& image, std::uint32_t allocated);

// Each fills the target, which may say its format and size; else these follow from the source. A
// target without pixels gets memory, which it then owns.

// What lies in both images.
std::uint32_t img_copy(const img_image& source, img_image& target);

// To the target's size; with only one side given, the other follows.
std::uint32_t img_resize(const img_image& source, img_image& target);
// Stops a running resize after its row, which then answers img_no_memory. From any thread.
void img_resize_abort(std::uint32_t value);

// Clockwise, in radians with 16 binary places; other angles than these and 0 aren't supported.
constexpr std::uint32_t quarterTurn = 102943, halfTurn = 205887, threeQuarterTurn = 308831;
std::uint32_t img_rotate(const img_image& source, img_image& target, std::uint32_t angle);

}  // namespace kmx::img
