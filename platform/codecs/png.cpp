#include <png.h>

#include <csetjmp>

#include "platform/codecs/codec.h"

namespace {

class Decoder {
 public:
  ~Decoder() { png_destroy_read_struct(&png_, &info_, nullptr); }

  uint32_t operator()(img_stream stream, const img_callbacks& to, img_image& header) {
    png_ = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr,
        [](png_structp png, png_const_charp) { png_longjmp(png, 1); },
        [](png_structp, png_const_charp) {});
    info_ = png_ ? png_create_info_struct(png_) : nullptr;
    if (!info_) return img_no_memory;
    if (setjmp(png_jmpbuf(png_))) return img_failed;

    png_set_read_fn(
        png_, const_cast<void**>(stream), [](png_structp png, png_bytep out, size_t count) {
          if (img_read(static_cast<img_stream>(png_get_io_ptr(png)), out, count) != count) {
            png_error(png, "end of data");
          }
        });
    png_set_user_limits(png_, img_max_pixels, img_max_pixels);
    // What a few bytes could blow up to gigabytes, and nobody reads.
    static constexpr png_byte ignored[] = "iCCP\0iTXt\0sPLT\0tEXt\0zTXt";
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, ignored, sizeof ignored / 5);
    png_read_info(png_, info_);

    const bool hasAlpha = png_get_color_type(png_, info_) & PNG_COLOR_MASK_ALPHA ||
                          png_get_valid(png_, info_, PNG_INFO_tRNS);
    const auto result =
        codecs::agree(to, header, png_get_image_width(png_, info_),
                      png_get_image_height(png_, info_), {hasAlpha ? img_bgra32 : img_bgr24});
    if (result) return result;
    if (const auto begun = to.begin(to.ctx, &header, img_from_top)) return begun;

    png_set_expand(png_);
    png_set_scale_16(png_);
    png_set_gray_to_rgb(png_);
    png_set_bgr(png_);
    const int passes = png_set_interlace_handling(png_);
    png_read_update_info(png_, info_);

    // Interlaced rows grow from pass to pass.
    const uint64_t rowSize = png_get_rowbytes(png_, info_);
    const bool handsOn = header.flags & img_uses_rows, keepsAll = handsOn && passes > 1;
    rows_ = codecs::allocate(rowSize * (keepsAll ? header.height : 1));
    if (!rows_) return img_no_memory;
    if (keepsAll) std::memset(rows_.get(), 0, rowSize * header.height);
    for (int pass = 1; pass <= passes; ++pass) {
      for (uint32_t y = 0; y < header.height; ++y) {
        uint8_t* const row = codecs::placeOf(header, y, rows_) + (keepsAll ? rowSize * y : 0);
        png_read_row(png_, row, nullptr);
        if (pass == passes) codecs::finishRow(header, y, row);
      }
    }
    return img_ok;
  }

 private:
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
  codecs::Bytes rows_;
};

uint32_t identify(img_stream stream) {
  return codecs::identify<8>(stream,
                             [](const uint8_t* start) { return !png_sig_cmp(start, 0, 8); });
}

}  // namespace

int img_codec_getfuncs(img_codec_funcs* table, size_t size) {
  return codecs::give(codecs::decoder<Decoder>(identify), table, size);
}
