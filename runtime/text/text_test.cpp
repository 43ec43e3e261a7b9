#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <random>

#include "runtime/os/file.h"
#include "runtime/text/base64.h"
#include "runtime/text/files.h"
#include "runtime/text/hex.h"
#include "runtime/text/uri.h"
#include "runtime/text/utf.h"
#include "testing/temp_dir.h"

using namespace std::literals;
namespace base64 = yul::string::base64;
namespace utf8 = yul::string::utf8;

TEST(Base64, FollowsRfc4648) {
  const std::pair<const char*, const char*> vectors[] = {{"", ""},
                                                         {"f", "Zg=="},
                                                         {"fo", "Zm8="},
                                                         {"foo", "Zm9v"},
                                                         {"foob", "Zm9vYg=="},
                                                         {"fooba", "Zm9vYmE="},
                                                         {"foobar", "Zm9vYmFy"},
                                                         {"\xfb\xff", "+/8="}};
  for (const auto& [bytes, text] : vectors) {
    std::string output = "x";
    EXPECT_TRUE(base64::encode(base64::standard, output, bytes));
    EXPECT_EQ(output, "x"s + text);
    EXPECT_TRUE(base64::decode(base64::standard, output, text));
    EXPECT_EQ(output, "x"s + text + bytes);
  }
  // Every length and byte, in the alphabets with and without padding.
  std::mt19937 random(1);
  for (std::size_t size = 0; size < 200; ++size) {
    std::string bytes(size, '\0');
    for (char& c : bytes) c = static_cast<char>(random());
    for (const base64::Variant variant : {0x00, 0x80, 0x01, 0x81, 0x02, 0x82}) {
      std::string text, back;
      ASSERT_TRUE(base64::encode(variant, text, bytes));
      ASSERT_EQ(text.size(), variant & 0x80 ? (size + 2) / 3 * 4 : (size * 4 + 2) / 3);
      ASSERT_TRUE(base64::decode(variant, back, text));
      ASSERT_EQ(back, bytes);
    }
  }
}

TEST(Base64, RefusesAllButExactText) {
  const struct {
    base64::Variant variant;
    const char* text;
  } cases[] = {{base64::standard, "TWE"},
               {base64::standard, "TR=="},
               {base64::standard, "TWF="},
               {base64::standard, "T==="},
               {base64::standard, "TQ=A"},
               {base64::standard, "===="},
               {base64::standard, "TQ==TWFh"},
               {base64::standard, "TWFh\n"},
               {base64::standard, "TW\nFh"},
               {base64::standard, "-_8="},
               {base64::url, "+/8"},
               {base64::url, "TWFhT"},
               {base64::url, "TW="},
               {base64::url, "TQ==TWE"},
               {base64::url, "TR"},
               {0x03, "TWFh"}};
  for (const auto& c : cases) {
    std::string output = "kept";
    EXPECT_FALSE(base64::decode(c.variant, output, c.text)) << c.text;
    EXPECT_EQ(output, "kept");
  }
}

TEST(Text, PercentEncoding) {
  EXPECT_EQ(yul::string::uri::encode("a-b_c.d~e f/g\xff"), "a-b_c.d~e%20f%2fg%ff");
  std::string output;
  yul::string::uri::decode(output, "%2F%2f%zz+%4%41%");
  EXPECT_EQ(output, "//%zz %4A%");
}

TEST(Text, Utf8DecodingSkipsWhatABadLeadByteAnnounces) {
  const struct {
    std::string_view bytes;
    std::int32_t codePoint;
    std::size_t next;
  } cases[] = {
      {"A", 'A', 1},
      {"\xC3\xA9", 0xE9, 2},
      {"\xE2\x82\xAC", 0x20AC, 3},
      {"\xF0\x9F\x98\x80", 0x1F600, 4},
      {"\xF4\x8F\xBF\xBF", 0x10FFFF, 4},
      {"\xC0\x80", -1, 2},
      {"\xC1\xBF", -1, 2},
      {"\xE0\x9F\xBF", -1, 3},
      {"\xED\xA0\x80", -1, 3},
      {"\xF0\x8F\xBF\xBF", -1, 4},
      {"\xF4\x90\x80\x80", -1, 4},
      {"\xF7\x80\x80\x80", -1, 4},
      {"\x80"
       "A",
       -1, 1},
      {"\xF8"
       "A",
       -1, 1},
      {"\xE2"
       "AB",
       -1, 3},
      {"\xE2\x82", -1, 2},
      {"", -1, 0},
  };
  for (const auto& c : cases) {
    std::size_t pos = 0;
    EXPECT_EQ(utf8::decodeNext(c.bytes, pos), c.codePoint);
    EXPECT_EQ(pos, c.next);
  }
}

