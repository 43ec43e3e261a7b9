#include <benchmark/benchmark.h>

#include "testing/day/stranger.h"

// For how long a packet of 60 kB keeps the core from answering its screen.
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
    state.counters = {{"longestMs", longest * 1000}, {"limitMs", 1000}};
  }
}
BENCHMARK(fromAStranger)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
