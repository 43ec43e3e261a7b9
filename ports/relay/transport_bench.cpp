/*
 * Measures what sending costs, once over a relay and once in the limiter alone. The first
 * benchmark sends in batches and spins the loop until the whole batch has come back; the second
 * keeps a window of one full, so that each message has to queue before it goes out. Both raise the
 * log's threshold before the timed loop.
 */
#include <benchmark/benchmark.h>

#include "platform/relay/relay.h"
#include "runtime/log/log.h"
#include "testing/relay_device.h"

using testing_support::RelayDevice;
using yul::hvx::DeliveryInfo;
using yul::hvx::DeliveryResult;

namespace {

constexpr char self[] = "2a000001";
constexpr std::uint32_t batch = 1000;
const std::string text(200, 'x');

}  // namespace

// Messages of a chat's usual size that a device sends itself: through the limiter and the glue to
// the relay, and back. Each waits for its reports.
static void throughTheRelay(benchmark::State& state) {
  const testing_support::TempDir folder;
  const platform::relay::Relay relay(RelayDevice::socket(folder.path()));
  std::uint32_t received = 0, id = 0;
  RelayDevice device(folder.path(), self,
                     {.yulIm = {.receive =
                                    [&](const auto&) {
                                      ++received;
                                      return DeliveryResult::Delivered;
                                    },
                                .report = [](const auto&) {}},
                      .doServerRequests = [] {},
                      .connectivity = [](bool) {},
                      .timeJumped = [] {}},
                     {.maxWindowSize = static_cast<std::uint32_t>(state.range(0))});
  yul::log::setThreshold(3);
  // Connecting happens before the timed loop and isn't measured.
  device.runUntil([&] { return device.transport.isConnected(); });
  for (auto _ : state) {
    received = 0;
    // The ids run on through all batches, so none is used twice in a run.
    for (std::uint32_t i = 0; i < batch; ++i) device.send(++id, text, {self});
    while (received < batch) device.loop.spin();
  }
  state.SetItemsProcessed(state.iterations() * batch);
}
// The argument is the window's size. Real time counts, since the CPU time of this thread would
// leave out its waiting for the relay.
BENCHMARK(throughTheRelay)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond)->UseRealTime();

// The limiter alone: each message finds the window full and waits in the queue.
static void throughTheLimiter(benchmark::State& state) {
  yul::io::AsyncLoop loop;
  std::uint32_t sent = 0, id = 0;
  yul::hvx::RateLimiter limiter(loop,
                                [&](const auto& message) {
                                  sent = message.id;
                                  return yul::hvx::SendResult::Ok;
                                },
                                {.maxWindowSize = 1});
  yul::log::setThreshold(3);
  const auto send = [&] {
    limiter.send({.id = ++id,
                  .data = text,
                  .to = "KMX_P2P",
                  .qualifiers = {self},
                  .mode = yul::hvx::DeliveryInfoMode::All});
  };
  // Takes the only slot before the timing starts. In the first round message 2 then queues, the
  // report for 1 frees the slot, and sent becomes 2 for the next round.
  send();
  for (auto _ : state) {
    send();
    limiter.onDeliveryInfo({.id = sent, .status = DeliveryInfo::Status::Acked});
    loop.spin();
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(throughTheLimiter);
