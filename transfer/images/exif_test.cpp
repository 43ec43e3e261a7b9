/*
 * Checks the EXIF parser on segments built in memory: every field in both byte orders, then a good
 * segment damaged at chosen offsets, then a directory made to be slow. The expected texts end in a
 * zero byte because the parser keeps it.
 */
#include "transfer/images/exif.h"

#include <gmock/gmock.h>

#include <sstream>

#include "testing/pictures.h"
#include "transfer/images/exif_entry.h"

using namespace testing_support;
using namespace std::string_literals;

namespace kmx::img {
namespace {

constexpr std::uint16_t cameraDirectory = 34665;

TEST(ExifTest, readsBothByteOrders) {
  // An entry has a tag, a type, its numbers and its text. With their zero bytes, "Ma" takes 3
  // bytes and fits into the entry, while "Model 7" takes 8 and is reached by an offset, so both
  // ways are covered. The s suffix keeps the zeros in the strings.
  const ExifDirectory main{{270, 2, {}, "The lake in the morning\0"s},
                           {271, 2, {}, "Ma\0"s},
                           {272, 2, {}, "Model 7\0"s},
                           {258, 3, {8}},
                           {274, 3, {6}},
                           {305, 2, {}, "2.1\0"s},
                           {306, 2, {}, "2015:06:07 08:09:10\0"s},
                           {33432, 2, {}, "Mine\0"s}};
  // Type 5 takes a numerator and a denominator. Width and height come as LONG and SHORT on
  // purpose, since both are accepted.
  const ExifDirectory camera{
      {33434, 5, {1, 50}},    {33437, 5, {28, 10}},    {34855, 3, {400}},  {36867, 2, {}, "a\0"s},
      {36868, 2, {}, "b\0"s}, {37521, 2, {}, "42\0"s}, {37377, 5, {3, 0}}, {37380, 5, {1, 4}},
      {37382, 5, {72, 1}},    {37383, 3, {5}},         {37385, 3, {16}},   {37386, 5, {35, 1}},
      {41989, 3, {50}},       {40962, 4, {4000}},      {40963, 3, {3000}}};
  for (const bool isLittle : {true, false}) {
    ExifInfo info;
    // Inside a real JPEG the segment isn't at the start, so the parser has to search for it.
    const std::string file = makeJpeg(
        samplePixels(8, 8), {.segment = exifSegment(isLittle, main, {{cameraDirectory, camera}})});
    ASSERT_EQ(info.parse(file), ExifResult::Ok);
    EXPECT_EQ(info.byteAlign, isLittle);
    EXPECT_EQ(info.imageDescription, "The lake in the morning\0"s);
    EXPECT_EQ(info.make, "Ma\0"s);
    EXPECT_EQ(info.model, "Model 7\0"s);
    EXPECT_EQ(info.orientation, 6);
    EXPECT_EQ(info.bitsPerSample, 8);
    EXPECT_EQ(info.software, "2.1\0"s);
    EXPECT_EQ(info.dateTime, "2015:06:07 08:09:10\0"s);
    EXPECT_EQ(info.rightsNotice, "Mine\0"s);
    EXPECT_EQ(info.dateTimeOriginal, "a\0"s);
    EXPECT_EQ(info.dateTimeDigitized, "b\0"s);
    EXPECT_EQ(info.subSecTimeOriginal, "42\0"s);
    // Exact comparison works because 1.0 / 50 rounds to the same double as the literal.
    EXPECT_EQ(info.exposureTime, 0.02);
    EXPECT_EQ(info.fNumber, 2.8);
    EXPECT_EQ(info.isoSpeedRatings, 400);
    EXPECT_EQ(info.shutterSpeedValue, 0);  // divided by zero
    EXPECT_EQ(info.exposureBiasValue, 0.25);
    EXPECT_EQ(info.subjectDistance, 72);
    EXPECT_EQ(info.meteringMode, 5);
    EXPECT_EQ(info.flash, 1);
    EXPECT_EQ(info.focalLength, 35);
    EXPECT_EQ(info.focalLengthIn35mm, 50);
    EXPECT_EQ(info.imageWidth, 4000u);
    EXPECT_EQ(info.imageHeight, 3000u);
  }
}

TEST(ExifTest, answersForWhatIsDamaged) {
  const std::string good = exifSegment(true, {{274, 3, {6}}, {271, 2, {}, "A maker\0"s}});
  // Overwrites bytes in a copy without changing its length, so the offsets below hold for every
  // case.
  const auto with = [&](std::size_t offset, std::string_view bytes) {
    return std::string(good).replace(offset, bytes.size(), bytes);
  };
  // The segment's length lies at 2, the TIFF header at 10, the entries from 20 on.
  const struct {
    // A length of 15 is one too short and 65535 runs past the end; 43 replaces the 42 of the
    // header; 255 entries don't fit. The second entry starts at 32, so 40 is the offset of its
    // text. The last case turns it into a link to 10 + 255, beyond the end.
    std::string data;
    ExifResult::type result;
    std::uint16_t orientation = 0;
    std::string make = {};
  } cases[] = {
      {good, ExifResult::Ok, 6, "A maker\0"s},
      {"", ExifResult::NoExif},
      {"\xFF", ExifResult::NoExif},
      {"\xFF\xE1\x00"s, ExifResult::NoExif},
      {"GIF89a and no marker", ExifResult::NoExif},
      {with(2, "\0\x0F"s), ExifResult::Corrupt},
      {with(2, "\xFF\xFF"), ExifResult::Corrupt},
      {with(4, "http:/"), ExifResult::NoExif},
      {with(4, "http:/") + good, ExifResult::Ok, 6, "A maker\0"s},
      {with(10, "IM"), ExifResult::UnknownByteAlignment},
      {with(12, "\x2B"), ExifResult::Corrupt},
      {with(14, "\xFF\xFF\xFF\xFF"), ExifResult::Corrupt},
      {with(18, "\xFF"), ExifResult::Corrupt},
      {with(22, "\x04"), ExifResult::Ok, 0, "A maker\0"s},  // the orientation as LONG
      {with(22, "\x08"), ExifResult::Ok, 0, "A maker\0"s},  // as SSHORT
      {with(40, "\xF8\xFF\xFF\xFF"), ExifResult::Ok, 6},    // a text near 2^32
      {with(32, "\x69\x87\x04\0\1\0\0\0\xFF\0\0\0"s), ExifResult::Ok,
       6},  // a directory beyond the end
  };
  for (const auto& c : cases) {
    // The index of the case, as the data is hardly readable.
    SCOPED_TRACE(&c - cases);
    ExifInfo info;
    EXPECT_EQ(info.parse(c.data), c.result);
    // Failing cases keep the defaults, so this also checks that nothing was stored.
    EXPECT_EQ(info.orientation, c.orientation);
    EXPECT_EQ(info.make, c.make);
  }
  EXPECT_EQ((std::ostringstream() << ExifResult::NoExif << ExifResult::type(7)).str(),
            "NoExif*unknown* [code=7]");
}

// Each text could be the whole file.
TEST(ExifTest, isQuickWithManyTexts) {
  constexpr std::size_t count = 60000;
  std::string file = exifSegment(true, ExifDirectory(count, {271, 2, {}, "text "s}));
  file.resize(5 << 20);
  // Writes a count of 0x00400000, 4 MiB, into each entry. Copying all of these texts would move
  // about 250 GB; the parser copies the first that isn't empty.
  for (std::size_t i = 0; i < count; ++i) file.replace(20 + 12 * i + 4, 4, "\0\0\x40\0"s);
  ExifInfo info;
  EXPECT_EQ(info.parse(file), ExifResult::Ok);
  // The second word shows that the text ran on past its own 5 bytes, so the forged count was used.
  EXPECT_TRUE(info.make.starts_with("text text "));
}

}  // namespace
}  // namespace kmx::img
