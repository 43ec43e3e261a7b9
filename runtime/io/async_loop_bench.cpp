/*
 * Measures how fast the loop queues and runs a million timers, with Boost.Asio as the yardstick,
 * and what a turn costs with 1 or 50 watched descriptors. Both timer benchmarks seed the same
 * generator alike, so they draw the same delays.
 */
#include "runtime/io/async_loop.h"

#include <benchmark/benchmark.h>
#include <sys/eventfd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <random>

#include "runtime/io/descriptor.h"
#include "runtime/log/log.h"

using yul::io::AsyncLoop;

// Schedules a million timers in random order and runs them all.
static void millionTimers(benchmark::State& state) {
  // The loop logs each turn at level 5, one above this.
  yul::log::setThreshold(4);
  const int count = 1000000;
  std::mt19937 random(1);
  for (auto _ : state) {
    AsyncLoop loop;
    // A second back, so that each delay, being shorter than that, has already passed: queueing and
    // running are measured, not waiting.
    const auto base = yul::io::Clock::now() - std::chrono::seconds(1);
    int left = count;
    for (int i = 0; i < count; ++i) {
      const std::chrono::nanoseconds delay(random() % 1000000000);
      loop.schedule([&] { --left ? void() : loop.stop(); }, "timer", delay, base);
    }
    loop.run();
    if (left) state.SkipWithError("timers are missing");
  }
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(millionTimers)->Unit(benchmark::kMillisecond);

// The same with Boost.Asio.
static void millionAsioTimers(benchmark::State& state) {
  const int count = 1000000;
  std::mt19937 random(1);
  for (auto _ : state) {
    boost::asio::io_context loop;
    std::vector<boost::asio::steady_timer> timers;
    // Saves the moves that a growing vector would add to the measured time.
    timers.reserve(count);
    const auto base = std::chrono::steady_clock::now() - std::chrono::seconds(1);
    int left = count;
    for (int i = 0; i < count; ++i) {
      const std::chrono::nanoseconds delay(random() % 1000000000);
      timers.emplace_back(loop, base + delay);
      // Needs no stop, as io_context::run() returns when no work is left.
      timers.back().async_wait([&](const boost::system::error_code&) { --left; });
    }
    loop.run();
    if (left) state.SkipWithError("timers are missing");
  }
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(millionAsioTimers)->Unit(benchmark::kMillisecond);

// One turn of the loop with a ready descriptor among many.
static void oneTurn(benchmark::State& state) {
  yul::log::setThreshold(4);
  AsyncLoop loop;
  std::vector<yul::io::SocketDescriptor> descriptors;
  for (int i = 0; i < state.range(0); ++i) {
    // Only the first counter starts at 1 and is readable. Its handler doesn't read it, so it stays
    // ready for each spin.
    descriptors.emplace_back(::eventfd(i == 0, EFD_CLOEXEC));
    loop.monitor(descriptors.back().descriptor(), yul::io::Event::Read,
                 [](yul::io::Event::type) {});
  }
  for (auto _ : state) loop.spin();
}
BENCHMARK(oneTurn)->Arg(1)->Arg(50);
