/*
 * Tests the codec library in two groups. The ImgLibTest cases look up the built-in codecs and try
 * a module that can't be loaded. The ImgDecodeTest cases register a static codec whose decode
 * function follows the global script: a test fills in script, row() decodes a file through the
 * library, and the test checks the bytes, result, transparent or script.chosen. As script is
 * shared, the fixture clears it before each test.
 */
#include "transfer/images/img_lib.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "runtime/text/files.h"
#include "testing/temp_dir.h"
#include "transfer/images/img_image.h"

namespace kmx::img {
namespace {

struct Library {
  Library() { EXPECT_EQ(img_lib_init(library), img_ok); }
  ~Library() { img_lib_free(library); }
  img_lib& operator*() const { return *library; }
  img_lib* library = nullptr;
};

std::string typeOf(const img_codec* codec) {
  const char* types;
  // The list's first string ends at its zero byte, so only the main type is returned.
  img_codec_types(*codec, nullptr, &types);
  return types;
}

TEST(ImgLibTest, findsCodecs) {
  const Library library;
  img_codec* found[5];
  EXPECT_EQ(img_codec_find_by_mime(*library, "IMAGE/JPEG", found, 5), 1u);
  EXPECT_EQ(typeOf(found[0]), "image/jpeg");
  // The bmp, gif and jpg codecs all claim this type. With room for two the answer is still three,
  // and jpg and gif are stored, being registered after bmp.
  EXPECT_EQ(img_codec_find_by_mime(*library, "image/x-xbitmap", found, 2), 3u);
  EXPECT_EQ(typeOf(found[0]) + typeOf(found[1]), "image/jpegimage/gif");
  for (const char* path : {"x.JPEG", "a.png/x.jpg"}) {
    EXPECT_EQ(img_codec_find_by_ext(*library, path, found, 5), 1u);
    EXPECT_EQ(typeOf(found[0]), "image/jpeg");
  }
  EXPECT_EQ(img_codec_find_by_ext(*library, "x.", found, 5), 0u);
  EXPECT_EQ(img_codec_find_by_ext(*library, "x", found, 5), 0u);
  EXPECT_EQ(img_codec_list(*library, found, 5, nullptr, 0), 5u);
  EXPECT_EQ(typeOf(found[0]) + typeOf(found[4]), "image/tiffimage/bmp");
  // Copied, because the next call writes over found.
  img_codec* const excluded = found[0];
  EXPECT_EQ(img_codec_list(*library, found, 5, &excluded, 1), 4u);
  EXPECT_EQ(typeOf(found[0]), "image/png");
}

TEST(ImgLibTest, triesAModuleOnce) {
  const Library library;
  img_codec* const codec = img_codec_add_module(*library, "libimg_codec_none.so", "no", "no/no");
  char buffer;
  // Length 0 is refused before the load, so the only attempt is left for the next line, which
  // fails. After that img_codec_load answers img_ok, and the missing query function gives
  // img_not_offered.
  EXPECT_EQ(img_codec_query(*codec, nullptr, &buffer, 0), img_invalid);
  EXPECT_EQ(img_codec_query(*codec, nullptr, &buffer, 1), img_no_module);
  EXPECT_EQ(img_codec_query(*codec, nullptr, &buffer, 1), img_not_offered);
  std::uint32_t index;
  EXPECT_EQ(img_identify(&codec, 1, nullptr, index), img_not_offered);
  EXPECT_EQ(img_identify(&codec, 0, nullptr, index), img_unknown_data);
  img_codec_remove(*library, codec);
  // With capacity 0 nothing is stored, so null will do.
  EXPECT_EQ(img_codec_list(*library, nullptr, 0, nullptr, 0), 5u);
}

// A codec whose picture has the pixels 0 to 3 in one row, and which the tests tell what to do.
struct Script {
  std::vector<std::uint32_t> formats;
  std::string pixels;
  std::vector<std::uint32_t> palette = {};  // BGRA
  // ~0u stands for none.
  std::uint32_t transparent = ~0u;
  bool beginsFirst = false;  // before it gives palette and transparency
  // Written by decode for the test to read: the index that negotiate answered.
  std::uint32_t chosen = ~0u;
  std::uint32_t result = img_ok;
} script;

// Plays the codec's part: size, negotiate, format, colours, begin, pixels. An answer from
// negotiate that isn't below the count ends the decoding.
std::uint32_t decode(img_stream, const img_callbacks* to, img_image* header, std::uintptr_t*) {
  header->width = 4;
  header->height = 1;
  header->flags |= img_has_width | img_has_height;
  const std::uint32_t count = script.formats.size();
  script.chosen = to->negotiate(to->ctx, header, script.formats.data(), count);
  if (script.chosen >= count) return img_unsupported;
  header->format = script.formats[script.chosen];
  header->flags |= img_has_format;
  // begin is then called again further down, so the library has to cope with colours that arrive
  // between two calls.
  if (script.beginsFirst) {
    if (const auto result = to->begin(to->ctx, header, img_from_top)) return result;
  }
  if (!script.palette.empty()) {
    header->paletteCount = script.palette.size();
    to->palette(to->ctx, img_bgra32, script.palette.data());
  }
  if (script.transparent != ~0u) to->transparency(to->ctx, script.transparent);
  if (const auto result = to->begin(to->ctx, header, img_from_top)) return result;
  // Here pixels holds a row function and stride its first argument, instead of an address and a
  // distance.
  if (header->flags & img_uses_rows) {
    reinterpret_cast<img_row_fn>(header->pixels)(reinterpret_cast<void*>(header->stride), 0, 0, 4,
                                                 script.pixels.data());
  } else {
    std::memcpy(header->pixels, script.pixels.data(), bytesOf(header->format, 4));
  }
  return script.result;
}

struct ImgDecodeTest : testing::Test {
  ImgDecodeTest() {
    script = {};
    // An empty file will do: identify accepts anything and decode reads only script.
    EXPECT_TRUE(yul::string::writeFile(path, "", 0600));
    img_codec_add_static(
        *library,
        [](img_codec_funcs* funcs, std::size_t) {
          *funcs = {};
          funcs->identify = [](img_stream) { return img_ok; };
          funcs->decode = decode;
          return 0;
        },
        "script", "image/script");
  }

