#include "runtime/version/version.h"

#include <charconv>
#include <optional>
#include <ostream>

namespace yul::version {
namespace {

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isWord(char c) {
  return isDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

// The text without characters that no version has, and without the leading zeros of its numbers.
std::string clean(std::string_view text) {
  std::string cleaned;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '0' && (i == 0 || !isWord(text[i - 1]))) {
      while (i + 1 < text.size() && text[i] == '0' && isDigit(text[i + 1])) ++i;
    }
    if (isWord(text[i]) || text[i] == '.' || text[i] == '-') cleaned += text[i];
  }
  return cleaned;
}

// One to four parts; behind the fourth anything may follow a point.
std::optional<std::uint64_t> read(std::string_view text, Fill fill) {
  const std::string cleaned = clean(text);
  const char* next = cleaned.data();
  const char* const end = next + cleaned.size();
  std::uint64_t value = 0;
  for (int part = 0; part < 4; ++part) {
    std::uint16_t number = fill == Fill::Up ? 0xffff : 0;
    if (part == 0 || next != end) {
      if (part > 0 && *next++ != '.') return {};
      const char* const begin = next;
      const auto [last, error] = std::from_chars(begin, end, number);
      if (error != std::errc() || (*begin == '0' && last != begin + 1)) return {};
      next = last;
    }
    value = value << 16 | number;
  }
  if (next != end && *next != '.') return {};
  return value;
}

}  // namespace

Version::Version(std::string_view text, Fill fill) : Version(read(text, fill).value_or(0)) {}

Version::Version(std::uint64_t value) : value_(value) {
  for (int shift = 48; shift >= 0; shift -= 16) {
    text_ += std::to_string(value >> shift & 0xffff);
    if (shift) text_ += '.';
  }
}

Version::Version(std::uint16_t p1, std::uint16_t p2, std::uint16_t p3, std::uint16_t p4)
    : Version(std::uint64_t{p1} << 48 | std::uint64_t{p2} << 32 | std::uint64_t{p3} << 16 | p4) {}

Version Version::parse(std::string_view text, Fill fill) {
  const auto value = read(text, fill);
  if (!value) throw invalid_version(text);
  return Version(*value);
}

Range::Range(std::string_view lower, std::string_view upper)
    : lower_(Version::parse(lower, Fill::Down)), upper_(Version::parse(upper, Fill::Up)) {
  if (lower_ > upper_) throw invalid_range(lower, upper);
}

std::ostream& operator<<(std::ostream& out, const Version& version) {
  return out << version.text();
}

std::ostream& operator<<(std::ostream& out, const Range& range) {
  return out << "yul::version::Range[" << range.lower() << ", " << range.upper() << ']';
}

}  // namespace yul::version
