#include "transfer/directory_whitelist.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "ports/device/init_error.h"
#include "runtime/text/files.h"
#include "testing/temp_dir.h"

namespace kmx::core {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

TEST(DirectoryWhitelist, AllowsFilesBelowItsFolders) {
  const std::vector<std::string> all{"/"}, some{"/data/x/", "/sdcard!", "/sdcard/link"};
  const struct {
    std::vector<std::string> directories;
    std::string path, verdict;
  } cases[] = {
      {all, "/any/dir/file", "yes"},
      {all, "", "no"},
      {all, "relative/file", "no"},
      {all, "/a/../b", "no"},
      {all, "/a/..\0/b"s, "no"},
      {all, "//host/share/f", "no"},
      {all, "/a/b/", "no"},
      {all, "/a/.", "no"},
      {all, "/", "no"},
      {some, "/data/x/f", "yes"},
      {some, "/data//x/link/f", "yes"},
      {some, "/data/xy/f", "no"},
      {some, "/data/x", "no"},
      {some, "/data", "no"},
      {some, "/sdcard/file", "yes"},
      {some, "/sdcard/link/dir/file", "/sdcard link dir/file"},
  };
  std::optional<DirectoryWhitelist::SymlinkRules> rules;
  for (const auto& [directories, path, verdict] : cases) {
    const bool isAllowed = DirectoryWhitelist(directories).isAllowed(path, rules);
    EXPECT_EQ(rules ? rules->prefixDir + ' ' + rules->allowedSymlink + ' ' + rules->relativePath
              : isAllowed ? "yes"
                          : "no",
              verdict)
        << path;
  }
  EXPECT_THROW(DirectoryWhitelist({"data/x"}), init_error);
}

TEST(DirectoryWhitelist, OpensOnlyRegularFiles) {
  const testing_support::TempDir folder;
  fs::create_directories(folder / "card");
  fs::create_directories(folder / "elsewhere/dir");
  fs::create_directory_symlink(folder / "elsewhere", folder / "card/link");
  std::ofstream(folder / "elsewhere/file") << "text";
  fs::create_symlink("file", folder / "elsewhere/alias");
  ::mkfifo((folder / "card/pipe").c_str(), 0600);
  const DirectoryWhitelist whitelist({folder / "card!"});
  const auto workingDirectory = fs::current_path();

  const auto file = whitelist.open(folder / "card/link/file");
  std::string text;
  EXPECT_TRUE(yul::string::readAll(file, text));
  EXPECT_EQ(text, "text");
  EXPECT_EQ(file.path(), folder / "card/link/file");
  for (const char* const refused :
       {"elsewhere/file", "card/link/alias", "card/link/dir", "card/pipe", "card/none/file"}) {
    EXPECT_THROW(whitelist.open(folder / refused), yul::os::system_error) << refused;
  }
  EXPECT_EQ(fs::current_path(), workingDirectory);
}

}  // namespace
}  // namespace kmx::core
