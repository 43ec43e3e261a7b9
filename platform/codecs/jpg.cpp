#include <algorithm>
#include <csetjmp>
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>

#include <jpeglib.h>
// After the library's own.
#include <jerror.h>

#include "platform/codecs/codec.h"

namespace {

using codecs::Bytes;

struct Errors : jpeg_error_mgr {
  Errors() {
    jpeg_std_error(this);
    error_exit = [](j_common_ptr info) {
      std::longjmp(static_cast<Errors*>(info->err)->toCaller, 1);
    };
    output_message = [](j_common_ptr) {};
  }
  uint32_t result() const { return msg_code == JERR_OUT_OF_MEMORY ? img_no_memory : img_failed; }

  std::jmp_buf toCaller;
};

template <class Info>
[[noreturn]] void fail(Info* info, int code) {
  info->err->msg_code = code;
  info->err->error_exit(reinterpret_cast<j_common_ptr>(info));
  std::abort();
}

J_COLOR_SPACE colourSpace(uint32_t format) {
  return format == img_bgr24 ? JCS_EXT_BGR : format == img_rgb24 ? JCS_RGB : JCS_GRAYSCALE;
}

// Takes the stream's own buffer. Data that end too soon give a picture of what is there.
struct Source : jpeg_source_mgr {
  explicit Source(img_stream stream) : jpeg_source_mgr{}, stream(stream) {
    init_source = [](j_decompress_ptr) {};
    fill_input_buffer = [](j_decompress_ptr info) {
      static_cast<Source*>(info->src)->fill();
      return TRUE;
    };
    skip_input_data = [](j_decompress_ptr info, long count) {
      static_cast<Source*>(info->src)->skip(count);
    };
    resync_to_restart = jpeg_resync_to_restart;
    term_source = [](j_decompress_ptr) {};
  }

  void fill() {
    static constexpr JOCTET end[] = {0xFF, JPEG_EOI};
    img_bytes bytes{};
    if (img_control(stream, img_borrow, &bytes) || !bytes.count) bytes = {end, sizeof end};
    next_input_byte = static_cast<const JOCTET*>(bytes.data);
    bytes_in_buffer = bytes.count;
  }

  void skip(long count) {
    if (count <= 0) return;
    const size_t held = std::min<size_t>(count, bytes_in_buffer);
    next_input_byte += held;
    bytes_in_buffer -= held;
    if (count > static_cast<long>(held)) img_skip(stream, count - held);
  }

  const img_stream stream;
};

class Decoder {
 public:
  Decoder() {
    info_.err = &errors_;
    progress_.progress_monitor = limitScans;
  }
  ~Decoder() { jpeg_destroy_decompress(&info_); }

  uint32_t operator()(img_stream stream, const img_callbacks& to, img_image& header) {
    if (setjmp(errors_.toCaller)) return errors_.result();
    jpeg_create_decompress(&info_);
    Source source(stream);
    info_.src = &source;
    info_.progress = &progress_;
    jpeg_read_header(&info_, TRUE);
    const bool isInks = info_.jpeg_color_space == JCS_CMYK || info_.jpeg_color_space == JCS_YCCK;
    const auto result = isInks ? codecs::agree(to, header, info_.image_width, info_.image_height,
                                               {img_bgr24, img_rgb24})
                               : codecs::agree(to, header, info_.image_width, info_.image_height,
                                               {img_bgr24, img_rgb24, img_grey8});
    if (result) return result;
    if (const auto begun = to.begin(to.ctx, &header, img_from_top)) return begun;

    info_.out_color_space = isInks ? JCS_CMYK : colourSpace(header.format);
    jpeg_start_decompress(&info_);
    row_ = codecs::allocate(uint64_t{4} * info_.output_width);
    if (!row_) return img_no_memory;
    while (info_.output_scanline < info_.output_height) {
      const uint32_t y = info_.output_scanline;
      uint8_t* const place = codecs::placeOf(header, y, row_);
      JSAMPROW row = isInks ? row_.get() : place;
      jpeg_read_scanlines(&info_, &row, 1);
      if (isInks) mixInks(row, place, header.format == img_rgb24);
      codecs::finishRow(header, y, place);
    }
    return img_ok;
  }

 private:
  // Each scan goes over the whole picture, and takes only a few bytes of the file.
  static void limitScans(j_common_ptr common) {
    const auto* const info = reinterpret_cast<j_decompress_ptr>(common);
    constexpr uint64_t most = uint64_t{32} * img_max_pixels;
    if (uint64_t{info->image_width} * info->image_height * info->input_scan_number > most) {
      fail(common, JERR_BAD_PROGRESSION);
    }
  }

