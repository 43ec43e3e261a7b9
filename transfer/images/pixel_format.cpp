/*
 * Converts rows of pixels between formats. Two direct formats meet in a common 32-bit pixel: load
 * unpacks the source and store packs the target, so a format needs only its own functions and not
 * one for each partner. Indexed pixels become colours another way, through a table of up to 256
 * ready target pixels that an Expander copies from. img_convert_find picks the functions for a
 * pair; img_converter_setup does so for two images, or fills the table, and img_converter_apply
 * then runs the result on a row.
 */
#include "transfer/images/pixel_format.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace kmx::img {
namespace {

using Byte = std::uint8_t;
using Count = std::uint32_t;

// On the way between two formats a pixel is a number: blue in the lowest byte, then green, red and
// alpha.
using Pixel = std::uint32_t;

constexpr Pixel pixel(Pixel red, Pixel green, Pixel blue, Pixel alpha = 0xFF) {
  return alpha << 24 | red << 16 | green << 8 | blue;
}
constexpr Pixel blue(Pixel p) { return p & 0xFF; }
constexpr Pixel green(Pixel p) { return p >> 8 & 0xFF; }
constexpr Pixel red(Pixel p) { return p >> 16 & 0xFF; }
constexpr Pixel alpha(Pixel p) { return p >> 24; }
// The weights add up to 256, so white gives 255 * 256 >> 8 = 255, and equal red, green and blue
// keep their value.
constexpr Byte grey(Pixel p) { return (77 * red(p) + 151 * green(p) + 28 * blue(p)) >> 8; }

// From 5 or 6 bits to 8; grey is made of the fields as they are.
template <bool toGrey>
constexpr Pixel widen5(Pixel c) {
  // The top bits fill the low ones, so 31 becomes 248 | 7 = 255 and 0 stays 0; for grey, 31 gives
  // only 248.
  return c << 3 | (toGrey ? 0 : c >> 2);
}
template <bool toGrey>
constexpr Pixel widen6(Pixel c) {
  return c << 2 | (toGrey ? 0 : c >> 4);
}

template <std::uint32_t format>
constexpr Count size = bitsPerPixel(format) / 8;

template <std::uint32_t format, bool toGrey>
void load(const Byte* source, Pixel* pixels, Count count) {
  constexpr bool isOther = format & img_other_order, isBig = format & img_big_endian;
  constexpr bool hasAlpha = format & img_alpha;
  for (Count i = 0; i < count; ++i) {
    const Byte* const s = source + i * size<format>;
    if constexpr (size<format> == 1) {
      pixels[i] = pixel(*s, *s, *s);
    } else if constexpr (size<format> == 2) {
      const Pixel word = s[isBig] | s[!isBig] << 8;
      const Pixel b = widen5<toGrey>(word & 31);
      if constexpr (isOther) {
        pixels[i] = pixel(widen5<toGrey>(word >> 11), widen6<toGrey>(word >> 5 & 63), b);
      } else {
        // One alpha bit becomes 0 or 0xFF; a format without alpha is opaque whatever its top bit
        // says.
        pixels[i] = pixel(widen5<toGrey>(word >> 10 & 31), widen5<toGrey>(word >> 5 & 31), b,
                          hasAlpha && !(word >> 15) ? 0 : 0xFF);
      }
    } else {
      // Big-endian reverses the whole four bytes, so alpha comes first and the byte otherwise at 0
      // lies at 3.
      const Byte first = s[isBig ? 3 : 0], third = s[isBig ? 1 : 2];
      pixels[i] = pixel(isOther ? first : third, s[isBig ? 2 : 1], isOther ? third : first,
                        hasAlpha ? s[isBig ? 0 : 3] : 0xFF);
    }
  }
}

template <std::uint32_t format>
void store(const Pixel* pixels, Byte* target, Count count) {
  constexpr bool isOther = format & img_other_order, isBig = format & img_big_endian;
  constexpr bool hasAlpha = format & img_alpha;
  for (Count i = 0; i < count; ++i) {
    const Pixel p = pixels[i];
    Byte* const t = target + i * size<format>;
    if constexpr (format == (img_alpha | 8)) {
      *t = alpha(p);
    } else if constexpr (size<format> == 1) {
      *t = grey(p);
    } else if constexpr (size<format> == 2) {
      // Keeps the top bits of each channel without rounding. In the 555 formats the top bit is set
      // for an alpha of 128 or more, and always when the format has no alpha.
      const Pixel word = isOther ? red(p) >> 3 << 11 | green(p) >> 2 << 5 | blue(p) >> 3
                                 : (hasAlpha ? alpha(p) >> 7 : 1) << 15 | red(p) >> 3 << 10 |
                                       green(p) >> 3 << 5 | blue(p) >> 3;
      t[isBig] = word;
      t[!isBig] = word >> 8;
    } else {
      t[isBig ? 3 : 0] = isOther ? red(p) : blue(p);
      t[isBig ? 2 : 1] = green(p);
      t[isBig ? 1 : 2] = isOther ? blue(p) : red(p);
      if constexpr (size<format> == 4) t[isBig ? 0 : 3] = hasAlpha ? alpha(p) : 0xFF;
    }
  }
}

struct Format {
  std::uint32_t word;
  RowFunction::Load load;
  // Leaves 5- and 6-bit fields unfilled; chosen when the target is grey.
  RowFunction::Load loadForGrey;
  RowFunction::Store store;
};

template <std::uint32_t... words>
constexpr std::array formats{Format{words, load<words, false>, load<words, true>, store<words>}...};

// Blue first and red first, 555 and 565, little-endian and big-endian, without and with alpha.
constexpr auto directFormats =
    formats<0x8, 0x1018, 0x1001018, 0x1110, 0x1210, 0x1510, 0x1610, 0x1001110, 0x1001210, 0x1120,
            0x1220, 0x1520, 0x1620, 0x1001120, 0x1001220, 0x1001520, 0x1001620>;

// Gives the address within directFormats, so equal format words give the same pointer, which
// img_convert_find relies on to see that no conversion is needed.
const Format* find(std::uint32_t word) {
  const auto found = std::find_if(std::begin(directFormats), std::end(directFormats),
                                  [&](const Format& format) { return format.word == word; });
  return found == std::end(directFormats) ? nullptr : &*found;
}

template <Count bytes>
void copy(const Byte* source, Byte* target, Count count) {
  if (source != target) std::memmove(target, source, std::size_t{bytes} * count);
}
constexpr RowFunction::Direct copies[] = {copy<1>, copy<2>, copy<3>, copy<4>};

// The first pixel lies in the highest bits. With 4 bits, the byte 0xA3 holds pixel 0 as 10, after
// a shift of 4, and pixel 1 as 3.
template <int bits>
Byte indexAt(const Byte* source, Count i) {
  constexpr int perByte = 8 / bits;
  return source[i / perByte] >> (perByte - 1 - i % perByte) * bits & ((1 << bits) - 1);
}

// Goes from the last pixel to the first, as source and target may start at the same place. Pixel 3
// of 4 bits is read from byte 1 and written to byte 3, whose own indexes, 6 and 7, are done by
// then.
template <int bits>
void widenIndexes(const Byte* source, Byte* target, Count count) {
  while (count--) target[count] = indexAt<bits>(source, count);
}

template <int bits, int bytes>
void expand(const Byte* source, Byte* target, Count count, const std::uint32_t* table) {
  while (count--) {
    std::memcpy(target + std::size_t{count} * bytes, &table[indexAt<bits>(source, count)], bytes);
  }
}

template <int bits>
constexpr Expander expanders[] = {expand<bits, 1>, expand<bits, 2>, expand<bits, 3>,
                                  expand<bits, 4>};

}  // namespace

