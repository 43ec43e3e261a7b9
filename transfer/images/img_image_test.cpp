/*
 * Checks pixel conversion, copying, turning and scaling on small pictures whose results can be
 * worked out by hand. Most tests fill a Picture with numbered pixels, run one operation into a
 * target and compare the first byte of each pixel, so a pixel in the wrong place shows up as a
 * wrong number. Formats are given as plain numbers, and the expected bytes show their channel
 * order.
 */
#include "transfer/images/img_image.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>

#include "testing/pictures.h"

namespace kmx::img {
namespace {

using Row = std::vector<std::uint8_t>;

constexpr std::uint32_t directFormats[] = {
    0x8,    0x1018, 0x1001018, 0x1110, 0x1210,    0x1510,    0x1610,    0x1001110, 0x1001210,
    0x1120, 0x1220, 0x1520,    0x1620, 0x1001120, 0x1001220, 0x1001520, 0x1001620};

Row converted(std::uint32_t from, const Row& pixels, std::uint32_t to) {
  // The count follows from the bits: two bytes of a 4-bit format make 8 * 2 / 4 = 4 pixels.
  const std::uint32_t count = 8 * pixels.size() / bitsPerPixel(from);
  Row out(bytesOf(to, count));
  EXPECT_EQ(img_convert_row(from, pixels.data(), to, out.data(), count), img_ok);
  return out;
}

TEST(PixelFormatTest, convertsPixels) {
  // As 0x1520 this is blue 0x10, green 0x20, red 0x30 and alpha 0x40. Its grey is (616 * 48 + 1208
  // * 32 + 224 * 16) / 2048 = 35, or 0x23.
  const Row blueFirst{0x10, 0x20, 0x30, 0x40};
  const struct {
    std::uint32_t from;
    Row pixels;
    std::uint32_t to;
    Row expected;
  } cases[] = {
      {0x1001110, {0x00, 0xF8, 0xE0, 0x07}, 0x1018, {0, 0, 0xFF, 0, 0xFF, 0}},
      {0x1520, blueFirst, 0x8, {0x23}},
      {0x1001520, {0x30, 0x20, 0x10, 0x40}, 0x8, {0x23}},
      {0x1520, blueFirst, 0x1620, {0x40, 0x30, 0x20, 0x10}},
      {0x1520, blueFirst, 0x1001620, {0x40, 0x10, 0x20, 0x30}},
      {0x1520, blueFirst, 0x1120, {0x10, 0x20, 0x30, 0xFF}},
      {0x1520, {0, 0, 0, 127, 0, 0, 0, 128}, 0x1510, {0, 0, 0, 0x80}},
      {0x1520, blueFirst, 0x408, {0x40}},
      {0x1610, {0x80, 0, 0x7F, 0xFF}, 0x408, {0xFF, 0}},
      {0x1510, {0x10, 0x42}, 0x8, {(616 * 16 + 1208 * 16 + 224 * 16) >> 8}},
      {0x1001210, {0x84, 0x10}, 0x8, {(616 * 16 + 604 * 32 + 224 * 16) >> 8}},
      {0x1110, {0x10, 0xC2}, 0x1001018, {0x84, 0x84, 0x84}},
      {0x8, {7}, 0x1001220, {0xFF, 7, 7, 7}},
      {0x804, {0x12, 0x30}, 0x808, {1, 2, 3, 0}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(converted(c.from, c.pixels, c.to), c.expected) << std::hex << c.from << ' ' << c.to;
  }

  // Black and white go through all pairs; grey of few bits isn't quite white.
  for (const std::uint32_t from : directFormats) {
    for (const std::uint32_t to : directFormats) {
      // Grey goes to one format, on to the other and back. White in five bits is 31 for each
      // channel, and 2048 * 31 >> 8 is 248, hence the bound of 0xF8.
      const Row pixels = converted(to, converted(from, converted(0x8, {0, 0xFF}, from), to), 0x8);
      EXPECT_THAT(pixels, testing::ElementsAre(0, testing::Ge(0xF8))) << std::hex << from << to;
    }
  }
  std::uint32_t pixel = 0;
  // Colours can't be turned into indexes, nor alpha alone into colours.
  EXPECT_EQ(img_convert_row(0x1018, &pixel, 0x808, &pixel, 1), img_unsupported);
  EXPECT_EQ(img_convert_row(0x408, &pixel, 0x1520, &pixel, 1), img_unsupported);
}

// Source and target are the same buffer. The first pixel's three output bytes cover both bytes of
// indexes, so an expander that wrote from the front without saving them would read its own output.
TEST(PixelFormatTest, expandsIndexesInPlace) {
  std::uint32_t table[256] = {0x111111, 0x222222};
  Row row(3 * 9);
  // The highest bit is the first pixel, so pixels 1 and 8 have index 1, and their colours land at
  // bytes 3 and 24.
  row[0] = 0b01000000;
  row[1] = 0b10000000;
  img_palette_expander(0x801, 0x1018)(row.data(), row.data(), 9, table);
  Row expected(3 * 9, 0x11);
  std::fill_n(expected.begin() + 3, 3, 0x22);
  std::fill_n(expected.begin() + 24, 3, 0x22);
  EXPECT_EQ(row, expected);
}

// An image over bytes of its own, whose pixels are numbered unless they are given.
struct Picture : Image {
  Picture(std::uint32_t format, std::uint32_t width, std::uint32_t height) {
    this->format = format;
    this->width = width;
    this->height = height;
    flags = img_has_format | img_has_width | img_has_height;
    // Not needed afterwards, as the destructor of Image frees by the flags.
    std::uint32_t allocated;
    EXPECT_EQ(img_image_alloc(*this, allocated), img_ok);
    const std::uint32_t size = bitsPerPixel(format) / 8;
    // All bytes of a pixel get its number, which wraps after 255. Needs a format of at least 8
    // bits a pixel, since size would be 0 otherwise.
    for (std::uint32_t i = 0; i < width * height; ++i)
      std::memset(at(i % width, i / width), i, size);
  }
  std::uint8_t* at(std::uint32_t x, std::uint32_t y) {
    return static_cast<std::uint8_t*>(pixels) + y * stride + x * bitsPerPixel(format) / 8;
  }
};

// One byte a pixel is enough, as Picture gives all bytes of a pixel the same value. Going by
// stride leaves out the padding at the end of rows.
Row firstBytes(const img_image& image) {
  Row bytes;
  for (std::uint32_t y = 0; y < image.height; ++y) {
    for (std::uint32_t x = 0; x < image.width; ++x) {
      bytes.push_back(static_cast<std::uint8_t*>(
          image.pixels)[y * image.stride + x * bitsPerPixel(image.format) / 8]);
    }
  }
  return bytes;
}

TEST(ImgImageTest, copiesWhatLiesInBoth) {
  Picture source(0x1018, 3, 3);
  // Three pixels take 9 bytes, rounded up to a multiple of 4.
  EXPECT_EQ(source.stride, 12);
  Image target;
  target.width = 2;
  target.height = 4;
  target.format = 0x8;
  target.flags = img_has_width | img_has_height | img_has_format;
  ASSERT_EQ(img_copy(source, target), img_ok);
  // The source's rows are 0 1 2, 3 4 5 and 6 7 8. The target takes the first two columns, and its
  // fourth row, which the source lacks, stays zero.
  EXPECT_EQ(firstBytes(target), (Row{0, 1, 3, 4, 6, 7, 0, 0}));

  Image indexed;
  indexed.format = img_index8;
  indexed.flags = img_has_format;
  EXPECT_EQ(img_copy(source, indexed), img_unsupported);
  Image huge;
  huge.format = 0x1018;
  huge.width = huge.height = 60000;
  std::uint32_t allocated;
  // 180000 bytes a row times 60000 rows is above the limit of 32 bits, so this fails before
  // anything is allocated.
  EXPECT_EQ(img_image_alloc(huge, allocated), img_no_memory);
}

TEST(ImgImageTest, turns) {
  const struct {
    std::uint32_t angle;
    std::uint32_t width;
    Row expected;
  } cases[] = {
      {0, 4, {0, 1, 2, 3, 4, 5, 6, 7}},
      {quarterTurn, 2, {4, 0, 5, 1, 6, 2, 7, 3}},
      {halfTurn, 4, {7, 6, 5, 4, 3, 2, 1, 0}},
      {threeQuarterTurn, 2, {3, 7, 2, 6, 1, 5, 0, 4}},
  };
  // One, three, two and four bytes a pixel, since moving pixels depends on their size.
  for (const std::uint32_t format : {0x8, 0x1018, 0x1510, 0x1520}) {
    Picture source(format, 4, 2);
    for (const auto& c : cases) {
      Image target;
      ASSERT_EQ(img_rotate(source, target, c.angle), img_ok);
      EXPECT_EQ(target.width, c.width);
      EXPECT_EQ(firstBytes(target), c.expected) << std::hex << format << ' ' << c.angle;
    }
  }
  Image target;
  EXPECT_EQ(img_rotate(Picture(0x8, 4, 2), target, 1), img_unsupported);
}

// A target whose rows go to a function gets the same picture, in strips.
TEST(ImgImageTest, turnsForARowFunction) {
  // 95 pixels, so each number is unique within a byte and a misplaced run can't go unnoticed.
  Picture source(0x1018, 5, 19);
  for (const std::uint32_t angle : {quarterTurn, halfTurn, threeQuarterTurn, 0u}) {
    Image expected;
    ASSERT_EQ(img_rotate(source, expected, angle), img_ok);
    Picture got(0x1018, expected.width, expected.height);
    // Has no format or size, which therefore follow from the source and the angle.
    img_image target{};
    target.pixels = reinterpret_cast<void*>(
        +[](void* user, std::uint32_t x, std::uint32_t y, std::uint32_t count, void* pixels) {
          // Three bytes a pixel, as both pictures are 0x1018.
          std::memcpy(static_cast<Picture*>(user)->at(x, y), pixels, 3 * count);
        });
    target.stride = reinterpret_cast<std::intptr_t>(&got);
    target.flags = img_uses_rows;
    ASSERT_EQ(img_rotate(source, target, angle), img_ok);
    EXPECT_EQ(firstBytes(got), firstBytes(expected)) << angle;
  }
}

TEST(ImgImageTest, scalesToProportionalSides) {
  const struct {
    std::uint32_t width, height, toWidth, toHeight;
    std::uint32_t expectedWidth, expectedHeight;
  } cases[] = {
      {2000, 1000, 640, 0, 640, 320},
      {1000, 2000, 0, 480, 240, 480},
      {1000, 1000, 1, 0, 1, 1},
      {640, 3, 320, 0, 320, 1},
      {1, 1, 2, 0, 2, 2},
      {2, 1, 1, 1, 1, 1},
      {3, 5, 70, 4, 70, 4},
      {1, 700, 1, 1, 1, 1},
      {7, 7, 0, 0, 7, 7},
  };
  for (const auto& c : cases) {
    for (const std::uint32_t format : {0x8, 0x1018, 0x1510, 0x1610, 0x1001110, 0x1520}) {
      Picture source(format, c.width, c.height);
      // Any mean of white is white, so another value means that weights don't add up or that
      // pixels were left unwritten.
      std::memset(source.pixels, 0xFF, source.stride * source.height);
      Image target;
      target.width = c.toWidth;
      target.height = c.toHeight;
      if (c.toWidth) target.flags |= img_has_width;
      if (c.toHeight) target.flags |= img_has_height;
      ASSERT_EQ(img_resize(source, target), img_ok);
      EXPECT_EQ(target.width, c.expectedWidth);
      EXPECT_EQ(target.height, c.expectedHeight);
      EXPECT_THAT(firstBytes(target), testing::Each(0xFF)) << std::hex << format;
    }
  }
}

TEST(ImgImageTest, samplesPixelsAndMeansOfTwo) {
  Picture source(0x8, 3, 1);
  const std::uint8_t pixels[] = {10, 20, 40};
  std::memcpy(source.pixels, pixels, 3);
  Image target;
  target.width = 5;
  target.height = 1;
  target.flags = img_has_width | img_has_height;
  ASSERT_EQ(img_resize(source, target), img_ok);
  // Positions between two pixels get their mean: 15 from 10 and 20, 30 from 20 and 40.
  EXPECT_EQ(firstBytes(target), (Row{10, 15, 20, 30, 40}));

  Image index, unworkable;
  index.format = img_index8;
  unworkable.format = 0x1001120;
  index.width = unworkable.width = 5;
  index.flags = unworkable.flags = img_has_format | img_has_width;
  // Resizing refuses an indexed target, and 0x1001120 as well.
  EXPECT_EQ(img_resize(source, index), img_unsupported);
  EXPECT_EQ(img_resize(source, unworkable), img_unsupported);
}

// Against the mean of each pixel's area.
TEST(ImgImageTest, shrinksSoftPicturesAsTheMeanDoes) {
  const auto sample = testing_support::samplePixels(600, 400);
  img_image source{};
  // The cast is needed because img_image has no pointer to const pixels; here the image serves as
  // a source.
  source.pixels = const_cast<std::uint8_t*>(sample.rgba.data());
  source.stride = 4 * sample.width;
  source.width = sample.width;
  source.height = sample.height;
  source.format = img_rgba32;
  source.flags = img_has_format | img_has_width | img_has_height;
  for (const std::uint32_t format : {0x1520, 0x1001018}) {
    Image target;
    target.format = format;
    target.width = 90;
    target.flags = img_has_format | img_has_width;
    ASSERT_EQ(img_resize(source, target), img_ok);
    // The height follows from the width: 400 * 90 / 600 = 60.
    ASSERT_EQ(target.height, 60u);
    const std::uint32_t bytes = bitsPerPixel(format) / 8;
    for (std::uint32_t y = 0; y < 60; ++y) {
      for (std::uint32_t x = 0; x < 90; ++x) {
        const auto* const got =
            static_cast<std::uint8_t*>(target.pixels) + y * target.stride + x * bytes;
        // Each target pixel covers 20 / 3 source pixels a side, and adding 3 goes to about the
        // middle: x = 3 starts at column 20 and looks at 23.
        const auto* const expected = sample.at(x * 20 / 3 + 3, y * 20 / 3 + 3);
        for (int i = 0; i < 3; ++i) {
          // 0x1520 has blue first while the sample has red first, so its channels are compared in
          // reverse. The tolerance of 5 leaves room for the difference between sampling and
          // averaging.
          ASSERT_NEAR(got[format == 0x1520 ? 2 - i : i], expected[i], 5) << x << ' ' << y;
        }
      }
    }
  }
}

}  // namespace
}  // namespace kmx::img
