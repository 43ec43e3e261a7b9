/*
 * Decodes a picture into an image the caller describes, bridging the gap when the codec delivers
 * another format or size than that image takes. One Decoding lives for one picture; its address
 * goes to the codec as ctx, and the callbacks lead back into it. Negotiation settles size and
 * format, then begin decides whether the codec writes straight into the image's memory or hands
 * its pixels to row for clipping and conversion. Palette and transparency may come before begin,
 * which then applies them, or after it, when they are applied at once.
 */
#include <fcntl.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "runtime/os/file.h"
#include "transfer/images/format_choice.h"
#include "transfer/images/img_lib.h"
#include "transfer/images/img_stream.h"
#include "transfer/images/rows.h"

namespace kmx::img {
namespace {

// Stands between a codec, which speaks a format of its own, and the caller's image.
class Decoding {
 public:
  Decoding(const img_decode_hooks& hooks, img_image& image)
      : hooks_(hooks), image_(image), header_(image) {}
  // The callbacks and header_.stride carry this object's address, so a copy would leave the codec
  // talking to the old one.
  Decoding(const Decoding&) = delete;
  Decoding& operator=(const Decoding&) = delete;

  std::uint32_t run(const img_codec_funcs& codec, img_stream stream);

 private:
  static Decoding& of(void* ctx) { return *static_cast<Decoding*>(ctx); }
  img_callbacks callbacks();

  std::uint32_t negotiate(img_image& header, const std::uint32_t* formats, std::uint32_t count);
  std::uint32_t begin(img_image& header, std::uint32_t layout);
  std::uint32_t palette(std::uint32_t format, const void* entries);
  std::uint32_t transparency(std::uint32_t index);
  void end();
  void finish();

  std::uint32_t applyPalette();
  void applyTransparency();
  bool losesAlpha() const;
  void row(std::uint32_t x, std::uint32_t y, std::uint32_t count, const void* pixels);

  const img_decode_hooks& hooks_;
  img_image& image_;
  // Starts as a copy of the image and is what the codec fills in. palette and transparency read
  // the colour count and format from here, so these must be set before they are called.
  img_image header_;
  // What begin allocated, so that end takes back that and leaves memory the caller brought alone.
  std::uint32_t allocated_ = Allocated::Nothing;
  bool hasBegun_ = false;

  img_converter converter_;  // with the palette's colours in the image's format
  Bytes row_;                // for an image with a row function

