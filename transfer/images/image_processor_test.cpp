#include "transfer/images/image_processor.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <cstdlib>

#include "runtime/text/files.h"
#include "testing/captured_log.h"
#include "testing/pictures.h"
#include "testing/temp_dir.h"
#include "transfer/images/exif.h"

using namespace testing_support;
using namespace std::string_literals;

namespace kmx::img {
namespace {

using Result = ImageProcessor::Result;

struct ImageProcessorTest : testing::Test {
  Result::type process(const std::string& file, const PictureRules& rules,
                       bool isLowMemory = false) {
    EXPECT_TRUE(yul::string::writeFile(path, file, 0600));
    picture = {};
    bytes = "old";
    const yul::os::File source(path, O_RDONLY);
    const auto result = processor.readAndProcess(path, source, rules, bytes, picture, isLowMemory);
    EXPECT_FALSE(std::filesystem::exists(dir / "temp"));
    return result;
  }

  const TempDir dir;
  const std::string path = dir / "a \"photo\"";
  ImageProcessor processor{dir.path()};
  ImageProcessor::Picture picture;
  std::string bytes;
};

std::string photo(const Pixels& pixels, std::uint16_t orientation, int quality = 95) {
  const ExifDirectory position{{1, 2, {}, "N\0"s}, {2, 5, {52, 1, 31, 1, 12, 1}}};
  const ExifDirectory main{{271, 2, {}, "Secretcam\0"s}, {274, 3, {orientation}}};
  return makeJpeg(pixels,
                  {.quality = quality, .segment = exifSegment(true, main, {{34853, position}})});
}

const PictureRules roomy{480, 480, 15360, {35, 25, 10}};

TEST_F(ImageProcessorTest, leavesWhatFits) {
  const std::string fitting = photo(samplePixels(300, 200), 6, 60);
  ASSERT_LT(fitting.size(), roomy.maxBytes);
  EXPECT_EQ(process(fitting, roomy), Result::Success);
  EXPECT_FALSE(picture.isChanged);
  EXPECT_EQ(picture.mimeType, "image/jpeg");
  EXPECT_TRUE(bytes == fitting);

  EXPECT_EQ(process(makeGif(samplePixels(20, 20)), roomy), Result::Success);
  EXPECT_FALSE(picture.isChanged);
  EXPECT_EQ(picture.mimeType, "image/gif");
}

TEST_F(ImageProcessorTest, fitsPicturesIntoTheBox) {
  const PictureRules rules{64, 48, 56320, {80, 65}};
  const struct {
    std::uint32_t width, height, expectedWidth, expectedHeight;
  } cases[] = {{200, 100, 64, 32}, {100, 200, 24, 48}, {200, 150, 64, 48}, {300, 1, 64, 1}};
  for (const auto& c : cases) {
    const Pixels pixels = samplePixels(c.width, c.height);
    const std::string files[] = {makeJpeg(pixels), makePng(pixels, {.colours = PngOptions::Rgba}),
                                 makeGif(pixels), makeTiff(pixels), makeBmp(pixels, {.bits = 8})};
    for (const std::string& file : files) {
      ASSERT_EQ(process(file, rules), Result::Success);
      EXPECT_TRUE(picture.isChanged);
      EXPECT_EQ(picture.mimeType, "image/jpeg");
      const Pixels got = referencePixels(bytes);
      EXPECT_EQ(got.width, c.expectedWidth);
      EXPECT_EQ(got.height, c.expectedHeight);
      const std::uint8_t* const last = got.at(got.width - 1, got.height - 1);
      EXPECT_NEAR(last[0], c.height > 1 ? 255 : 0, 50);
      EXPECT_NEAR(last[1], 255, 50);
    }
  }
}

// By the colours at the upper left and the upper right.
TEST_F(ImageProcessorTest, turnsPhotosUpright) {
  const auto red = std::array{255, 0, 0}, green = std::array{0, 255, 0},
             blue = std::array{0, 0, 255}, white = std::array{255, 255, 255};
  const Pixels pixels = samplePixels(300, 200);
  for (int orientation = 0; orientation <= 9; ++orientation) {
    SCOPED_TRACE(orientation);
    ASSERT_EQ(process(photo(pixels, orientation), {64, 48, 56320, {90}}), Result::Success);
    const Pixels got = referencePixels(bytes);
    const bool isOnItsSide = orientation == 6 || orientation == 8;
    EXPECT_EQ(got.width, isOnItsSide ? 42u : 64u);
    EXPECT_EQ(got.height, isOnItsSide ? 64u : 42u);
    const auto left = orientation == 6   ? blue
                      : orientation == 8 ? green
                      : orientation == 3 ? white
                                         : red;
    const auto right = orientation == 6   ? red
                       : orientation == 8 ? white
                       : orientation == 3 ? blue
                                          : green;
    for (int i = 0; i < 3; ++i) {
      EXPECT_NEAR(got.at(0, 0)[i], left[i], 30);
      EXPECT_NEAR(got.at(got.width - 1, 0)[i], right[i], 30);
    }
  }
}

TEST_F(ImageProcessorTest, turnsTiffsUpright) {
  // Where the stored picture's red and green corners belong, left or right and top or bottom.
  const int corners[][4] = {{0, 0, 0, 1}, {1, 0, 1, 1}, {1, 1, 1, 0}, {0, 1, 0, 0}};
  const Pixels stored = samplePixels(200, 100);
  for (int orientation = 5; orientation <= 8; ++orientation) {
    ASSERT_EQ(process(makeTiff(stored, {.orientation = orientation}), {100, 100, 20000, {95}}),
              Result::Success);
    const Pixels shown = referencePixels(bytes);
    ASSERT_EQ(std::pair(shown.width, shown.height), std::pair(50u, 100u));
    const auto& [redX, redY, greenX, greenY] = corners[orientation - 5];
    for (int i = 0; i < 3; ++i) {
      EXPECT_NEAR(shown.at(redX * 49, redY * 99)[i], stored.at(0, 0)[i], 40) << orientation;
      EXPECT_NEAR(shown.at(greenX * 49, greenY * 99)[i], stored.at(199, 0)[i], 40) << orientation;
    }
  }
}

TEST_F(ImageProcessorTest, laysWhatIsTransparentOnWhite) {
  Pixels drawing{200, 200, std::vector<std::uint8_t>(200 * 200 * 4)};
  for (std::size_t i = 3; i < drawing.rgba.size() / 2; i += 4) drawing.rgba[i] = 255;
  Pixels keyed = drawing;
  std::fill(keyed.rgba.begin() + keyed.rgba.size() / 2, keyed.rgba.end(), 255);
  for (const auto& file :
       {makePng(drawing, {.colours = PngOptions::Rgba}), makeTiff(drawing, {.hasAlpha = true}),
        makeGif(keyed, {.isTransparent = true})}) {
    ASSERT_EQ(process(file, {100, 100, 20000, {95}}), Result::Success);
    const Pixels shown = referencePixels(bytes);
    EXPECT_LT(*shown.at(50, 10), 10);
    EXPECT_GT(*shown.at(50, 90), 245);
  }
}

TEST_F(ImageProcessorTest, dropsWhereAndWithWhatAPhotoWasTaken) {
  const std::string source = photo(samplePixels(300, 200), 1);
  ASSERT_NE(source.find("Secretcam"), std::string::npos);
  ASSERT_EQ(process(source, {64, 48, 56320, {90}}), Result::Success);
  ASSERT_TRUE(picture.isChanged);
  EXPECT_EQ(bytes.find("Secretcam"), std::string::npos);
  EXPECT_EQ(ExifInfo().parse(bytes), ExifResult::NoExif);
}

TEST_F(ImageProcessorTest, triesQualitiesUntilTheBytesSuffice) {
  Pixels noise = samplePixels(256, 256);
  for (auto& byte : noise.rgba) byte = std::rand();
  const std::string file = makePng(noise);
  CapturedLog log(8);
  ASSERT_EQ(process(file, {256, 256, 15000, {95, 60, 5, 1}}), Result::Success);
  EXPECT_LE(bytes.size(), 15000u);
  EXPECT_THAT(log.text(), testing::HasSubstr("[5] kmx::img::ImageProcessor: Successfully resized "
                                             "into 256x256 image/jpeg quality=5 size=" +
                                             std::to_string(bytes.size())));
  EXPECT_THAT(log.text(), testing::HasSubstr("Resulting image/jpeg at quality=60 is too large"));
  EXPECT_THAT(log.text(),
              testing::HasSubstr("[6] kmx::img::ImageProcessor[\"" + std::string(dir.path()) +
                                 "/a &\"photo&\"\"]: Looking"));

  for (const std::vector<std::uint32_t>& qualities : {std::vector<std::uint32_t>{}, {95, 60}}) {
    log.clear();
    EXPECT_EQ(process(file, {256, 256, 3000, qualities}), Result::Failure);
    EXPECT_EQ(picture.mimeType, "image/jpeg");
    EXPECT_EQ(
        log.lines().back(),
        "[4] kmx::img::ImageProcessor: No reduction in quality will allow image to be encoded "
        "as <= 3000 bytes; giving up");
  }
}

TEST_F(ImageProcessorTest, refusesWhatItCantTake) {
  const std::string png = makePng(samplePixels(600, 600));
  EXPECT_EQ(process("No picture at all, but a text", roomy), Result::Failure);
  EXPECT_EQ(process("", roomy), Result::Failure);
  EXPECT_EQ(process(png.substr(0, png.size() / 2), roomy), Result::Failure);
  EXPECT_EQ(process(withSize(png, 60000, 60000), roomy), Result::OutOfMemory);
  EXPECT_EQ(process(png, roomy, true), Result::OutOfMemory);
  EXPECT_EQ(process("No picture", roomy, true), Result::Failure);

  // A disk that is full only when the last bytes are written.
  struct rlimit limit;
  ::getrlimit(RLIMIT_FSIZE, &limit);
  const auto before = std::exchange(limit.rlim_cur, 100);
  const yul::os::File source(path, O_RDONLY), target(dir / "target", O_RDWR | O_CREAT, 0600);
  ASSERT_TRUE(yul::string::writeFile(path, png, 0600));
  std::signal(SIGXFSZ, SIG_IGN);
  ::setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_EQ(processor.process(path, source, {64, 48, 15360, {35}}, target, picture),
            Result::Failure);
  EXPECT_FALSE(picture.isChanged);
  limit.rlim_cur = before;
  ::setrlimit(RLIMIT_FSIZE, &limit);
}

TEST_F(ImageProcessorTest, identifies) {
  const std::string file = makePng(samplePixels(31, 7));
  ASSERT_TRUE(yul::string::writeFile(path, file, 0600));
  const auto info = processor.identify(path);
  ASSERT_TRUE(info);
  EXPECT_EQ((std::ostringstream() << *info).str(), "31x7 size=" + std::to_string(file.size()));
  ASSERT_TRUE(yul::string::writeFile(path, "text", 0600));
  EXPECT_FALSE(processor.identify(path));
  EXPECT_FALSE(processor.identify(dir / "missing"));
  EXPECT_TRUE(ImageProcessor::isSupported("application/tif"));
  EXPECT_FALSE(ImageProcessor::isSupported("image/JPEG"));
}

// What a camera gives: 12 megapixels on their side.
TEST_F(ImageProcessorTest, shrinksALargePhoto) {
  const std::string file = photo(samplePixels(4000, 3000), 6, 90);
  const PictureRules rules{1200, 900, 100000, {80, 60, 40, 20}};
  ASSERT_EQ(process(file, rules), Result::Success);
  const Pixels got = referencePixels(bytes);
  EXPECT_EQ(got.width, 900u);
  EXPECT_EQ(got.height, 1200u);
  EXPECT_LE(bytes.size(), rules.maxBytes);
}

}  // namespace
}  // namespace kmx::img
