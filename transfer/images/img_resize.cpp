/*
 * Scales an image to another size and, if asked, into another format. Each axis has an
 * img_resample_plan: halvings that average pairs, then a Walk over what is left. img_resize drives
 * the vertical walk and gets its rows from ScaledRows, which averages source rows, scales them to
 * the target's width and keeps the last two. It then blends neighbours, converts the row and
 * writes it. The arithmetic is done in one of the workingFormats, so the source is read in that
 * format and converted at the end.
 */
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

#include "transfer/images/rows.h"

namespace kmx::img {
namespace {

using Byte = std::uint8_t;

// One flag for all calls, read once per target row. img_resize clears it at the start, so a value
// stored earlier has no effect.
std::atomic<std::uint32_t> abortFlag;

// How many pixels, or rows, become fewer or more. Pairs are averaged until less than a factor of
// two remains; then a walk takes the pixel that it stands on, or the mean of that and the next one.
struct img_resample_plan {
  // ratio is source / target in 16.16 fixed point, so 0x20000 is two. 1000 to 100 starts at ten
  // and halves three times, to size 125 and ratio 1.25; whole is then 1, fraction 25 and threshold
  // 50. Neither argument may be 0, as both can become divisors. Halving doesn't take size below
  // target.
  img_resample_plan(std::uint32_t source, std::uint32_t target) : size(source), target(target) {
    for (std::uint64_t ratio = (std::uint64_t{source} << 16) / target; ratio > 0x20000;
         ratio /= 2) {
      size /= 2;
      ++halvings;
    }
    whole = size / target;
    fraction = size % target;
    threshold = target / 2;
    if (size < target) {  // at least one is read
      // From 2 to 8 this is 8 / 4 + 1 = 3: the walk makes A, A, mean, mean, B, and three more B
      // follow. From 1 to 2 the formula gives 2, which the limit cuts to 1.
      repeated = std::min(target / (std::uint64_t{2} * size) + 1, std::uint64_t{target} - 1);
    }
  }

  std::uint32_t size;  // after the halvings
  std::uint32_t target;
  std::uint32_t halvings = 0;
  std::uint32_t whole, fraction, threshold;
  std::uint32_t repeated = 0;  // at the end of the walk, like the last one read
};

// The walk. One that enlarges goes from the last pixel to the first.
class Walk {
 public:
  // Keeps a reference, so the plan must outlive the walk.
  explicit Walk(const img_resample_plan& plan) : plan_(plan) {}

  std::uint32_t position() const { return position_; }
  // The last pixel has no next one to read, so it is taken alone.
  bool isBetween() const { return sum_ >= plan_.threshold && position_ + 1 < plan_.size; }
  // After n steps position_ is n * size / target, rounded down, and sum_ the remainder. Remainder
  // and fraction are both below target, so one subtraction is enough, but together they can exceed
  // 32 bits.
  void advance() {
    position_ += plan_.whole;
    sum_ += plan_.fraction;
    if (sum_ >= plan_.target) {
      sum_ -= plan_.target;
      ++position_;
    }
  }

 private:
  const img_resample_plan& plan_;
  std::uint32_t position_ = 0;
  std::uint64_t sum_ = 0;
};

struct ByteMean {
  using Element = Byte;
  // The sum is an int, so 255 + 255 fits; the mean is rounded down.
  static Byte of(Byte a, Byte b) { return (a + b) >> 1; }
};

// The mask drops the lowest bit of each field, which would fall into the next one.
template <std::uint16_t mask, std::endian order>
struct WordMean {
  using Element = std::uint16_t;
  static std::uint16_t swapped(std::uint16_t word) {
    return order == std::endian::native ? word : word << 8 | word >> 8;
  }
  static std::uint16_t of(std::uint16_t a, std::uint16_t b) {
    a = swapped(a);
    b = swapped(b);
    // The common bits plus half of the differing ones. For 0x001F and 0x0001 with mask 0x7BDE that
    // is 1 + (0x1E >> 1) = 0x10, the mean of 31 and 1. This mask leaves out bit 15 too, so it
    // stays set only when both pixels have it.
    return swapped((a & b) + (((a ^ b) & mask) >> 1));
  }
};

// The work on rows of one format, whose pixels are some elements each.
template <class Mean, int elements>
struct Kernel {
  using Element = typename Mean::Element;

