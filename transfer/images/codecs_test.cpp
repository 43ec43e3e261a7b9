/*
 * Puts the image library through whole files on disk: a test builds a picture in memory, writes it
 * to a temporary directory and has the library decode it, or has the library encode one and reads
 * the result back. Pixels are compared within a tolerance, against a second decoder or against the
 * sample itself. Further tests forge sizes, scans and strips to see that costly files are refused
 * early, and damage files at many places. The fixture loads the library before a test and frees it
 * afterwards.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <numeric>

#include "runtime/os/file.h"
#include "runtime/text/files.h"
#include "testing/pictures.h"
#include "testing/temp_dir.h"
#include "transfer/images/img_image.h"
#include "transfer/images/img_lib.h"
#include "transfer/images/img_stream.h"

using namespace testing_support;

// The modules as the core finds them, on files of every kind.
namespace kmx::img {
namespace {

struct CodecsTest : testing::Test {
  CodecsTest() { EXPECT_EQ(img_lib_init(library), img_ok); }
  ~CodecsTest() override { img_lib_free(library); }

  // The same path is written again by each call, so a test has one input at a time. The name has
  // no extension, which leaves the decoder nothing but the content to tell the format by.
  std::string pathOf(const std::string& file) {
    const std::string path = dir / "picture";
    EXPECT_TRUE(yul::string::writeFile(path, file, 0600));
    return path;
  }

  // The status comes back unchecked, since some tests expect a failure. The temporary path string
  // lives until the call has returned, so its c_str() stays valid.
  std::uint32_t decode(const std::string& file, img_image& image,
                       const img_decode_hooks& hooks = {}) {
    return img_decode_file(*library, pathOf(file).c_str(), hooks, image);
  }

  const TempDir dir;
  img_lib* library = nullptr;
};

// Takes 4 bytes a pixel, so the image must have been decoded to a 32-bit format. Rows are copied
// one by one because the stride may be larger than 4 * width, and padding must not get into the
// comparison.
Pixels pixelsOf(const img_image& image) {
  Pixels pixels{image.width, image.height, {}};
  for (std::uint32_t y = 0; y < image.height; ++y) {
    const auto* const row = static_cast<const std::uint8_t*>(image.pixels) + y * image.stride;
    pixels.rgba.insert(pixels.rgba.end(), row, row + std::size_t{4} * image.width);
  }
  return pixels;
}

// The greatest difference of any colour, where something is to be seen.
int difference(const Pixels& a, const Pixels& b) {
  // No two bytes differ by more than 255, so 1000 fails every tolerance used here.
  if (a.width != b.width || a.height != b.height) return 1000;
  int most = 0;
  for (std::size_t i = 0; i < a.rgba.size(); ++i) {
    // i | 3 is the index of the pixel's alpha byte: 4 to 7 all give 7. Pixels that are clear in
    // both pictures are passed over, as decoders may leave different colours in them.
    if (a.rgba[i | 3] || b.rgba[i | 3]) most = std::max(most, std::abs(a.rgba[i] - b.rgba[i]));
  }
  return most;
}

TEST_F(CodecsTest, decodesWhatAnIndependentDecoderDoes) {
  const Pixels sample = samplePixels(61, 43);
  Pixels clear = sample;
  // Alpha rises from 0 at the first pixel to 254 at the last, so clear and half-clear pixels are
  // both covered.
  for (std::size_t i = 3; i < clear.rgba.size(); i += 4)
    clear.rgba[i] = i * 255 / clear.rgba.size();
  const Pixels canvas = samplePixels(40, 24);

  // The tolerance is in steps of one channel: 0 where the pixels must match exactly, 1 where
  // rounding may differ, more for the losses of JPEG. BMPs with runs are compared with the same
  // picture stored without runs.
  const struct {
    const char* name;
    std::string file;
    int tolerance;
    Pixels expected = {};  // for what the other decoder doesn't read
  } cases[] = {
      {"JPEG", makeJpeg(sample), 4},
      {"JPEG grey", makeJpeg(sample, {.colours = JpegOptions::Grey}), 2},
      {"JPEG progressive", makeJpeg(sample, {.isProgressive = true}), 4},
      {"JPEG of inks", makeJpeg(sample, {.colours = JpegOptions::Cmyk}), 8, sample},
      {"PNG", makePng(sample), 0},
      {"PNG interlaced", makePng(sample, {.isInterlaced = true}), 0},
      {"PNG grey", makePng(sample, {.colours = PngOptions::Grey}), 0},
      {"PNG grey 16", makePng(sample, {.colours = PngOptions::Grey, .bitDepth = 16}), 1},
      {"PNG 16", makePng(sample, {.bitDepth = 16}), 1},
      {"PNG alpha", makePng(clear, {.colours = PngOptions::Rgba}), 0},
      {"PNG alpha interlaced 16",
       makePng(clear, {.colours = PngOptions::Rgba, .bitDepth = 16, .isInterlaced = true}), 1},
      {"PNG palette", makePng(sample, {.colours = PngOptions::Palette}), 0},
      {"PNG clear palette", makePng(sample, {.colours = PngOptions::TransparentPalette}), 0},
      {"GIF", makeGif(sample), 0},
      {"GIF interlaced", makeGif(sample, {.isInterlaced = true}), 0},
      {"GIF transparent", makeGif(sample, {.isTransparent = true}), 0},
      {"GIF on a canvas", makeGif(canvas, {.isTransparent = true, .margin = 9}), 0},
      {"BMP 1", makeBmp(sample, {.bits = 1}), 0},
      {"BMP 4", makeBmp(sample, {.bits = 4}), 0},
      {"BMP 8", makeBmp(sample, {.bits = 8}), 0},
      {"BMP 16", makeBmp(sample, {.bits = 16}), 1},
      {"BMP 24", makeBmp(sample), 0},
      {"BMP 24 from the top", makeBmp(sample, {.isFromTop = true}), 0},
      {"BMP 32", makeBmp(sample, {.bits = 32}), 0},
      {"BMP runs 8", makeBmp(sample, {.bits = 8, .hasRuns = true}), 0,
       referencePixels(makeBmp(sample, {.bits = 8}))},
      {"BMP runs 4", makeBmp(sample, {.bits = 4, .hasRuns = true}), 0,
       referencePixels(makeBmp(sample, {.bits = 4}))},
      {"TIFF", makeTiff(sample), 0, sample},
      {"TIFF 16", makeTiff(sample, {.bitDepth = 16}), 0, sample},
      {"TIFF tiled", makeTiff(sample, {.isTiled = true}), 0, sample},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // A width of 0 means that the case brought no pixels of its own, so the second decoder reads
    // the same file.
    const Pixels expected = c.expected.width ? c.expected : referencePixels(c.file);
    // Without this, two empty pictures would pass as equal.
    ASSERT_TRUE(expected.width);
    Image image;
    image.format = img_rgba32;
    // The wanted format is set along with its flag before decoding, so palettes and grey files
    // come back as the 4 bytes a pixel that pixelsOf reads.
    image.flags = img_has_format | img_apply_transparent;
    ASSERT_EQ(decode(c.file, image), img_ok);
    EXPECT_LE(difference(pixelsOf(image), expected), c.tolerance);
  }
}

TEST_F(CodecsTest, writesJpegs) {
  const Pixels sample = samplePixels(61, 43);
  img_image source{};
  // The image borrows the sample's memory, so the sample has to outlive it. The cast is needed
  // because the field isn't const.
  source.pixels = const_cast<std::uint8_t*>(sample.rgba.data());
  source.stride = 4 * sample.width;
  source.width = sample.width;
  source.height = sample.height;
  source.format = img_rgba32;
  source.flags = img_has_format | img_has_width | img_has_height | img_has_quality;
  // Starts at 0, so the first file must merely have content; after that, a higher quality must
  // give a larger file.
  std::size_t lastSize = 0;
  for (const std::uint32_t quality : {10, 50, 95}) {
    source.quality = quality;
    const std::string path = dir / "new.JPG";
    ASSERT_EQ(img_encode_file(*library, path.c_str(), {}, source), img_ok);
    std::string file;
    ASSERT_TRUE(yul::string::readFile(path, file));
    EXPECT_GT(file.size(), lastSize);
    lastSize = file.size();
    // Quality 95 has to come within 12 steps of the sample; 10 and 50 may be off by 60.
    EXPECT_LE(difference(referencePixels(file), sample), quality == 95 ? 12 : 60) << quality;
  }

  // No format is asked for here, so the GIF stays indexed and the encoder has to go through its
  // palette. The result is measured against the GIF as the second decoder reads it.
  Image indexed;
  const std::string gif = makeGif(sample);
  ASSERT_EQ(decode(gif, indexed), img_ok);
  ASSERT_EQ(indexed.format, img_index8);
  const std::string path = dir / "new.jpeg";
  std::string file;
  ASSERT_EQ(img_encode_file(*library, path.c_str(), {}, indexed), img_ok);
  ASSERT_TRUE(yul::string::readFile(path, file));
  EXPECT_LE(difference(referencePixels(file), referencePixels(gif)), 60);

  // The same source was accepted under .JPG, so it is the extension that is refused, and no file
  // may be left behind.
  EXPECT_EQ(img_encode_file(*library, (dir / "new.png").c_str(), {}, source), img_not_offered);
  EXPECT_FALSE(std::filesystem::exists(dir / "new.png"));
}

// A few bytes claim gigabytes.
TEST_F(CodecsTest, refusesHugePicturesBeforeTakingMemory) {
  const Pixels sample = samplePixels(16, 16);
  for (const std::string& file :
       {makeJpeg(sample), makeJpeg(sample, {.isProgressive = true}), makePng(sample),
        makeGif(sample), makeBmp(sample), makeBmp(sample, {.bits = 8, .hasRuns = true}),
        makeTiff(sample)}) {
    SCOPED_TRACE(file.substr(0, 4));
    bool hasBegun = false;
    // The hook records that decoding got as far as its begin step; the refusal has to come before
    // that.
    const img_decode_hooks hooks{.begin =
                                     [](void* user, img_image*, std::uint32_t) {
                                       *static_cast<bool*>(user) = true;
                                       return std::uint32_t{};
                                     },
                                 .user = &hasBegun};
    Image image;
    // 60000 by 60000 are 3.6 billion pixels, or 14.4 GB at 4 bytes each.
    EXPECT_EQ(decode(withSize(file, 60000, 60000), image, hooks), img_no_memory);
    EXPECT_FALSE(hasBegun);
    EXPECT_EQ(image.pixels, nullptr);
  }
}

// Each scan goes over all pixels, and takes a few bytes.
TEST_F(CodecsTest, refusesJpegsThatTakeForever) {
  std::string file = withSize(makeJpeg(samplePixels(16, 16), {.isProgressive = true}), 8000, 8000);
  // FF DA starts a scan, so this is the last scan together with the end marker behind it.
  const std::string lastScan = file.substr(file.rfind("\xFF\xDA"));
  // The end marker takes 2 bytes. It has to go, or a decoder would stop before the added scans.
  file.resize(file.size() - 2);
  // 5000 more scans over 64 million pixels each, for a few bytes apiece.
  for (int i = 0; i < 5000; ++i) file += lastScan.substr(0, lastScan.size() - 2);
  Image image;
  EXPECT_EQ(decode(file, image), img_failed);
}

// All strips may claim the same bytes.
TEST_F(CodecsTest, refusesTiffsThatTakeForever) {
  constexpr std::uint32_t rows = 60000, claimed = 1 << 20;
  // Cutting off 10 bytes, the marker, the length and the Exif name, leaves a plain TIFF file. Its
  // picture is 1 pixel wide with one row to a strip, so it needs 60000 strips.
  const auto directory = [&](std::uint32_t start) {
    return exifSegment(true, {{256, 4, {1}},
                              {257, 4, {rows}},
                              {258, 3, {8}},
                              {259, 3, {32773}},  // packed runs
                              {262, 3, {1}},
                              {273, 4, std::vector<std::uint32_t>(rows, start)},
                              {278, 4, {1}},
                              {279, 4, std::vector<std::uint32_t>(rows, claimed)}})
        .substr(10);
  };
  // The offsets have a fixed width, so the size is the same for any start. The first call measures
  // it, the second points every strip just behind the directory, at the one shared MiB. Unpacked
  // strip by strip, that would be about 63 GB of input.
  const std::uint32_t start = directory(0).size();
  Image image;
  EXPECT_EQ(decode(directory(start) + std::string(claimed, '\0'), image), img_failed);
}

// The results are ignored, since damage may or may not be noticed; what counts is that decoding
// returns without a crash.
TEST_F(CodecsTest, survivesDamage) {
  const Pixels sample = samplePixels(33, 21);
  for (const std::string& file :
       {makeJpeg(sample, {.isProgressive = true}), makePng(sample, {.isInterlaced = true}),
        makeGif(sample), makeBmp(sample, {.bits = 4, .hasRuns = true}), makeTiff(sample)}) {
    // The step grows with the file, so at most 50 places are tried: 1000 bytes give steps of 21
    // and 48 places. Length 0 tries the empty file.
    for (std::size_t length = 0; length < file.size(); length += 1 + file.size() / 50) {
      Image cut, changed;
      decode(file.substr(0, length), cut);
      std::string damaged = file;
      // Flipping all bits makes sure that the byte really changes.
      damaged[length] ^= 0xFF;
      decode(damaged, changed);
    }
  }
}

}  // namespace
}  // namespace kmx::img
