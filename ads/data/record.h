#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/record.h"

// What the records of the ads database have in common. They are plain values, like those of the
// master database: constructors load or create them, and throw not_found or another db_error.
// Functions that answer whether they succeeded log a database error and go on. Times are seconds
// since the epoch.
namespace kmxads {

namespace db {
class AdsDb;
}

using db::AdsDb;
using kmx::data::JsonReader;
using kmx::data::JsonWriter;
using kmx::data::now;
using kmx::data::succeeds;
using yul::yul_im::nameOf;
using Duration = std::chrono::milliseconds;
using OptionalText = std::optional<std::string>;

}  // namespace kmxads

namespace kmxads::data {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmxads::data::exception") {}
};

// A record that isn't stored.
struct not_found : virtual exception, virtual yul::db::db_error {
  explicit not_found(const std::string& text)
      : std::runtime_error("kmxads::data::not_found: " + text) {}
};

// A record that is missing is less of an event than a database that fails.
inline int logLevelOf(const yul::db::db_error& error) {
  return dynamic_cast<const not_found*>(&error) ? 4 : 2;
}

// Seconds. A stored time that lies further ahead is due: it was set by a clock that was wrong.
inline constexpr std::int64_t longestWait = 172800;

inline constexpr char noUrls[] = "[]";  // lists of tracking URLs are kept as JSON text

// A member's value as JSON text, whatever its type.
OptionalText jsonText(const JsonReader& object, std::string_view key);

// Durations are stored as their milliseconds.
std::optional<std::int64_t> toColumn(const std::optional<Duration>& duration);
std::optional<Duration> fromColumn(const std::optional<std::int64_t>& milliseconds);

}  // namespace kmxads::data
