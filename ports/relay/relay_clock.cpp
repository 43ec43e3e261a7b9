#include "ports/relay/relay_clock.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <optional>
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
  const Time time = sinceBoot + prv_latest(sinceBoot);
  io::WallClock::setNetwork(time);
  if (abs(time - kept_) > longestKept) prv_keep(time);
  return !before || abs(time - *before) > jump;
}

// By this time things are thrown away. So one that differs by more than a day from all others, and
// from the device's clock, counts only while there is no better one.
RelayClock::Time RelayClock::prv_latest(Time sinceBoot) const {
  const auto own = std::chrono::floor<Time>(std::chrono::system_clock::now().time_since_epoch());
  std::optional<Time> latest;
  for (const Time offset : offsets_) {
    const auto isNear = [&](Time other) { return abs(offset - other) <= std::chrono::days(1); };
    if (isNear(own - sinceBoot) || std::ranges::count_if(offsets_, isNear) > 1) {
      latest = std::max(offset, latest.value_or(offset));
    }
  }
  return latest ? *latest : std::ranges::max(offsets_);
}

// A full disk leaves the old file.
void RelayClock::prv_keep(Time time) {
  kept_ = time;
  const auto seconds = std::chrono::floor<std::chrono::seconds>(time).count();
  const std::string next = file_ + ".new";
  if (string::writeFile(next, std::to_string(seconds), 0600) &&
      !std::rename(next.c_str(), file_.c_str())) {
    return;
  }
  YUL_LOG(3) << "yul::hvx::RelayClock: Couldn't keep the relay's time: " << os::errorText(errno);
}

}  // namespace yul::hvx
