/*
 * Tests the transport from both ends: a device runs it here, and a relay whose answers the test
 * chooses sits at the other end of a socket in a temporary folder. What reaches the device becomes
 * a line in Inbox; what reaches the relay lands in sent and results. A test sets a verdict, sends
 * or delivers something, runs the device until the expected traces are there and compares them.
 * The last test does without the fixture: it runs two devices and a relay as processes and checks
 * that numbered messages arrive complete and in order.
 */
#include "ports/relay/transport.h"

#include <gmock/gmock.h>

#include <mutex>
#include <thread>
#include <tuple>

#include "platform/relay/relay.h"
#include "runtime/text/hex.h"
#include "testing/captured_log.h"
#include "testing/child.h"
#include "testing/relay_device.h"

using namespace std::chrono_literals;
using platform::relay::Relay;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing_support::CapturedLog;
using testing_support::Child;
using testing_support::RelayDevice;
using yul::hvx::DeliveryInfo;
using yul::hvx::DeliveryResult;
using Fate = Relay::Fate;

namespace {

constexpr char alice[] = "2a000001", bob[] = "2b000002";

// What arrives at a device, as lines.
struct Inbox {
  DeliveryResult::type receive(const char* consumer, const yul::hvx::MessageIn& message) {
    std::ostringstream line;
    line << consumer << ' ' << message.from << ": " << message.data;
    lines.push_back(line.str());
    return answer;
  }
  void report(const char* consumer, const DeliveryInfo& info) {
    std::ostringstream line;
    line << consumer << ' ' << info;
    for (const auto time : info.lastConnectedTimes) line << ' ' << time;
    lines.push_back(line.str());
  }
  // The callbacks keep a pointer to this Inbox, so it must stay in place and outlive the transport
  // that gets them. The channel's name in front of each line shows that a message went to the
  // right consumer, not merely that it arrived.
  kmx::marlow::Transport::Consumers consumers() {
    const auto channel = [this](const char* name) {
      return kmx::marlow::Transport::Consumers::Channel{
          [this, name](const auto& message) { return receive(name, message); },
          [this, name](const auto& info) { report(name, info); }};
    };
    return {
        .yulIm = channel("yulIm"),
        .cmime = channel("cmime"),
        .keyNego = channel("keyNego"),
        .kgxk = channel("kgxk"),
        .kgxd = channel("kgxd"),
        .isPush = [](const std::string& type) { return type == "CH_DATA"; },
        .push = [this](const std::string& id,
                       const std::string& data) { lines.push_back("push " + id + ": " + data); },
        .doServerRequests = [this] { lines.push_back("doServerRequests"); },
        .connectivity = [this](bool up) { lines.push_back(up ? "up" : "down"); },
        .timeJumped = [] {}};
  }
  std::vector<std::string> take() { return std::exchange(lines, {}); }

  std::vector<std::string> lines;
  DeliveryResult::type answer = DeliveryResult::Delivered;
};

}  // namespace

// A device on a relay that the test plays. Whatever happens, no word of a message gets into the
// log.
struct TransportTest : testing::Test {
  static constexpr char words[] = "hush hush";

  // A fresh connection leaves two lines. Taking them here lets each test start with an empty
  // inbox, so that waitFor counts only what the test itself sets off.
  TransportTest() {
    EXPECT_TRUE(device.runUntil([&] { return device.transport.isConnected(); }));
    EXPECT_THAT(inbox.take(), ElementsAre("doServerRequests", "up"));
  }
  // The hex form is looked for too, as a dump of bytes would show it: "hush" is 68757368. The hex
  // form of the words has no letters among its digits, so upper or lower case makes no difference.
  ~TransportTest() override {
    std::string digits;
    yul::string::hex::encode(digits, words);
    EXPECT_THAT(log.text(), Not(AnyOf(HasSubstr(words), HasSubstr(digits))));
  }

  bool waitFor(std::size_t lines) {
    return device.runUntil([&] { return inbox.lines.size() >= lines; });
  }
  // onSend copies the verdict out for each message, so a change counts for those that reach the
  // relay later; the ones already answered keep theirs.
  void setVerdict(Relay::Verdict next) {
    const std::lock_guard lock(mutex);
    verdict = next;
  }

