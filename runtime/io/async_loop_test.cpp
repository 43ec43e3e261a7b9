/*
 * Tests the timer queue alone, at times that the test picks, and then the whole loop with real
 * sockets, signals and clock. The timer tests hand a time to dispatch() and compare the names of
 * the tasks that ran; in the loop tests, callbacks record what they see and often stop the loop
 * themselves. As only one loop may exist at a time, each lives in the scope of one test or of one
 * pass through it. Two tests that wait for signals have a five-minute timer, so that a lost signal
 * ends in a failure and not in a hang.
 */
#include "runtime/io/async_loop.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <thread>

#include "runtime/io/descriptor.h"
#include "runtime/io/timers.h"
#include "testing/captured_log.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing_support::CapturedLog;
using yul::io::AsyncLoop;
using yul::io::Clock;
using yul::io::Event;
using yul::io::TimerTask;

namespace {

// A connected pair. The loop watches the near end, and the test writes to the far one or closes it
// to make something happen.
struct SocketPair {
  SocketPair() {
    int ends[2];
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    near = yul::io::SocketDescriptor(ends[0]);
    far = yul::io::SocketDescriptor(ends[1]);
  }
  int fd() const { return near.descriptor(); }
  void send() const { EXPECT_EQ(::write(far.descriptor(), "x", 1), 1); }

  yul::io::SocketDescriptor near, far;
};

// Timers with a clock that the test sets.
struct TimersTest : testing::Test {
  std::shared_ptr<TimerTask> once(std::string name, std::chrono::nanoseconds delay) {
    return std::make_shared<TimerTask>([this, name] { ran.push_back(name); }, name, delay, start);
  }
  std::shared_ptr<TimerTask> every(std::string name, std::chrono::nanoseconds period, bool align,
                                   Clock::time_point base) {
    return std::make_shared<TimerTask>([this, name] { ran.push_back(name); }, name, period, align,
                                       base);
  }
  std::vector<std::string> runUntil(std::chrono::nanoseconds time) {
    // Drops the names of earlier calls, so that the result holds only what this one ran.
    ran.clear();
    timers.dispatch(start + time, stop);
    return ran;
  }

  const Clock::time_point start = Clock::now();
  yul::io::Timers timers;
  bool stop = false;
  std::vector<std::string> ran;
};

}  // namespace

TEST_F(TimersTest, RunByDueTimeThenByAge) {
  // Created as first, second, third but queued with third in front: tasks with the same due time
  // must run by creation, not by queueing.
  const auto first = once("first", 5ms), second = once("second", 5ms), third = once("third", 5ms);
  for (const auto& task : {third, once("late", 9ms), first, second, once("early", 1ms)}) {
    timers.add(task);
  }
  EXPECT_THAT(runUntil(5ms), ElementsAre("early", "first", "second", "third"));
  EXPECT_THAT(runUntil(9ms), ElementsAre("late"));
  EXPECT_EQ(timers.pollTimeout(start), -1);
}

TEST_F(TimersTest, TellPollHowLongToWait) {
  // Goes from far to near, so that each new task takes the front and the timeout is its own.
  // Fractions round up, 1 ms + 1 ns to 2, lest poll() wake before the timer is due. 30 days are
  // 2,592,000,000 ms, more than an int holds, and are cut to its maximum.
  const std::pair<std::chrono::nanoseconds, int> cases[] = {
      {30 * 24h, 2147483647}, {1ms + 1ns, 2}, {1ms, 1}, {1ns, 1}, {0ns, 0}, {-1ns, 0}};
  EXPECT_EQ(timers.pollTimeout(start), -1);
  // If the largest delay overflowed when added to the start, this task would land in the past and
  // stand in front of all the others.
  timers.add(once("never", std::chrono::nanoseconds::max()));
  for (const auto& [delay, timeout] : cases) {
    EXPECT_TRUE(timers.add(once("", delay)));
    EXPECT_EQ(timers.pollTimeout(start), timeout) << delay.count();
  }
}

