#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "runtime/os/file.h"
#include "runtime/os/permissions.h"
#include "runtime/os/process.h"
#include "runtime/os/random.h"
#include "runtime/os/saved_cwd.h"
#include "runtime/os/scoped_timer.h"
#include "runtime/os/text.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/files.h"
#include "testing/captured_log.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using namespace yul::os;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;

namespace {

struct OsTest : testing::Test {
  std::string make(const std::string& name, std::string_view content = "content") const {
    const std::string path = dir / name;
    EXPECT_TRUE(yul::string::writeFile(path, content, 0600));
    return path;
  }
  static std::string read(const std::string& path) {
    std::string text;
    EXPECT_TRUE(yul::string::readFile(path, text));
    return text;
  }
  static int modeOf(const std::string& path) {
    struct stat status;
    EXPECT_EQ(::stat(path.c_str(), &status), 0);
    return status.st_mode & 07777;
  }

  const testing_support::TempDir dir;
  testing_support::CapturedLog log;
};

}  // namespace

TEST_F(OsTest, DescriptorsCloseAndLeaveErrnoAlone) {
  int number;
  {
    const File file(make("a"), O_RDONLY);
    number = file.descriptor();
    errno = 7;
  }
  EXPECT_EQ(errno, 7);
  EXPECT_FALSE(closeNoIntr(number));
  EXPECT_EQ(errno, EBADF);
  try {
    File(dir / "none", O_RDONLY);
    FAIL();
  } catch (const system_error& error) {
    EXPECT_EQ(error.code(), ENOENT);
    EXPECT_STREQ(error.what(), "yul::os::system_error: No such file or directory");
  }
  const File one(dir / "new-XXXXXX"), two(dir / "new-XXXXXX");
  EXPECT_NE(one.path(), two.path());
  EXPECT_TRUE(std::filesystem::exists(one.path()));
  EXPECT_THROW(File(dir / "no template"), system_error);
}

TEST_F(OsTest, CopiesWholeFiles) {
  const std::string content(200000, 'c');
  const std::string source = make("source", content);
  const File destination(dir / "destination", O_RDWR | O_CREAT, 0600);
  File open(source, O_RDONLY);
  ::lseek(open.descriptor(), 5, SEEK_SET);
  copy(destination, open);
  copy(destination, make("empty", ""));
  EXPECT_EQ(read(destination.path()), content);

  log.clear();
  try {
    copy(File("/dev/full", O_WRONLY), source);
    FAIL();
  } catch (const system_error& error) {
    EXPECT_EQ(error.code(), ENOSPC);
  }
  EXPECT_THAT(log.lines().back(), "[3] yul::os::File[/dev/full]: Can't copy source yul::os::File[" +
                                      source + "]: No space left on device");
  EXPECT_THROW(copy(destination, dir.path()), system_error);
}

TEST_F(OsTest, PermissionsSetModeAndOwner) {
  const std::string path = make("a \"b\" & c");
  const std::string shown = quotedPath(path);
  EXPECT_THAT(shown, testing::EndsWith("/a &\"b&\" && c\""));

  EXPECT_TRUE((Permissions{.mode = 0640}.apply(path)));
  EXPECT_EQ(modeOf(path), 0640);
  EXPECT_EQ(errno, 0);
  const File file(path, O_RDONLY);
  EXPECT_TRUE((Permissions{.mode = 0600, .uid = ::getuid()}.apply(file)));
  EXPECT_EQ(modeOf(path), 0600);
  EXPECT_FALSE((Permissions{.mode = 0600, .uid = 0}.apply(dir / "none")));
  EXPECT_EQ(errno, ENOENT);

  const std::string number = std::to_string(file.descriptor());
  EXPECT_THAT(log.lines(), ElementsAre("[7] yul::os::chmod(" + shown + ", 0640)",
                                       "[7] yul::os::chmod(" + number + ", 0600)",
                                       "[7] yul::os::chown(" + number + ", " +
                                           std::to_string(::getuid()) + ", 4294967295)",
                                       "[4] yul::os::chmod(" + quotedPath((dir / "none").native()) +
                                           ", 0600): No such file or directory"));
  std::ostringstream out;
  out << Permissions{.mode = 0600} << 10;
  EXPECT_EQ(out.str(), "yul::os::Permissions[uid=4294967295 gid=4294967295 mode=600]10");
}

