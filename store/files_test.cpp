/*
 * Tests folder handling, avatar names, id numbering and the endpoint id on real files and test
 * databases. The tests that need a folder or a database make their own, so no test builds on
 * another. Restarts are played by making a new object over the same database, and a restored
 * backup by writing an older LastId into it. The folder test also lowers a limit of the whole
 * process for a moment and has to raise it again before it goes on.
 */
#include "store/files.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <fstream>
#include <set>

#include "runtime/db/transaction.h"
#include "runtime/os/unlinker.h"
#include "store/endpoint_db.h"
#include "store/id_generator.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

namespace fs = std::filesystem;
using testing_support::TestDb;

std::set<std::string> entries(const fs::path& folder) {
  std::set<std::string> names;
  for (const auto& entry : fs::directory_iterator(folder)) names.insert(entry.path().filename());
  return names;
}

TEST(Files, FoldersHaveTheirModeAndOnlyKnownEntries) {
  TestDb db;
  const auto folder = db.folder() / "a" / "b";
  const auto mode = [&] {
    struct stat status;
    // A failed stat gives 0, which matches none of the expected modes.
    return stat(folder.c_str(), &status) ? 0 : status.st_mode & 0777;
  };
  files::createDirectory(folder, {0755});
  EXPECT_EQ(mode(), 0755u);
  files::createDirectory(folder, {0711});
  EXPECT_EQ(mode(), 0711u);

  db.run("insert into Users (UserId) values (5)");
  // "05" equals 5 as a number but not as a name, so it has to go along with "6".
  for (const char* name : {"5", "6", "keep", "05"}) std::ofstream(folder / name) << name;
  files::removeUnreferenced(db, "Users", "UserId", folder, "keep");
  EXPECT_THAT(entries(folder), testing::ElementsAre("5", "keep"));
  files::recreateDirectory(folder, {0700});
  EXPECT_THAT(entries(folder), testing::IsEmpty());
  EXPECT_THROW(files::createDirectory("/dev/null/x", {0700}), fs::filesystem_error);
}

// A disk that is too full for the copy stands for all that may go wrong on another file system.
TEST(Files, AFolderMovesWholeOrNotAtAll) {
  const testing_support::TempDir folder;
  const auto deviceOf = [](const fs::path& path) {
    struct stat status;
    return stat(path.c_str(), &status) ? 0 : status.st_dev;
  };
  // Moving between file systems can't be a plain rename, so the second target must lie on another
  // device than the temporary folder.
  const char* const other =
      deviceOf("/dev/shm") == deviceOf(folder.path()) ? "/var/tmp" : "/dev/shm";
  const yul::os::RecursiveUnlinker elsewhere(fs::path(other) / folder.path().filename());
  fs::create_directory(elsewhere.path());

  const fs::path from = folder / "from";
  const auto expectAllIn = [](const fs::path& place) {
    EXPECT_EQ(fs::file_size(place / "1"), 9000u);
    EXPECT_EQ(fs::file_size(place / "2/notes"), 1u);
  };
  for (const fs::path& to : {folder / "to", fs::path(elsewhere.path()) / "to"}) {
    fs::create_directories(from / "2");
    std::ofstream(from / "1") << std::string(9000, 'x');
    std::ofstream(from / "2/notes") << 'x';
    if (deviceOf(to.parent_path()) != deviceOf(from)) {
      // By default this signal ends the process. Ignored, it lets the write beyond the limit fail
      // with an error that moveDirectory can report.
      std::signal(SIGXFSZ, SIG_IGN);
      struct rlimit limit;
      ::getrlimit(RLIMIT_FSIZE, &limit);
      // Only the soft limit drops, so it can be raised again without privileges. At 100 bytes the
      // file of 9000 can't be copied.
      const auto before = std::exchange(limit.rlim_cur, 100);
      ::setrlimit(RLIMIT_FSIZE, &limit);
      EXPECT_THROW(files::moveDirectory(from, to), fs::filesystem_error);
      limit.rlim_cur = before;
      ::setrlimit(RLIMIT_FSIZE, &limit);
      expectAllIn(from);
      // A failed move must not leave a partial copy behind.
      EXPECT_THAT(entries(to.parent_path()), testing::IsEmpty());
    }
    files::moveDirectory(from, to);
    expectAllIn(to);
    EXPECT_FALSE(fs::exists(from));
  }
  // The first round left its files in "to", so even an empty folder must not replace it.
  fs::create_directory(from);
  EXPECT_THROW(files::moveDirectory(from, folder / "to"), fs::filesystem_error);  // not empty
  EXPECT_TRUE(fs::exists(from));
}

