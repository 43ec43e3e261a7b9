/*
 * Turns rows of RGBA pixels into the bytes of picture files, and alters or extends such files
 * afterwards. Each maker takes pixels and options, encodes row by row and returns the finished
 * file as a string; JPEG, PNG, GIF and TIFF go through their libraries, while BMP and EXIF are put
 * together byte by byte. Formats with a palette share one set of 216 colours, so an index means
 * the same in PNG and GIF. An EXIF segment is built first and then handed to the JPEG maker, which
 * expects its marker and length in front. The makers keep nothing between calls.
 */
#include "testing/pictures.h"

#include <gif_lib.h>
#include <png.h>
#include <tiffio.h>
#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

#include <jpeglib.h>

#include "runtime/text/files.h"
#include "testing/temp_dir.h"

#define STB_IMAGE_IMPLEMENTATION
#define STBI_NO_STDIO
#include <stb/stb_image.h>

namespace testing_support {
namespace {

using Byte = std::uint8_t;

// Turns the result of a library call, be it a null pointer, an error code or a failed comparison,
// into an exception, so that no half-made file is returned.
void require(bool holds) {
  if (!holds) throw std::runtime_error("The picture can't be made");
}

// The weights add up to 1000, so white stays 255 and the result always fits a byte.
Byte greyOf(const Byte* rgba) { return (rgba[0] * 299 + rgba[1] * 587 + rgba[2] * 114) / 1000; }

// A palette of 6 steps for each colour, whose last entry is white.
constexpr int colours = 216;
// Rounds each channel to the nearest multiple of 51: 25 gives step 0, 26 gives step 1, and 230 or
// more gives step 5. White is 5 * 36 + 5 * 6 + 5 = 215, the last index. Alpha is ignored.
Byte indexOf(const Byte* rgba) {
  return (rgba[0] + 25) / 51 * 36 + (rgba[1] + 25) / 51 * 6 + (rgba[2] + 25) / 51;
}
// The reverse of indexOf for the exact palette colours. It writes three bytes in a row, which lets
// callers pass the address of the first member of a library's colour struct.
void colourOf(int index, Byte* rgb) {
  rgb[0] = index / 36 * 51;
  rgb[1] = index / 6 % 6 * 51;
  rgb[2] = index % 6 * 51;
}

// Keeps the lowest `size` bytes of the value, so larger or negative values are cut to their two's
// complement. 258 in 2 bytes is 02 01, or 01 02 when big-endian. The size may be at most 8, the
// width of the value.
std::string number(std::uint64_t value, int size, bool isLittleEndian = true) {
  std::string bytes;
  for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> 8 * i);
  if (!isLittleEndian) std::reverse(bytes.begin(), bytes.end());
  return bytes;
}

}  // namespace

Pixels samplePixels(std::uint32_t width, std::uint32_t height) {
  Pixels pixels{width, height, std::vector<Byte>(std::size_t{4} * width * height)};
  Byte* to = pixels.rgba.data();
  for (std::uint32_t y = 0; y < height; ++y) {
    for (std::uint32_t x = 0; x < width; ++x, to += 4) {
      // A picture one pixel wide or high would divide by zero here; it gets the left or upper
      // colours instead.
      const double right = width > 1 ? double(x) / (width - 1) : 0;
      const double down = height > 1 ? double(y) / (height - 1) : 0;
      to[0] = 255 * ((1 - right) * (1 - down) + right * down);  // red, and white
      to[1] = 255 * right;
      to[2] = 255 * down;
      to[3] = 255;
    }
  }
  return pixels;
}

Pixels referencePixels(const std::string& file) {
  int width = 0, height = 0, channels = 0;
  // The last argument asks for four channels whatever the file has, which the copy below relies
  // on. The decoder owns the buffer, so it is freed once copied.
  Byte* const rgba = stbi_load_from_memory(reinterpret_cast<const Byte*>(file.data()), file.size(),
                                           &width, &height, &channels, 4);
  if (!rgba) return {};
  Pixels pixels{std::uint32_t(width), std::uint32_t(height), {}};
  pixels.rgba.assign(rgba, rgba + std::size_t{4} * width * height);
  stbi_image_free(rgba);
  return pixels;
}

