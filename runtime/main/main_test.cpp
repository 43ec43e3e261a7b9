#include "runtime/main/main.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>

#include <boost/program_options.hpp>
#include <filesystem>
#include <span>

#include "runtime/log/log.h"
#include "runtime/os/scoped_timer.h"
#include "runtime/text/files.h"
#include "testing/captured_log.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using yul::main::Config;
using yul::main::Main;
using yul::main::oct;
namespace po = boost::program_options;

namespace {

// Starts a program with a configuration file and keeps what its root object reads from it.
struct MainTest : testing::Test {
  struct Root {
    Root(yul::io::AsyncLoop& loop, const Config& config, const std::string& name, MainTest& test) {
      EXPECT_EQ(name, "example");
      if (test.readConfig) test.readConfig(config);
      loop.schedule(
          test.inLoop ? test.inLoop : [&] { loop.stop(); }, "test", 0ms);
    }
  };

  MainTest() {
    main.defaultConfigFile = dir / "example.cfg";
    main.version = "1.2.3.4";
    main.configFileOptions.add_options()("mode", po::value<oct<std::uint16_t>>())(
        "dir", po::value<std::filesystem::path>()->default_value("a b"))(
        "http.max", po::value<std::uint32_t>()->default_value(3))(
        "list", po::value<std::vector<std::string>>())(
        "ads.password", po::value<std::string>()->default_value("hush"));
  }
  ~MainTest() override { yul::os::ScopedTimer::threshold = 75ms; }

  int run(const std::string& file) {
    EXPECT_TRUE(yul::string::writeFile(main.defaultConfigFile, file, 0600));
    return run();
  }
  int run() {
    return main.run<Root>([&](auto& runner) { runner.create(*this); });
  }

  const testing_support::TempDir dir;
  const testing_support::CapturedLog log;
  Main main{0, nullptr, "example"};
  std::function<void(const Config&)> readConfig;
  std::function<void()> inLoop;  // has to stop it
};

}  // namespace

TEST_F(MainTest, GivesTheRootObjectItsConfiguration) {
  main.overrides = {{"http.max", std::uint32_t{9}}};
  readConfig = [](const Config& config) {
    EXPECT_EQ(config.get<oct<std::uint16_t>>("mode"), 0600);
    EXPECT_EQ(config.get<std::filesystem::path>("dir"), "a b");
    EXPECT_EQ(config.get<std::uint32_t>("http.max"), 9u);
    EXPECT_EQ(config.get<std::vector<std::string>>("list"), (std::vector<std::string>{"x", "y"}));
    EXPECT_EQ(config.get<std::string>("ads.password"), "hush");
    EXPECT_FALSE(config.has("none"));
    EXPECT_THROW(config.get<bool>("http.max"), boost::bad_any_cast);
  };
  EXPECT_EQ(run("# comment\nlogThreshold = 6\nscopedTimerLoggingThreshold=10\nmode=600\n"
                "list=x\nlist=y\n[http]\nmax=4\n"),
            0);
  EXPECT_EQ(yul::log::threshold, 6);
  EXPECT_EQ(yul::os::ScopedTimer::threshold, 10ms);
  const std::string lines = log.text();
  for (const char* line :
       {"[4] [STARTUP] example 1.2.3.4: Starting up as pid=",
        "[5] yul::main::Main: Setting internal log threshold to 6\n",
        "[5] yul::main::Main: Setting Scoped Timer logging threshold on OS operations to 10 "
        "milliseconds\n",
        "[6] yul::main::Config: \"mode\": 0600\n", "[6] yul::main::Config: \"dir\": \"a b\"\n",
        "[6] yul::main::Config: \"list\": x\n[6] yul::main::Config: \"list\": y\n",
        "[6] yul::main::Config: \"ads.password\": *sensitive*\n",
        "[6] yul::main::Config: \"none\" not present in configuration\n",
        "[4] [STARTUP] example 1.2.3.4: Startup complete; starting main loop\n",
        "[4] [SHUTDOWN] example 1.2.3.4: Main loop stopped cleanly with status=0\n",
        "[4] [SHUTDOWN] example 1.2.3.4: Shutdown complete; exiting pid="}) {
    EXPECT_THAT(lines, HasSubstr(line));
  }
  EXPECT_EQ(::umask(022), 077u);
}