  // out may be one of the inputs, as in ScaledRows::averaged: an element is read before its place
  // is written.
  static void average(const Byte* a, const Byte* b, Byte* out, std::uint32_t count) {
    const auto *first = reinterpret_cast<const Element*>(a),
               *second = reinterpret_cast<const Element*>(b);
    auto* const to = reinterpret_cast<Element*>(out);
    for (std::size_t i = 0; i < std::size_t{count} * elements; ++i) {
      to[i] = Mean::of(first[i], second[i]);
    }
  }

  // Works in place, which the second halving in resample needs: pixel i comes from pixels 2i and
  // 2i + 1, which are not overwritten yet.
  static void halve(const Element* from, Element* to, std::uint32_t count) {
    for (std::size_t i = 0; i < count; ++i) {
      for (int e = 0; e < elements; ++e) {
        to[i * elements + e] =
            Mean::of(from[2 * i * elements + e], from[(2 * i + 1) * elements + e]);
      }
    }
  }

  // The target has room for the wider of both rows.
  static void resample(const img_resample_plan& plan, std::uint32_t width, const Byte* source,
                       Byte* target) {
    const auto* from = reinterpret_cast<const Element*>(source);
    auto* to = reinterpret_cast<Element*>(target);
    for (std::uint32_t i = 0; i < plan.halvings; ++i) {
      width /= 2;
      halve(from, to, width);
      from = to;
    }
    std::ptrdiff_t step = elements;
    // Enlarging starts at the right end with a negative step, so the repeated pixels land on the
    // left: A, B to 8 gives A, A, A, A, mean, mean, B, B.
    if (plan.size < plan.target) {
      from += (plan.size - std::size_t{1}) * elements;
      to += (plan.target - std::size_t{1}) * elements;
      step = -step;
    }
    const Element* last = from;
    Walk walk(plan);
    // After a halving, from and to are the same row. The walk then stands at or beyond the pixel
    // being written, so it doesn't read its own output.
    for (std::uint32_t i = plan.repeated; i < plan.target; ++i, to += step, walk.advance()) {
      const Element* const at = from + std::ptrdiff_t(walk.position()) * step;
      last = walk.isBetween() ? at + step : at;
      for (int e = 0; e < elements; ++e) to[e] = Mean::of(at[e], last[e]);
    }
    for (std::uint32_t i = 0; i < plan.repeated; ++i, to += step) std::copy_n(last, elements, to);
  }
};

struct WorkingFormat {
  std::uint32_t word;
  void (*average)(const Byte* a, const Byte* b, Byte* out, std::uint32_t count);
  void (*resample)(const img_resample_plan&, std::uint32_t width, const Byte* source, Byte* target);
};

template <class Mean, int elements>
constexpr WorkingFormat working(std::uint32_t word) {
  return {word, Kernel<Mean, elements>::average, Kernel<Mean, elements>::resample};
}

using Little555 = WordMean<0x7BDE, std::endian::little>;
using Big555 = WordMean<0x7BDE, std::endian::big>;
// A format that isn't here can't be scaled. Where channels are bytes, their order makes no
// difference to a mean and the kernel needs just their number; 16-bit pixels need a mask and a
// byte order.
constexpr WorkingFormat workingFormats[] = {
    working<ByteMean, 1>(0x8),
    working<ByteMean, 3>(0x1018),
    working<ByteMean, 3>(0x1001018),
    working<Little555, 1>(0x1510),
    working<Big555, 1>(0x1610),
    working<Little555, 1>(0x1110),
    working<Big555, 1>(0x1210),
    working<WordMean<0xF7DF, std::endian::little>, 1>(0x1001110),
    working<WordMean<0xF7DF, std::endian::big>, 1>(0x1001210),
    working<ByteMean, 4>(0x1520),
    working<ByteMean, 4>(0x1620),
    working<ByteMean, 4>(0x1001520),
    working<ByteMean, 4>(0x1120),
    working<ByteMean, 4>(0x1220),
};

// Bit 15 or the byte that has no meaning.
void setFiller(std::uint32_t format, Byte* row, std::uint32_t count) {
  // Big-endian pixels have their high byte first, so the filler is in byte 0 there, and otherwise
  // in byte 1 of two or 3 of four.
  const bool isBig = format & img_big_endian;
  if (format == 0x1110 || format == 0x1210) {
    for (std::uint32_t i = 0; i < count; ++i) row[2 * i + !isBig] |= 0x80;
  } else if (format == 0x1120 || format == 0x1220) {
    for (std::uint32_t i = 0; i < count; ++i) row[std::size_t{4} * i + (isBig ? 0 : 3)] = 0xFF;
  }
}

std::uint32_t workingWord(std::uint32_t source, std::uint32_t target) {
  const auto sourceBits = bitsPerPixel(source), targetBits = bitsPerPixel(target);
  // The deeper format wins, so that precision isn't given up before the means are taken.
  if (sourceBits != targetBits) return sourceBits > targetBits ? source : target;
  const bool addsAlpha = sourceBits == 16 && target & img_alpha && !(source & img_alpha);
  return addsAlpha ? source : target;
}

// The source's rows, averaged by the vertical halvings and scaled to the target's width.
class ScaledRows {
 public:
  ScaledRows(const WorkingFormat& format, std::uint32_t width, std::uint32_t targetWidth,
             std::uint32_t halvings)
      : format_(format), width_(width), plan_(width, targetWidth), halvings_(halvings) {}

