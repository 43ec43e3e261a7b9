#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <utility>

#include "runtime/io/clock.h"

namespace yul::hvx {

// What a sender has to know of a message again when the relay reports on it, but not after weeks.
// The relay first tells whether it took the message, and later perhaps whether it arrived.
template <class Value>
class Unreported {
 public:
  void add(std::uint32_t messageId, Value value) {
    const auto now = io::Clock::now();
    std::erase_if(entries_, [&](const auto& each) { return now - each.second.since > longest; });
    entries_.insert_or_assign(messageId, Entry{now, std::move(value)});
  }

  bool contains(std::uint32_t messageId) const { return entries_.contains(messageId); }

  std::optional<Value> take(std::uint32_t messageId) {
    auto entry = entries_.extract(messageId);
    return entry ? std::optional(std::move(entry.mapped().value)) : std::nullopt;
  }

 private:
  static constexpr std::chrono::weeks longest{2};  // a message may wait for the network

  struct Entry {
    io::Clock::time_point since;
    Value value;
  };

  std::map<std::uint32_t, Entry> entries_;
};

}  // namespace yul::hvx
