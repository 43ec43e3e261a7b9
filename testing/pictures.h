#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// Pictures of all kinds, made by the formats' own libraries.
namespace testing_support {

struct Pixels {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::vector<std::uint8_t> rgba;

  const std::uint8_t* at(std::uint32_t x, std::uint32_t y) const {
    return &rgba[(std::size_t{y} * width + x) * 4];
  }
};

// Opaque, with soft changes and another colour in each corner: red, green, blue, and white at the
// lower right.
Pixels samplePixels(std::uint32_t width, std::uint32_t height);

// What an independent decoder makes of a JPEG, PNG, GIF or BMP file; no pixels if it takes none.
Pixels referencePixels(const std::string& file);

struct JpegOptions {
  enum Colours { Rgb, Grey, Cmyk } colours = Rgb;
  bool isProgressive = false;
  int quality = 95;
  std::string segment = {};  // an APP1 segment to put in, as of exifSegment
};
std::string makeJpeg(const Pixels& pixels, const JpegOptions& options = {});

struct PngOptions {
  enum Colours { Rgb, Rgba, Grey, Palette, TransparentPalette } colours = Rgb;
  int bitDepth = 8;  // or 16, without palette
  bool isInterlaced = false;
};
std::string makePng(const Pixels& pixels, const PngOptions& options = {});

struct GifOptions {
  bool isInterlaced = false;
  bool isTransparent = false;  // where the pixels are white
  int margin = 0;              // of the canvas around the picture
};
std::string makeGif(const Pixels& pixels, const GifOptions& options = {});

struct TiffOptions {
  bool isGrey = false;
  int bitDepth = 8;  // or 16
  bool isTiled = false;
  int orientation = 1;  // the pixels are stored as they are
  bool hasAlpha = false;
};
std::string makeTiff(const Pixels& pixels, const TiffOptions& options = {});

struct BmpOptions {
  int bits = 24;  // 1, 4, 8, 16 (565), 24 or 32
  bool isFromTop = false;
  bool hasRuns = false;  // 4 or 8 bits
};
std::string makeBmp(const Pixels& pixels, const BmpOptions& options = {});

// Changes what a file claims about its size.
std::string withSize(std::string file, std::uint32_t width, std::uint32_t height);

struct ExifTag {
  std::uint16_t tag;
  std::uint16_t type;
  std::vector<std::uint32_t> numbers;  // two for a rational
  std::string text = {};               // for ASCII
};
using ExifDirectory = std::vector<ExifTag>;

// The whole segment, marker included. Other directories are pointed to by tags of the main one.
std::string exifSegment(bool isLittleEndian, const ExifDirectory& main,
                        const std::vector<std::pair<std::uint16_t, ExifDirectory>>& others = {});

}  // namespace testing_support
