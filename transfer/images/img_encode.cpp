/*
 * Encodes the caller's image with a codec that may want another pixel format. One Encoding serves
 * one picture: its callbacks agree on a format in negotiate, and begin then either shows the codec
 * the image as it is or puts a row function in the header that converts rows as the codec asks for
 * them. Negotiation must come before begin, which relies on the agreed format. Palette and
 * transparent colour come from the caller's hooks or else from the image. The entry point for
 * files also picks the codec by extension and removes the file on failure.
 */
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "runtime/os/file.h"
#include "transfer/images/format_choice.h"
#include "transfer/images/img_lib.h"
#include "transfer/images/img_stream.h"
#include "transfer/images/rows.h"

namespace kmx::img {
namespace {

// Stands between the caller's image and a codec, which takes a format of its own.
class Encoding {
 public:
  Encoding(const img_encode_hooks& hooks, const img_image& image)
      : hooks_(hooks), image_(image), header_(image) {}
  // The codec holds this object's address as ctx, and as the row function's argument in
  // header.stride.
  Encoding(const Encoding&) = delete;
  Encoding& operator=(const Encoding&) = delete;

  std::uint32_t run(const img_codec_funcs& codec, img_stream stream);

 private:
  static Encoding& of(void* ctx) { return *static_cast<Encoding*>(ctx); }
  img_encode_callbacks callbacks();

  std::uint32_t negotiate(const std::uint32_t* formats, std::uint32_t count);
  std::uint32_t begin(img_image& header, std::uint32_t layout);
  std::uint32_t palette(std::uint32_t format, void* entries);
  std::uint32_t transparency(std::uint32_t& transparent);
  void end();
  void finish();