TEST_F(TimersTest, PeriodicOnesKeepTheirPhaseUnlessFarBehind) {
  CapturedLog log;
  const auto task = every("tick", 100ms, false, start);
  timers.add(task);
  EXPECT_THAT(runUntil(99ms), ElementsAre());
  EXPECT_THAT(runUntil(150ms), ElementsAre("tick"));
  // Due at 100 and run at 150, the task counts on from its due time: 100 + 100 = 200.
  EXPECT_EQ(task->due(), start + 200ms);
  EXPECT_THAT(log.text(), Not(HasSubstr("already passed")));
  EXPECT_THAT(runUntil(450ms), ElementsAre("tick"));  // what was missed isn't made up
  // It was due at 200, and 200 + 100 = 300 lies behind 450 as well. So the phase is given up and
  // the next time counts from now: 450 + 100 = 550.
  EXPECT_EQ(task->due(), start + 550ms);
  EXPECT_THAT(log.text(), HasSubstr("tick] has already passed. Re-scheduling to run in 100000000 "
                                    "nanoseconds"));

  timers.add(every("greedy", 0ns, false, start));
  // With a period of 0 the task is due again at once, yet one dispatch must run it just once and
  // then return.
  EXPECT_THAT(runUntil(500ms), ElementsAre("greedy"));
}

TEST_F(TimersTest, AlignedOnesFallDueTogether) {
  // These two fall due at 58 s and 50 s. The aligned task joins the second, which shares its
  // period of 60 s, and not the first, whose period is 59 s. The free one keeps its own 60 s.
  timers.add(every("other", 59s, true, start - 1s));
  timers.add(every("old", 60s, false, start - 10s));
  const auto aligned = every("aligned", 60s, true, start), free = every("free", 60s, false, start);
  timers.add(aligned);
  timers.add(free);
  EXPECT_EQ(aligned->due(), start + 50s);
  EXPECT_EQ(free->due(), start + 60s);
}

TEST_F(TimersTest, CancelledOnesNeverRun) {
  const auto due = once("due", 1ms), later = once("later", 1h);
  std::shared_ptr<TimerTask> self;
  // Periodic, so without the cancel it would be queued again after its run. The pointer is
  // captured by reference, since a copy inside the task's own function would keep the task alive
  // forever.
  self = std::make_shared<TimerTask>([&] { self->cancel(); }, "self", 1ms, false, start);
  for (const auto& task : {due, later, self}) timers.add(task);
  due->cancel();
  later->cancel();
  EXPECT_FALSE(timers.add(due));
  EXPECT_THAT(runUntil(1ms), ElementsAre());
  EXPECT_EQ(timers.pollTimeout(start), -1);  // the one far off is gone, too
}

TEST_F(TimersTest, CancelledOnesDoNotPileUpBehindANearerOne) {
  timers.add(once("near", 1min));
  std::weak_ptr<TimerTask> first;
  for (int i = 0; i < 200; ++i) {
    const auto far = once("far", 24h);
    // When far goes out of scope, the queue is the only owner left. The weak pointer thus expires
    // just when the queue lets go of the cancelled task, though the near one still stands in front
    // of it.
    if (i == 0) first = far;
    timers.add(far);
    far->cancel();
    runUntil(1ms);
  }
  EXPECT_TRUE(first.expired());
  EXPECT_THAT(runUntil(24h), ElementsAre("near"));
}

TEST_F(TimersTest, ATaskMayQueueAnEarlierOne) {
  // Running at 2 ms, this queues a task that was due at 1 ms. It must still run in the same
  // dispatch, ahead of the one for 3 ms.
  timers.add(
      std::make_shared<TimerTask>([&] { timers.add(once("earlier", 1ms)); }, "", 2ms, start));
  timers.add(once("last", 3ms));
  EXPECT_THAT(runUntil(3ms), ElementsAre("earlier", "last"));
}

TEST(AsyncLoop, RunsUntilStoppedAndCanRunAgain) {
  AsyncLoop loop;
  // The failed attempt must leave the first loop usable, as the runs below show.
  EXPECT_THROW(AsyncLoop(), yul::io::init_error);
  const auto start = Clock::now();
  EXPECT_EQ(loop.run(20ms), 0);
  EXPECT_GE(Clock::now() - start, 20ms);

  loop.schedule([&] { loop.setExitStatus(3), loop.stop(); }, "stop", 0ms);
  loop.schedule([] { ADD_FAILURE(); }, "after the stop", 0ms);
  EXPECT_EQ(loop.run(), 3);
  // Would call the second task or return 3 again if the stop had left anything in the loop.
  EXPECT_EQ(loop.run(0ms), 0);
}

TEST(AsyncLoop, AnEscapedExceptionEndsTheRunAndEmptiesTheLoop) {
  CapturedLog log;
  AsyncLoop loop;
  const SocketPair socket;
  loop.monitor(socket.fd(), Event::Read, [](Event::type) {});
  loop.schedule([] { throw std::runtime_error("oops"); }, "", 0ms);
  EXPECT_EQ(loop.run(), 127);
  EXPECT_THAT(log.text(), HasSubstr("[2] yul::io::detail::Loop: Uncaught exception; stopping loop: "
                                    "oops\n"));
  EXPECT_FALSE(loop.monitoredEvents(socket.fd()));
  // An int is no std::exception, so this takes the other catch clause, with the same outcome.
  loop.schedule([] { throw 1; }, "", 0ms);
  EXPECT_EQ(loop.run(), 127);
  EXPECT_EQ(loop.run(0ms), 0);
}

