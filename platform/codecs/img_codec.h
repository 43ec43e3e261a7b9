#pragma once

#include <cstddef>
#include <cstdint>

// What the image library and its codec modules agree on. A module is a shared library that exports
// img_codec_getfuncs.
extern "C" {

// Results; a codec may answer with others of its own.
constexpr uint32_t img_ok = 0;
constexpr uint32_t img_failed = 1;         // damaged data, or a stream that ends too soon
constexpr uint32_t img_no_conversion = 2;  // from the codec's format to the image's
constexpr uint32_t img_unknown_data = 3;   // no codec takes them
constexpr uint32_t img_unsupported = 5;    // a format, an angle; or no format was chosen
constexpr uint32_t img_no_memory = 6;
constexpr uint32_t img_no_module = 8;
constexpr uint32_t img_no_file = 9;
constexpr uint32_t img_invalid = 11;
constexpr uint32_t img_not_offered = 12;  // by the codec

// Formats of pixels: the bits per pixel and what follows.
constexpr uint32_t img_bits = 0x7F;
constexpr uint32_t img_little_endian = 0x100;  // words of 16 or 32 bits
constexpr uint32_t img_big_endian = 0x200;
constexpr uint32_t img_alpha = 0x400;
constexpr uint32_t img_index = 0x800;  // into a palette
constexpr uint32_t img_colour = 0x1000;
constexpr uint32_t img_other_order = 0x1000000;  // red first; 565 in 16 bits

constexpr uint32_t img_index8 = 0x808;
constexpr uint32_t img_grey8 = 0x8;
constexpr uint32_t img_bgr24 = 0x1018;  // names tell the order of the bytes
constexpr uint32_t img_rgb24 = 0x1001018;
constexpr uint32_t img_bgra32 = 0x1520;  // that of palettes, too
constexpr uint32_t img_rgba32 = 0x1001520;

// Flags of images.
constexpr uint32_t img_has_transparent = 0x1;
constexpr uint32_t img_has_format = 0x2;
constexpr uint32_t img_has_width = 0x4;
constexpr uint32_t img_has_height = 0x8;
constexpr uint32_t img_owns_pixels = 0x10;  // and what lies in the same block
constexpr uint32_t img_uses_rows = 0x20;
constexpr uint32_t img_owns_palette = 0x80;
constexpr uint32_t img_has_quality = 0x100;
constexpr uint32_t img_palette_has_alpha = 0x200;
constexpr uint32_t img_apply_transparent = 0x400;  // as alpha
constexpr uint32_t img_from_header = 0x800;
constexpr uint32_t img_bounds = 0x1000;        // for the codec to decode down to: width and height
constexpr uint32_t img_codec_flags = 0x1C000;  // their meaning is the codecs'

// The most pixels that a codec reads: what a file claims is checked before memory is taken for it.
constexpr uint32_t img_max_pixels = 1 << 26;

// Takes or gives pixels of one row, from column x on.
using img_row_fn = void (*)(void* user, uint32_t x, uint32_t y, uint32_t count, void* pixels);

struct img_image {
  void* pixels;     // the first row; with img_uses_rows an img_row_fn
  intptr_t stride;  // bytes from row to row; with img_uses_rows what the function is given
  uint32_t width;
  uint32_t height;
  uint32_t format;
  uint32_t paletteCount;
  uint32_t* palette;
  uint32_t flags;
  uint32_t transparent;  // an index; a colour in the image's format up to 16 bits, else in BGRA
  uint32_t quality;      // 1 to 100
};

// An open stream: its state, then the operations, which take the state first. Use the functions
// below.
using img_stream = void* const*;

// What a codec asks and tells while it decodes, in this order: negotiate a format, an answer equal
// to the count is none; palette and transparency; begin; then the rows go to the header's pixels or
// row function. Other answers than 0 end the work and are the codec's result.
struct img_callbacks {
  uint32_t (*negotiate)(void* ctx, img_image* header, const uint32_t* formats, uint32_t count);
  uint32_t (*begin)(void* ctx, img_image* header, uint32_t layout);
  void (*end)(void* ctx, img_image* header);  // the library's own, after failures
  uint32_t (*hook3)(void* ctx, void* first, void* second);
  uint32_t (*palette)(void* ctx, uint32_t format, const void* entries);  // header->paletteCount
  uint32_t (*transparency)(void* ctx, uint32_t index);                   // or a pixel
  void (*finish)(void* ctx, img_image* header);  // the library's own, after success
  uint32_t (*hook7)(void* ctx, void* first, void* second);
  void* ctx;
};

// The same while it encodes; begin says where the rows come from.
struct img_encode_callbacks {
  uint32_t (*negotiate)(void* ctx, img_image* header, const uint32_t* formats, uint32_t count);
  uint32_t (*begin)(void* ctx, img_image* header, uint32_t layout);
  void (*end)(void* ctx, img_image* header);
  uint32_t (*hook3)(void* ctx, void* first, void* second);
  uint32_t (*palette)(void* ctx, uint32_t format, void* entries);
  uint32_t (*transparency)(void* ctx, uint32_t* transparent);
  void (*finish)(void* ctx, img_image* header);
  void* ctx;
};

constexpr uint32_t img_any_order = 0, img_from_top = 2, img_from_bottom = 4;  // layouts

// Entries may be null. The state is one word of the codec's, 0 at first.
struct img_codec_funcs {
  uint32_t (*identify)(img_stream);  // 0 for data of its format; leaves the stream where it was
  uint32_t (*decode_begin)(img_stream, uintptr_t* state);
  uint32_t (*decode)(img_stream, const img_callbacks*, img_image* header, uintptr_t* state);
  uint32_t (*decode_end)(img_stream, uintptr_t* state);
  uint32_t (*encode_begin)(img_stream, uintptr_t* state);
  uint32_t (*encode)(img_stream, const img_encode_callbacks*, img_image* header, uintptr_t* state);
  uint32_t (*encode_end)(img_stream, uintptr_t* state);
  uint32_t (*query)(img_stream, void* buffer, uint32_t length);
  void* reserved;
};

// Fills the table, as far as the size allows, and answers 0.
using img_getfuncs = int (*)(img_codec_funcs* funcs, size_t size);
int img_codec_getfuncs(img_codec_funcs* funcs, size_t size);
}

