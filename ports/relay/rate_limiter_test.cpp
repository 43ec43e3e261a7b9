/*
 * Runs the limiter against a fake transport whose answer each test sets through relay, and checks
 * what was sent, what was dequeued and how the limiter prints itself. Reports are handed in
 * directly, while timeouts and retries need runUntil() to spin the loop. The printed form stands
 * in for access to the private window and queue.
 */
#include "ports/relay/rate_limiter.h"

#include <gmock/gmock.h>

#include <sstream>
#include <thread>

#include "runtime/io/async_loop.h"
#include "testing/captured_log.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using yul::hvx::DeliveryInfo;
using yul::hvx::DeliveryInfoMode;
using yul::hvx::MessageOut;
using yul::hvx::RateLimiter;
using yul::io::Clock;
using Relay = yul::hvx::SendResult;
using SendResult = RateLimiter::SendResult;

namespace {

// Records each attempt with its time, but an id only when the transport accepts it. The limiter is
// a local of each test, so it is destroyed before the loop that it refers to.
struct RateLimiterTest : testing::Test {
  std::unique_ptr<RateLimiter> make(const RateLimiter::Options& options) {
    return std::make_unique<RateLimiter>(
        loop,
        [this](const MessageOut& message) {
          attempts.push_back(Clock::now());
          if (relay == Relay::Ok) sent.push_back(message.id);
          return relay;
        },
        options);
  }
  static MessageOut message(std::uint32_t id, std::string_view data = "data",
                            DeliveryInfoMode::type mode = DeliveryInfoMode::Acked) {
    return {.id = id, .data = data, .to = "2b000002", .mode = mode};
  }
  // Notes the id, the reason and the payload as one line, such as "4 Sent four", so a test also
  // sees whether the queued copy kept its data.
  RateLimiter::DequeueFunction note() {
    return [this](const MessageOut& message, RateLimiter::DequeueReason::type reason) {
      std::ostringstream line;
      line << message.id << ' ' << reason << ' ' << message.data;
      dequeued.push_back(line.str());
    };
  }
  // Returns only once the condition holds, so it must be one that the loop's timers bring about.
  void runUntil(const std::function<bool()>& condition) {
    while (!condition()) {
      loop.spin();
      std::this_thread::sleep_for(100us);
    }
  }

  yul::io::AsyncLoop loop;
  Relay::type relay = Relay::Ok;
  std::vector<Clock::time_point> attempts;
  std::vector<std::uint32_t> sent;
  std::vector<std::string> dequeued;
  const testing_support::CapturedLog log;
};

std::string text(const RateLimiter& limiter) {
  std::ostringstream out;
  out << limiter;
  return out.str();
}

}  // namespace

// Message 1 wants no report and takes no slot; 2 and 3 fill the window, so 4 and 5 wait.
TEST_F(RateLimiterTest, KeepsMessagesBackUntilOthersAreReportedOn) {
  const auto limiter = make({.name = "KGXK", .maxWindowSize = 2});
  EXPECT_EQ(limiter->send(message(1, "", DeliveryInfoMode::None)), SendResult::Sent);
  EXPECT_EQ(limiter->send(message(2)), SendResult::Sent);
  EXPECT_EQ(limiter->send(message(3)), SendResult::Sent);
  {
    std::string buffer = "four";
    EXPECT_EQ(limiter->send(message(4, buffer), note()), SendResult::Queued);
    // Overwrites the caller's bytes; the queue must still deliver "four".
    buffer = "gone";
  }
  EXPECT_EQ(limiter->send(message(5, "", DeliveryInfoMode::None), note()), SendResult::Queued);
  EXPECT_EQ(text(*limiter), "yul::hvx::RateLimiter[KGXK out=2/2 queued=2 (4 bytes)]");

  // Neither of these two reports frees a slot: message 1 never had one, and status 9 is not a
  // known one.
  limiter->onDeliveryInfo({.id = 1, .status = DeliveryInfo::Status::Acked});
  limiter->onDeliveryInfo({.id = 2, .status = DeliveryInfo::Status{9}});
  EXPECT_THAT(dequeued, IsEmpty());
  // An error report makes room too. Message 4 takes the slot, which leaves 5 waiting although it
  // needs none itself.
  limiter->onDeliveryInfo({.id = 2, .status = DeliveryInfo::Status::Error});
  EXPECT_THAT(dequeued, ElementsAre("4 Sent four"));
  limiter->onDeliveryInfo({.id = 4, .status = DeliveryInfo::Status::Delivered});
  EXPECT_THAT(sent, ElementsAre(1, 2, 3, 4, 5));
  // Message 3 was never reported on and holds the one slot.
  EXPECT_EQ(text(*limiter), "yul::hvx::RateLimiter[KGXK out=1/2 queued=0]");
}

// Message 1 takes the only slot. Then 3 passes receipt 2, file 4 is too large to pass it, and text
// 5 passes both 4 and 2 but stops at 3, so the queue reads 3, 5, 2, 4.
TEST_F(RateLimiterTest, TextsPassFilesAndReceiptsWaitForAllButLargeMessages) {
  using Class = MessageOut::Class;
  const auto limiter = make({.maxWindowSize = 1});
  const std::string chunk(15000, 'x');
  std::uint32_t id = 0;
  for (const auto queueAs :
       {Class::Other, Class::Receipt, Class::Other, Class::File, Class::Text}) {
    auto next =
        message(++id, std::string_view(chunk).substr(0, queueAs == Class::File ? chunk.size() : 4));
    next.queueAs = queueAs;
    limiter->send(next);
  }
  for (int i = 0; i < 4; ++i) {
    // Messages leave in another order than their ids, so the report has to name the one sent last.
    limiter->onDeliveryInfo({.id = sent.back(), .status = DeliveryInfo::Status::Acked});
  }
  EXPECT_THAT(sent, ElementsAre(1, 3, 5, 2, 4));
}