TEST_F(OsTest, UnlinkersRemoveUnlessReleased) {
  const std::string gone = make("gone"), kept = make("kept"), missing = dir / "missing";
  const std::string tree = dir / "tree";
  std::filesystem::create_directories(tree + "/deep/er");
  errno = 7;
  {
    const Unlinker remove(gone), silent(missing), reported(missing, true), folder(tree);
    Unlinker keep(kept);
    keep.release();
    EXPECT_TRUE(std::filesystem::exists(gone));
  }
  EXPECT_EQ(errno, 7);
  EXPECT_FALSE(std::filesystem::exists(gone));
  EXPECT_TRUE(std::filesystem::exists(kept));
  EXPECT_THAT(log.lines(),
              ElementsAre("[2] yul::os::Unlinker: Can't unlink file=" + quotedPath(tree) +
                              ": Is a directory",
                          "[2] yul::os::Unlinker: Can't unlink file=" + quotedPath(missing) +
                              ": No such file or directory"));
  { const RecursiveUnlinker remove(tree), nothing(""); }
  EXPECT_FALSE(std::filesystem::exists(tree));
}

TEST_F(OsTest, SlowOperationsAreLogged) {
  ScopedTimer quick("quick"), slow("slow");
  EXPECT_LT(quick.stop(), ScopedTimer::threshold);
  std::this_thread::sleep_for(80ms);
  EXPECT_GE(slow.stop(), 80ms);
  EXPECT_EQ(slow.stop(), 0ns);
  EXPECT_THAT(log.lines(),
              ElementsAre(MatchesRegex("\\[4\\] yul::os::ScopedTimer\\[slow\\]: Elapsed "
                                       "time [0-9]+ nanoseconds >= 75 milliseconds")));
}

TEST_F(OsTest, TheWorkingFolderComesBack) {
  const auto before = std::filesystem::current_path();
  {
    const SavedCwd there(dir.path());
    EXPECT_EQ(std::filesystem::current_path(), std::filesystem::canonical(dir.path()));
    std::filesystem::create_directory_symlink("/", "link");
    EXPECT_THROW(SavedCwd("link"), system_error);
    EXPECT_EQ(std::filesystem::current_path(), std::filesystem::canonical(dir.path()));
  }
  EXPECT_EQ(std::filesystem::current_path(), before);
}

TEST_F(OsTest, OnlyTheDefaultLocaleWillDo) {
  const std::tuple<const char*, bool, const char*> cases[] = {{"C", true, "C"},
                                                              {"POSIX", true, "POSIX"},
                                                              {"C.UTF-8", false, "C.UTF-8"},
                                                              {nullptr, true, "C"}};
  for (const auto& [value, accepted, after] : cases) {
    value ? ::setenv("LANG", value, 1) : ::unsetenv("LANG");
    EXPECT_EQ(checkDefaultLocale(), accepted);
    EXPECT_STREQ(::getenv("LANG"), after);
  }
  EXPECT_THAT(log.lines(),
              ElementsAre("[2] yul::os::checkDefaultLocale(): Cowardly refusing to change "
                          "LANG=C.UTF-8 environment variable that is not \"C\" or \"POSIX\"",
                          "[5] yul::os::checkDefaultLocale(): Setting default locale by setting "
                          "environment variable LANG=C since LANG was not set"));
}

TEST(Os, Texts) {
  std::tm time{};
  time.tm_gmtoff = 3600;
  std::string text = "at ";
  EXPECT_TRUE(appendUtcOffset(text, time));
  EXPECT_EQ(text, "at +0100");
  const std::string hidden = scramble("hidden text");
  EXPECT_THAT(hidden, Not(HasSubstr("text")));
  EXPECT_EQ(scramble(hidden), "hidden text");
  EXPECT_EQ(durationText(1ms), "1 millisecond");
}

TEST(Os, ProgramsThatStartInTheSameSecondDrawDifferently) {
  EXPECT_NE(yul::random::makeSeed(), yul::random::makeSeed());
}

TEST(Os, RandomTextsKeepToTheirAlphabet) {
  auto& random = yul::random::generator();
  std::string text, other;
  yul::random::appendChars(text, 500, random, 'x', 'z');
  EXPECT_THAT(text, MatchesRegex("[xyz]*"));
  for (const char c : {'x', 'y', 'z'}) EXPECT_GT(std::count(text.begin(), text.end(), c), 100);
  yul::random::appendFromAlphabet(other, 500, random, "a-");
  EXPECT_THAT(other, MatchesRegex("[a-]*"));
  EXPECT_GT(std::count(other.begin(), other.end(), '-'), 150);

  text.clear();
  yul::random::appendChars(text, 5, random, 'z', 'a');
  yul::random::appendFromAlphabet(text, 5, random, "");
  EXPECT_THAT(text, IsEmpty());
}
