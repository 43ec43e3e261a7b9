/*
 * Runs the host program as a child process on a temporary home and judges it by the lines it says,
 * its exit status, its log and the files it leaves. The fixture offers two complete runs,
 * expectCore() for a start that must succeed and expectFailure() for one that must not, and the
 * tests write a configuration or damage a database around them. Runs within one test share the
 * fixture's home, so a second run meets the databases of the first.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "runtime/db/database.h"
#include "runtime/db/executor.h"
#include "runtime/db/sqlite3.h"
#include "runtime/text/files.h"
#include "testing/host_process.h"
#include "testing/temp_dir.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing_support::HostProcess;

// What a user of the library meets when he starts it: each case in a process of its own.
namespace {

// The answer repeats the question's cookie, which lets a test wait for the line that contains
// "cookie".
constexpr auto question = R"(0 {"requestQS1021ChannelsHubIntegrationAllowed":{"cookie":"1"}})";
constexpr auto answer = R"(0 {"qs1021ChannelsHubIntegrationAllowed":{"cookie":"1"}})";

struct HostTest : testing::Test {
  HostTest() { std::filesystem::create_directories(home / "kmxcore"); }

  void write(const char* file, const std::string& text) {
    // ASSERT_TRUE leaves just this helper: the test goes on after a failed write.
    ASSERT_TRUE(yul::string::writeFile(home / file, text, 0600));
  }

  // Starts the core, talks to it and stops it.
  std::string expectCore(const HostProcess::Environment& environment = {}) {
    HostProcess core(home.path(), environment);
    EXPECT_EQ(core.hear("ready"), "ready") << core.log();
    core.say(question);
    EXPECT_EQ(core.hear("cookie"), answer) << core.log();
    core.say("stop");
    EXPECT_EQ(core.hear("stopped"), "stopped");
    EXPECT_EQ(core.wait(), 0) << core.log();
    return core.log();
  }

  // The core must give up by itself, with nothing said to it, and end with status 1 where
  // expectCore() wants 0.
  std::string expectFailure(const HostProcess::Environment& environment = {}) {
    HostProcess core(home.path(), environment);
    EXPECT_EQ(core.hear(""), "stopped");  // never "ready"
    EXPECT_EQ(core.wait(), 1);
    EXPECT_THAT(core.log(), HasSubstr("The core could not start"));
    return core.log();
  }

  // Also false for a file that can't be read, so a test that expects false has to check that the
  // file exists.
  bool isPlain(const char* database) {
    std::string content;
    return yul::string::readFile(home / database, content) &&
           content.starts_with("SQLite format 3");
  }

  const testing_support::TempDir home;
};

}  // namespace

TEST_F(HostTest, StartsOnAnEmptyHome) {
  // A missing configuration is logged but doesn't prevent the start.
  EXPECT_THAT(expectCore(), HasSubstr("kmxcore.cfg could not be read: No such file or directory"));
  EXPECT_TRUE(isPlain("kmxcore/master.db"));
  EXPECT_TRUE(isPlain("kmxcore/endpoint.db"));
  expectCore();
}

TEST_F(HostTest, EncryptsItsDatabasesWithTheHostsKey) {
  const std::string key = "correct horse battery staple";
  write("kmxcore/kmxcore.cfg", "logThreshold=8\n");
  const std::string log = expectCore({{"KMX_DATABASE_KEY", key}});
  EXPECT_THAT(log, Not(HasSubstr(key)));
  for (const char* file : {"kmxcore/master.enc", "kmxcore/endpoint.enc"}) {
    EXPECT_TRUE(std::filesystem::exists(home / file));
    EXPECT_FALSE(isPlain(file));
  }
  // The right key must open what the first run left; with another key the core deletes the
  // database and still starts.
  EXPECT_THAT(expectCore({{"KMX_DATABASE_KEY", key}}), Not(HasSubstr("Deleting database")));
  EXPECT_THAT(expectCore({{"KMX_DATABASE_KEY", "another"}}), HasSubstr("Deleting database"));
}

TEST_F(HostTest, EndsOnAnUndeclaredOption) {
  write("kmxcore/kmxcore.cfg", "bus.baseURL=http://localhost/\n");
  EXPECT_THAT(expectFailure(), HasSubstr("Configuration error: unrecognised option 'bus.baseURL'"));
}

TEST_F(HostTest, AnswersWhatIsPipedInWhateverTheLocale) {
  std::filesystem::current_path(home.path());
  HostProcess core(".", {{"LANG", "C.UTF-8"}});
  core.say(question);
  // The question was piped in without waiting for "ready" and no "stop" follows, yet the core has
  // to answer and end with status 0.
  EXPECT_EQ(core.wait(), 0) << core.log();
  EXPECT_EQ(core.hear("cookie"), answer);
  // Leaves the home, so that later tests don't run in a directory of this one.
  std::filesystem::current_path("/");
}

TEST_F(HostTest, ReplacesADamagedDatabase) {
  expectCore();
  write("kmxcore/master.db", std::string(100000, 'x'));
  expectCore();
  EXPECT_TRUE(isPlain("kmxcore/master.db"));
}

// The file's header stays intact here, unlike in ReplacesADamagedDatabase; the damage lies in the
// root page of one table.
TEST_F(HostTest, DamageThatShowsLateCostsNoStart) {
  expectCore();
  std::int64_t page = 0, size = 0;
  {
    const yul::db::Sqlite3 library({});
    yul::db::Database database(library, home / "kmxcore/master.db", {});
    for (auto [sql, number] :
         {std::pair("select rootpage from sqlite_master where name = 'Profile'", &page),
          {"pragma page_size", &size}}) {
      yul::db::Statement statement(database, sql);
      yul::db::Executor row(statement);
      ASSERT_TRUE(row.nextRow());
      row >> *number;
    }
  }
  // SQLite counts pages from 1: page 5 of 4096 bytes begins at 16384. A std::fstream opens for
  // reading and writing and so keeps the rest of the file, which a std::ofstream would truncate.
  std::fstream(home / "kmxcore/master.db").seekp((page - 1) * size) << std::string(size, 'x');
  expectCore();
}

TEST_F(HostTest, TakesFileModesInOctal) {
  write("kmxcore/kmxcore.cfg", "database.master.mode=640\n");
  expectCore();
  EXPECT_EQ(std::filesystem::status(home / "kmxcore/master.db").permissions(),
            std::filesystem::perms{0640});
  // 8 is no octal digit, so this mode must be rejected rather than read as a decimal number.
  write("kmxcore/kmxcore.cfg", "database.master.mode=680\n");
  EXPECT_THAT(expectFailure(), HasSubstr("Configuration error"));
}

TEST_F(HostTest, LogsNoMessage) {
  write("kmxcore/kmxcore.cfg", "logThreshold=8\n");
  HostProcess core(home.path());
  core.hear("ready");
  core.say(R"(0 {"requestListChange":{"type":"global","passphrase":"open sesame"}})");
  core.say(question);
  core.hear("cookie");
  EXPECT_EQ(core.wait(), 0);
  EXPECT_THAT(core.log(), AllOf(HasSubstr("Received Core message"),
                                HasSubstr("Sending Core message"), Not(HasSubstr("sesame"))));
}