std::string makeJpeg(const Pixels& pixels, const JpegOptions& options) {
  jpeg_compress_struct info{};
  jpeg_error_mgr errors{};
  info.err = jpeg_std_error(&errors);
  jpeg_create_compress(&info);
  Byte* out = nullptr;
  unsigned long size = 0;
  // The library allocates the buffer and sets `out` and `size` for good only when compression
  // finishes, so both are read after that, and the buffer is released with free.
  jpeg_mem_dest(&info, &out, &size);
  info.image_width = pixels.width;
  info.image_height = pixels.height;
  const bool isCmyk = options.colours == JpegOptions::Cmyk;
  info.input_components = options.colours == JpegOptions::Grey ? 1 : isCmyk ? 4 : 3;
  info.in_color_space = options.colours == JpegOptions::Grey ? JCS_GRAYSCALE
                        : isCmyk                             ? JCS_CMYK
                                                             : JCS_RGB;
  // The defaults depend on the input colour space, so that must be set before, and quality and
  // progression after, or they would be overwritten.
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, options.quality, TRUE);
  if (options.isProgressive) jpeg_simple_progression(&info);
  jpeg_start_compress(&info, TRUE);
  if (!options.segment.empty()) {
    // Markers must come after the start and before the first row. The library writes the marker
    // and the length itself, so the first four bytes of the segment are left out; a segment that
    // isn't empty needs at least those four.
    jpeg_write_marker(&info, JPEG_APP0 + 1,
                      reinterpret_cast<const Byte*>(options.segment.data()) + 4,
                      options.segment.size() - 4);
  }
  std::vector<Byte> row(std::size_t{4} * pixels.width);
  for (std::uint32_t y = 0; y < pixels.height; ++y) {
    Byte* to = row.data();
    for (std::uint32_t x = 0; x < pixels.width; ++x) {
      const Byte* const from = pixels.at(x, y);
      if (options.colours == JpegOptions::Grey) {
        *to++ = greyOf(from);
      } else {
        to = std::copy_n(from, 3, to);
        if (isCmyk) *to++ = 255;  // as Adobe writes it: how much ink is missing
      }
    }
    Byte* start = row.data();
    jpeg_write_scanlines(&info, &start, 1);
  }
  jpeg_finish_compress(&info);
  jpeg_destroy_compress(&info);
  std::string file(reinterpret_cast<char*>(out), size);
  std::free(out);
  return file;
}

