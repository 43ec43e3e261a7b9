/*
 * Sends two valid frames through a socket pair thousands of times, with one byte replaced at
 * random, and reads them back. No exception may leave receive(), whatever the byte does to a
 * length, a kind or a field.
 */
#include "platform/relay/connection.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <random>

using namespace platform::relay;

namespace {

std::string read(const Frame& frame) {
  switch (frame.kind) {
    case Kind::Message:
      return frame.read<Message>().data;
    case Kind::Report:
      return frame.read<Report>().contentType;
    default:
      return "other";
  }
}

}  // namespace

// Whatever the other side sends, it is a record or the end of the connection.
TEST(Connection, EndsWithNonsense) {
  std::string frames;
  writeFrame(frames, Message{.serial = 1, .from = "2b000002", .data = "hello"});
  writeFrame(frames, Report{.contentType = "YUL_IM", .destinations = {"2b000002"}});
  // A fixed seed, so that a failure comes again in the next run.
  std::mt19937 random(1);
  int lost = 0;
  for (int i = 0; i <= 5000; ++i) {
    std::string bytes = frames;
    // Round 0 stays undamaged and shows that both frames arrive whole.
    if (i) bytes[random() % bytes.size()] = static_cast<char>(random());
    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    Connection connection(ends[0]), other(ends[1]);
    other.writeRaw(bytes);
    ASSERT_TRUE(other.flush());
    std::string received;
    lost += !connection.receive([&](const Frame& frame) { received += read(frame); });
    if (!i) EXPECT_EQ(received, "helloYUL_IM");
  }
  // Some damage must have been noticed, or the rounds would prove little.
  EXPECT_GT(lost, 0);
}
