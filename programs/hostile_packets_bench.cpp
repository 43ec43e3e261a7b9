/*
 * Times the handling of packets from a stranger and to a group, and reports the worst case beside
 * a limit of 1000 ms. The limit is a mere counter for comparison: exceeding it fails nothing.
 */
#include <benchmark/benchmark.h>

#include "testing/day/stranger.h"
#include "testing/group_flood.h"

// What the largest packet that the relay takes costs a phone.
namespace {

void fromAStranger(benchmark::State& state) {
  testing_support::Stranger world(1);
  for (auto _ : state) {
    double longest = 0;
    for (std::size_t kind = 0; kind < world.kinds(); ++kind) {
      for (const std::size_t count : {1, 16, 60000}) {
        longest = std::max(longest, world.strike(world.packet(kind, count)));
      }
    }
    // The counter holds the longest single strike, whereas the benchmark's own time covers all
    // kinds and counts together.
    state.counters = {{"longestMs", longest * 1000}, {"limitMs", 1000}};
  }
}
BENCHMARK(fromAStranger)->Iterations(1)->Unit(benchmark::kSecond);

void toAGroup(benchmark::State& state, bool isProtected) {
  for (auto _ : state) {
    // Starts at zero seconds, so the first flood that took any time replaces it.
    testing_support::GroupFlood worst{};
    for (const auto& flood : testing_support::floodGroups(60000, isProtected)) {
      if (flood.seconds > worst.seconds) worst = flood;
    }
    state.SetLabel(worst.kind);
    state.counters = {{"processorMs", worst.seconds * 1000}, {"limitMs", 1000}};
  }
}
BENCHMARK_CAPTURE(toAGroup, plain, false)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(toAGroup, protected, true)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