std::string makePng(const Pixels& pixels, const PngOptions& options) {
  const png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  std::string file;
  png_set_write_fn(
      png, &file,
      [](png_structp png, png_bytep bytes, std::size_t size) {
        static_cast<std::string*>(png_get_io_ptr(png))
            ->append(reinterpret_cast<char*>(bytes), size);
      },
      nullptr);
  // Relies on the order of the enum: the palette kinds must stay last.
  const bool isIndexed = options.colours >= PngOptions::Palette;
  const int type = isIndexed                             ? PNG_COLOR_TYPE_PALETTE
                   : options.colours == PngOptions::Grey ? PNG_COLOR_TYPE_GRAY
                   : options.colours == PngOptions::Rgba ? PNG_COLOR_TYPE_RGB_ALPHA
                                                         : PNG_COLOR_TYPE_RGB;
  png_set_IHDR(png, info, pixels.width, pixels.height, options.bitDepth, type,
               options.isInterlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  if (isIndexed) {
    png_color palette[colours];
    Byte alpha[colours];
    for (int i = 0; i < colours; ++i) {
      // The colour struct is red, green and blue in this order, one byte each, as colourOf writes
      // them.
      colourOf(i, &palette[i].red);
      // Each entry is as opaque as its index says: black, at 0, vanishes entirely, and white, at
      // 215, is still slightly transparent.
      alpha[i] = i;
    }
    png_set_PLTE(png, info, palette, colours);
    if (options.colours == PngOptions::TransparentPalette) {
      png_set_tRNS(png, info, alpha, colours, nullptr);
    }
  }
  // Palette and transparency have to be set by now, since they are written here, ahead of the
  // pixels.
  png_write_info(png, info);

  const std::size_t channels = png_get_channels(png, info);
  // Made at full length at once, because `starts` keeps pointers into these strings: growing the
  // vector could move them.
  std::vector<std::string> rows(pixels.height);
  std::vector<Byte*> starts;
  for (std::uint32_t y = 0; y < pixels.height; ++y) {
    for (std::uint32_t x = 0; x < pixels.width; ++x) {
      const Byte* const from = pixels.at(x, y);
      for (std::size_t i = 0; i < channels; ++i) {
        const Byte value = isIndexed ? indexOf(from) : channels == 1 ? greyOf(from) : from[i];
        rows[y] += static_cast<char>(value);
        // Samples of 16 bits have their high byte first, so the colour stays the main part and the
        // column number merely varies the low byte.
        if (options.bitDepth == 16) rows[y] += static_cast<char>(x);
      }
    }
    starts.push_back(reinterpret_cast<Byte*>(rows[y].data()));
  }
  // Takes all rows together, since an interlaced picture goes over them several times.
  png_write_image(png, starts.data());
  png_write_end(png, info);
  png_destroy_write_struct(const_cast<png_structpp>(&png), &info);
  return file;
}

std::string makeGif(const Pixels& pixels, const GifOptions& options) {
  std::string file;
  int error = 0;
  GifFileType* const gif = EGifOpen(
      &file,
      [](GifFileType* gif, const GifByteType* bytes, int size) {
        static_cast<std::string*>(gif->UserData)
            ->append(reinterpret_cast<const char*>(bytes), size);
        // The library takes any other count for a failed write.
        return size;
      },
      &error);
  require(gif);
  EGifSetGifVersion(gif, true);
  // A colour map's size must be a power of two, hence 256; the entries from 216 on stay black, and
  // indexOf never yields them.
  GifColorType palette[256]{};
  for (int i = 0; i < colours; ++i) colourOf(i, &palette[i].Red);
  ColorMapObject* const map = GifMakeMapObject(256, palette);
  const int width = pixels.width, height = pixels.height, margin = options.margin;
  require(EGifPutScreenDesc(gif, width + 2 * margin, height + 2 * margin, 8, 0, map));
  if (options.isTransparent) {
    GraphicsControlBlock control{};
    // White's index. Near-white pixels, with every channel at 230 or more, share it and become
    // transparent too.
    control.TransparentColor = colours - 1;
    GifByteType block[4];
    EGifGCBToExtension(&control, block);
    // The extension applies to the image that follows, so it must precede the image's description.
    require(EGifPutExtension(gif, GRAPHICS_EXT_FUNC_CODE, sizeof block, block));
  }
  require(EGifPutImageDesc(gif, margin, margin, width, height, options.isInterlaced, nullptr));
  std::vector<Byte> row(width);
  const auto put = [&](int y) {
    for (int x = 0; x < width; ++x) row[x] = indexOf(pixels.at(x, y));
    require(EGifPutLine(gif, row.data(), width));
  };
  if (options.isInterlaced) {
    // The library writes lines in the order it gets them, so the four interlacing passes are made
    // here. Ten lines go out as 0, 8, then 4, then 2, 6, then 1, 3, 5, 7, 9.
    for (const auto& [first, step] : {std::pair{0, 8}, {4, 8}, {2, 4}, {1, 2}}) {
      for (int y = first; y < height; y += step) put(y);
    }
  } else {
    for (int y = 0; y < height; ++y) put(y);
  }
  // The screen description took a copy of the map, so this one is still ours to free.
  GifFreeMapObject(map);
  require(EGifCloseFile(gif, &error));
  return file;
}

std::string makeTiff(const Pixels& pixels, const TiffOptions& options) {
  const TempDir dir;
  const std::string path = dir / "picture.tif";
  TIFF* const tiff = TIFFOpen(path.c_str(), "w");
  require(tiff);
  const int channels = options.isGrey ? 1 : 3 + options.hasAlpha, bytes = options.bitDepth / 8;
  const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
  if (options.hasAlpha) TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alpha);
  TIFFSetField(tiff, TIFFTAG_ORIENTATION, options.orientation);
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, pixels.width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, pixels.height);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, options.bitDepth);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, channels);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC,
               options.isGrey ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  // A tile may reach beyond the picture.
  const std::uint32_t side = 16, width = options.isTiled ? side : pixels.width;
  const std::uint32_t height = options.isTiled ? side : 1;
  if (options.isTiled) {
    TIFFSetField(tiff, TIFFTAG_TILEWIDTH, side);
    TIFFSetField(tiff, TIFFTAG_TILELENGTH, side);
  } else {
    // Strips of five rows, so that a picture of more than five rows has several.
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 5);
  }
  for (std::uint32_t top = 0; top < pixels.height; top += height) {
    for (std::uint32_t left = 0; left < pixels.width; left += width) {
      std::string part;
      for (std::uint32_t y = top; y < top + height; ++y) {
        for (std::uint32_t x = left; x < left + width; ++x) {
          // Beyond the edge the last column and row are repeated. At a width of 20 the second tile
          // covers columns 16 to 31, and those from 20 on show column 19.
          const Byte* const from =
              pixels.at(std::min(x, pixels.width - 1), std::min(y, pixels.height - 1));
          for (int i = 0; i < channels; ++i) {
            part +=
                number((options.isGrey ? greyOf(from) : from[i]) * (bytes == 2 ? 257 : 1), bytes);
          }
        }
      }
      if (options.isTiled) {
        require(TIFFWriteTile(tiff, part.data(), left, top, 0, 0) > 0);
      } else {
        require(TIFFWriteScanline(tiff, part.data(), top) > 0);
      }
    }
  }
  // Closing writes what is still buffered and the directory, so the file can be read only
  // afterwards.
  TIFFClose(tiff);
  std::string file;
  require(yul::string::readFile(path, file));
  return file;
}

