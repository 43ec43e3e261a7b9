#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "runtime/pin/pin.h"

// The text forms of numbers, times and PINs in the groups engine. None throws for a bad text.
namespace kgx::utils {

// Milliseconds since 1970 by the wall clock: the time of everything in groups.
std::uint64_t nowMs();
std::uint64_t certainNowMs();  // for what is thrown away by age; see yul::io::WallClock
std::string toSecondsString(std::int64_t milliseconds);     // "1" for 1999
std::uint64_t secondsStringToMs(std::string_view seconds);  // 0 for what is no number

namespace detail {
std::string toHex(std::uint64_t value, int width, bool upperCase);
}

// Hexadecimal, with zeros up to the width.
template <std::integral T>
std::string toString(T value, int width = 0) {
  return detail::toHex(static_cast<std::make_unsigned_t<T>>(value), width, false);
}
template <std::integral T>
std::string toUpperHexString(T value, int width = 0) {
  return detail::toHex(static_cast<std::make_unsigned_t<T>>(value), width, true);
}

// Reads hexadecimal digits as a stream does: blanks and 0x may stand before, anything behind.
std::uint32_t hexToUint32(const std::string& text, std::uint32_t otherwise = 0);
std::uint64_t hexToUint64(const std::string& text, std::uint64_t otherwise = 0);

// The whole text as a decimal number, perhaps with a sign; a negative one wraps.
template <std::unsigned_integral T>
T toNumberOr(std::string_view text, T otherwise) {
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  T number;
  const auto* end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, number);
  if (read.ec != std::errc() || read.ptr != end) return otherwise;
  return negative ? static_cast<T>(0 - number) : number;
}

// Eight bytes, big-endian, as registration ids are in records; 0 for any other length.
std::uint64_t toUint64(std::string_view bytes);
std::string fromUint64(std::uint64_t value);

// "42|0000a1b2"
std::string joinIdAndPin(std::uint32_t id, const yul::pin::Pin& pin);
std::pair<std::uint32_t, yul::pin::Pin> splitIdAndPin(std::string_view text);

namespace pin {
yul::pin::Pin fromString(const std::string& text);  // the null PIN, and a log line, for a bad one
}  // namespace pin

// Text for the log: what doesn't print appears as an escape sequence, and with appendRaw the text
// itself follows if that was needed.
struct escape {
  explicit escape(std::string_view text, bool appendRaw = false)
      : text(text), appendRaw(appendRaw) {}

  std::string_view text;
  bool appendRaw;
};
std::ostream& operator<<(std::ostream& out, const escape& escaped);

// Keeps as many whole characters as fit in the bytes.
void truncateUtf8(std::string& text, std::size_t maxBytes);

// What makes the answer to an invitation's question a password. Both sides must fold alike: letters
// without case and most accents, digits, and all other scripts stay.
std::string foldText(std::string_view text);
std::string foldTextLegacy(std::string_view text);

}  // namespace kgx::utils
