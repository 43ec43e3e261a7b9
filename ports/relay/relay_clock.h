#pragma once

#include <cstdint>
#include <deque>
#include <string>

#include "runtime/io/clock.h"

namespace yul::hvx {

// Sets the network's time of yul::io::WallClock: the latest that the relay gave the last twenty
// messages. A message that waited there brings an old time, and a single wrong one isn't believed.
// The file keeps it for the next start.
class RelayClock {
 public:
  explicit RelayClock(std::string file);
  ~RelayClock();
  RelayClock(const RelayClock&) = delete;
  RelayClock& operator=(const RelayClock&) = delete;

  // Of a message: seconds since 1970; 0 when it has none. Whether the time has jumped: who waits
  // for a time of day has to look again.
  bool onMessage(std::uint32_t timestamp);

 private:
  using Time = io::WallClock::Time;

  Time prv_latest(Time sinceBoot) const;
  void prv_keep(Time time);

  const std::string file_;
  std::deque<Time> offsets_;  // of the messages' times from the steady clock
  Time kept_{};               // what the file has
};

}  // namespace yul::hvx
