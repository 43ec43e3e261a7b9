/*
 * Measures how long a pushed post and a page of posts take to appear, with few channels and with
 * many, and how large the phone's files grow. Each benchmark builds its Reader before the timed
 * loop, so the start and the first pages aren't counted. Pushing and paging both wait for their
 * result and then for the phone to settle, which keeps one iteration's work out of the next.
 */
#include <benchmark/benchmark.h>

#include "programs/server/services/channels/channels.h"
#include "testing/world.h"

// Through a real process, with the time that its screen takes to read what it is shown.
namespace {

using namespace testing_support;
namespace fs = std::filesystem;

constexpr int cachedPosts = 30;

// Ann reads Bob's channels C1, C2 …, and has as many posts of each as are kept.
struct Reader : World {
  explicit Reader(int channels) {
    server.beForgetful();
    for (int i = 0; i < channels; ++i) {
      const auto id = service()->add(bob.ecoId);
      service()->channels.at(id).subscribers[ann.ecoId] = false;
      for (int n = 0; n < cachedPosts; ++n) service()->addPost(id, R"({"content":"hello"})");
    }
    ann.options.country = "CA";
    startAsStrangers({ann});
    for (int i = 0; i < channels; ++i) ann.seesIn("channel", R"({"displayName":"News"})");
    // Ids begin at C1, hence the 1. Fetching each channel's page once puts its posts on the phone
    // before anything is measured.
    for (int i = 1; i <= channels; ++i) page(i);
  }

  server::Server::Locked<server::Channels> service() { return server.use<server::Channels>(); }

  void page(int channel) {
    ann.say(R"({"requestSparseElements":{"type":"channelPost","id":"kmxpim://channel/ex/C$",
                                         "cookie":"c"}})",
            channel);
    ann.sees(R"({"sparseElements":{"cookie":"c"}})");
    ann.settle(), ann.forget();
  }

  void push() {
    // The number makes each post new and later than the one before: the third is n3, at
    // 4000000000003, with the text "post 3". An earlier post can't end the wait below.
    const auto content = "post " + std::to_string(++pushed);
    service()->push(ann.ecoId, "Feed",
                    fill(R"({"channelId":"C1","id":"n$","timePosted":$,"content":"$"})", pushed,
                         4'000'000'000'000 + pushed, content));
    ann.seesIn("recentChannelPosts", R"({"content":"$"})", content);
    ann.settle(), ann.forget();
  }

  int pushed = 0;
};

// The argument is the number of channels.
void pushedPost(benchmark::State& state) {
  Reader reader(state.range());
  for (auto _ : state) reader.push();
}
// Real time is used because the work is done in another process, whose processor time this
// thread's clock would miss.
BENCHMARK(pushedPost)
    ->Arg(2)
    ->Arg(200)
    ->Iterations(500)
    ->UseRealTime()
    ->Repetitions(3)
    ->ReportAggregatesOnly()
    ->Unit(benchmark::kMillisecond);

void pageOfPosts(benchmark::State& state) {
  Reader reader(state.range());
  for (auto _ : state) reader.page(1);
}
BENCHMARK(pageOfPosts)
    ->Arg(2)
    ->Arg(200)
    ->Iterations(200)
    ->UseRealTime()
    ->Repetitions(3)
    ->ReportAggregatesOnly()
    ->Unit(benchmark::kMillisecond);

// The argument is the number of posts.
void sizeAfterPushedPosts(benchmark::State& state) {
  Reader reader(2);
  // There is a single iteration, so the time reported is that of the whole run of posts.
  for (auto _ : state) {
    while (reader.pushed < state.range()) reader.push();
  }
  const auto home = reader.ann.home() / "kmxcore";
  state.counters["databaseBytes"] = fs::file_size(home / "master.db");
  auto& folderBytes = state.counters["folderBytes"];
  for (const auto& entry : fs::recursive_directory_iterator(home / "channels")) {
    if (entry.is_regular_file()) folderBytes.value += entry.file_size();
  }
}
BENCHMARK(sizeAfterPushedPosts)
    ->Arg(1000)
    ->Arg(10000)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
