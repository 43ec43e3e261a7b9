#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <stdexcept>
#include <string>
#include <string_view>

namespace yul::version {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("yul::version::exception") {}
};

struct invalid_version : virtual exception {
  explicit invalid_version(std::string_view text)
      : std::runtime_error("yul::version::invalid_version: " + std::string(text)) {}
};

struct invalid_range : virtual exception {
  invalid_range(std::string_view lower, std::string_view upper)
      : std::runtime_error("yul::version::invalid_range: lower limit " + std::string(lower) +
                           " > upper limit " + std::string(upper)) {}
};

// How the missing parts of a short version are completed: 1.2 is 1.2.0.0 or 1.2.65535.65535.
enum class Fill { Down, Up };

// Four parts of 0 to 65535 each, ordered as numbers.
class Version {
 public:
  Version() : Version(0) {}
  // Stray characters and leading zeros don't matter; text that still can't be read is 0.0.0.0.
  explicit Version(std::string_view text, Fill fill = Fill::Down);
  explicit Version(std::uint64_t value);
  Version(std::uint16_t p1, std::uint16_t p2, std::uint16_t p3, std::uint16_t p4);

  // The same reading, but throws invalid_version.
  static Version parse(std::string_view text, Fill fill = Fill::Down);

  std::uint64_t value() const { return value_; }  // 16 bits a part, the first part highest
  const std::string& text() const { return text_; }

  friend bool operator==(const Version& a, const Version& b) { return a.value_ == b.value_; }
  friend auto operator<=>(const Version& a, const Version& b) { return a.value_ <=> b.value_; }

 private:
  std::uint64_t value_;
  std::string text_;
};

// All versions from lower to upper, both included. The ends are read strictly, the lower one filled
// down, the upper one up; throws invalid_version or invalid_range.
class Range {
 public:
  Range(std::string_view lower, std::string_view upper);
  explicit Range(std::string_view pattern) : Range(pattern, pattern) {}  // "1.2": all of 1.2

  const Version& lower() const { return lower_; }
  const Version& upper() const { return upper_; }
  bool contains(const Version& version) const { return lower_ <= version && version <= upper_; }

 private:
  Version lower_, upper_;
};

std::ostream& operator<<(std::ostream& out, const Version& version);
std::ostream& operator<<(std::ostream& out, const Range& range);

}  // namespace yul::version
