#pragma once

#include <memory>

#include "transfer/images/img_image.h"

// What copying, scaling, turning and the codecs' drivers share.
namespace kmx::img {

constexpr std::uint32_t isSized = img_has_format | img_has_width | img_has_height;

using Bytes = std::unique_ptr<std::uint8_t[]>;
Bytes allocateBytes(std::uint64_t size);  // none when memory runs out

inline std::uint8_t* rowOf(const img_image& image, std::uint32_t y) {
  return static_cast<std::uint8_t*>(image.pixels) + static_cast<std::intptr_t>(y) * image.stride;
}

inline void callRowFunction(const img_image& image, std::uint32_t x, std::uint32_t y,
                            std::uint32_t count, void* pixels) {
  reinterpret_cast<img_row_fn>(image.pixels)(reinterpret_cast<void*>(image.stride), x, y, count,
                                             pixels);
}

// Reads an image's rows in another format, from memory or from its row function.
class RowSource {
 public:
  // Outlived by the source. The result is that of img_converter_setup, or img_no_memory.
  std::uint32_t open(const img_image& source, std::uint32_t format);

  // Columns of indexes of less than 8 bits begin at whole bytes.
  void read(std::uint32_t x, std::uint32_t y, std::uint32_t count, void* out);
  // A whole row where it lies, or else in the buffer.
  const std::uint8_t* row(std::uint32_t y, std::uint8_t* buffer);

 private:
  const img_image* source_ = nullptr;
  img_converter converter_;
  Bytes passed_;  // by the row function
  bool converts_ = false;
};

// Takes a row of the target's format.
void writeRow(const img_image& target, std::uint32_t x, std::uint32_t y, std::uint32_t count,
              const std::uint8_t* pixels);

// Memory that an image gets for the time of an operation, and keeps when that succeeds.
class Allocation {
 public:
  explicit Allocation(img_image& image) : image_(image) {}
  ~Allocation() { img_image_undo(image_, allocated_); }
  Allocation(const Allocation&) = delete;
  Allocation& operator=(const Allocation&) = delete;

  std::uint32_t allocate() { return img_image_alloc(image_, allocated_); }
  void copyPalette(const img_image& source);  // into a new one
  void keep() { allocated_ = Allocated::Nothing; }

 private:
  img_image& image_;
  std::uint32_t allocated_ = Allocated::Nothing;
};

}  // namespace kmx::img
