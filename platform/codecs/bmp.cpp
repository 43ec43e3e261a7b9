#include <algorithm>
#include <array>
#include <bit>

#include "platform/codecs/codec.h"

namespace {

uint32_t word(const uint8_t* bytes) { return bytes[0] | bytes[1] << 8; }
uint32_t longWord(const uint8_t* bytes) { return word(bytes) | word(bytes + 2) << 16; }

struct Compression {
  enum type : uint32_t { None = 0, Runs8 = 1, Runs4 = 2, Masks = 3, AlphaMasks = 6 };
};

constexpr uint32_t fileHeaderSize = 14, coreHeaderSize = 12;

bool isHeaderSize(uint32_t size) {
  constexpr uint32_t sizes[] = {coreHeaderSize, 40, 52, 56, 108, 124};
  return std::count(std::begin(sizes), std::end(sizes), size);
}

// One colour's bits in a pixel, brought to 8.
struct Channel {
  Channel() = default;
  explicit Channel(uint32_t mask)
      : mask(mask), shift(std::countr_zero(mask)), most(mask ? mask >> shift : 1) {}
  uint8_t of(uint32_t pixel) const {
    const uint32_t bits = (pixel & mask) >> (shift & 31);
    return most == 255 ? bits : (uint64_t{bits} * 255 + most / 2) / most;
  }

  uint32_t mask = 0;
  int shift = 0;
  uint32_t most = 1;
};

class Decoder {
 public:
  uint32_t operator()(img_stream stream, const img_callbacks& to, img_image& header) {
    stream_ = stream;
    if (!readHeader()) return img_failed;
    if (!isSupported()) return img_unsupported;
    const bool isIndexed = bits_ <= 8;
    const auto result = codecs::agree(to, header, width_, height_,
                                      {isIndexed           ? img_index8
                                       : channels_[3].mask ? img_bgra32
                                                           : img_bgr24});
    if (result) return result;
    if (isIndexed) {
      header.paletteCount = colours_;
      if (const auto given = to.palette(to.ctx, img_bgra32, palette_)) return given;
    }
    const auto layout = isFromTop_ ? img_from_top : img_from_bottom;
    if (const auto begun = to.begin(to.ctx, &header, layout)) return begun;
    if (img_skip(stream, toPixels_)) return img_failed;

    packedSize_ = (uint64_t{width_} * bits_ + 31) / 32 * 4;
    packed_ = codecs::allocate(packedSize_);
    row_ = codecs::allocate(uint64_t{4} * width_);
    if (!packed_ || !row_) return img_no_memory;
    return compression_ == Compression::Runs8 || compression_ == Compression::Runs4
               ? readRuns(header)
               : readRows(header);
  }

 private:
  bool readHeader();
  bool readPalette(uint32_t count, uint32_t entrySize);
  bool isSupported() const;
  uint32_t readRows(const img_image& header);
  uint32_t readRuns(const img_image& header);
  void put(const img_image& header, uint32_t line);

  template <size_t size>
  bool read(uint8_t (&bytes)[size]) {
    return img_read(stream_, bytes, size) == size;
  }

