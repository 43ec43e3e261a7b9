#include "host/ui_communicator.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <boost/program_options.hpp>

#include "host/ui_message_router.h"
#include "programs/cpp_host/host.h"
#include "runtime/io/async_loop.h"
#include "runtime/main/config.h"
#include "testing/captured_log.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using kmx::marlow::UiMessageRouter;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Type = kmx::marlow::Service::MessageType;

namespace {

struct UiCommunicatorTest : testing::Test {
  UiMessageRouter::Handler receiver(const std::string& name) {
    return [this, name](const std::string& from, const std::string& message) {
      EXPECT_EQ(from, "kmxui");
      if (message == "bad") throw std::runtime_error("can't");
      received.push_back(name + " " + message);
      if (onMessage) onMessage();
    };
  }

  void run() {
    const yul::main::Config config(0, nullptr, {}, {}, {{"kmxds.readsPerSpin", 15u}}, "", false);
    const auto channel = host.makeUiCommunicator(loop, router, config, [this] { ++shutdowns; });
    EXPECT_EQ(loop.run(5min), 0);
  }

  const testing_support::TempDir dir;
  const testing_support::CapturedLog log;
  yul::io::AsyncLoop loop;
  programs::Host host{{.home = dir.path()}, {}};
  UiMessageRouter router{receiver("core"), receiver("groups"), receiver("ads")};
  std::vector<std::string> received;
  std::function<void()> onMessage;
  int shutdowns = 0;
};

}  // namespace

TEST_F(UiCommunicatorTest, TakesMessagesWhereTheyBelong) {
  host.post(Type::Core, "a");
  host.post(Type::Ads, "b");
  host.post(static_cast<Type::type>(5), "nowhere");
  host.post(Type::Core, "bad");
  host.post(Type::Groups, "c");
  host.stop();
  host.post(Type::Core, "queued in time");
  run();
  EXPECT_THAT(received, ElementsAre("core a", "ads b", "groups c", "core queued in time"));
  EXPECT_EQ(shutdowns, 1);
  EXPECT_THAT(log.text(), HasSubstr("Ignoring message of type=*unknown* [code=5]"));
  EXPECT_THAT(log.text(), HasSubstr("[2] kmx::marlow::UiMessageRouter: can't"));
  EXPECT_THAT(log.text(), Not(HasSubstr("queued")));
}

TEST_F(UiCommunicatorTest, HearsAStopBehindAFlood) {
  constexpr int count = 70000;  // more than a pipe takes
  for (int i = 0; i < count; ++i) host.post(Type::Core, "x");
  host.stop();
  run();
  EXPECT_EQ(received.size(), count);
  EXPECT_EQ(shutdowns, 1);
}

TEST_F(UiCommunicatorTest, LeavesTheLoopTimeBetweenBatches) {
  for (int i = 0; i < 40; ++i) host.post(Type::Core, std::to_string(i));
  char command;  // as if all had come before there was a pipe
  while (::read(host.commandDescriptor().descriptor(), &command, 1) == 1) continue;
  std::vector<std::size_t> seen;
  onMessage = [&] {
    loop.schedule([&] { seen.push_back(received.size()); }, "other work", 0ms);
    if (received.size() == 40) host.stop();
  };
  run();
  EXPECT_EQ(received.size(), 40u);
  EXPECT_THAT(seen, testing::Contains(15).Times(15));
  EXPECT_THAT(seen, testing::Contains(30).Times(15));
}
