#pragma once

#include <cstdint>

#include "platform/codecs/img_codec.h"

// Rows of pixels, from one format to another. Direct formats, those without a palette, are grey,
// two of 24 bits, six of 16 and eight of 32; each goes to each.
namespace kmx::img {

constexpr std::uint32_t bitsPerPixel(std::uint32_t format) { return format & img_bits; }
constexpr std::uint64_t bytesOf(std::uint32_t format, std::uint64_t pixels) {
  return (bitsPerPixel(format) * pixels + 7) / 8;
}
constexpr bool isIndexed(std::uint32_t format) { return format & img_index; }

// Converts a row; none for a pair that has no conversion.
class RowFunction {
 public:
  using Load = void (*)(const std::uint8_t* source, std::uint32_t* pixels, std::uint32_t count);
  using Store = void (*)(const std::uint32_t* pixels, std::uint8_t* target, std::uint32_t count);
  using Direct = void (*)(const std::uint8_t* source, std::uint8_t* target, std::uint32_t count);

  RowFunction() = default;
  explicit RowFunction(Direct direct) : direct_(direct) {}
  RowFunction(Load load, Store store, std::uint32_t sourceBytes, std::uint32_t targetBytes)
      : load_(load), store_(store), sourceBytes_(sourceBytes), targetBytes_(targetBytes) {}

  explicit operator bool() const { return direct_ || load_; }
  // The target may be the source's memory when its pixels are no larger.
  void operator()(const void* source, void* target, std::uint32_t count) const;

 private:
  Direct direct_ = nullptr;
  Load load_ = nullptr;
  Store store_ = nullptr;
  std::uint32_t sourceBytes_ = 0, targetBytes_ = 0;
};

RowFunction img_convert_find(std::uint32_t source, std::uint32_t target);
std::uint32_t img_convert_row(std::uint32_t sourceFormat, const void* source,
                              std::uint32_t targetFormat, void* target, std::uint32_t count);

void clearAlpha(std::uint32_t format, void* pixel);  // of 16 or 32 bits

// Makes pixels of indexes, by a table of target pixels, each at the start of a word. It has an
// entry for every index that the format can hold. The indexes may lie at the start of the target.
using Expander = void (*)(const std::uint8_t* source, std::uint8_t* target, std::uint32_t count,
                          const std::uint32_t* table);
Expander img_palette_expander(std::uint32_t indexFormat, std::uint32_t targetFormat);

struct img_converter {
  RowFunction row;
  Expander expander = nullptr;  // used instead, with the table
  std::uint32_t table[256] = {};
};

// Both images need a format, and an indexed source its own palette for other targets.
std::uint32_t img_converter_setup(const img_image& source, const img_image& target,
                                  img_converter& converter);
void img_converter_apply(const img_converter& converter, const void* source, void* target,
                         std::uint32_t count);

// Fills the expander's table; colours beyond it are cut off. img_unsupported without a conversion.
std::uint32_t fillTable(std::uint32_t entryFormat, const void* entries, std::uint32_t count,
                        std::uint32_t targetFormat, std::uint32_t (&table)[256]);

}  // namespace kmx::img
