/*
 * Runs a relay in this process and a core in a child process, and hands the core packets from
 * senders who may not send them. The relay's callbacks fulfil promises on which the test waits,
 * one for the core's greeting and one for the result of each delivery. A case passes when both the
 * result and the log line are as expected.
 */
#include "platform/relay/relay.h"

#include <gmock/gmock.h>

#include <future>

#include "protocol/account/device_switch.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/contacts/app_box.h"
#include "protocol/packet.h"
#include "testing/host_process.h"
#include "testing/platform.h"
#include "testing/relay_device.h"

using testing::HasSubstr;

// What comes over the relay reaches the core's dispatcher, which knows who may send what.
TEST(Relay, BringsMessagesToTheCore) {
  constexpr char core[] = "2a000001", stranger[] = "2b000002", server[] = "KMX_P2P";
  const testing_support::TempDir home;
  std::filesystem::create_directories(home / "kmxcore");
  const auto socket = testing_support::RelayDevice::socket(home.path());
  testing_support::setPlatform(
      home.path(),
      {{"relay.socket", socket}, {"transport.pin", core}, {"publish.dir", home / "publish"}});

  std::promise<void> connected;
  std::promise<int> result;
  // The callbacks hold references to the promises, which are therefore declared first and outlive
  // the relay. A promise takes one value, so this allows for a single greeting.
  platform::relay::Relay relay(
      socket, {.onHello = [&](const auto&) { connected.set_value(); },
               .onResult = [&](const auto&, const auto&, int code) { result.set_value(code); }});
  EXPECT_THROW(platform::relay::Relay{socket}, std::system_error);  // another leaves it alone
  testing_support::HostProcess host(home.path());
  ASSERT_EQ(host.hear("ready"), "ready") << host.log();
  connected.get_future().wait();

  const yul::yul_im::Serializer serializer([](auto&) {});
  // The request travels inside an envelope, and the log must name the inner message, not the
  // envelope.
  std::string icons;
  yul::yul_im::AppIconRequest({5}).write(icons);
  // A message that the core ignores still counts as delivered; of the cases below, just the first
  // is refused.
  constexpr int delivered = 0, refused = 1;
  const struct {
    const char* from;
    std::unique_ptr<yul::yul_im::MessageTle> message;
    int result;
    const char* log;
  } cases[] = {
      {stranger, std::make_unique<yul::yul_im::ConfAck>("conference", nullptr), refused,
       "ConfAck because contact list is not setup"},
      {server, std::make_unique<yul::yul_im::ConfAck>("conference", nullptr), delivered,
       "Ignoring YUL_IM ConfAck from KMX_P2P; must be from a PIN"},
      {stranger, std::make_unique<yul::yul_im::DeviceSwitched>(1, core, stranger, "hash"),
       delivered, "Ignoring YUL_IM DeviceSwitched from 2b000002; must be from a server"},
      {server, std::make_unique<yul::yul_im::SubMessageEnvelope>(icons), delivered,
       "Ignoring YUL_IM AppIconRequest from KMX_P2P; must be from a PIN"},
  };
  for (const auto& c : cases) {
    std::string packet;
    ASSERT_TRUE(serializer.serialize(*c.message, packet, {}));
    // Each case needs a new promise, put in place before deliver() because the result may come at
    // once.
    result = {};
    relay.deliver(core, {.from = c.from, .id = 7, .contentType = "YUL_IM", .data = packet});
    EXPECT_EQ(result.get_future().get(), c.result);
    EXPECT_THAT(host.log(), HasSubstr(c.log));
  }
  EXPECT_EQ(host.wait(), 0) << host.log();
}
