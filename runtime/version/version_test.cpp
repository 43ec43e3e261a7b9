#include "runtime/version/version.h"

#include <gtest/gtest.h>

#include <sstream>

using yul::version::Fill;
using yul::version::Range;
using yul::version::Version;

TEST(Version, ReadsWhatCanBeRead) {
  const struct {
    const char *text, *down, *up;
  } cases[] = {
      {"1.2.3.4", "1.2.3.4", "1.2.3.4"},        {" 1.2.3.4 ", "1.2.3.4", "1.2.3.4"},
      {"01.02.003.00", "1.2.3.0", "1.2.3.0"},   {"100.0.007", "100.0.7.0", "100.0.7.65535"},
      {"1.2", "1.2.0.0", "1.2.65535.65535"},    {"1.2.3.4.5", "1.2.3.4", "1.2.3.4"},
      {"1.2.3.4.x-beta", "1.2.3.4", "1.2.3.4"}, {"65535.0.0.0", "65535.0.0.0", "65535.0.0.0"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Version::parse(c.text).text(), c.down) << c.text;
    EXPECT_EQ(Version(c.text, Fill::Up).text(), c.up) << c.text;
  }
  EXPECT_EQ(Version("1.2.3.4").value(), 281483566841860u);
  EXPECT_EQ(Version(281483566841860u), Version(1, 2, 3, 4));
  EXPECT_LT(Version("1.9"), Version("1.10"));

  // "0 1" is 01 once its blank is gone, and that is no number
  for (const char* text :
       {"", ".", "1.", "1..2", "1.2.3-beta", "1.2.3.4x", "65536.0.0.0", "v1.2", "0 1", "-1"}) {
    EXPECT_EQ(Version(text).text(), "0.0.0.0") << text;
    EXPECT_THROW(Version::parse(text), yul::version::invalid_version) << text;
  }
}

TEST(Version, RangesHoldBothEnds) {
  const Range range("1.2");
  EXPECT_TRUE(range.contains(Version("1.2.0.0")));
  EXPECT_TRUE(range.contains(Version("1.2.65535.65535")));
  EXPECT_FALSE(range.contains(Version("1.3.0.0")));
  std::ostringstream out;
  out << Range("1.0", "2.0");
  EXPECT_EQ(out.str(), "yul::version::Range[1.0.0.0, 2.0.65535.65535]");
  try {
    Range("2.0", "1.9");
    FAIL();
  } catch (const yul::version::invalid_range& error) {
    EXPECT_STREQ(error.what(), "yul::version::invalid_range: lower limit 2.0 > upper limit 1.9");
  }
  EXPECT_THROW(Range("x", "2"), yul::version::invalid_version);
}