std::string makeBmp(const Pixels& pixels, const BmpOptions& options) {
  const int bits = options.bits;
  const bool isIndexed = bits <= 8;
  std::string palette;
  for (int i = 0; isIndexed && i < 1 << bits; ++i) {
    Byte rgb[3]{};
    // With 4 bits, entry 1 is colour 1 * 215 / 15 = 14 and entry 15 is 215, white. With 1 bit
    // there are just black and white. With 8 bits the entries past 215 repeat white.
    const int step = i * (colours - 1) / ((1 << bits) - 1);  // few colours are spread over all
    colourOf(bits == 8 ? std::min(i, colours - 1) : step, rgb);
    palette += {char(rgb[2]), char(rgb[1]), char(rgb[0]), 0};
  }
  const auto index = [&](std::uint32_t x, std::uint32_t y) {
    const int all = indexOf(pixels.at(x, y));
    // Scales the index down, rounding towards zero: with 1 bit only white itself gives 1, and all
    // else becomes black.
    return bits == 8 ? all : all * ((1 << bits) - 1) / (colours - 1);
  };

  std::string data;
  for (std::uint32_t line = 0; line < pixels.height; ++line) {
    // Rows are stored from the bottom up unless the height in the header is negative.
    const std::uint32_t y = options.isFromTop ? line : pixels.height - 1 - line;
    if (options.hasRuns) {  // a run of each length, and now and then pixels as they are
      // One byte of data: a single pixel at 8 bits, two at 4 bits, the left one in the high half.
      // An odd width repeats the last pixel to fill the byte.
      const auto pair = [&](std::uint32_t x) {
        const std::uint32_t next = std::min(x + 1, pixels.width - 1);
        return bits == 8 ? index(x, y) : index(x, y) << 4 | index(next, y);
      };
      const std::uint32_t step = bits == 8 ? 1 : 2;
      for (std::uint32_t x = 0; x < pixels.width;) {
        if (x % 8 == 0 && x + 4 * step <= pixels.width) {
          // A zero, then the number of pixels, announces pixels as they are. Four bytes follow, an
          // even number, so no padding is needed.
          data += {0, char(4 * step)};
          for (int i = 0; i < 4; ++i, x += step) data += char(pair(x));
        } else {
          // The count stops at the edge: with 4 bits and a width of 11, pixels 0 to 7 go as they
          // are, then come a run of 2 and a run of 1.
          data += {char(std::min(step, pixels.width - x)), char(pair(x))};
          x += step;
        }
      }
      // Ends the line; the pair 0, 1 after the last line ends the picture.
      data += {0, 0};
      continue;
    }
    std::string row;
    int held = 0, heldBits = 0;
    for (std::uint32_t x = 0; x < pixels.width; ++x) {
      const Byte* const from = pixels.at(x, y);
      if (isIndexed) {
        held = held << bits | index(x, y);
        heldBits += bits;
        if (heldBits == 8 || x + 1 == pixels.width) {
          // The first pixel takes the highest bits, and a last byte that isn't full is moved up:
          // 10 pixels of 1 bit leave 2 bits, shifted by 6.
          row += char(held << (8 - heldBits));
          held = heldBits = 0;
        }
      } else if (bits == 16) {
        row += number(from[0] >> 3 << 11 | from[1] >> 2 << 5 | from[2] >> 3, 2);
      } else {
        row += {char(from[2]), char(from[1]), char(from[0])};
        if (bits == 32) row += '\0';
      }
    }
    // Each row fills a multiple of four bytes: 3 pixels of 24 bits take 9 and are padded to 12.
    row.resize((row.size() + 3) / 4 * 4);
    data += row;
  }
  if (options.hasRuns) data += {0, 1};

  const std::string masks =
      bits == 16 ? number(0xF800, 4) + number(0x7E0, 4) + number(0x1F, 4) : std::string();
  // 3 announces the colour masks, 1 and 2 the runs of 8 and 4 bits, 0 plain rows.
  const int compression = bits == 16 ? 3 : !options.hasRuns ? 0 : bits == 8 ? 1 : 2;
  const std::size_t start = 14 + 40 + masks.size() + palette.size();
  // The unsigned negation wraps to the same bits as the negative number, which is how a reader
  // takes them.
  const std::uint32_t height = options.isFromTop ? -pixels.height : pixels.height;
  return "BM" + number(start + data.size(), 4) + number(0, 4) + number(start, 4) + number(40, 4) +
         number(pixels.width, 4) + number(height, 4) + number(1, 2) + number(bits, 2) +
         number(compression, 4) + number(data.size(), 4) + number(2835, 4) + number(2835, 4) +
         number(0, 4) + number(0, 4) + masks + palette + data;
}