// Each of five ready descriptors is dispatched once, whatever the handler of one does to the
// others.
TEST(AsyncLoop, HandlersMayRemoveAndReplaceAnyDescriptor) {
  // Tries 5 * 5 * 2 = 50 combinations, among them those where a handler removes itself.
  for (int actor = 0; actor < 5; ++actor) {
    for (int victim = 0; victim < 5; ++victim) {
      for (const bool replace : {false, true}) {
        AsyncLoop loop;
        const std::array<SocketPair, 5> sockets;
        const SocketPair added;
        added.send();
        std::string calls;
        for (int i = 0; i < 5; ++i) {
          sockets[i].send();
          loop.monitor(sockets[i].fd(), Event::Read, [&, i](Event::type events) {
            EXPECT_EQ(events, Event::Read);
            calls += static_cast<char>('0' + i);
            if (i != actor) return;
            loop.unmonitor(sockets[victim].fd());
            // This socket has a byte waiting, and so has the victim's. Still, what a handler adds
            // isn't called in the same pass, so neither '+' nor 'r' may turn up in the calls.
            loop.monitor(added.fd(), Event::Read, [&](Event::type) { calls += '+'; });
            if (replace) {
              loop.monitor(sockets[victim].fd(), Event::Read, [&](Event::type) { calls += 'r'; });
            }
            EXPECT_EQ(i, actor);  // what this function holds is still there
          });
        }
        EXPECT_EQ(loop.spin(), std::nullopt);
        std::string expected = "01234";
        // A victim behind the actor loses its turn, even if it is replaced; one before it, or the
        // actor itself, has been called by then. Actor 1 and victim 3 give "0124".
        if (victim > actor) expected.erase(victim, 1);
        std::sort(calls.begin(), calls.end());
        EXPECT_EQ(calls, expected) << actor << " removes " << victim;
        EXPECT_EQ(loop.monitoredEvents(sockets[victim].fd()).has_value(), replace);
      }
    }
  }
}

TEST(AsyncLoop, ReportsAHangUpUnasked) {
  AsyncLoop loop;
  SocketPair socket;
  Event::type seen = Event::None;
  loop.monitor(socket.fd(), Event::Read, [&](Event::type events) { seen = events; });
  socket.far.close();
  loop.spin();
  // Read comes along because a closed peer makes a socket readable: read() would return 0 at once.
  EXPECT_EQ(seen, Event::Read | Event::Disconnected);
}

TEST(AsyncLoop, TellsADriverWhenToSpin) {
  std::vector<int> requests;
  AsyncLoop loop([&](int timeout) { requests.push_back(timeout); });
  loop.schedule([] {}, "", 1h);
  loop.schedule([] {}, "not in front", 2h);
  loop.schedule([&] { loop.schedule([] {}, "while spinning", 0ms, Clock::now() - 1s); }, "", 0ms);
  EXPECT_EQ(loop.spin(), std::nullopt);
  const auto inAnHour = testing::AllOf(testing::Gt(3500000), testing::Le(3600000));
  // The first task asks for an hour, the third for 0, and the end of the spin for an hour again,
  // since both due tasks have run by then. The task in two hours isn't in front, and the one
  // queued while spinning makes no request. The lower bound leaves a slow machine 100 seconds.
  EXPECT_THAT(requests, ElementsAre(inAnHour, 0, inAnHour));
  loop.setExitStatus(4);
  loop.stop();
  EXPECT_EQ(loop.spin(), 4);
  // The spin before has returned the status and emptied the loop, so this one starts afresh, and
  // with no timer left it asks for -1.
  EXPECT_EQ(loop.spin(), std::nullopt);
  EXPECT_EQ(requests.back(), -1);
}