  std::uint32_t open(const img_image& source) {
    if (const auto result = source_.open(source, format_.word)) return result;
    // A row is held at the source's width first and at the target's later, so it needs room for
    // the wider.
    rowSize_ = strideOf(format_.word, std::max(width_, plan_.target));
    // Two finished rows, the averaged one, and a second operand for each halving.
    buffers_ = allocateBytes(rowSize_ * (halvings_ + 3));
    return buffers_ ? img_ok : img_no_memory;
  }

  // Valid until the one after the next is asked for.
  const Byte* row(std::uint32_t y) {
    // Even and odd rows have a buffer each, so y and y + 1 can be blended, and a walk that stays
    // on a row gets it again without new work.
    Byte* const kept = buffer(y % 2);
    if (rows_[y % 2] != y) {
      format_.resample(plan_, width_, averaged(halvings_, y, buffer(2)), kept);
      setFiller(format_.word, kept, plan_.target);
      rows_[y % 2] = y;
    }
    return kept;
  }

 private:
  Byte* buffer(std::uint32_t i) { return buffers_.get() + i * rowSize_; }

  // With two halvings, row 1 is the mean of source rows 4 to 7. Each level puts its second operand
  // in a buffer of its own, since out still holds the first one and deeper calls use the lower
  // buffers.
  const Byte* averaged(std::uint32_t halvings, std::uint32_t y, Byte* out) {
    if (!halvings) return source_.row(y, out);
    const Byte* const first = averaged(halvings - 1, 2 * y, out);
    format_.average(first, averaged(halvings - 1, 2 * y + 1, buffer(2 + halvings)), out, width_);
    return out;
  }