  // Members are destroyed in reverse order. What the relay's callbacks use comes before the relay,
  // and the inbox before the device that writes to it.
  const testing_support::TempDir folder;
  std::mutex mutex;
  Relay::Verdict verdict;  // guarded by the mutex, as the next two
  std::vector<platform::relay::Send> sent;
  std::vector<int> results;
  Relay relay{RelayDevice::socket(folder.path()),
              {.onSend =
                   [this](const std::string&, const platform::relay::Send& send) {
                     const std::lock_guard lock(mutex);
                     sent.push_back(send);
                     return verdict;
                   },
               .onResult =
                   [this](const std::string&, const auto&, std::int32_t result) {
                     const std::lock_guard lock(mutex);
                     results.push_back(result);
                   }}};
  Inbox inbox;
  RelayDevice device{
      folder.path(), alice, inbox.consumers(), {.windowTimeout = 200ms, .initialBackoff = 20ms}};
  const CapturedLog log{8};
};

TEST_F(TransportTest, HandsOnWhatComesIn) {
  // result is what the relay gets back for the message. It is 0 even for the push from another
  // device, which leaves no line, and 1 for a content type without a consumer.
  const struct {
    const char *from, *contentType, *line;
    int result = 0;
  } cases[] = {
      {"2b000002", "YUL_IM", "yulIm 2b000002/q: hush hush"},
      {"KMX_P2P", "KEYNEGO", "keyNego KMX_P2P/q: hush hush"},
      {"2b000002", "CMIME", "cmime 2b000002/q: hush hush"},
      {"2b000002", "KGXK", "kgxk 2b000002/q: hush hush"},
      {"2b000002", "KGXD", "kgxd 2b000002/q: hush hush"},
      {"KMX_P2P", "CH_DATA", "push 7: hush hush"},
      {"2b000002", "CH_DATA", ""},  // only servers push
      {"KMX_P2P", "OTHER", "", 1},
  };
  for (const auto& c : cases) {
    relay.deliver(
        alice,
        {.from = c.from, .qualifier = "q", .id = 7, .contentType = c.contentType, .data = words});
    // Waits for the result and not for a line, since two of the cases leave no line.
    EXPECT_TRUE(device.runUntil([&] {
      const std::lock_guard lock(mutex);
      return !results.empty();
    }));
    EXPECT_THAT(std::exchange(results, {}), ElementsAre(c.result)) << c.contentType;
    EXPECT_EQ(inbox.lines.empty() ? "" : inbox.take().front(), c.line);
  }
  // Outside of a delivery there is no current message to acknowledge, hence false.
  EXPECT_FALSE(device.transport.ackCurrentMessage(DeliveryResult::Delivered));
}

TEST_F(TransportTest, ReportsWhatBecameOfMessages) {
  // Status 2 comes out as Delivered and 1 as Acked, even with code 3 beside it; 0 and 7 both come
  // out as Error. Code 16 is printed as 0x10, while 17 and 1 become GeneralFailure with the code
  // kept. Times show up just for the Stale report on YUL_IM: the one on KGXK has a time too, but
  // its line ends without it.
  const struct {
    platform::relay::Report report;
    const char* line;
  } cases[] = {
      {{1, "YUL_IM", 2, 0, {bob}, {5}}, "yulIm yul::hvx::DeliveryInfo[1 Delivered [2b000002]]"},
      {{2, "YUL_IM", 0, 16, {bob, alice}, {5, 6}},
       "yulIm yul::hvx::DeliveryInfo[2 Error Stale[code=0x10] [2b000002, 2a000001]] 5 6"},
      {{3, "KGXK", 0, 16, {bob}, {5}},
       "kgxk yul::hvx::DeliveryInfo[3 Error Stale[code=0x10] [2b000002]]"},
      {{4, "CMIME", 0, 12, {bob}, {}},
       "cmime yul::hvx::DeliveryInfo[4 Error InvalidPin[code=0xc]]"},
      {{5, "KEYNEGO", 1, 3, {}, {}}, "keyNego yul::hvx::DeliveryInfo[5 Acked]"},
      {{6, "KGXD", 0, 17, {}, {}},
       "kgxd yul::hvx::DeliveryInfo[6 Error GeneralFailure[code=0x11]]"},
      {{7, "KGXD", 7, 1, {}, {}}, "kgxd yul::hvx::DeliveryInfo[7 Error GeneralFailure[code=0x1]]"},
  };
  for (const auto& c : cases) {
    relay.report(alice, c.report);
    ASSERT_TRUE(waitFor(1));
    EXPECT_THAT(inbox.take(), ElementsAre(c.line));
  }
}