  img_stream stream_ = nullptr;
  uint32_t width_ = 0, height_ = 0, bits_ = 0, compression_ = Compression::None;
  bool isFromTop_ = false;
  Channel channels_[4];  // blue, green, red, alpha
  uint32_t colours_ = 0;
  uint8_t palette_[256][4]{};  // BGRA
  uint32_t toPixels_ = 0;      // bytes between what was read and the pixels
  uint64_t packedSize_ = 0;
  codecs::Bytes packed_, row_;
};

bool Decoder::readHeader() {
  uint8_t file[fileHeaderSize], size[4], rest[120]{};
  if (!read(file) || !read(size)) return false;
  const uint32_t headerSize = longWord(size);
  if (!isHeaderSize(headerSize) || img_read(stream_, rest, headerSize - 4) != headerSize - 4) {
    return false;
  }
  uint32_t position = fileHeaderSize + headerSize, colours = 0;
  if (headerSize == coreHeaderSize) {
    width_ = word(rest);
    height_ = word(rest + 2);
    bits_ = word(rest + 6);
  } else {
    width_ = longWord(rest);
    height_ = longWord(rest + 4);
    isFromTop_ = height_ >> 31;
    if (isFromTop_) height_ = -height_;
    bits_ = word(rest + 10);
    compression_ = longWord(rest + 12);
    colours = longWord(rest + 28);
  }

  std::array<uint32_t, 4> masks{0xFF0000, 0xFF00, 0xFF, 0};  // red first
  if (bits_ == 16) masks = {0x7C00, 0x3E0, 0x1F, 0};
  if (compression_ == Compression::Masks || compression_ == Compression::AlphaMasks) {
    // They follow the smallest header, and are part of the others.
    const uint32_t count = compression_ == Compression::AlphaMasks || headerSize >= 56 ? 4 : 3;
    if (headerSize == 40) {
      if (img_read(stream_, rest + 36, 4 * count) != 4 * count) return false;
      position += 4 * count;
    }
    for (uint32_t i = 0; i < count; ++i) masks[i] = longWord(rest + 36 + 4 * i);
  }
  for (int i = 0; i < 4; ++i) channels_[i == 3 ? 3 : 2 - i] = Channel(masks[i]);

  const uint32_t start = longWord(file + 10);
  if (bits_ <= 8) {
    const uint32_t entrySize = headerSize == coreHeaderSize ? 3 : 4;
    const uint32_t most = 1u << bits_;
    const uint32_t room = start > position ? (start - position) / entrySize : most;
    colours_ = std::min({colours ? colours : most, most, room});
    for (uint32_t i = 0; i < colours_; ++i) {
      if (img_read(stream_, palette_[i], entrySize) != entrySize) return false;
      palette_[i][3] = 0xFF;
    }
    position += colours_ * entrySize;
  }
  toPixels_ = start > position ? start - position : 0;
  return true;
}

bool Decoder::isSupported() const {
  switch (compression_) {
    case Compression::None:
      return bits_ == 1 || bits_ == 4 || bits_ == 8 || bits_ == 16 || bits_ == 24 || bits_ == 32;
    case Compression::Runs8:
      return bits_ == 8 && !isFromTop_;
    case Compression::Runs4:
      return bits_ == 4 && !isFromTop_;
    case Compression::Masks:
    case Compression::AlphaMasks:
      return bits_ == 16 || bits_ == 32;
    default:
      return false;  // JPEG and PNG for printers
  }
}

void Decoder::put(const img_image& header, uint32_t line) {
  codecs::put(header, isFromTop_ ? line : height_ - 1 - line, row_.get());
}

uint32_t Decoder::readRows(const img_image& header) {
  const uint32_t bytes = (header.format & img_bits) / 8;
  for (uint32_t line = 0; line < height_; ++line) {
    if (img_read(stream_, packed_.get(), packedSize_) != packedSize_) return img_failed;
    const uint8_t* const packed = packed_.get();
    uint8_t* out = row_.get();
    if (bits_ == 8 || bits_ == 24) {
      std::memcpy(out, packed, uint64_t{width_} * bytes);
    } else if (bits_ < 8) {
      const uint32_t perByte = 8 / bits_;
      for (uint32_t x = 0; x < width_; ++x) {
        out[x] = packed[x / perByte] >> (perByte - 1 - x % perByte) * bits_ & ((1 << bits_) - 1);
      }
    } else {
      for (uint32_t x = 0; x < width_; ++x, out += bytes) {
        const uint32_t pixel = bits_ == 16 ? word(packed + 2 * x) : longWord(packed + 4 * x);
        for (uint32_t i = 0; i < bytes; ++i) out[i] = channels_[i].of(pixel);
      }
    }
    put(header, line);
  }
  return img_ok;
}

// Pairs of a count and what to repeat; a count of 0 begins a command, or pixels as they are.
uint32_t Decoder::readRuns(const img_image& header) {
  const bool isHalf = bits_ == 4;
  uint32_t x = 0, line = 0;
  std::memset(row_.get(), 0, width_);
  const auto set = [&](uint8_t pair, uint32_t i) {
    if (x < width_) row_[x++] = !isHalf ? pair : i % 2 ? pair & 15 : pair >> 4;
  };
  const auto endLine = [&] {
    put(header, line++);
    std::memset(row_.get(), 0, width_);
  };
  while (line < height_) {
    uint8_t pair[2];
    if (!read(pair)) return img_failed;
    const auto [count, value] = pair;
    if (count) {
      for (uint32_t i = 0; i < count; ++i) set(value, i);
    } else if (value == 0) {
      endLine();
      x = 0;
    } else if (value == 1) {
      while (line < height_) endLine();
    } else if (value == 2) {
      uint8_t move[2];
      if (!read(move)) return img_failed;
      x = std::min<uint32_t>(x + move[0], width_);
      for (uint32_t i = 0; i < move[1] && line < height_; ++i) endLine();
    } else {
      uint8_t pixels[256];
      const uint32_t size = isHalf ? (value + 1) / 2 : value, padded = (size + 1) / 2 * 2;
      if (img_read(stream_, pixels, padded) != padded) return img_failed;
      for (uint32_t i = 0; i < value; ++i) set(pixels[isHalf ? i / 2 : i], i);
    }
  }
  return img_ok;
}

uint32_t identify(img_stream stream) {
  return codecs::identify<fileHeaderSize + 4>(stream, [](const uint8_t* start) {
    return start[0] == 'B' && start[1] == 'M' && isHeaderSize(longWord(start + fileHeaderSize));
  });
}

}  // namespace

int img_codec_getfuncs(img_codec_funcs* table, size_t size) {
  return codecs::give(codecs::decoder<Decoder>(identify), table, size);
}
