/*
 * Measures the core with Google Benchmark: the time until it is ready, the share of opening the
 * database, the size of the stripped library, and the round trip of messages from another thread.
 * The benchmarks share one home directory, which the first call of home() creates by running a
 * host once, and which is removed when the process exits.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "programs/cpp_host/host.h"
#include "runtime/db/sqlite3.h"
#include "runtime/log/sinks.h"
#include "security/kp_crypto.h"
#include "store/keys/db_key_store.h"
#include "store/master_db.h"

namespace {

using Type = kmx::marlow::Service::MessageType;

// A home that has been used before.
const std::filesystem::path& home() {
  // Being a local static, this is set up once, on the first call, whichever benchmark makes it.
  static const struct Home {
    Home() {
      ::setenv("LANG", "C", true);
      yul::log::useNoSink();
      std::filesystem::remove_all(path);
      // The callback may refer to host inside its own initializer because it is called only later,
      // during run(). Stopping as soon as the core is ready makes run() return.
      programs::Host host({.home = path}, {.ready = [&host] { host.stop(); }});
      host.run();
    }
    ~Home() { std::filesystem::remove_all(path); }
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / ("kmx-bench-" + std::to_string(::getpid()));
  } home;
  return home.path;
}

// From the call that starts the core until it says that it is ready.
void start(benchmark::State& state) {
  // Creates the home before the clock starts; otherwise the first iteration would include that
  // whole extra run.
  home();
  for (auto _ : state) {
    const auto begin = std::chrono::steady_clock::now();
    std::chrono::duration<double> time{};
    programs::Host host({.home = home()}, {.ready = [&] {
                          // Taken inside run(), on the core's thread, so that the shutdown that
                          // follows is not counted.
                          time = std::chrono::steady_clock::now() - begin;
                          host.stop();
                        }});
    host.run();
    state.SetIterationTime(time.count());
  }
}
BENCHMARK(start)->UseManualTime()->Unit(benchmark::kMillisecond);

// The part of it that the database takes.
void openDatabase(benchmark::State& state) {
  const auto data = home() / "kmxcore";
  const yul::db::Sqlite3 library({.useTempDirectory = true, .tempDirectory = data});
  const yul::crypto::KpCrypto crypto;
  for (auto _ : state) {
    // The two members need each other. keys is declared first, so it is built first and receives a
    // reference to a db that does not exist yet; its constructor must not use it. Each iteration
    // covers both opening and closing.
    struct Store {
      explicit Store(const yul::db::Sqlite3& library, const yul::crypto::KpCrypto& crypto,
                     const std::filesystem::path& data)
          : keys(crypto, db),
            db(library, crypto, data / "master.db", keys,
               {.autoReceiveDirectory = data / "files", .avatarDirectory = data / "avatars"}) {}
      kmx::crypto::DbKeyStore keys;
      kmx::db::MasterDb db;
    } store(library, crypto, data);
  }
}
BENCHMARK(openDatabase)->Unit(benchmark::kMillisecond);

// The library as a handset gets it, beside the first one that was measured.
void librarySize(benchmark::State& state) {
  // Two levels above the executable: for /b/programs/bench this is /b, where the library is
  // expected.
  const auto build = std::filesystem::canonical("/proc/self/exe").parent_path().parent_path();
  const auto stripped = home() / "stripped.so";
  for (auto _ : state) {
    const std::string command =
        "strip -o '" + stripped.string() + "' '" + (build / "libkmxcore.so").string() + "'";
    if (std::system(command.c_str())) return state.SkipWithError("strip failed");
  }
  state.counters["strippedMB"] = static_cast<double>(std::filesystem::file_size(stripped)) / 1e6;
  state.counters["firstMB"] = 12.6;
}
BENCHMARK(librarySize)->Iterations(1)->Unit(benchmark::kMillisecond);

// Messages that another thread sends to the core, each with its answer.
void uiMessages(benchmark::State& state) {
  constexpr int count = 1000;
  std::atomic<int> ready = 0, answers = 0;
  programs::Host host({.home = home()}, {.ready =
                                             [&] {
                                               ready = 1;
                                               ready.notify_one();
                                             },
                                         .message =
                                             [&](Type::type, const std::string& text) {
                                               if (text.find("cookie") == text.npos)
                                                 return;  // news
                                               if (++answers % count == 0) answers.notify_one();
                                             }});
  std::thread core([&] { host.run(); });
  ready.wait(0);
  for (auto _ : state) {
    // Every round waits for all its answers, so answers is a multiple of count here and so is end,
    // for example 3000 and 4000. That is the only point at which the callback notifies. If the
    // number changes between the load and the wait, wait returns at once and the loop looks again.
    const int end = answers + count;
    for (int i = 0; i < count; ++i) {
      host.post(Type::Core, R"({"requestQS1021ChannelsHubIntegrationAllowed":{"cookie":"1"}})");
    }
    for (int now; (now = answers) != end;) answers.wait(now);
  }
  state.SetItemsProcessed(state.iterations() * count);
  host.stop();
  core.join();
}
// The work is done on the core's thread, which the CPU time of this one would not show.
BENCHMARK(uiMessages)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
