#include "runtime/log/log.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <iomanip>
#include <thread>

#include "runtime/log/names.h"
#include "testing/captured_log.h"

using testing::ElementsAre;
using testing_support::CapturedLog;

namespace {

struct Colour {
  enum type : int { None = 0, Red = 1, Green = 2 };
};
std::ostream& operator<<(std::ostream& out, Colour::type colour) {
  return yul::log::printName(out, colour, {{Colour::Red, "Red"}, {Colour::Green, "Green"}});
}

struct Talkative {};
std::ostream& operator<<(std::ostream& out, const Talkative&) {
  YUL_LOG(5) << "printing";
  return out << "Talkative";
}

}  // namespace

TEST(Log, LinesEndWithoutTheirLineFeedAndPrintWhatTheyGet) {
  CapturedLog log;
  YUL_LOG(5) << "one\n";
  YUL_LOG(4) << "two\n\n";
  YUL_LOG(7);
  YUL_LOG(6) << std::string("n=") << 7u << ' ' << true << " 0x" << std::hex << 255 << std::dec;
  YUL_LOG(2) << Colour::Green << ", " << static_cast<Colour::type>(7) << ' '
             << std::filesystem::path("a \"b\" & c");
  YUL_LOG(3) << "a " << Talkative() << " object";
  EXPECT_THAT(log.lines(), ElementsAre("[5] one", "[4] two\n", "[7] ", "[6] n=7 1 0xff",
                                       "[2] Green, *unknown* [code=7] \"a &\"b&\" && c\"",
                                       "[5] printing", "[3] a Talkative object"));
}

TEST(Log, ASuppressedLineEvaluatesNothing) {
  CapturedLog log(7);
  int evaluated = 0;
  if (evaluated == 0)
    YUL_LOG(8) << ++evaluated;
  else
    FAIL();
  yul::log::setThreshold(0);
  YUL_LOG(1) << ++evaluated;
  EXPECT_EQ(evaluated, 0);
  EXPECT_THAT(log.lines(), ElementsAre());
}

TEST(Log, ALineIsDeliveredWhenAnOperandThrows) {
  CapturedLog log;
  const auto fail = []() -> int { throw std::runtime_error("no"); };
  EXPECT_THROW(YUL_LOG(5) << "begun" << fail(), std::runtime_error);
  YUL_LOG(5) << "next";
  EXPECT_EQ(log.lines().back(), "[5] next");
}

TEST(Log, ThreadsDontMixTheirLines) {
  CapturedLog log;
  const auto work = [](char c) {
    for (int i = 0; i < 500; ++i) YUL_LOG(5) << std::string(50, c) << std::string(50, c);
  };
  std::thread other(work, 'a');
  work('b');
  other.join();
  const auto lines = log.lines();
  ASSERT_EQ(lines.size(), 1000u);
  for (const auto& line : lines) EXPECT_EQ(line, "[5] " + std::string(100, line.back()));
}

TEST(Log, FlagsAndNumbersPrintWithoutSignExtension) {
  const auto print = [](int colour) {
    std::ostringstream out;
    yul::log::printFlags(out, static_cast<Colour::type>(colour),
                         {{Colour::Red, "Red"}, {Colour::Green, "Green"}}, "None");
    yul::log::printUnknown(out << ' ', colour);
    return out.str();
  };
  EXPECT_EQ(print(0), "None *unknown* [code=0]");
  EXPECT_EQ(print(3), "Red|Green *unknown* [code=3]");
  EXPECT_EQ(print(0x12), "Green|0x10 *unknown* [code=18]");
  EXPECT_EQ(print(-2), "Green|0xfffffffc *unknown* [code=4294967294]");
}