// As a signed number 0xa9993e36 is -1449574858, so a valid name may begin with a minus sign.
TEST(Avatar, IsNamedByItsDigest) {
  // The SHA-1 of "abc" begins with a9993e36.
  EXPECT_EQ(avatar::hashAvatar(testing_support::crypto(), "abc"),
            std::to_string(static_cast<std::int32_t>(0xa9993e36)));
  EXPECT_EQ(avatar::hashAvatar(testing_support::crypto(), ""), "");
  EXPECT_TRUE(avatar::isValidHash("-1_a"));
  for (const auto& bad : {std::string(), std::string("../x"), std::string(33, 'a')}) {
    EXPECT_FALSE(avatar::isValidHash(bad)) << bad;
  }
}

TEST(IdGenerator, NeverRepeatsAnId) {
  TestDb db;
  std::uint32_t last = 0;
  // The counts lie around the step of 256, so that ids run out just before, at and after a new
  // reservation.
  for (const int count : {1, 255, 256, 700, 3}) {
    const IdGenerator ids(db);  // as after a restart
    // Never committed, so the reservations made in it are lost and must be written again. It is
    // declared after the generator and thus ends first, while the generator can still react.
    const yul::db::Transaction undone(db->database());
    for (int i = 0; i < count; ++i) {
      const auto id = ids.next();
      EXPECT_GT(id, last);
      last = id;
    }
  }

  constexpr std::uint32_t farthest = 1024 * 256;
  std::set<std::uint32_t> firstIds;
  for (int i = 0; i < 20; ++i) {  // an older copy is put back
    db.run("update IdGenerator set LastId = 256");
    firstIds.insert(IdGenerator(db).next());
  }
  EXPECT_GT(firstIds.size(), 10u);
  EXPECT_GT(*firstIds.begin(), 256u);
  // The longest leap ends at 256 + 262144, and the first id is one more.
  EXPECT_LE(*firstIds.rbegin(), 256 + farthest + 1);

  constexpr std::uint32_t largest = 0x7fffffff;
  // Even the longest leap from here ends at 2147483392, so the loop meets the wrap from 2147483647
  // to 1 itself.
  db.run("update IdGenerator set LastId = " + std::to_string(largest / 256 * 256 - farthest));
  const IdGenerator ids(db);
  for (last = 0; const auto id = ids.next(); last = id) {
    if (id > last) continue;
    EXPECT_EQ(last, largest);
    EXPECT_EQ(id, 1u);
    break;
  }
  // Here each leap passes the largest id: one step gives 2147483648, and the next id is 2.
  db.run("update IdGenerator set LastId = " + std::to_string(largest / 256 * 256));
  EXPECT_LE(IdGenerator(db).next(), farthest + 1);
}

TEST(EndpointDb, KeepsItsId) {
  const testing_support::TempDir folder;
  const auto read = [&](const std::string& key) {
    yul::db::Database::Settings settings;
    settings.key = key;
    return db::EndpointDb::read(testing_support::sqlite(), testing_support::crypto(),
                                folder / "endpoint.db", settings);
  };
  const auto id = read("");
  EXPECT_THAT(id, testing::MatchesRegex("[0-9a-f]+"));
  EXPECT_EQ(id.size(), 32u);
  EXPECT_EQ(read(""), id);
  EXPECT_EQ(read("key"), id);  // the move to encryption takes it along
}

}  // namespace
}  // namespace kmx::data