  // The first row, in the format that is wanted.
  std::string row(std::uint32_t format, std::uint32_t flags = 0) {
    Image image;
    image.format = format;
    image.flags = img_has_format | flags;
    result = img_decode_file(*library, path.c_str(), {}, image);
    transparent = image.flags & img_has_transparent ? image.transparent : ~0u;
    // A failure must leave no pixels in the image; the text makes leftovers show up in the
    // comparison.
    if (result) return image.pixels ? "not freed" : "";
    return {static_cast<char*>(image.pixels),
            static_cast<std::size_t>(bytesOf(image.format, image.width))};
  }

  // The order matters: path is built from dir, so dir has to come first.
  const testing_support::TempDir dir;
  const std::string path = dir / "a.script";
  const Library library;
  std::uint32_t result = 0, transparent = 0;
};

using namespace std::string_literals;

TEST_F(ImgDecodeTest, agreesOnTheNearestFormat) {
  const struct {
    std::vector<std::uint32_t> formats;
    // An index into formats. One equal to their number means that none fits, as in the last case.
    std::uint32_t wanted, chosen;
  } cases[] = {
      {{img_grey8, img_bgr24}, img_bgr24, 1},
      {{img_grey8, img_rgb24, img_bgra32}, img_bgr24, 1},  // as many bits
      {{img_rgb24, img_rgba32}, img_bgra32, 1},
      {{img_bgra32, img_rgb24}, 0x1120, 1},  // alpha counts more than bits
      {{img_grey8, img_index8}, img_bgr24, 1},
      {{img_bgr24, img_grey8}, img_index8, 2},
  };
  for (const auto& c : cases) {
    // Enough for four pixels of 32 bits.
    script = {.formats = c.formats, .pixels = std::string(16, '\0')};
    row(c.wanted);
    EXPECT_EQ(script.chosen, c.chosen) << std::hex << c.wanted;
    EXPECT_EQ(result, c.chosen < c.formats.size() ? img_ok : img_unsupported);
  }
}

TEST_F(ImgDecodeTest, makesColoursOfIndexes) {
  for (const bool beginsFirst : {false, true}) {
    // Index 7 lies beyond the three colours and is expected to give zeros in each channel, alpha
    // included.
    script = {.formats = {img_index8},
              .pixels = "\0\1\2\7"s,
              .palette = {0xFF030201, 0xFF060504, 0xFF090807},
              .transparent = 1,
              .beginsFirst = beginsFirst};
    EXPECT_EQ(row(img_bgr24), "\1\2\3\4\5\6\7\x8\x9\0\0\0"s);
    // Where indexes become colours, the transparent index becomes one too: 1 turns into its
    // palette entry. In the index format below it stays 1.
    EXPECT_EQ(transparent, 0xFF060504);
    // 0xFF030201 lies in memory as 1, 2, 3, FF, so RGBA begins with 3, 2, 1. The pixel with index
    // 1 gets alpha 0.
    EXPECT_EQ(row(img_rgba32, img_apply_transparent), "\3\2\1\xFF\6\5\4\0\x9\x8\7\xFF\0\0\0\0"s);
    EXPECT_EQ(row(img_index8), "\0\1\2\7"s);
    EXPECT_EQ(transparent, 1u);
    script.transparent = 3;  // no such colour
    row(img_bgr24);
    EXPECT_EQ(transparent, ~0u);
  }
}

TEST_F(ImgDecodeTest, takesAlphaFromOneColour) {
  // Without a palette the transparent value is a colour: 0x030201 matches the bytes 1, 2, 3, so
  // the first and third pixels get alpha 0 and the others FF.
  script = {.formats = {img_bgr24}, .pixels = "\1\2\3\4\5\6\1\2\3\7\7\7"s, .transparent = 0x030201};
  EXPECT_EQ(row(img_bgra32, img_apply_transparent), "\1\2\3\0\4\5\6\xFF\1\2\3\0\7\7\7\xFF"s);
}

TEST_F(ImgDecodeTest, freesWhatAFailedCodecLeaves) {
  // The failure comes after begin and the pixels, when the image already has memory. The codec's
  // own 77 must reach the caller.
  script = {.formats = {img_bgr24}, .pixels = std::string(12, '\0'), .result = 77};
  EXPECT_EQ(row(img_bgr24), "");
  EXPECT_EQ(result, 77u);
}

}  // namespace
}  // namespace kmx::img
