#include <benchmark/benchmark.h>

#include "testing/account_story.h"

// Through a real process, with the time that its screen takes to read what it is shown.
namespace {

using namespace testing_support;

// From the user's consent until an account that the server knows is set up.
void restoreContacts(benchmark::State& state) {
  for (auto _ : state) {
    World world;
    Phone& ann = world.ann;
    world.server.enrol(ann, crowd(state.range()));
    ann.start();
    ann.logIn();
    const auto begin = std::chrono::steady_clock::now();
    ann.say(R"({"setupSkip":{}})");
    AccountStory::isSetUp(ann);
    state.SetIterationTime(
        std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(restoreContacts)
    ->Arg(200)
    ->Arg(2000)
    ->Iterations(5)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void listContacts(benchmark::State& state) {
  World world;
  Phone& ann = world.ann;
  ann.setUp(crowd(state.range()));
  ann.start();
  for (auto _ : state) {
    ann.say(R"({"requestAllContacts":{}})");
    ann.settle();
    ann.forget();
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(listContacts)
    ->Arg(200)
    ->Arg(2000)
    ->Iterations(50)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
