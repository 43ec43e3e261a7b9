#include "runtime/pin/pin.h"

#include <algorithm>
#include <istream>
#include <ostream>

namespace yul::pin {
namespace {

constexpr std::size_t digits = 8;

constexpr bool isLowerHex(char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); }
constexpr bool isUpperHex(char c) { return c >= 'A' && c <= 'F'; }

}  // namespace

bool isValid(std::string_view text) {
  return !text.empty() && text.size() <= digits &&
         std::all_of(text.begin(), text.end(),
                     [](char c) { return isLowerHex(c) || isUpperHex(c); });
}

void normalize(std::string& text) {
  if (text.empty() || text.size() > digits) throw invalid_pin(text);
  for (char& c : text) {
    if (isUpperHex(c)) {
      c += 'a' - 'A';
    } else if (!isLowerHex(c)) {
      throw invalid_pin(text);
    }
  }
  text.insert(0, digits - text.size(), '0');
}

std::string toUpper(std::string_view text) {
  std::string upper(text);
  for (char& c : upper) {
    if (static_cast<unsigned char>(c) > 0x60) c &= ~0x20;
  }
  return upper;
}

std::uint32_t Pin::toUint32() const {
  std::uint32_t value = 0;
  for (const char c : text_) value = value << 4 | (c <= '9' ? c - '0' : c - 'a' + 10);
  return value;
}

Pin fromSubstring(std::string_view text, std::size_t start, std::size_t count) {
  return Pin(std::string(text.substr(start, count)));
}

std::ostream& operator<<(std::ostream& out, const Pin& pin) { return out << pin.text(); }

std::istream& operator>>(std::istream& in, Pin& pin) {
  std::string word;
  if (in >> word) {
    if (isValid(word)) {
      pin = Pin(std::move(word));
    } else {
      in.setstate(std::ios_base::failbit);
    }
  }
  return in;
}

}  // namespace yul::pin
