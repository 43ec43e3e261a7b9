/*
 * Runs a transport on a loop that the test turns itself: send() hands over a message, and work on
 * the loop gets done while runUntil() spins it.
 */
#include "testing/relay_device.h"

#include <thread>

namespace testing_support {

using namespace std::chrono_literals;

// settings is declared before transport, so the configuration is written and named in the
// environment before the transport is constructed.
RelayDevice::RelayDevice(const std::filesystem::path& folder, const std::string& pin,
                         Transport::Consumers consumers, const Options& limits)
    : settings(setPlatform(folder, {{"relay.socket", socket(folder)}, {"transport.pin", pin}})),
      transport(loop, profile, std::move(consumers), limits, limits, folder) {}

RelayDevice::Transport::SendResult::type RelayDevice::send(std::uint32_t id, std::string_view data,
                                                           std::vector<std::string> pins,
                                                           Transport::DequeueFunction onDequeue) {
  return transport.sendYulIm({.id = id,
                              .data = data,
                              .to = "KMX_P2P",
                              .qualifiers = std::move(pins),
                              .mode = yul::hvx::DeliveryInfoMode::All},
                             std::move(onDequeue), true);
}

// The condition is tested before the first spin, so one that already holds returns at once. The
// short sleep keeps the waiting from taking up a whole processor.
bool RelayDevice::runUntil(const std::function<bool()>& condition) {
  for (const auto end = yul::io::Clock::now() + 2min; yul::io::Clock::now() < end;) {
    if (condition()) return true;
    loop.spin();
    std::this_thread::sleep_for(100us);
  }
  return false;
}

}  // namespace testing_support