  // isKeyed_ makes row compare its output with key_; it is set once the transparent pixel has been
  // converted to the image's format.
  bool hasPalette_ = false, hasTransparent_ = false, isKeyed_ = false;
  std::uint32_t palette_[256] = {};  // BGRA
  std::uint32_t transparent_ = 0;    // an index, or a pixel in the codec's format
  std::uint32_t key_ = 0;            // pixels like this one lose their alpha
};

img_callbacks Decoding::callbacks() {
  img_callbacks callbacks{};
  callbacks.negotiate = [](void* ctx, img_image* header, const std::uint32_t* formats,
                           std::uint32_t count) {
    return of(ctx).negotiate(*header, formats, count);
  };
  callbacks.begin = [](void* ctx, img_image* header, std::uint32_t layout) {
    return of(ctx).begin(*header, layout);
  };
  callbacks.end = [](void* ctx, img_image*) { of(ctx).end(); };
  callbacks.palette = [](void* ctx, std::uint32_t format, const void* entries) {
    return of(ctx).palette(format, entries);
  };
  callbacks.transparency = [](void* ctx, std::uint32_t index) {
    return of(ctx).transparency(index);
  };
  callbacks.finish = [](void* ctx, img_image*) { of(ctx).finish(); };
  // The hooks for these two are optional, and without one the pointer stays null, so the codec can
  // see that nobody listens.
  if (hooks_.hook3) {
    callbacks.hook3 = [](void* ctx, void* first, void* second) {
      return of(ctx).hooks_.hook3(of(ctx).hooks_.user, &of(ctx).image_, first, second);
    };
  }
  if (hooks_.hook7) {
    callbacks.hook7 = [](void* ctx, void* first, void* second) {
      return of(ctx).hooks_.hook7(of(ctx).hooks_.user, &of(ctx).image_, first, second);
    };
  }
  callbacks.ctx = this;
  return callbacks;
}

std::uint32_t Decoding::run(const img_codec_funcs& codec, img_stream stream) {
  if (!codec.decode) return img_not_offered;
  std::uintptr_t state = 0;
  if (codec.decode_begin) {
    // A failure here returns before any callback exists: neither the end hook nor decode_end runs.
    if (const auto result = codec.decode_begin(stream, &state)) return result;
  }
  const img_callbacks callbacks = this->callbacks();
  std::uint32_t result = codec.decode(stream, &callbacks, &header_, &state);
  // Exactly one of the two runs after decode, so the caller hears of either failure or success.
  result ? end() : finish();
  // With memory of its own the header may point elsewhere, or have another size, than begin
  // arranged, so the image follows it. When row was used the flag is cleared and header_.pixels is
  // a function, which must not end up in the image.
  if (!result && header_.flags & img_owns_pixels) {
    image_.pixels = header_.pixels;
    image_.stride = header_.stride;
    image_.width = header_.width;
    image_.height = header_.height;
  }
  // Runs after a failed decode too, since decode_begin succeeded; its own result counts only if
  // decode had none.
  const auto ended = codec.decode_end ? codec.decode_end(stream, &state) : img_ok;
  return result ? result : ended;
}

// Takes over what the header says and the image doesn't.
void adopt(img_image& image, const img_image& header, std::uint32_t flag,
           std::uint32_t img_image::*field) {
  if (image.flags & flag || !(header.flags & flag)) return;
  image.*field = header.*field;
  image.flags |= flag;
}

// Answers with an index into formats, or with count when the caller wanted no pixels. A usable
// choice by the hook comes first, then the best match for a wanted format, then the first format
// offered.
std::uint32_t Decoding::negotiate(img_image& header, const std::uint32_t* formats,
                                  std::uint32_t count) {
  // Under img_bounds the image's sides are limits rather than the size. Clearing the flags that
  // the header can supply lets adopt overwrite them: limits of 100 by 100 become 640 by 480 for a
  // picture of that size, which the hook then sees.
  if (image_.flags & img_bounds) {
    image_.flags &= ~(header.flags & (img_has_width | img_has_height));
  }
  adopt(image_, header, img_has_width, &img_image::width);
  adopt(image_, header, img_has_height, &img_image::height);
  image_.flags |= header.flags & img_from_header;
  if (!(header.flags & img_has_format) && hooks_.negotiate) {
    const std::uint32_t chosen = hooks_.negotiate(hooks_.user, &image_, formats, count);
    // The hook may have changed the size in the image, and the codec learns of it through the
    // header.
    if (header.flags & img_bounds) {
      header.width = image_.width;
      header.height = image_.height;
    }
    if (chosen < count) return chosen;
    if (!(image_.flags & img_has_format)) return count;  // only the size was asked for
  }
  // Here adoption goes the other way, from image to header, as the hook may have set a format in
  // the image instead of choosing an index.
  adopt(header, image_, img_has_format, &img_image::format);
  if (!(header.flags & img_has_format)) return 0;
  return bestFormat(formats, count, header.format, Direction::Decoding);
}

// Fixes the image's final format and size, gets its memory and chooses the path for the pixels.
// The format has to be settled before the allocation, the comparison with the header and the
// search for a converter, which all depend on it.
std::uint32_t Decoding::begin(img_image& header, std::uint32_t layout) {
  if (hasBegun_) return img_ok;
  hasBegun_ = true;
  // Repeats what negotiate did for the sizes, which matters if they became known later; fields the
  // image already has stay as they are.
  adopt(image_, header, img_has_format, &img_image::format);
  adopt(image_, header, img_has_width, &img_image::width);
  adopt(image_, header, img_has_height, &img_image::height);
  image_.flags |= header.flags & img_codec_flags;
  if (!(image_.flags & img_apply_transparent) && !(header.format & img_alpha)) {
    image_.format &= ~img_alpha;
  }
  // Must precede the allocation, which sizes the palette by this count. The cap of 256 is the room
  // in palette_.
  if (isIndexed(image_.format) && !(image_.flags & img_owns_palette)) {
    image_.paletteCount = std::min<std::uint32_t>(header.paletteCount, std::size(palette_));
  }
  // Comes before the allocation so that the hook can supply pixels or a row function, which
  // img_image_alloc then leaves in place.
  if (hooks_.begin) {
    if (const auto result = hooks_.begin(hooks_.user, &image_, layout)) return result;
  }
  if (const auto result = img_image_alloc(image_, allocated_)) return result;

  constexpr std::uint32_t place = img_owns_pixels | img_uses_rows;
  // Clearing the alpha of a colour means looking at the converted pixels, so equal formats alone
  // don't allow writing straight into the image.
  const bool losesKey = hasTransparent_ && !isIndexed(header.format) && losesAlpha();
  // A smaller picture fits too; a larger one has to go through row, which cuts it off.
  if (header.format == image_.format && header.width <= image_.width &&
      header.height <= image_.height && !losesKey) {
    header.pixels = image_.pixels;
    header.stride = image_.stride;
    header.flags = (header.flags & ~place) | (image_.flags & place);
  } else {
    // With img_uses_rows set, pixels holds a function and stride the argument it gets as user,
    // here this object.
    header.pixels = reinterpret_cast<void*>(
        +[](void* user, std::uint32_t x, std::uint32_t y, std::uint32_t count, void* pixels) {
          of(user).row(x, y, count, pixels);
        });
    header.stride = reinterpret_cast<std::intptr_t>(this);
    header.flags = (header.flags & ~place) | img_uses_rows;
    if (isIndexed(header.format) && !isIndexed(image_.format)) {
      converter_.expander = img_palette_expander(header.format, image_.format);
    } else {
      converter_.row = img_convert_find(header.format, image_.format);
    }
    if (!converter_.expander && !converter_.row) return img_no_conversion;
    if (image_.flags & img_uses_rows) {
      // One row of the image's width is enough, because row cuts its count to that.
      row_ = allocateBytes(strideOf(image_.format, image_.width));
      if (!row_) return img_no_memory;
    }
  }
  // The palette goes first: applyPalette fills the converter's table, and applyTransparency then
  // clears the alpha of one entry in it.
  if (hasPalette_) {
    if (const auto result = applyPalette()) return result;
  }
  if (hasTransparent_) applyTransparency();
  return img_ok;
}

void Decoding::row(std::uint32_t x, std::uint32_t y, std::uint32_t count, const void* pixels) {
  if (x >= image_.width || y >= image_.height) return;
  // Subtracting avoids the overflow that x + count could have. With a width of 100, 20 pixels from
  // x = 90 become 10.
  count = std::min(count, image_.width - x);
  // The buffer holds the run from its own start, whatever x is; the image's memory is addressed at
  // x.
  std::uint8_t* const out = row_ ? row_.get() : rowOf(image_, y) + bytesOf(image_.format, x);
  img_converter_apply(converter_, pixels, out, count);
  if (isKeyed_) {
    // Compares whole pixels after conversion, so source colours that become the same as the key
    // lose their alpha as well.
    const std::uint64_t size = bitsPerPixel(image_.format) / 8;
    for (std::uint64_t i = 0; i < count * size; i += size) {
      if (!std::memcmp(out + i, &key_, size)) clearAlpha(image_.format, out + i);
    }
  }
  if (row_) callRowFunction(image_, x, y, count, out);
}

std::uint32_t Decoding::palette(std::uint32_t format, const void* entries) {
  // Kept as BGRA whatever the codec's format, since both an indexed image's palette and the
  // converter's table are made from it.
  const auto result = fillTable(format, entries, header_.paletteCount, img_bgra32, palette_);
  hasPalette_ = !result;
  return result || !hasBegun_ ? result : applyPalette();
}

std::uint32_t Decoding::applyPalette() {
  if (!isIndexed(image_.format)) {
    // Converts all 256 entries, not just those the codec gave, so any index of a byte finds an
    // entry in the image's format.
    return fillTable(img_bgra32, palette_, std::size(palette_), image_.format, converter_.table);
  }
  // Zero from the hook means that the image's palette is to be left alone.
  if (hooks_.palette && !hooks_.palette(hooks_.user, &image_, palette_)) return img_ok;
  if (image_.flags & img_owns_palette) {
    // A palette the caller brought keeps its own count, so the smaller of the two limits applies.
    std::copy_n(palette_, std::min<std::size_t>(image_.paletteCount, std::size(palette_)),
                image_.palette);
  }
  return img_ok;
}

std::uint32_t Decoding::transparency(std::uint32_t index) {
  const auto colours = std::min<std::size_t>(header_.paletteCount, std::size(palette_));
  // An index outside the palette is ignored without an error: with 16 colours, 16 is dropped and
  // 15 kept. This also keeps the later lookups within their 256 entries.
  if (isIndexed(header_.format) && index >= colours) return img_ok;
  transparent_ = index;
  hasTransparent_ = true;
  if (hasBegun_) applyTransparency();
  return img_ok;
}

bool Decoding::losesAlpha() const {
  return image_.format & img_alpha && image_.flags & img_apply_transparent &&
         !(image_.flags & img_palette_has_alpha);
}

// Either makes the transparent pixels transparent in the image itself, or records the colour in
// the image and tells the hook.
void Decoding::applyTransparency() {
  const bool isIndex = isIndexed(header_.format);
  if (losesAlpha()) {
    if (isIndex) {
      // One change in the table is enough, as each pixel with this index is expanded from it.
      clearAlpha(image_.format, &converter_.table[transparent_]);
    } else {
      isKeyed_ = !img_convert_row(header_.format, &transparent_, image_.format, &key_, 1);
    }
    return;
  }
  if (isIndexed(image_.format)) {
    image_.transparent = transparent_;
  } else {
    // Images of more than 16 bits a pixel get the colour as BGRA, smaller ones as a pixel of their
    // own format.
    const auto format = bitsPerPixel(image_.format) > 16 ? img_bgra32 : image_.format;
    // A pixel of 16 bits fills just two of the four bytes, so the rest must be cleared first.
    image_.transparent = 0;
    img_convert_row(isIndex ? img_bgra32 : header_.format,
                    isIndex ? &palette_[transparent_] : &transparent_, format, &image_.transparent,
                    1);
  }
  image_.flags |= img_has_transparent;
  if (hooks_.transparency) hooks_.transparency(hooks_.user, &image_, image_.transparent);
}

void Decoding::end() {
  // The hook comes first, while the pixels still exist.
  if (hooks_.end) hooks_.end(hooks_.user, &image_);
  img_image_undo(image_, allocated_);
}

void Decoding::finish() {
  if (hooks_.finish) hooks_.finish(hooks_.user, &image_);
}

}  // namespace

std::uint32_t img_decode(img_lib& library, img_stream stream, const img_decode_hooks& hooks,
                         img_image& image) {
  img_codec* codec;
  const auto result = img_identify(library, stream, codec);
  return result ? result : Decoding(hooks, image).run(codec->funcs, stream);
}

std::uint32_t img_decode_file(img_lib& library, const char* path, const img_decode_hooks& hooks,
                              img_image& image) try {
  // O_NONBLOCK keeps open from waiting for a writer if the path is a FIFO. The descriptor is
  // declared before the stream and so outlives it.
  const yul::os::Descriptor file(::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (file.descriptor() == -1) return img_no_file;
  const Stream stream(
      img_stream_open(img_stream_fd_init, img_stream_state::Read, file.descriptor()));
  if (!stream) return img_no_memory;

  // The first call yields the count, the second fills the vector.
  std::vector<img_codec*> codecs(img_codec_find_by_ext(library, path, nullptr, 0));
  img_codec_find_by_ext(library, path, codecs.data(), codecs.size());
  std::uint32_t index;
  if (img_identify(codecs.data(), codecs.size(), stream.get(), index)) {
    // A copy, because codecs is resized and overwritten by the calls that still take the earlier
    // list as an argument.
    const auto claiming = codecs;
    codecs.resize(img_codec_list(library, nullptr, 0, claiming.data(), claiming.size()));
    img_codec_list(library, codecs.data(), codecs.size(), claiming.data(), claiming.size());
    const auto result = img_identify(codecs.data(), codecs.size(), stream.get(), index);
    if (result) return result;
  }
  return Decoding(hooks, image).run(codecs[index]->funcs, stream.get());
} catch (const std::bad_alloc&) {
  return img_no_memory;
}

}  // namespace kmx::img
