/*
 * Checks how finished files reach their destination: the copying way of moveStagingFile() and the
 * refusal of writeEntireFile() to write through a link.
 */
#include "transfer/files/incoming_file.h"

#include <gtest/gtest.h>

#include "runtime/text/files.h"
#include "testing/temp_dir.h"

namespace kmx::core::detail {
namespace {

namespace fs = std::filesystem;

struct Placing : testing::Test {
  static std::string contentOf(const fs::path& path) {
    std::string bytes;
    yul::string::readFile(path, bytes);
    return bytes;
  }
  auto fileCount() const { return std::distance(fs::directory_iterator(folder.path()), {}); }

  const testing_support::TempDir folder;
  const fs::path staged = folder / "staged";
  // A name of 255 bytes is the longest that common file systems take, so a temporary name made by
  // appending to it would fail.
  const Destination target{folder / std::string(255, 't'), {.mode = 0640}};
};

TEST_F(Placing, ACopyToAnotherFileSystemReplacesWhatWasThereOnlyWhenItIsWhole) {
  yul::string::writeFile(target.path, "old", 0600);
  // No staged file exists yet, so the copy fails.
  EXPECT_FALSE(IncomingFile::moveStagingFile(staged, target, true));
  EXPECT_EQ(contentOf(target.path), "old");

  yul::string::writeFile(staged, "new", 0600);
  EXPECT_TRUE(IncomingFile::moveStagingFile(staged, target, true));
  EXPECT_EQ(contentOf(target.path), "new");
  EXPECT_EQ(fs::status(target.path).permissions(), fs::perms(0640));
  EXPECT_EQ(fileCount(), 1);
}

TEST_F(Placing, ALinkIsNeitherFollowedNorRemoved) {
  yul::string::writeFile(staged, "other", 0600);
  fs::create_symlink(staged, target.path);
  EXPECT_FALSE(IncomingFile::writeEntireFile(target, "new"));
  // Read through the link, so "other" shows that link and linked file are both intact.
  EXPECT_EQ(contentOf(target.path), "other");
}

}  // namespace
}  // namespace kmx::core::detail