TEST_F(TransportTest, SendsWithAllThatTheRelayNeeds) {
  setVerdict({Fate::Refuse, 5});
  EXPECT_EQ(device.transport.sendYulIm({.id = 9,
                                        .data = words,
                                        .to = "KMX_P2P",
                                        .qualifiers = {bob, "c"},
                                        .serverKey = "peer",
                                        .kind = {1, 2},
                                        .mode = yul::hvx::DeliveryInfoMode::AckedOrError},
                                       {}, true),
            RelayDevice::Transport::SendResult::Sent);
  ASSERT_TRUE(waitFor(1));
  EXPECT_THAT(inbox.take(), ElementsAre("yulIm yul::hvx::DeliveryInfo[9 Error TooBig[code=0x5] "
                                        "[2b000002, c]]"));
  // The report can only follow the verdict, and onSend fills sent before it returns one, so the
  // message is there by now. Its qualifiers have become destinations, serverKey the annotation,
  // and the two halves of kind the type and subtype.
  ASSERT_EQ(sent.size(), 1u);
  const auto& send = sent.front();
  EXPECT_EQ(std::tie(send.to, send.contentType, send.data, send.annotation),
            std::make_tuple("KMX_P2P", "YUL_IM", words, std::optional<std::string>("peer")));
  EXPECT_THAT(send.destinations, ElementsAre(bob, "c"));
  EXPECT_THAT((std::vector{send.type, send.subtype, send.id, send.reports}),
              ElementsAre(1, 2, 9, 2));
}

// The relay loses messages: their slots in the window come back only with time.
TEST_F(TransportTest, GoesOnWhenReportsAreMissing) {
  setVerdict({Fate::Lose});
  int dequeued = 0;
  // The callback runs for a message that had to queue, not for one passed on at once. None may
  // come out during the loop; once windowTimeout, 200 ms in this fixture, has freed a slot, one
  // does, though no report ever came.
  for (std::uint32_t id = 1; id <= 11; ++id) {
    device.send(id, words, {bob}, [&](const auto&, auto) { ++dequeued; });
  }
  EXPECT_EQ(dequeued, 0);
  EXPECT_TRUE(device.runUntil([&] { return dequeued == 1; }));
}

// The library has no room for more than the relay is behind with.
TEST_F(TransportTest, TriesAgainWhatTheLibraryRefuses) {
  setVerdict({Fate::Hold});
  std::uint32_t id = 0;
  int dequeued = 0;
  const auto send = [&] {
    return device.transport.sendYulIm(
        {.id = ++id, .data = words, .to = "KMX_P2P", .qualifiers = {alice}},
        [&](const auto&, auto) { ++dequeued; }, true);
  };
  // Stops at the first message that isn't passed on at once, and id counts that one too: if the
  // loop ends with id 4, three messages are on their way to the relay and the fourth waits, hence
  // id - 1 below.
  while (send() == RelayDevice::Transport::SendResult::Sent) {
  }
  ASSERT_TRUE(device.runUntil([&] {
    const std::lock_guard lock(mutex);
    return sent.size() == id - 1;
  }));
  EXPECT_EQ(dequeued, 0);
  EXPECT_THAT(log.text(), HasSubstr(" on first TemporaryFailure"));

  // The verdict has to change before the release: under Hold, the message still waiting would be
  // held in its turn, and the inbox would stay one line short of id.
  setVerdict({});
  relay.release();
  EXPECT_TRUE(waitFor(id));
  EXPECT_EQ(dequeued, 1);
}

