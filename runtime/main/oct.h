#pragma once

#include <charconv>
#include <istream>
#include <ostream>
#include <string>

namespace yul::main {

// The value of an option that is written in octal, as file modes are: 600 or 0600.
template <typename T>
struct oct {
  T value = 0;

  oct() = default;
  oct(T number) : value(number) {}
  operator T() const { return value; }

  friend std::ostream& operator<<(std::ostream& out, const oct& number) {
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), number.value, 8).ptr;
    return out << '0' << std::string_view(digits, end - digits);
  }
  friend std::istream& operator>>(std::istream& in, oct& number) {
    std::string word;
    if (!(in >> word)) return in;
    const char* end = word.data() + word.size();
    const auto [last, error] = std::from_chars(word.data(), end, number.value, 8);
    if (error != std::errc() || last != end) in.setstate(std::ios_base::failbit);
    return in;
  }
};

}  // namespace yul::main
