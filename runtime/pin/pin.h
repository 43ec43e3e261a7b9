#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace yul::pin {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("yul::pin::exception") {}
};

struct invalid_pin : virtual exception {
  explicit invalid_pin(const std::string& text)
      : std::runtime_error("yul::pin::invalid_pin: " + text) {}
};

// Stands for "no PIN".
inline constexpr std::string_view nullPin = "00000000";

bool isValid(std::string_view text);  // 1 to 8 hexadecimal digits

// Makes eight lower-case digits of it, padded with '0' on the left; throws invalid_pin.
void normalize(std::string& text);

std::string toUpper(std::string_view text);

// The address of a user on the relay: always eight lower-case hexadecimal digits.
class Pin {
 public:
  Pin() : text_(nullPin) {}
  explicit Pin(std::string text) : text_(std::move(text)) { normalize(text_); }

  const std::string& text() const { return text_; }
  std::uint32_t toUint32() const;

  friend bool operator==(const Pin&, const Pin&) = default;
  friend auto operator<=>(const Pin&, const Pin&) = default;
  friend bool operator==(const Pin& pin, std::string_view text) { return pin.text_ == text; }

 private:
  std::string text_;
};

// The PIN in a part of a text; throws invalid_pin, or std::out_of_range when start is beyond the
// end.
Pin fromSubstring(std::string_view text, std::size_t start, std::size_t count = std::string::npos);

std::ostream& operator<<(std::ostream& out, const Pin& pin);

// Reads one word. If it is no PIN, the stream fails and the PIN stays as it was.
std::istream& operator>>(std::istream& in, Pin& pin);

}  // namespace yul::pin

template <>
struct std::hash<yul::pin::Pin> {
  std::size_t operator()(const yul::pin::Pin& pin) const noexcept { return pin.toUint32(); }
};