TEST(AsyncLoop, SignalsRunInOrderBeforeAllElse) {
  AsyncLoop loop;
  EXPECT_FALSE(loop.setSignalHandler(0, [](int) {}));
  EXPECT_FALSE(loop.setSignalHandler(65, [](int) {}));
  // Lies within the range, but sigaction() refuses it.
  EXPECT_FALSE(loop.setSignalHandler(SIGKILL, [](int) {}));
  EXPECT_FALSE(loop.removeSignalHandler(SIGTERM));

  std::vector<int> seen;
  const SocketPair socket;
  socket.send();
  // Readable before the loop starts, and the timer below is due as well, but the SIGTERM handler
  // stops the loop before either gets its turn.
  loop.monitor(socket.fd(), Event::Read, [](Event::type) { ADD_FAILURE(); });
  loop.schedule([] { ADD_FAILURE(); }, "", 0ms);
  loop.setSignalHandler(SIGTERM, [](int) { ADD_FAILURE() << "replaced"; });
  loop.setSignalHandler(SIGTERM, [&](int signal) { seen.push_back(signal), loop.stop(); });
  loop.setSignalHandler(SIGUSR1, [&](int signal) {
    seen.push_back(signal);
    loop.removeSignalHandler(signal);
  });
  ::raise(SIGTERM);
  ::raise(SIGUSR1);
  EXPECT_EQ(loop.run(), 0);
  // Goes by signal number and not by the order of raising: 10 comes before 15, with the usual
  // Linux numbers.
  EXPECT_THAT(seen, ElementsAre(SIGUSR1, SIGTERM));

  struct sigaction now;
  ::sigaction(SIGTERM, nullptr, &now);
  EXPECT_EQ(now.sa_handler, SIG_DFL);
}

// The loop has nothing else to wake it, so each signal that got lost would leave it in poll().
TEST(AsyncLoop, ASignalRightBeforePollIsNotLost) {
  AsyncLoop loop;
  int left = 20000;
  const auto raise = [&] { ::kill(::getpid(), SIGUSR1); };
  loop.setSignalHandler(SIGUSR1, [&](int) {
    if (--left == 0) return loop.stop();
    // Lands after the dispatch of signals and before the next poll().
    raise();
  });
  const auto watchdog = loop.schedule([&] { loop.stop(); }, "watchdog", 5min);
  // This signal and the 19,999 that the handler raises bring the count to 0.
  raise();
  loop.run();
  EXPECT_EQ(left, 0);
}

TEST(AsyncLoop, ASignalOnAnotherThreadWakesTheLoop) {
  AsyncLoop loop;
  loop.setSignalHandler(SIGUSR1, [&](int) { loop.stop(); });
  loop.schedule([&] { ADD_FAILURE(), loop.stop(); }, "watchdog", 5min);
  // The catcher runs on this thread, so it doesn't interrupt the poll() on the other; what it
  // writes to the wake descriptor has to end the wait.
  std::thread other([] {
    std::this_thread::sleep_for(10ms);
    ::raise(SIGUSR1);  // to this thread
  });
  EXPECT_EQ(loop.run(), 0);
  other.join();
}

TEST(AsyncLoop, ASignalWithoutItsHandlerIsPostedAgain) {
  // Static, because a plain signal handler is a function pointer and can't capture a local.
  static int caught;
  caught = 0;
  const auto before = ::signal(SIGUSR2, [](int) { ++caught; });
  {
    AsyncLoop loop;
    loop.setSignalHandler(SIGUSR2, [](int) { ADD_FAILURE(); });
    ::raise(SIGUSR2);
    // The signal is flagged but not dispatched yet. Removing the handler puts the counting one
    // back, and the next spin raises the signal again for it.
    EXPECT_TRUE(loop.removeSignalHandler(SIGUSR2));
    EXPECT_EQ(caught, 0);
    loop.spin();
    EXPECT_EQ(caught, 1);
  }
  ::signal(SIGUSR2, before);
}

TEST(Io, PrintsEventsAndTasks) {
  std::ostringstream out;
  // ~None has all 32 bits set. Without Error, which is 8, and the three other named bits,
  // 0xfffffff0 remains and is printed as a number.
  out << (Event::Read | Event::Write) << ' ' << Event::None << ' ' << (~Event::None ^ Event::Error);
  EXPECT_EQ(out.str(), "Read|Write None Read|Write|Disconnected|0xfffffff0");
  CapturedLog log;
  EXPECT_FALSE(yul::io::setNonBlock(-1));
  // The failed close() has already emptied the object, so its destructor adds no second line to
  // the log.
  EXPECT_FALSE(yul::io::SocketDescriptor(999999).close());
  EXPECT_THAT(log.lines(),
              ElementsAre("[2] yul::io::setNonBlock(): Can't get fcntl() flags for fd=-1: Bad file "
                          "descriptor",
                          "[2] yul::io::SocketDescriptor: Can't close socket fd=999999: Bad file "
                          "descriptor; it will be leaked!"));
}
