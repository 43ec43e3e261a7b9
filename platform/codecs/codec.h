#pragma once

#include <cstring>
#include <memory>
#include <new>

#include "platform/codecs/img_codec.h"

// What the modules share. libjpeg and libpng leave their calls by longjmp after errors, so a
// decoder keeps what needs a destructor in its members, never on the stack.
namespace codecs {

using Bytes = std::unique_ptr<uint8_t[]>;
inline Bytes allocate(uint64_t size) {
  return Bytes(size > SIZE_MAX ? nullptr : new (std::nothrow) uint8_t[size]);
}

// Whether the data begin as the condition wants; they stay unread.
template <size_t length, class Condition>
uint32_t identify(img_stream stream, Condition condition) {
  uint8_t start[length];
  const size_t got = img_read(stream, start, length);
  if (img_unread(stream, start, got)) return img_failed;
  return got == length && condition(start) ? img_ok : img_unknown_data;
}

// Tells the size and agrees on one of the formats. Only then, since some callers want no more than
// the size, a picture without pixels or with too many is refused.
template <size_t count>
uint32_t agree(const img_callbacks& to, img_image& header, uint64_t width, uint64_t height,
               const uint32_t (&formats)[count]) {
  if (!width || !height || width > INT32_MAX || height > INT32_MAX) return img_failed;
  header.width = width;
  header.height = height;
  header.flags = (header.flags & ~img_bounds) | img_has_width | img_has_height;
  const uint32_t chosen = to.negotiate(to.ctx, &header, formats, count);
  if (chosen >= count) return img_unsupported;
  if (width * height > img_max_pixels) return img_no_memory;
  header.format = formats[chosen];
  header.flags |= img_has_format;
  return img_ok;
}

// Hands a row of the header's format over.
inline void deliver(const img_image& header, uint32_t y, void* pixels) {
  reinterpret_cast<img_row_fn>(header.pixels)(reinterpret_cast<void*>(header.stride), 0, y,
                                              header.width, pixels);
}

// Where a row is to be made: in the picture, when that is in memory, or else in the buffer.
inline uint8_t* placeOf(const img_image& header, uint32_t y, const Bytes& buffer) {
  return header.flags & img_uses_rows
             ? buffer.get()
             : static_cast<uint8_t*>(header.pixels) + static_cast<intptr_t>(y) * header.stride;
}
inline void finishRow(const img_image& header, uint32_t y, uint8_t* pixels) {
  if (header.flags & img_uses_rows) deliver(header, y, pixels);
}
// For a row that was made elsewhere.
inline void put(const img_image& header, uint32_t y, uint8_t* row) {
  if (header.flags & img_uses_rows) return deliver(header, y, row);
  std::memcpy(static_cast<uint8_t*>(header.pixels) + static_cast<intptr_t>(y) * header.stride, row,
              uint64_t{header.width} * (header.format & img_bits) / 8);
}

// What can be called with the stream, the callbacks and the header, as a codec's three entries: the
// object is the state.
template <class Work>
uint32_t create(img_stream, uintptr_t* state) {
  *state = reinterpret_cast<uintptr_t>(new (std::nothrow) Work);
  return *state ? img_ok : img_no_memory;
}
template <class Work, class Callbacks>
uint32_t run(img_stream stream, const Callbacks* callbacks, img_image* header, uintptr_t* state) {
  return (*reinterpret_cast<Work*>(*state))(stream, *callbacks, *header);
}
template <class Work>
uint32_t destroy(img_stream, uintptr_t* state) {
  delete reinterpret_cast<Work*>(*state);
  return img_ok;
}

template <class Decoder>
img_codec_funcs decoder(uint32_t (*identify)(img_stream)) {
  img_codec_funcs funcs{};
  funcs.identify = identify;
  funcs.decode_begin = create<Decoder>;
  funcs.decode = run<Decoder, img_callbacks>;
  funcs.decode_end = destroy<Decoder>;
  return funcs;
}

inline int give(const img_codec_funcs& funcs, img_codec_funcs* table, size_t size) {
  std::memcpy(table, &funcs, size < sizeof funcs ? size : sizeof funcs);
  return 0;
}

}  // namespace codecs