void RowFunction::operator()(const void* from, void* to, Count count) const {
  const Byte* source = static_cast<const Byte*>(from);
  Byte* target = static_cast<Byte*>(to);
  if (direct_) return direct_(source, target, count);
  Pixel pixels[256];
  // Each part is loaded whole before it is stored, so a target no wider per pixel can lie on the
  // source: it never overtakes what is still to be loaded. 600 pixels go as 256, 256 and 88.
  while (count) {
    const Count part = std::min<Count>(count, std::size(pixels));
    load_(source, pixels, part);
    store_(pixels, target, part);
    source += part * sourceBytes_;
    target += part * targetBytes_;
    count -= part;
  }
}

RowFunction img_convert_find(std::uint32_t source, std::uint32_t target) {
  if (target == img_index8) {
    return RowFunction(source == (img_index | 1)   ? widenIndexes<1>
                       : source == (img_index | 4) ? widenIndexes<4>
                       : source == img_index8      ? copy<1>
                                                   : nullptr);
  }
  const Format* const from = find(source);
  if (!from) return {};
  if (target == (img_alpha | 8)) {
    return source & img_alpha
               ? RowFunction(from->load, store<img_alpha | 8>, bitsPerPixel(source) / 8, 1)
               : RowFunction();
  }
  const Format* const to = find(target);
  if (!to) return {};
  // The same format needs no pixels in between, and a copy keeps bits that store would set anew,
  // such as the fourth byte of a format without alpha.
  if (from == to) return RowFunction(copies[bitsPerPixel(source) / 8 - 1]);
  // White in 565 thus gives grey 250, made from 248, 252 and 248, and not 255.
  return RowFunction(target == img_grey8 ? from->loadForGrey : from->load, to->store,
                     bitsPerPixel(source) / 8, bitsPerPixel(target) / 8);
}