TEST(Text, ConvertsBetweenEncodings) {
  const auto fromUtf16 = [](std::string_view bytes, bool bigEndian) {
    std::string output;
    EXPECT_TRUE(yul::string::utf16::toUtf8(output, bytes, 0, bytes.npos, bigEndian));
    return output;
  };
  EXPECT_EQ(fromUtf16("\xD8\x3D\xDE\x00"sv, true), "\U0001F600");
  EXPECT_EQ(fromUtf16("\x00\xD8\x41\x00"sv, false), "");  // takes the A with it
  EXPECT_EQ(fromUtf16("\x00\xDC\x41\x00"sv, false), "A");
  EXPECT_EQ(fromUtf16("\x41\x00\x00\xD8"sv, false), "A");
  std::string output = "kept";
  EXPECT_FALSE(yul::string::utf16::toUtf8(output, "abc"));
  EXPECT_EQ(output, "kept");

  const std::string text = "a\u00e9\u20ac\U0001F600";
  for (const bool bigEndian : {false, true}) {
    std::string units;
    yul::string::utf16::fromUtf8(units, text + "\xff", 0, text.npos, bigEndian);
    EXPECT_EQ(fromUtf16(units, bigEndian), text);
  }

  std::string latin;
  yul::string::iso8859::fromUtf8(latin, text + "\xE2\x82");
  EXPECT_EQ(latin, "a\xE9???");

  std::string windows;
  yul::string::windows1252::toUtf8(windows, "a\x80\x81\x9F\xE9z");
  EXPECT_EQ(windows, "a\u20ac\u0081\u0178\u00e9z");
}

TEST(Text, CutsBetweenCodePoints) {
  for (const auto& [count, expected] : {std::pair(0, ""),
                                        {1, "\u20ac"},
                                        {2, "\u20ac\u00e9"},
                                        {3, "\u20ac\u00e9z"},
                                        {9, "\u20ac\u00e9z"}}) {
    std::string text = "\u20ac\u00e9z", prefix = "old";
    utf8::assignPrefix(prefix, text, count);
    utf8::truncate(text, count);
    EXPECT_EQ(text, expected);
    EXPECT_EQ(prefix, expected);
  }
}

TEST(Text, PartsOfTheInput) {
  using Encode = void (*)(std::string&, std::string_view, std::size_t, std::size_t);
  const std::pair<Encode, const char*> cases[] = {
      {[](auto& out, auto in, auto pos, auto n) { base64::encode(0, out, in, pos, n); },
       "yul::string::base64::encode: pos not in string"},
      {[](auto& out, auto in, auto pos, auto n) { base64::decode(0, out, in, pos, n); },
       "yul::string::base64::decode: pos not in string"},
      {yul::string::uri::encode, "yul::string::uri::encode: pos not in string"},
      {yul::string::uri::decode, "yul::string::uri::decode: pos not in string"},
      {[](auto& out, auto in, auto pos, auto n) { yul::string::utf16::toUtf8(out, in, pos, n); },
       "yul::string::utf16::toUtf8: pos exceeds bounds of input"},
      {[](auto& out, auto in, auto pos, auto n) { yul::string::utf16::fromUtf8(out, in, pos, n); },
       "yul::string::utf16::fromUtf8: pos exceeds bounds of input"},
      {yul::string::iso8859::fromUtf8,
       "yul::string::iso8859::fromUtf8: pos exceeds bounds of input"},
  };
  for (const auto& [convert, text] : cases) {
    std::string output, whole;
    convert(output, "TWFhTWFh", 8, 4);
    EXPECT_EQ(output, "");
    convert(output, "..TWFh..", 2, 4);
    convert(whole, "TWFh", 0, std::string::npos);
    EXPECT_EQ(output, whole);
    try {
      convert(output, "TWFh", 5, 1);
      ADD_FAILURE() << text;
    } catch (const std::out_of_range& error) {
      EXPECT_STREQ(error.what(), text);
    }
  }
}

TEST(Files, AreReadAndWrittenWhole) {
  const testing_support::TempDir dir;
  const std::string path = dir / "file";
  errno = 7;
  EXPECT_TRUE(yul::string::writeFile(path, "", 0600));
  std::string output = "x";
  EXPECT_TRUE(yul::string::readFile(path, output));
  EXPECT_TRUE(yul::string::writeFile(path, "hello\0world"sv, 0600));
  EXPECT_TRUE(yul::string::readFile(path, output));
  EXPECT_EQ(output, "xhello\0world"sv);
  EXPECT_EQ(errno, 7);

  yul::os::File file(path, O_RDONLY);
  EXPECT_TRUE(yul::string::readExactly(file, output, 6));
  EXPECT_FALSE(yul::string::readExactly(file, output, 6));
  EXPECT_EQ(output, "xhello\0worldhello\0"sv);

  EXPECT_FALSE(yul::string::writeFile(dir / "none" / "file", "a", 0600));
  EXPECT_EQ(errno, ENOENT);
  EXPECT_FALSE(yul::string::readFile(dir / "none", output));
  EXPECT_EQ(errno, ENOENT);
}

TEST(Files, AFullDiskLeavesNoHalfFile) {
  const testing_support::TempDir dir;
  const std::string path = dir / "link";
  ASSERT_EQ(::symlink("/dev/full", path.c_str()), 0);  // takes no byte; the link is what is removed
  EXPECT_FALSE(yul::string::writeFile(path, "a", 0600));
  EXPECT_EQ(errno, ENOSPC);
  EXPECT_FALSE(std::filesystem::is_symlink(path));
}