  // In place, too. Files with Adobe's marker tell how much ink is missing.
  void mixInks(const uint8_t* inks, uint8_t* colours, bool redFirst) const {
    const uint8_t inverted = info_.saw_Adobe_marker ? 0 : 0xFF;
    for (JDIMENSION i = 0; i < info_.output_width; ++i, inks += 4, colours += 3) {
      const int black = inks[3] ^ inverted;
      const uint8_t red = ((inks[0] ^ inverted) * black + 127) / 255;
      const uint8_t green = ((inks[1] ^ inverted) * black + 127) / 255;
      const uint8_t blue = ((inks[2] ^ inverted) * black + 127) / 255;
      colours[0] = redFirst ? red : blue;
      colours[1] = green;
      colours[2] = redFirst ? blue : red;
    }
  }

  jpeg_decompress_struct info_{};
  Errors errors_;
  jpeg_progress_mgr progress_{};
  Bytes row_;
};

struct Destination : jpeg_destination_mgr {
  explicit Destination(img_stream stream) : jpeg_destination_mgr{}, stream(stream) {
    init_destination = [](j_compress_ptr info) { static_cast<Destination*>(info->dest)->reset(); };
    empty_output_buffer = [](j_compress_ptr info) {
      static_cast<Destination*>(info->dest)->write(info, sizeof buffer);
      return TRUE;
    };
    term_destination = [](j_compress_ptr info) {
      auto& self = *static_cast<Destination*>(info->dest);
      self.write(info, sizeof buffer - self.free_in_buffer);
    };
  }

  void reset() {
    next_output_byte = buffer;
    free_in_buffer = sizeof buffer;
  }
  void write(j_compress_ptr info, size_t count) {
    if (img_write(stream, buffer, count) != count) fail(info, JERR_FILE_WRITE);
    reset();
  }

  const img_stream stream;
  JOCTET buffer[4096];
};

class Encoder {
 public:
  Encoder() { info_.err = &errors_; }
  ~Encoder() { jpeg_destroy_compress(&info_); }

  uint32_t operator()(img_stream stream, const img_encode_callbacks& from, img_image& header) {
    if (setjmp(errors_.toCaller)) return errors_.result();
    jpeg_create_compress(&info_);
    Destination destination(stream);
    info_.dest = &destination;
    constexpr uint32_t formats[] = {img_bgr24, img_rgb24, img_grey8};
    const uint32_t chosen = from.negotiate(from.ctx, &header, formats, std::size(formats));
    if (chosen >= std::size(formats)) return img_unsupported;
    if (const auto begun = from.begin(from.ctx, &header, img_from_top)) return begun;

    info_.image_width = header.width;
    info_.image_height = header.height;
    info_.in_color_space = colourSpace(formats[chosen]);
    info_.input_components = formats[chosen] == img_grey8 ? 1 : 3;
    jpeg_set_defaults(&info_);
    if (header.flags & img_has_quality) jpeg_set_quality(&info_, header.quality, TRUE);
    info_.optimize_coding = TRUE;  // some per cent fewer bytes
    row_ = codecs::allocate(uint64_t{3} * header.width);
    if (!row_) return img_no_memory;
    jpeg_start_compress(&info_, TRUE);
    while (info_.next_scanline < info_.image_height) {
      JSAMPROW row = codecs::placeOf(header, info_.next_scanline, row_);
      codecs::finishRow(header, info_.next_scanline, row);  // the function fills it
      jpeg_write_scanlines(&info_, &row, 1);
    }
    jpeg_finish_compress(&info_);
    return img_ok;
  }

 private:
  jpeg_compress_struct info_{};
  Errors errors_;
  Bytes row_;
};

uint32_t identify(img_stream stream) {
  return codecs::identify<3>(stream, [](const uint8_t* start) {
    return start[0] == 0xFF && start[1] == 0xD8 && start[2] == 0xFF;
  });
}

}  // namespace

int img_codec_getfuncs(img_codec_funcs* table, size_t size) {
  img_codec_funcs funcs = codecs::decoder<Decoder>(identify);
  funcs.encode_begin = codecs::create<Encoder>;
  funcs.encode = codecs::run<Encoder, img_encode_callbacks>;
  funcs.encode_end = codecs::destroy<Encoder>;
  return codecs::give(funcs, table, size);
}