// Of a stream that is read. Fewer bytes than asked for: the data end, or an error.
inline size_t img_read(img_stream stream, void* buffer, size_t count) {
  return reinterpret_cast<size_t (*)(void*, void*, size_t)>(stream[2])(stream[0], buffer, count);
}
inline int img_skip(img_stream stream, uint64_t count) {
  return reinterpret_cast<int (*)(void*, uint64_t)>(stream[3])(stream[0], count);
}
inline int img_unread(img_stream stream, const void* bytes, size_t count) {  // the last ones read
  return reinterpret_cast<int (*)(void*, const void*, size_t)>(stream[4])(stream[0], bytes, count);
}
inline int img_rewind(img_stream stream, uint64_t count) {
  return reinterpret_cast<int (*)(void*, uint64_t)>(stream[5])(stream[0], count);
}

// Of a stream that is written.
inline size_t img_write(img_stream stream, const void* bytes, size_t count) {
  return img_read(stream, const_cast<void*>(bytes), count);  // the same entry
}
inline int64_t img_seek(img_stream stream, int64_t offset, int whence) {
  return reinterpret_cast<int64_t (*)(void*, int64_t, int)>(stream[3])(stream[0], offset, whence);
}
inline size_t img_write_through(img_stream stream, const void* bytes, size_t count) {
  return reinterpret_cast<size_t (*)(void*, const void*, size_t)>(stream[4])(stream[0], bytes,
                                                                             count);
}

// Commands for either, with what the argument points to. Each answers 0, or -1 with errno set.
constexpr uint32_t img_buffer_size = 1;    // size_t, in and out
constexpr uint32_t img_source_length = 2;  // uint64_t, for a source that doesn't know its own
constexpr uint32_t img_borrow = 3;         // img_bytes, out: bytes that then count as read

struct img_bytes {
  const void* data;
  size_t count;
};
inline int img_control(img_stream stream, uint32_t command, void* argument) {
  return reinterpret_cast<int (*)(void*, uint32_t, void*)>(stream[1])(stream[0], command, argument);
}