TEST_F(MainTest, RunsOnDefaultsWithoutAFile) {
  readConfig = [](const Config& config) {
    EXPECT_EQ(config.get<std::uint32_t>("http.max"), 3u);
    EXPECT_EQ(config.getOptional<oct<std::uint16_t>>("mode"), std::nullopt);
  };
  EXPECT_EQ(run(), 0);
  EXPECT_EQ(yul::log::threshold, 5);
  EXPECT_THAT(log.text(), HasSubstr("[3] yul::main::Config: Config file " + main.defaultConfigFile +
                                    " could not be read: No such file or directory\n"));
}

TEST_F(MainTest, EndsWithTheStatusOfWhatWentWrong) {
  const char* const help[] = {"example", "-h"};
  const char* const wrongLine[] = {"example", "--mode=600"};
  const struct {
    const char* file;
    std::span<const char* const> arguments;
    int status;
    const char* line;
  } cases[] = {
      {"unknown=1\n", {}, 127, "[2] yul::main::Main: Configuration error: unrecognised option"},
      {"mode=6x\n", {}, 127, "[2] yul::main::Main: Configuration error: the argument ('6x')"},
      {"http.max=many\n", {}, 127, "[2] yul::main::Main: Configuration error: the argument"},
      {"", wrongLine, 127, "[2] yul::main::Main: Configuration error: unrecognised option"},
      {"", help, 1, "Uncaught exception: yul::main::init_error: status=1\n"},
  };
  readConfig = [](const Config&) { ADD_FAILURE() << "started"; };
  for (const auto& c : cases) {
    Main other(static_cast<int>(c.arguments.size()), c.arguments.data(), "example");
    other.configFileOptions.add(main.configFileOptions);
    other.defaultConfigFile = main.defaultConfigFile;
    ASSERT_TRUE(yul::string::writeFile(main.defaultConfigFile, c.file, 0600));
    EXPECT_EQ(other.run<Root>([&](auto& runner) { runner.create(*this); }), c.status) << c.file;
    EXPECT_THAT(log.text(), HasSubstr(c.line));
  }

  readConfig = [](const Config& config) { config.get<oct<std::uint16_t>>("mode"); };
  EXPECT_EQ(run(""), 127);
  EXPECT_THAT(log.text(), HasSubstr("Uncaught exception: yul::main::not_found: mode\n"));
  readConfig = {};
  EXPECT_EQ(main.run<Root>([&](auto& runner) { runner.create(*this).create(*this); }), 127);

  ::setenv("LANG", "de_DE", 1);
  EXPECT_EQ(run(""), 127);
  ::unsetenv("LANG");
  EXPECT_EQ(run(""), 0);
  EXPECT_STREQ(::getenv("LANG"), "C");
}

TEST_F(MainTest, StopsOnSignalsWhenAsked) {
  main.shutdownOnSignals = true;
  inLoop = [] { ::raise(SIGPIPE), ::raise(SIGTERM); };
  EXPECT_EQ(run("logThreshold=5\n"), 0);
  EXPECT_THAT(
      log.text(),
      AllOf(
          HasSubstr("[5] yul::main::Main: Taking no action on received signal=13 (Broken pipe)\n"),
          HasSubstr("[4] [SHUTDOWN] example 1.2.3.4: Shutting down on signal=15 (Terminated)\n")));
}

TEST_F(MainTest, AFileIsReadOnlyWhenItIsNamedAndWanted) {
  ASSERT_TRUE(yul::string::writeFile(main.defaultConfigFile, "http.max=8\n", 0600));
  const auto read = [&](const std::string& file, bool readFile) {
    const Config config(0, nullptr, {}, main.configFileOptions, {}, file, readFile);
    return config.getOptional<std::uint32_t>("http.max");
  };
  EXPECT_EQ(read(main.defaultConfigFile, true), 8u);
  EXPECT_EQ(read(main.defaultConfigFile, false), 3u);
  EXPECT_EQ(read("", true), std::nullopt);  // not even the default
}