  const WorkingFormat& format_;
  const std::uint32_t width_;
  const img_resample_plan plan_;
  const std::uint32_t halvings_;
  RowSource source_;
  std::uint64_t rowSize_ = 0;
  Bytes buffers_;
  // No 32-bit y equals these, so the first request for a row computes it.
  std::uint64_t rows_[2] = {~0ull, ~0ull};
};

// A side that follows from the other one.
std::uint32_t proportional(std::uint64_t other, std::uint32_t side, std::uint32_t sourceOther) {
  // Two 32-bit sides can't overflow 64 bits. A source of 1000 x 1 scaled to width 10 would get
  // height 0, which the clamp raises to 1.
  return std::clamp<std::uint64_t>(other * side / sourceOther, 1, UINT32_MAX);
}

}  // namespace

void img_resize_abort(std::uint32_t value) { abortFlag = value; }

std::uint32_t img_resize(const img_image& source, img_image& target) {
  abortFlag = 0;
  const bool hasWidth = target.flags & img_has_width, hasHeight = target.flags & img_has_height;
  if ((source.flags & isSized) != isSized || !source.width || !source.height ||
      (hasWidth && !target.width) || (hasHeight && !target.height)) {
    return img_invalid;
  }
  if (!(target.flags & img_has_format)) target.format = source.format;
  // A mean of palette indexes isn't a mean of colours. As the format is settled first, an indexed
  // source is refused too when the target names no format.
  if (isIndexed(target.format)) return img_unsupported;
  if (!hasWidth) {
    target.width =
        hasHeight ? proportional(target.height, source.width, source.height) : source.width;
  }
  if (!hasHeight) {
    target.height =
        hasWidth ? proportional(target.width, source.height, source.width) : source.height;
  }
  target.flags |= isSized;
  if (target.width == source.width && target.height == source.height) {
    return img_copy(source, target);
  }

  const auto word = workingWord(source.format, target.format);
  const auto* const format =
      std::find_if(std::begin(workingFormats), std::end(workingFormats),
                   [&](const auto& working) { return working.word == word; });
  const RowFunction convert = img_convert_find(word, target.format);
  if (format == std::end(workingFormats) || !convert) return img_unsupported;

  const img_resample_plan plan(source.height, target.height);
  ScaledRows rows(*format, source.width, target.width, plan.halvings);
  if (const auto result = rows.open(source)) return result;
  // The buffer takes the blended row in the working format and then the converted one, so the
  // larger size counts.
  const std::uint64_t rowSize =
      std::max(strideOf(word, target.width), strideOf(target.format, target.width));
  const Bytes buffer = allocateBytes(rowSize);
  std::uint32_t allocated;
  if (!buffer || img_image_alloc(target, allocated)) return img_no_memory;

  // A target that grows in the source's own memory is filled from its end.
  const bool fromLast =
      source.flags & target.flags & img_owns_pixels &&
      std::uint64_t(target.stride) * target.height > std::uint64_t(source.stride) * source.height;
  // Mirrors source and target rows alike while the walk stays the same: from 2 rows to 8, the
  // first step reads row 1 and writes row 7.
  const auto place = [&](std::uint32_t y, std::uint32_t count) {
    return fromLast ? count - 1 - y : y;
  };
  Walk walk(plan);
  for (std::uint32_t y = 0; y < target.height; ++y) {
    // The last plan.repeated rows skip this and write the buffer again as it stands.
    if (y < target.height - plan.repeated) {
      const Byte* row = rows.row(place(walk.position(), plan.size));
      if (walk.isBetween()) {
        format->average(row, rows.row(place(walk.position() + 1, plan.size)), buffer.get(),
                        target.width);
        setFiller(word, buffer.get(), target.width);
        row = buffer.get();
      }
      convert(row, buffer.get(), target.width);
      walk.advance();
    }
    // To the caller an abort looks like a lack of memory.
    if (abortFlag) return img_no_memory;
    writeRow(target, 0, place(y, target.height), target.width, buffer.get());
  }
  return img_ok;
}

}  // namespace kmx::img
