#include "ports/relay/relay_clock.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"

namespace yul::hvx {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostTimes = 20;
constexpr std::uint32_t year2100 = 4102444800;
constexpr auto jump = 1min;         // more than a message's way, and than clocks differ
constexpr auto longestKept = 1min;  // before the file is written anew

}  // namespace

RelayClock::RelayClock(std::string file) : file_(std::move(file)) {
  std::string seconds;
  if (string::readFile(file_, seconds)) onMessage(std::strtoul(seconds.c_str(), nullptr, 10));
}

RelayClock::~RelayClock() {
  if (const auto time = io::WallClock::network()) prv_keep(*time);
  io::WallClock::setNetwork({});
}

bool RelayClock::onMessage(std::uint32_t timestamp) {
  if (!timestamp || timestamp >= year2100) return false;
  const auto sinceBoot = std::chrono::floor<Time>(io::Clock::now().time_since_epoch());
  offsets_.push_back(std::chrono::seconds(timestamp) - sinceBoot);
  if (offsets_.size() > mostTimes) offsets_.pop_front();

  const auto before = io::WallClock::network();
  const Time time = sinceBoot + *std::ranges::max_element(offsets_);
  io::WallClock::setNetwork(time);
  if (abs(time - kept_) > longestKept) prv_keep(time);
  return !before || abs(time - *before) > jump;
}

void RelayClock::prv_keep(Time time) {
  kept_ = time;
  const auto seconds = std::chrono::floor<std::chrono::seconds>(time).count();
  if (string::writeFile(file_, std::to_string(seconds), 0600)) return;
  YUL_LOG(3) << "yul::hvx::RelayClock: Couldn't keep the relay's time: " << os::errorText(errno);
}

}  // namespace yul::hvx
