#include "host/core_config.h"

#include <gmock/gmock.h>

#include <boost/program_options.hpp>

#include "programs/cpp_host/host.h"
#include "runtime/log/sinks.h"
#include "runtime/main/main.h"
#include "runtime/text/files.h"
#include "testing/captured_log.h"
#include "testing/temp_dir.h"

using kmx::marlow::expandHome;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using yul::main::Config;
using Paths = std::vector<std::filesystem::path>;

namespace {

struct CoreConfigTest : testing::Test {
  // What the core reads from a file with this text.
  Config read(const std::string& text) {
    yul::main::Main main(0, nullptr, "kmxcore");
    kmx::marlow::declareCoreOptions(main, "/data", dir.path());
    std::filesystem::create_directories(dir / "kmxcore");
    EXPECT_TRUE(yul::string::writeFile(dir / "kmxcore/kmxcore.cfg", text, 0600));
    return {0, nullptr, {}, main.configFileOptions, main.overrides, main.defaultConfigFile};
  }

  const testing_support::TempDir dir;
  const testing_support::CapturedLog log;
};

}  // namespace

TEST_F(CoreConfigTest, AnEmptyFileMeansDefaults) {
  const Config config = read("");
  EXPECT_EQ(config.get<std::filesystem::path>("dataDir"), "/data/kmxcore");
  EXPECT_EQ(config.get<std::uint32_t>("kmxds.readsPerSpin"), 15u);
  EXPECT_EQ(config.get<yul::main::oct<std::uint16_t>>("channels.sharedChannelPost.directory.mode"),
            0711);
  EXPECT_THAT(config.get<std::vector<std::string>>("core.guid"),
              ElementsAre("KMX_P2P", "KMX_P2P_TPA"));
  EXPECT_EQ(config.get<std::string>("bus.baseUrl"), kmx::marlow::defaultProfileServiceUrl);
}

TEST_F(CoreConfigTest, NoFileSwitchesCertificateChecksOff) {
  const Config config = read(
      "dataDir=/elsewhere\nbackup.directory=/a\nbackup.directory=/b\n"
      "bus.verifyCertificate=false\nfileTransfer.cloud.verifyCertificate=false\n"
      "zdrs.verifyCertificate=false\nchannels.verifyCertificate=false\n"
      "partnerApp.verifyCertificate=false\n");
  EXPECT_EQ(config.get<std::filesystem::path>("dataDir"), "/elsewhere");
  EXPECT_THAT(config.get<Paths>("backup.directory"), ElementsAre("/a", "/b"));
  for (const char* service : {"bus", "fileTransfer.cloud", "zdrs", "channels", "partnerApp"}) {
    EXPECT_TRUE(config.get<bool>(service + std::string(".verifyCertificate"))) << service;
  }
}

TEST_F(CoreConfigTest, UndeclaredKeysAreErrors) {
  EXPECT_THROW(read("bus.baseURL=http://localhost/\n"), boost::program_options::unknown_option);
}

TEST_F(CoreConfigTest, SendsTheLogToFiles) {
  std::filesystem::create_directory(dir / "logs");
  programs::Host service({.home = dir.path()}, {});
  const kmx::marlow::LogRedirector off(read("logToFiles=false\n"), service);
  EXPECT_FALSE(yul::log::isUsingRotatingFiles());
  const kmx::marlow::LogRedirector on(read(""), service);
  EXPECT_TRUE(yul::log::isUsingRotatingFiles());
  yul::log::useAndroidLog();

  std::string file;
  ASSERT_TRUE(yul::string::readFile(dir / "logs/kmxcore.txt", file));
  EXPECT_THAT(file, HasSubstr("[STARTUP]: Log file redirection starts"));
  EXPECT_THAT(log.text(), HasSubstr("[STARTUP]: Logs redirected to \"" +
                                    (dir / "logs/kmxcore").string() + "\"\n"));
}

TEST(ExpandHomeTest, ReplacesTheNameAndDropsDots) {
  EXPECT_THAT(expandHome({"$HOME/backup", "$HOME/./x/", "/", "/a/$HOME/b", "$HOMES"}, "/home"),
              ElementsAre("/home/backup", "/home/x", "/", "/a/home/b", "/homeS"));
}