std::string withSize(std::string file, std::uint32_t width, std::uint32_t height) {
  if (file.starts_with("\x89PNG")) {
    file.replace(16, 8, number(width, 4, false) + number(height, 4, false));
    // The checksum covers the chunk's type and its 13 bytes of data, 17 from offset 12. Without a
    // new one, decoders would reject the header before looking at the size.
    const auto crc = ::crc32(0, reinterpret_cast<const Byte*>(file.data()) + 12, 17);
    return file.replace(29, 4, number(crc, 4, false));
  }
  if (file.starts_with("BM")) return file.replace(18, 8, number(width, 4) + number(height, 4));
  // Alters the canvas only; the image's own description keeps its size.
  if (file.starts_with("GIF")) return file.replace(6, 4, number(width, 2) + number(height, 2));
  if (file.starts_with("II*")) {
    std::uint32_t directory;
    std::memcpy(&directory, &file[4], 4);  // tags 256 and 257 come first
    // An entry has 12 bytes, after a count of 2. The tag stays, and type, count and value are
    // replaced, so that the size is a 32-bit number whatever type it had.
    file.replace(directory + 2 + 2, 10, number(4, 2) + number(1, 4) + number(width, 4));
    return file.replace(directory + 14 + 2, 10, number(4, 2) + number(1, 4) + number(height, 4));
  }
  for (std::size_t at = 2; at < file.size();) {  // JPEG: the frame's segment
    if (Byte(file[at + 1]) == 0xC0 || Byte(file[at + 1]) == 0xC2) {
      // After the marker and length comes one byte of precision, then the height before the width.
      return file.replace(at + 5, 4, number(height, 2, false) + number(width, 2, false));
    }
    // The length counts its own two bytes but not the marker: a segment at 2 with length 16 is
    // followed by one at 20.
    at += 2 + (Byte(file[at + 2]) << 8 | Byte(file[at + 3]));
  }
  throw std::runtime_error("No size found");
}