TEST_F(TransportTest, FailsWhatTheRelayHasntTakenAtTheEnd) {
  setVerdict({Fate::Hold});
  for (const std::uint32_t id : {1, 2}) device.send(id, words, {bob});
  device.transport.sendKeyNego({.id = 3, .data = words, .to = "KMX_P2P"});
  ASSERT_TRUE(device.runUntil([&] {
    const std::lock_guard lock(mutex);
    return sent.size() == 3;
  }));
  // The relay has seen all three but answered none. The two YUL_IM messages are failed towards
  // their consumer; the key message gets only a line in the log.
  device.transport.ackQueuedMsgsAsNotSent();
  EXPECT_THAT(inbox.take(), ElementsAre("yulIm yul::hvx::DeliveryInfo[1 Error NotSent]",
                                        "yulIm yul::hvx::DeliveryInfo[2 Error NotSent]"));
  EXPECT_THAT(log.text(), HasSubstr("Can't fail the delivery of queued message id=3"));

  // Once the relay's own reports are in, the messages are no longer outstanding, so a second call
  // must add nothing.
  relay.release();
  ASSERT_TRUE(waitFor(2));
  inbox.take();
  device.transport.ackQueuedMsgsAsNotSent();
  EXPECT_THAT(inbox.take(), IsEmpty());
}

TEST_F(TransportTest, ComesBackAfterALostConnection) {
  relay.disconnect(alice);
  ASSERT_TRUE(waitFor(3));
  EXPECT_THAT(inbox.take(), ElementsAre("down", "doServerRequests", "up"));

  // A disabled profile still reconnects but makes no server requests, so two lines come instead of
  // three.
  kmx::data::Profile::Changes changes;
  changes.isDisabled = true;
  device.profile.update(changes);
  relay.disconnect(alice);
  ASSERT_TRUE(waitFor(2));
  EXPECT_THAT(inbox.take(), ElementsAre("down", "up"));
}

// Two devices, each a process, send each other numbered messages. The relay, a third, is killed
// again and again.
TEST(TwoDevices, LoseNothingWithTheRelay) {
  constexpr std::uint32_t count = 5000;
  const testing_support::TempDir folder;
  const RelayDevice::Options limits{.maxQueueSize = count,
                                    .maxWindowSize = 5,
                                    .windowTimeout = 50ms,
                                    .initialBackoff = 20ms,
                                    .maxBackoff = 40ms};

  const auto exchange = [&](const char* self, const char* other) {
    std::vector<std::string> received, expected;
    Inbox unused;
    auto consumers = unused.consumers();
    consumers.yulIm.receive = [&](const auto& message) {
      received.emplace_back(message.data);
      return DeliveryResult::Delivered;
    };
    RelayDevice device(folder.path(), self, std::move(consumers), limits);
    // Each message is taken off once, here if it went at once or in the callback if it was queued.
    // That needs a queue as long as the whole run, since a message turned down would do neither
    // and left would never reach 0.
    std::uint32_t left = count;
    for (std::uint32_t id = 1; id <= count; ++id) {
      expected.push_back(std::to_string(id));
      const auto result = device.send(id, expected.back(), {other}, [&](auto&, auto) { --left; });
      if (result == RelayDevice::Transport::SendResult::Sent) --left;
    }
    device.runUntil([&] { return !left && received.size() >= count; });
    // Runs on for 300 ms, as a message delivered twice could still come in and make received
    // longer than expected. Both sides send the same numbers, so each expects exactly the list it
    // sent.
    device.runUntil([end = yul::io::Clock::now() + 300ms] { return yul::io::Clock::now() > end; });
    EXPECT_EQ(received, expected);
    // The parent can't see an expectation that failed in a child process, so the exit code carries
    // it over.
    return testing::Test::HasFailure() ? 1 : 0;
  };
  Child first([&] { return exchange(alice, bob); });
  Child second([&] { return exchange(bob, alice); });
  for (int i = 0; i < 6; ++i) {
    // Each pass ends this relay when the Child goes out of scope, and the next takes over the same
    // socket path and journal. The one after the loop stays, so that the devices can finish.
    Child relay({"kmxrelay", RelayDevice::socket(folder.path()), folder / "journal"});
    std::this_thread::sleep_for(150ms);
  }
  Child relay({"kmxrelay", RelayDevice::socket(folder.path()), folder / "journal"});
  EXPECT_EQ(first.wait(), 0);
  EXPECT_EQ(second.wait(), 0);
}
