/*
 * Runs PlatformPublisher against the publish library, with a directory set by the test as the
 * meeting place. One test covers opening under a bad name and on a device without other
 * components. The other starts a child process that sends messages and waits for an answer, then
 * breaks the channel and checks both the refused write and the log.
 */
#include "ports/device/platform_publisher.h"

#include <gmock/gmock.h>
#include <poll.h>

#include "platform/publish.h"
#include "ports/device/init_error.h"
#include "runtime/io/async_loop.h"
#include "testing/captured_log.h"
#include "testing/child.h"
#include "testing/platform.h"
#include "testing/temp_dir.h"

using kmx::marlow::PlatformPublisher;
using testing::HasSubstr;
using testing::Not;
using Message = PlatformPublisher::Message;

namespace {

// Another component of the device: sends nine messages and ends with the size of the first answer.
int component() {
  const int fd = platform_publish_open("transport");
  for (int i = 0; i < 9; ++i) {
    // The sizes run from 0 to 6 and then 0 and 1 again, so the first message is empty and the
    // seventh carries all six characters of the text.
    auto* const message =
        static_cast<platform_publish_msg*>(std::calloc(1, sizeof(platform_publish_msg)));
    *message = {::strdup("kmxcore"), ::strdup("transport"), ::strdup("internal"),
                ::strdup("secret"), std::uint32_t(i % 7)};
    if (const int error = platform_publish_write(message)) return error;
  }
  pollfd answer{fd, POLLIN, 0};
  ::poll(&answer, 1, 10000);
  platform_publish_msg* message = nullptr;
  // Without an answer within ten seconds the component ends with 1, which the parent can tell from
  // the expected size.
  if (platform_publish_read("transport", &message) != PLATFORM_PUBLISH_MESSAGE) return 1;
  const int size = static_cast<int>(message->size);
  platform_publish_free_msg(&message);
  return platform_publish_close("transport") ? 1 : size;
}

}  // namespace

TEST(PlatformPublisher, NeedsANameWhereOthersAre) {
  const testing_support::TempDir folder;
  yul::io::AsyncLoop loop;
  // The publisher can't be copied or moved; returning it works because it is built directly in the
  // caller's place.
  const auto open = [&](const char* name) { return PlatformPublisher(loop, name, {}); };
  testing_support::setPlatform(folder.path(), {{"publish.dir", folder / "bus"}});
  EXPECT_THROW(open("../kmxcore"), kmx::core::init_error);

  // A device without other components.
  testing_support::setPlatform(folder.path(), {});
  // Without the directory, opening still succeeds, and only writing fails.
  PlatformPublisher alone(loop, "kmxcore", {});
  loop.spin();
  EXPECT_FALSE(alone.write(std::make_unique<Message>(alone, "kmxcore", "internal", "")));
}

TEST(PlatformPublisher, TalksToAnotherProcess) {
  const testing_support::TempDir folder;
  testing_support::setPlatform(folder.path(), {{"publish.dir", folder / "bus"}});
  yul::io::AsyncLoop loop;
  const testing_support::CapturedLog log;

  std::vector<std::string> received;
  PlatformPublisher publisher(loop, "kmxcore", [&](Message& message) {
    received.push_back(std::string(message.from()) + ' ' + message.type() + ' ' +
                       std::string(message.data()));
    // The third message makes the receiver throw, yet the loop below waits for nine: a failing
    // receiver must not stop the later ones.
    if (received.size() == 3) throw std::runtime_error("unreadable");
  });
  const auto send = [&](const char* to) {
    return publisher.write(std::make_unique<Message>(publisher, to, "internal", "{\"secret\":1}"));
  };

  testing_support::Child other(component);
  while (received.size() < 9) loop.spin();
  EXPECT_EQ(received.front(), "transport internal ");
  EXPECT_EQ(received[6], "transport internal secret");
  EXPECT_TRUE(send("transport"));
  // The answer {"secret":1} has 12 characters, and the child returns that size.
  EXPECT_EQ(other.wait(), 12);
  // The child has closed its channel by now, so nobody takes the message.
  EXPECT_FALSE(send("transport"));
  EXPECT_FALSE(send("../transport"));

  // Closing behind the publisher's back makes its next read fatal. It then disconnects itself, and
  // the following send is dropped.
  platform_publish_close("kmxcore");  // as if the channel had broken
  loop.spin();
  EXPECT_FALSE(send("kmxcore"));
  EXPECT_THAT(log.text(), HasSubstr("no longer participating in messaging"));
  EXPECT_THAT(log.text(), HasSubstr(" when API not open; dropped"));
  EXPECT_THAT(log.text(),
              HasSubstr("Received kmx::marlow::PlatformPublisher::Message[from=transport "
                        "to=kmxcore type=internal size=6]\n"));
  // Both payloads contain this word, so it would show up if a message were ever logged with its
  // data.
  EXPECT_THAT(log.text(), Not(HasSubstr("secret")));
}