// The first three messages time out: 3/3 becomes 2/2, then 1/1, then 0/1, and only now does 4 go
// out. Messages 5 and 6 follow, each after another timeout.
TEST_F(RateLimiterTest, TakesSlotsBackAfterSomeTimeAndSlowsDown) {
  const auto limiter = make({.maxWindowSize = 3, .windowTimeout = 5ms});
  for (std::uint32_t id = 1; id <= 6; ++id) limiter->send(message(id));
  runUntil([&] { return sent.size() == 6; });
  EXPECT_EQ(text(*limiter), "yul::hvx::RateLimiter[out=1/1 queued=0]");
  EXPECT_THAT(log.text(), HasSubstr("Window shrunk to minimum size on timeout of messageId="));
  // The reports on 6 and 7 widen the window to 2 and 3; those on 8 and 9 find it at its maximum.
  // The loop isn't spun here, so no slot times out in between.
  for (std::uint32_t id = 6; id <= 9; ++id) {
    limiter->onDeliveryInfo({.id = id, .status = DeliveryInfo::Status::Acked});
    limiter->send(message(id + 1));
  }
  EXPECT_EQ(text(*limiter), "yul::hvx::RateLimiter[out=1/3 queued=0]");
}

TEST_F(RateLimiterTest, TriesLessAndLessOften) {
  relay = Relay::TemporaryFailure;
  const auto limiter = make({.initialBackoff = 10ms, .maxBackoff = 30ms});
  // A message that may not be queued is tried once and starts no back-off.
  EXPECT_EQ(limiter->send(message(1), note(), false), SendResult::QueueFull);
  EXPECT_EQ(limiter->send(message(1), note()), SendResult::Queued);
  // Queued without an attempt, because message 1 is already waiting.
  EXPECT_EQ(limiter->send(message(2), note()), SendResult::Queued);
  // The retry timer was started after this last attempt, so the delays count from here.
  attempts = {attempts.back()};
  runUntil([&] { return attempts.size() == 5; });
  // The waits double from 10 to 20 ms, then stay at 30, where 40 and 60 would exceed the maximum.
  const std::chrono::milliseconds delays[] = {9ms, 20ms, 30ms, 30ms};
  for (int i = 0; i < 4; ++i) EXPECT_GE(attempts[i + 1] - attempts[i], delays[i]) << i;
  EXPECT_THAT(text(*limiter), HasSubstr(" (backed off until "));

  relay = Relay::Ok;
  // Doesn't wait for the pending retry and cancels it, which is why the text below shows no
  // back-off.
  limiter->sendFromQueue();
  EXPECT_THAT(dequeued, ElementsAre("1 Sent data", "2 Sent data"));
  EXPECT_EQ(text(*limiter), "yul::hvx::RateLimiter[out=2/10 queued=0]");
}

TEST_F(RateLimiterTest, DropsWhatCantBeSent) {
  relay = Relay::PermanentFailure;
  const auto limiter = make({.maxWindowSize = 1});
  // The return value alone reports this failure; note() isn't called, as the message was never
  // queued.
  EXPECT_EQ(limiter->send(message(1), note()), SendResult::PermanentFailure);
  relay = Relay::Ok;
  limiter->send(message(2));
  // One that sends again while it is told of its end, and one that fails at that.
  limiter->send(message(3), [&](auto&, auto) { limiter->send(message(5), note()); });
  limiter->send(message(4), [](auto&, auto) { throw std::runtime_error("no time"); });
  relay = Relay::PermanentFailure;
  // Messages 3 and 4 both fail in the same pass, since neither takes the freed slot. Their
  // functions run after that: the first sends 5, which is refused directly, and the exception of
  // the second ends up in the log.
  limiter->onDeliveryInfo({.id = 2, .status = DeliveryInfo::Status::Acked});
  EXPECT_THAT(log.text(), HasSubstr("[2] yul::hvx::RateLimiter[out=0/1 queued=0]: no time"));
  EXPECT_THAT(dequeued, IsEmpty());
}

// After 6 bytes, 5 more exceed the limit of 10, but 4 fill it exactly. An empty message still fits
// by size and is the third; the next is refused by count.
TEST_F(RateLimiterTest, HasRoomForSoMuch) {
  const auto limiter = make({.maxQueueSize = 3, .maxQueueByteSize = 10, .maxWindowSize = 1});
  limiter->send(message(1));
  const struct {
    std::size_t size;
    SendResult::type result;
  } cases[] = {{6, SendResult::Queued},
               {5, SendResult::QueueFull},
               {4, SendResult::Queued},
               {0, SendResult::Queued},
               {0, SendResult::QueueFull}};
  for (const auto& c : cases) {
    EXPECT_EQ(limiter->send(message(2, std::string(c.size, 'x')), note()), c.result) << c.size;
  }
}