  const img_encode_hooks& hooks_;
  const img_image& image_;
  img_image header_;
  std::uint32_t format_ = 0;  // that was agreed on
  // Reads the image in the agreed format; begin opens it only when that differs from the image's
  // own.
  RowSource rows_;
};

img_encode_callbacks Encoding::callbacks() {
  img_encode_callbacks callbacks{};
  callbacks.negotiate = [](void* ctx, img_image*, const std::uint32_t* formats,
                           std::uint32_t count) { return of(ctx).negotiate(formats, count); };
  callbacks.begin = [](void* ctx, img_image* header, std::uint32_t layout) {
    return of(ctx).begin(*header, layout);
  };
  callbacks.end = [](void* ctx, img_image*) { of(ctx).end(); };
  callbacks.palette = [](void* ctx, std::uint32_t format, void* entries) {
    return of(ctx).palette(format, entries);
  };
  callbacks.transparency = [](void* ctx, std::uint32_t* transparent) {
    return of(ctx).transparency(*transparent);
  };
  callbacks.finish = [](void* ctx, img_image*) { of(ctx).finish(); };
  if (hooks_.hook3) {
    callbacks.hook3 = [](void* ctx, void* first, void* second) {
      return of(ctx).hooks_.hook3(of(ctx).hooks_.user, &of(ctx).image_, first, second);
    };
  }
  callbacks.ctx = this;
  return callbacks;
}

std::uint32_t Encoding::run(const img_codec_funcs& codec, img_stream stream) {
  if (!codec.encode) return img_not_offered;
  std::uintptr_t state = 0;
  if (codec.encode_begin) {
    // Nothing has been promised to the hooks yet, so neither end nor encode_end follows a failure
    // here.
    if (const auto result = codec.encode_begin(stream, &state)) return result;
  }
  const img_encode_callbacks callbacks = this->callbacks();
  const auto result = codec.encode(stream, &callbacks, &header_, &state);
  result ? end() : finish();
  // Needed after a failed encode as well, to match encode_begin. An error from encode takes
  // precedence over one from here.
  const auto ended = codec.encode_end ? codec.encode_end(stream, &state) : img_ok;
  return result ? result : ended;
}

// An exact match wins without asking the hook: an image in 0x1018 offered {0x8, 0x1018} gives 1.
// Otherwise the hook chooses, and an answer of count or more falls back to the best match.
std::uint32_t Encoding::negotiate(const std::uint32_t* formats, std::uint32_t count) {
  std::uint32_t chosen = std::find(formats, formats + count, image_.format) - formats;
  if (chosen == count && hooks_.negotiate) {
    chosen = hooks_.negotiate(hooks_.user, &image_, formats, count);
  }
  if (chosen >= count) chosen = bestFormat(formats, count, image_.format, Direction::Encoding);
  // If even the best match is out of range, format_ stays unset and the codec gets that answer
  // back.
  if (chosen < count) format_ = formats[chosen];
  return chosen;
}

std::uint32_t Encoding::begin(img_image& header, std::uint32_t layout) {
  // Replaces the whole header, so whatever the codec put there before this call is lost.
  header = image_;
  header.format = format_;
  if (hooks_.begin) {
    if (const auto result = hooks_.begin(hooks_.user, &image_, layout)) return result;
  }
  // The copied header already leads to the image's own pixels or row function, so no conversion is
  // needed.
  if (image_.format == format_) return img_ok;
  // The codec now pulls converted rows through rows_, with this object passed in stride as the
  // function's user argument.
  header.pixels =
      reinterpret_cast<void*>(+[](void* user, std::uint32_t x, std::uint32_t y, std::uint32_t count,
                                  void* pixels) { of(user).rows_.read(x, y, count, pixels); });
  header.stride = reinterpret_cast<std::intptr_t>(this);
  // pixels is a function here, so the header must not claim to own it as memory.
  header.flags = (header.flags & ~img_owns_pixels) | img_uses_rows;
  return rows_.open(image_, format_);
}

std::uint32_t Encoding::palette(std::uint32_t format, void* entries) {
  // Zero from the hook means it has filled the entries itself; otherwise the image's palette is
  // used, and lacking one is an error.
  if (hooks_.palette && !hooks_.palette(hooks_.user, &image_, format, entries)) return img_ok;
  if (!(image_.flags & img_owns_palette)) return img_invalid;
  // Writes image_.paletteCount entries, so the codec's buffer needs room for that many in its
  // format.
  return img_convert_row(img_bgra32, image_.palette, format, entries, image_.paletteCount);
}

std::uint32_t Encoding::transparency(std::uint32_t& transparent) {
  // As with the palette, zero means that the hook has supplied the value.
  if (hooks_.transparency && !hooks_.transparency(hooks_.user, &image_, &transparent)) {
    return img_ok;
  }
  if (!(image_.flags & img_has_transparent)) return img_invalid;
  transparent = image_.transparent;
  return img_ok;
}

void Encoding::end() {
  if (hooks_.end) hooks_.end(hooks_.user, &image_);
}

void Encoding::finish() {
  if (hooks_.finish) hooks_.finish(hooks_.user, &image_);
}

}  // namespace

std::uint32_t img_encode(img_stream stream, const img_encode_hooks& hooks, const img_image& image,
                         img_codec& codec) {
  // Format and both sides must be known, as img_isSized's flags are all required here and nothing
  // later would fill them in.
  if ((image.flags & isSized) != isSized) return img_invalid;
  // Loading comes before codec.funcs is read.
  if (const auto result = img_codec_load(codec)) return result;
  return Encoding(hooks, image).run(codec.funcs, stream);
}

std::uint32_t img_encode_file(img_lib& library, const char* path, const img_encode_hooks& hooks,
                              const img_image& image) {
  img_codec* codec;
  // Looked up before the file is opened, so an unknown extension doesn't empty an existing file.
  if (!img_codec_find_by_ext(library, path, &codec, 1)) return img_unknown_data;
  const yul::os::Descriptor file(::open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
  if (file.descriptor() == -1) return img_no_file;
  const img_stream stream =
      img_stream_open(img_stream_fd_init, img_stream_state::Write, file.descriptor());
  std::uint32_t result = stream ? img_encode(stream, hooks, image, *codec) : img_no_memory;
  // Closing can fail too, which would otherwise pass for success; an earlier error is kept.
  if (img_stream_close(stream) && !result) result = img_failed;
  // Leaves no partial picture behind. Whatever the file held before was already gone through
  // O_TRUNC.
  if (result) ::unlink(path);
  return result;
}

}  // namespace kmx::img