std::uint32_t img_convert_row(std::uint32_t sourceFormat, const void* source,
                              std::uint32_t targetFormat, void* target, Count count) {
  const RowFunction row = img_convert_find(sourceFormat, targetFormat);
  if (!row) return img_unsupported;
  row(source, target, count);
  return img_ok;
}

// Clears the top bit of a 16-bit pixel, which lies in its high byte, or the whole alpha byte of a
// 32-bit one; the colours stay. In 565 that bit belongs to red, so such a format mustn't come
// here.
void clearAlpha(std::uint32_t format, void* pixel) {
  Byte* const bytes = static_cast<Byte*>(pixel);
  const bool isBig = format & img_big_endian;
  if (bitsPerPixel(format) == 16) {
    bytes[!isBig] &= 0x7F;
  } else {
    bytes[isBig ? 0 : 3] = 0;
  }
}

Expander img_palette_expander(std::uint32_t indexFormat, std::uint32_t targetFormat) {
  const Count bits = bitsPerPixel(targetFormat);
  // Other sizes have no entry in expanders, which goes from 1 to 4 bytes.
  if (isIndexed(targetFormat) || bits < 8 || bits > 32 || bits % 8) return nullptr;
  switch (indexFormat) {
    case img_index | 1:
      return expanders<1>[bits / 8 - 1];
    case img_index | 4:
      return expanders<4>[bits / 8 - 1];
    case img_index8:
      return expanders<8>[bits / 8 - 1];
    default:
      return nullptr;
  }
}

std::uint32_t fillTable(std::uint32_t entryFormat, const void* entries, Count count,
                        std::uint32_t targetFormat, std::uint32_t (&table)[256]) {
  const RowFunction convert = img_convert_find(entryFormat, targetFormat);
  if (!convert) return img_unsupported;
  const Count entrySize = bitsPerPixel(entryFormat) / 8;
  count = std::min<Count>(count, std::size(table));
  // One at a time, since a row would pack the pixels by their size: two of 16 bits would share a
  // word, while the expander expects each at the start of its own.
  for (Count i = 0; i < count; ++i) {
    convert(static_cast<const Byte*>(entries) + i * entrySize, &table[i], 1);
  }
  return img_ok;
}

std::uint32_t img_converter_setup(const img_image& source, const img_image& target,
                                  img_converter& converter) {
  if (!(source.flags & target.flags & img_has_format)) return img_invalid;
  // Entries beyond the palette stay 0, and no expander from earlier use is left for
  // img_converter_apply to prefer.
  converter = {};
  if (isIndexed(source.format) && !isIndexed(target.format)) {
    if (!(source.flags & img_owns_palette)) return img_invalid;
    converter.expander = img_palette_expander(source.format, target.format);
    if (!converter.expander) return img_unsupported;
    return fillTable(img_bgra32, source.palette, source.paletteCount, target.format,
                     converter.table);
  }
  converter.row = img_convert_find(source.format, target.format);
  return converter.row ? img_ok : img_unsupported;
}

void img_converter_apply(const img_converter& converter, const void* source, void* target,
                         Count count) {
  // Needs a setup that answered img_ok; an empty row function would call through null.
  if (converter.expander) {
    converter.expander(static_cast<const Byte*>(source), static_cast<Byte*>(target), count,
                       converter.table);
  } else {
    converter.row(source, target, count);
  }
}

}  // namespace kmx::img
