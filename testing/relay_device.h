#pragma once

#include <filesystem>
#include <string>

#include "ports/relay/transport.h"
#include "runtime/io/async_loop.h"
#include "store/profile/profile.h"
#include "store/profile/server_requests_state.h"
#include "testing/master_db.h"
#include "testing/platform.h"

namespace testing_support {

// A device from the messengers downwards, on the relay whose socket is in the folder. A process has
// room for one.
class RelayDevice {
 public:
  using Transport = kmx::marlow::Transport;
  using Options = yul::hvx::RateLimiter::Options;

  RelayDevice(const std::filesystem::path& folder, const std::string& pin,
              Transport::Consumers consumers, const Options& limits = {});

  static std::string socket(const std::filesystem::path& folder) { return folder / "relay"; }

  // A text for other devices.
  Transport::SendResult::type send(std::uint32_t id, std::string_view data,
                                   std::vector<std::string> pins,
                                   Transport::DequeueFunction onDequeue = {});

  // Runs the loop until the condition holds; false when it takes longer than any test should.
  bool runUntil(const std::function<bool()>& condition);

  const std::filesystem::path settings;
  yul::io::AsyncLoop loop;
  TestDb db;
  kmx::data::ServerRequestsState requests{db};
  kmx::data::Profile profile{db, requests, 0, {.pin = "00000000", .guids = {"KMX_P2P"}}};
  Transport transport;
};

}  // namespace testing_support