std::string exifSegment(bool isLittle, const ExifDirectory& main,
                        const std::vector<std::pair<std::uint16_t, ExifDirectory>>& others) {
  // Longer values follow the directory.
  const auto written = [&](const ExifDirectory& tags, std::size_t offset) {
    std::string entries = number(tags.size(), 2, isLittle), values;
    // Where the longer values begin: after the count, the entries and the link to a next
    // directory. One tag at offset 8 gives 8 + 2 + 12 + 4 = 26.
    const std::size_t end = offset + 2 + 12 * tags.size() + 4;
    for (const ExifTag& tag : tags) {
      std::string value = tag.text;
      for (const auto n : tag.numbers) value += number(n, tag.type == 3 ? 2 : 4, isLittle);
      // Counts are in units of the type: bytes for text, pairs for rationals. Text is written as
      // given, so a closing zero counts only if the caller includes it.
      const std::size_t count = tag.type == 2   ? value.size()
                                : tag.type == 5 ? tag.numbers.size() / 2
                                                : tag.numbers.size();
      entries +=
          number(tag.tag, 2, isLittle) + number(tag.type, 2, isLittle) + number(count, 4, isLittle);
      if (value.size() > 4) {
        entries += number(end + values.size(), 4, isLittle);
        values += value;
      } else {
        // Up to four bytes stand in the entry itself, at its start in either byte order, with
        // zeros behind.
        value.resize(4);
        entries += value;
      }
    }
    return entries + number(0, 4) + values;
  };
  ExifDirectory all = main;
  // A placeholder, so that the main directory can be measured; its length doesn't depend on the
  // offsets filled in below. With one short tag and one other directory it takes 2 + 24 + 4 = 30
  // bytes, and the other begins at 38.
  for (const auto& [tag, directory] : others) all.push_back({tag, 4, {0}});
  std::size_t end = 8 + written(all, 8).size();
  std::string rest;
  for (std::size_t i = 0; i < others.size(); ++i) {
    all[main.size() + i].numbers = {std::uint32_t(end + rest.size())};
    rest += written(others[i].second, end + rest.size());
  }
  // Offsets count from the byte order mark, not from "Exif", so the directory after this 8-byte
  // header is at 8. The explicit length of 6 keeps the two zero bytes.
  const std::string block = std::string("Exif\0\0", 6) + (isLittle ? "II" : "MM") +
                            number(42, 2, isLittle) + number(8, 4, isLittle) + written(all, 8) +
                            rest;
  // The segment's length is big-endian whatever the block uses, and includes its own two bytes, so
  // the block may have at most 65533.
  return "\xFF\xE1" + number(block.size() + 2, 2, false) + block;
}

}  // namespace testing_support
