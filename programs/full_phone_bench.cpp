/*
 * Compares a phone full of data with an empty one, by the time they take to start and by how often
 * their threads wake up while idle. Both benchmarks build the same Phones world, whose constructor
 * leaves both phones stopped, start them as needed, and report a counter for each phone.
 */
#include <benchmark/benchmark.h>

#include <fstream>
#include <thread>

#include "testing/world.h"

// What a phone with years of use costs when it starts, and while nothing happens.
namespace {

using namespace testing_support;
using Clock = std::chrono::steady_clock;

// Ann has 2,000 contacts, 200 chats with 100,000 messages, and 30 groups. Bob has nothing.
struct Phones : World {
  Phones() {
    server.beForgetful();
    std::vector<server::Account> contacts;
    for (int i = 0; i < 2000; ++i) {
      contacts.push_back({std::to_string(10000000 + i), 5000 + i, "", "Contact"});
    }
    ann.setUp(contacts);
    bob.setUp();
    start({ann, bob});
    // The first 200 contacts get a chat each; the other 1800 remain mere contacts.
    for (int i = 0; i < 200; ++i) startChat(ann, contacts[i]);
    for (int i = 0; i < 30; ++i) {
      ann.groups.say(R"({"groupCreateNew":{"name":"Group $"}})", i);
      ann.groups.seesIn("group", R"({"name":"Group $"})", i);
    }
    // The phones are stopped before the rows are written straight into the database of ann, behind
    // the back of the core.
    for (Phone* phone : {&ann, &bob}) phone->stop();
    // N counts from 1 to 500 and is joined with each participant whose UserId is not 0, so the 200
    // chats get 200 * 500 = 100,000 messages. The update then brings the counters of the
    // conversations in line.
    ann.sql(
        "with recursive N (i) as (select 1 union all select i + 1 from N where i < 500)"
        " insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State, Timestamp,"
        " Content, ExternalId, Flags) select i, ConversationId, ParticipantId, 0, 5, i,"
        " 'one of those that people write all day', i, 1 from N, Participants where UserId != 0;"
        "update Conversations set MessageCount = 500, MessageOrdinal = 500");
  }
};

void startToReady(benchmark::State& state) {
  Phones phones;
  for (auto _ : state) {
    for (const auto& [name, phone] : {std::pair("fullMs", &phones.ann), {"emptyMs", &phones.bob}}) {
      std::vector<double> times;
      for (int i = 0; i < 9; ++i) {
        const auto begin = Clock::now();
        phone->start();
        // Only start() is timed; stop() falls outside.
        times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
        phone->stop();
      }
      std::ranges::sort(times);
      // The median of nine, times[4], which a single slow start does not shift.
      state.counters[name] = times[times.size() / 2];
    }
  }
}
BENCHMARK(startToReady)->Iterations(1)->Unit(benchmark::kSecond);

// How often all its threads have gone to sleep.
double sleepsOf(const Phone& phone) {
  // Linux lists each thread of a process under task and counts in its status how often it gave up
  // the processor to wait. The sum covers only threads alive at the moment of the call.
  double sum = 0;
  for (const auto& task :
       std::filesystem::directory_iterator("/proc/" + std::to_string(phone.pid()) + "/task")) {
    std::ifstream status(task.path() / "status");
    double count = 0;
    for (std::string word; status >> word;) {
      // Whole words are compared, so the line for nonvoluntary switches does not match.
      if (word == "voluntary_ctxt_switches:") status >> count;
    }
    sum += count;
  }
  return sum;
}

void idle(benchmark::State& state) {
  Phones phones;
  phones.start({phones.ann, phones.bob});
  // What follows a start is over then; each group takes a second of it.
  std::this_thread::sleep_for(std::chrono::minutes(1));
  for (auto _ : state) {
    // The counts run from the start of a thread, so only the difference over the minute matters.
    // Both phones are read in the same order before and after, which keeps their spans nearly
    // equal.
    const double full = sleepsOf(phones.ann), empty = sleepsOf(phones.bob);
    std::this_thread::sleep_for(std::chrono::minutes(1));
    state.counters = {{"fullWakeUps", sleepsOf(phones.ann) - full},
                      {"emptyWakeUps", sleepsOf(phones.bob) - empty}};
  }
}
BENCHMARK(idle)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
