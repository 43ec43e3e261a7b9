#include "runtime/log/log.h"

#include <benchmark/benchmark.h>

#include "runtime/log/sinks.h"

static void suppressedLine(benchmark::State& state) {
  yul::log::setThreshold(4);
  int count = 0;
  for (auto _ : state) YUL_LOG(5) << "kmx::core::UserManager: Loaded " << ++count << " users";
  if (count) state.SkipWithError("evaluated");
}
BENCHMARK(suppressedLine);

static void line(benchmark::State& state) {
  yul::log::setThreshold(5);
  yul::log::useNoSink();
  int count = 0;
  for (auto _ : state) YUL_LOG(5) << "kmx::core::UserManager: Loaded " << ++count << " users";
}
BENCHMARK(line);

static void lineInAFile(benchmark::State& state) {
  yul::log::setThreshold(5);
  yul::log::useRotatingFiles("/tmp/log_bench", 0);
  int count = 0;
  for (auto _ : state) YUL_LOG(5) << "kmx::core::UserManager: Loaded " << ++count << " users";
  yul::log::useNoSink();
  std::remove("/tmp/log_bench.txt");
}
BENCHMARK(lineInAFile);
