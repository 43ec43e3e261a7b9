#include <gif_lib.h>

#include <algorithm>

#include "platform/codecs/codec.h"

namespace {

// Shows the first picture of a file on the file's canvas.
class Decoder {
 public:
  ~Decoder() { DGifCloseFile(gif_, nullptr); }

  uint32_t operator()(img_stream stream, const img_callbacks& to, img_image& header) {
    int error = 0;
    gif_ = DGifOpen(const_cast<void**>(stream), read, &error);
    if (!gif_) return error == D_GIF_ERR_NOT_ENOUGH_MEM ? img_no_memory : img_failed;
    GraphicsControlBlock control{};
    control.TransparentColor = NO_TRANSPARENT_COLOR;
    if (!findPicture(control)) return img_failed;
    const GifImageDesc& picture = gif_->Image;
    const ColorMapObject* const colours = picture.ColorMap ? picture.ColorMap : gif_->SColorMap;
    if (!colours || picture.Left < 0 || picture.Top < 0 || !picture.Width || !picture.Height) {
      return img_failed;
    }

    // Some files have a canvas of no size.
    const int width = std::max(gif_->SWidth, picture.Left + picture.Width);
    const int height = std::max(gif_->SHeight, picture.Top + picture.Height);
    if (const auto result = codecs::agree(to, header, width, height, {img_index8})) return result;
    header.paletteCount = colours->ColorCount;
    if (const auto result = to.palette(to.ctx, img_rgb24, colours->Colors)) return result;
    const bool hasHole = control.TransparentColor != NO_TRANSPARENT_COLOR;
    if (hasHole) {
      if (const auto result = to.transparency(to.ctx, control.TransparentColor)) return result;
    }
    const auto layout = picture.Interlace ? img_any_order : img_from_top;
    if (const auto result = to.begin(to.ctx, &header, layout)) return result;

    row_ = codecs::allocate(width);
    if (!row_) return img_no_memory;
    const uint8_t background = hasHole ? control.TransparentColor : gif_->SBackGroundColor;
    std::memset(row_.get(), background, width);
    for (int y = 0; y < height; ++y) {
      if (y < picture.Top || y >= picture.Top + picture.Height) codecs::put(header, y, row_.get());
    }
    constexpr int interlaced[][2] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}}, straight[][2] = {{0, 1}};
    const int(*const passes)[2] = picture.Interlace ? interlaced : straight;
    for (int pass = 0; pass < (picture.Interlace ? 4 : 1); ++pass) {
      for (int y = passes[pass][0]; y < picture.Height; y += passes[pass][1]) {
        if (DGifGetLine(gif_, row_.get() + picture.Left, picture.Width) == GIF_ERROR) {
          return img_failed;
        }
        codecs::put(header, picture.Top + y, row_.get());
      }
    }
    return img_ok;
  }

 private:
  static int read(GifFileType* gif, GifByteType* out, int count) {
    return img_read(static_cast<img_stream>(gif->UserData), out, count);
  }

  // Reads what comes before the first picture, and its description.
  bool findPicture(GraphicsControlBlock& control) {
    for (;;) {
      GifRecordType type;
      if (DGifGetRecordType(gif_, &type) == GIF_ERROR) return false;
      if (type == IMAGE_DESC_RECORD_TYPE) return DGifGetImageDesc(gif_) != GIF_ERROR;
      if (type != EXTENSION_RECORD_TYPE) return false;
      int code;
      GifByteType* block;
      if (DGifGetExtension(gif_, &code, &block) == GIF_ERROR) return false;
      if (code == GRAPHICS_EXT_FUNC_CODE && block) {
        DGifExtensionToGCB(block[0], block + 1, &control);
      }
      while (block) {
        if (DGifGetExtensionNext(gif_, &block) == GIF_ERROR) return false;
      }
    }
  }

  GifFileType* gif_ = nullptr;
  codecs::Bytes row_;
};

uint32_t identify(img_stream stream) {
  return codecs::identify<6>(stream, [](const uint8_t* start) {
    return !std::memcmp(start, "GIF87a", 6) || !std::memcmp(start, "GIF89a", 6);
  });
}

}  // namespace

int img_codec_getfuncs(img_codec_funcs* table, size_t size) {
  return codecs::give(codecs::decoder<Decoder>(identify), table, size);
}
