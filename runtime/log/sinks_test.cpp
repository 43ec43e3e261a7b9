#include "runtime/log/sinks.h"

#include <gmock/gmock.h>

#include <cstdarg>
#include <filesystem>
#include <iostream>
#include <regex>
#include <sstream>

#include "runtime/log/log.h"
#include "runtime/text/files.h"
#include "testing/temp_dir.h"

using testing::ElementsAre;
using testing::StartsWith;

namespace {
std::vector<std::string> systemLog;
}

// Stands in for the system's log.
extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...) {
  char text[2000];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  systemLog.push_back(std::to_string(priority) + " " + tag + " " + text);
  return 0;
}

namespace {

struct SinksTest : testing::Test {
  SinksTest() {
    systemLog.clear();
    yul::log::setThreshold(10);
  }
  ~SinksTest() override { yul::log::useAndroidLog(); }

  std::vector<std::string> files() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(dir.path())) {
      names.push_back(entry.path().filename());
    }
    return names;
  }
  std::string content(const std::string& name) const {
    std::string text;
    EXPECT_TRUE(yul::string::readFile(dir / name, text));
    return text;
  }

  const testing_support::TempDir dir;
  const std::string base = dir / "core";
};

}  // namespace

TEST_F(SinksTest, TheSystemLogGetsPrioritiesAndPieces) {
  for (const int level : {-1, 0, 1, 2, 3, 4, 5, 6, 7, 9}) yul::log::Line(level) << 'x';
  std::string priorities;
  for (const auto& entry : systemLog) priorities += entry[0];
  EXPECT_EQ(priorities, "2776544322");
  EXPECT_EQ(systemLog[3], "6 com.yul.kmx.core [2] x");

  const std::pair<int, std::vector<std::size_t>> cases[] = {
      {0, {0}}, {1000, {1000}}, {1001, {1000, 1}}, {3000, {1000, 1000, 1000}}};
  for (const auto& [size, pieces] : cases) {
    systemLog.clear();
    std::string text(size, '\0'), joined;
    for (int i = 0; i < size; ++i) text[i] = static_cast<char>('a' + i % 23);
    YUL_LOG(5) << text;
    std::vector<std::size_t> sizes;
    const std::string start = "4 com.yul.kmx.core [5] ";
    for (const auto& entry : systemLog) {
      EXPECT_THAT(entry, StartsWith(start));
      sizes.push_back(entry.size() - start.size());
      joined += entry.substr(start.size());
    }
    EXPECT_EQ(sizes, pieces);
    EXPECT_EQ(joined, text);
  }
}

TEST_F(SinksTest, FilesRotate) {
  const struct {
    std::uint32_t maxOldFiles, maxFileSize;
    std::map<std::string, int> lines;  // in each file, after ten of some hundred bytes
  } cases[] = {
      {2, 250, {{"core.txt", 1}, {"core.0.txt", 3}, {"core.1.txt", 3}}},
      {0, 250, {{"core.txt", 1}}},
      {1, 0, {{"core.txt", 1}, {"core.0.txt", 1}}},
      {2, 100000, {{"core.txt", 10}}},
      {4294967295, 250, {{"core.txt", 1}, {"core.0.txt", 3}, {"core.1.txt", 3}, {"core.2.txt", 3}}},
  };
  for (const auto& c : cases) {
    for (const auto& name : files()) std::filesystem::remove(dir / name);
    yul::log::useRotatingFiles(base, c.maxOldFiles, c.maxFileSize);
    EXPECT_TRUE(yul::log::isUsingRotatingFiles());
    for (int i = 0; i < 10; ++i) YUL_LOG(5) << i << std::string(50, '.');
    yul::log::useNoSink();
    EXPECT_FALSE(yul::log::isUsingRotatingFiles());
    std::map<std::string, int> lines;
    for (const auto& name : files()) {
      const std::string text = content(name);
      lines[name] = static_cast<int>(std::count(text.begin(), text.end(), '\n'));
    }
    EXPECT_EQ(lines, c.lines);
    EXPECT_THAT(content("core.txt"), testing::HasSubstr("9......"));
  }
  EXPECT_THAT(systemLog, ElementsAre());
}

TEST_F(SinksTest, FilesContinueAndTellWhenAndWhere) {
  for (const char* text : {"first", "second"}) {
    yul::log::useRotatingFiles(base, {}, {}, true);
    YUL_LOG(5) << text;
    EXPECT_THAT(content("core.txt"), testing::EndsWith(std::string(text) + "\n"));  // flushed
  }
  const std::string ids = std::to_string(::getpid()) + " " + std::to_string(::gettid());
  const std::string when = R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{9} )";
  EXPECT_TRUE(std::regex_match(content("core.txt"), std::regex(when + ids + " \\[5\\]: first\n" +
                                                               when + ids + " \\[5\\]: second\n")))
      << content("core.txt");
}

TEST_F(SinksTest, WhatNoFileTakesGoesToTheSystemLog) {
  const std::string missing = dir / "none" / "core";
  yul::log::useRotatingFiles(missing);
  YUL_LOG(4) << "one";
  EXPECT_THAT(systemLog, ElementsAre("6 com.yul.kmx.core [2] log panic: can't open " + missing +
                                         ".txt: maybe No such file or directory",
                                     "4 com.yul.kmx.core [4] one"));
  std::filesystem::create_directory(dir / "none");
  YUL_LOG(4) << "two";  // tries again
  EXPECT_EQ(systemLog.size(), 2u);

  systemLog.clear();
  std::filesystem::create_directory(dir / "core.0.txt");  // no file that could be removed
  yul::log::useRotatingFiles(base, 1, 1);
  YUL_LOG(4) << "three";
  YUL_LOG(4) << "four";
  yul::log::useNoSink();
  EXPECT_THAT(systemLog, ElementsAre("6 com.yul.kmx.core [2] log panic: can't remove " + base +
                                     ".0.txt: Is a directory"));
  EXPECT_THAT(content("core.txt"), testing::EndsWith("four\n"));

  systemLog.clear();
  std::filesystem::create_symlink("/dev/full", dir / "full.txt");
  yul::log::useRotatingFiles(dir / "full", {}, {}, true);
  YUL_LOG(4) << "five";
  EXPECT_THAT(systemLog, ElementsAre("4 com.yul.kmx.core [4] five"));
}

TEST_F(SinksTest, TheConsoleShowsTheTimeAndTheLevel) {
  std::ostringstream console;
  auto* const before = std::clog.rdbuf(console.rdbuf());
  yul::log::useConsole();
  YUL_LOG(5) << "started";
  std::clog.rdbuf(before);
  EXPECT_TRUE(
      std::regex_match(console.str(), std::regex(R"(\d\d:\d\d:\d\d\.\d{9} \[5\]: started\n)")))
      << console.str();
}
