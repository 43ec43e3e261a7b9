#include <benchmark/benchmark.h>

#include <fstream>

#include "store/query.h"
#include "testing/master_db.h"
#include "testing/world.h"

// Two phones with encrypted databases. TMPDIR chooses the disk.
namespace {

using namespace testing_support;
using Clock = std::chrono::steady_clock;

double secondsOf(const std::function<void()>& work) {
  const auto begin = Clock::now();
  work();
  return std::chrono::duration<double>(Clock::now() - begin).count();
}

// Ann writes to Bob.
class Chatting : public World {
 public:
  explicit Chatting(int logThreshold = 3) {
    server.beForgetful();
    for (Phone* phone : {&ann, &bob}) {
      phone->options.databaseKey = "a key for the benchmark";
      phone->options.settings.core["logThreshold"] = std::to_string(logThreshold);
    }
    startAsContacts({ann, bob});
    chat_ = startChat(ann, bob);
    write(1);
  }

  // Until both screens show the last as delivered. No more are on their way than the relay takes at
  // once, so that none waits in a queue.
  void write(int count) {
    constexpr int atOnce = 10;
    for (int left = count; left > 0; left -= atOnce) {
      for (int i = std::min(left, atOnce); i > 0; --i) {
        ann.say(R"({"textMessage":{"to":["$"],"text":"$ of those that people write all day"}})",
                chat_, ++written_);
      }
      ann.seesIn("message", R"({"id":"$","status":"Delivered"})", written_);
      bob.seesIn("message", R"({"id":"$"})", written_);
      for (Phone* phone : {&ann, &bob}) phone->forget();
    }
  }

  void addChatsWithStrangers(int count) {
    for (Phone* phone : {&ann, &bob}) {
      for (int i = 0; i < count; ++i) {
        const auto chat = startChat(*phone, {std::to_string(10000000 + i)});
        phone->say(R"({"textMessage":{"to":["$"],"text":"hello"}})", chat);
        phone->seesIn("message", R"({"status":"Sent"})");
        phone->forget();
      }
    }
  }

 private:
  std::string chat_;
  int written_ = 0;
};

double linesWith(Phone& phone, const std::string& text) {
  phone.settle();
  const std::string log = phone.log();
  std::size_t count = 0;
  for (auto at = log.find(text); at != log.npos; at = log.find(text, at + 1)) ++count;
  return count;
}

// What one text costs on each side, as the log tells.
benchmark::UserCounters costsOfAText() {
  constexpr int count = 100;
  Chatting world(7);
  world.write(count);  // while the start's requests end
  const auto tally = [&] {
    std::map<std::string, double> lines;
    for (const auto& [side, phone] : {std::pair("writer", &world.ann), {"reader", &world.bob}}) {
      lines[side + std::string("Commits")] = linesWith(*phone, "Committing transaction");
      lines[side + std::string("Statements")] = linesWith(*phone, "Executing statement");
    }
    return lines;
  };
  auto before = tally();
  world.write(count);
  benchmark::UserCounters costs;
  for (const auto& [name, lines] : tally()) costs[name] = (lines - before[name]) / count;
  costs["readerCommits"].value -= 1;  // the look-up of the sender writes nothing
  return costs;
}

double secondsOfABareCommit() {
  constexpr int count = 500;
  TestDb db("a key for the benchmark");
  db.run("pragma synchronous = full");  // as on a phone
  return secondsOf([&] {
           for (int i = 0; i < count; ++i) {
             kmx::db::Query(db, "update IdGenerator set LastId = LastId + 1").run();
           }
         }) /
         count;
}

// From screen to screen, beside the bare commits of both sides on the same disk.
void texts(benchmark::State& state) {
  constexpr int count = 1000;
  state.counters = costsOfAText();
  Chatting world;
  double seconds = 0;
  for (auto _ : state) state.SetIterationTime(seconds = secondsOf([&] { world.write(count); }));
  state.SetItemsProcessed(count);
  const double commit = secondsOfABareCommit();
  const double commits = state.counters["writerCommits"] + state.counters["readerCommits"];
  state.counters["textMs"] = seconds / count * 1000;
  state.counters["commitsMs"] = commits * commit * 1000;
}
BENCHMARK(texts)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

// A chat of 9,000 among 1,000 chats, beside one of 100 among 10. They take turns, so that both meet
// the same weather.
void textsOnAFullPhone(benchmark::State& state) {
  Chatting small, large;
  small.addChatsWithStrangers(9);
  small.write(100);
  large.addChatsWithStrangers(999);
  large.write(9000);
  for (auto _ : state) {
    double onSmall = 0, onLarge = 0;
    for (int turn = 0; turn < 20; ++turn) {
      onSmall += secondsOf([&] { small.write(10); });
      onLarge += secondsOf([&] { large.write(10); });
    }
    state.SetIterationTime(onLarge / 200);
    state.counters = {{"fullMs", onLarge / 200 * 1000}, {"smallMs", onSmall / 200 * 1000}};
  }
}
BENCHMARK(textsOnAFullPhone)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

double residentKiB(const Phone& phone) {
  std::ifstream status("/proc/" + std::to_string(phone.pid()) + "/status");
  double size = 0;
  for (std::string word; status >> word;) {
    if (word == "VmRSS:") status >> size;
  }
  return size;
}

// After 100,000 texts, beside that after 10,000. The last of the program: it leaves the disk, which
// has no part in the figure and whose commits would take a quarter of an hour.
void memory(benchmark::State& state) {
  if (std::filesystem::is_directory("/dev/shm")) ::setenv("TMPDIR", "/dev/shm", 1);
  for (auto _ : state) {
    Chatting world;
    world.write(10'000);
    const double writer = residentKiB(world.ann), reader = residentKiB(world.bob);
    world.write(90'000);
    state.counters = {{"writerKiB", writer},
                      {"readerKiB", reader},
                      {"writerLaterKiB", residentKiB(world.ann)},
                      {"readerLaterKiB", residentKiB(world.bob)}};
  }
}
BENCHMARK(memory)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
