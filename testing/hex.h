/*
 * Turns hexadecimal text into bytes and back, for test data that people can read.
 */
#pragma once

#include <string>
#include <string_view>

namespace testing_support {

// "0a ff" and "0aff" are the same two bytes.
inline std::string fromHex(std::string_view text) {
  std::string bytes, digits;
  for (const char c : text) {
    if (c != ' ') digits += c;
    if (digits.size() < 2) continue;
    bytes += static_cast<char>(std::stoi(digits, nullptr, 16));
    digits.clear();
  }
  return bytes;
}

inline std::string toHex(std::string_view bytes) {
  constexpr const char* digits = "0123456789abcdef";
  std::string text;
  // Unsigned, or a byte from 80 up could give a negative index. The byte af splits into 10 and 15,
  // which pick 'a' and 'f'.
  for (const unsigned char byte : bytes) {
    if (!text.empty()) text += ' ';
    text.append({digits[byte >> 4], digits[byte & 15]});
  }
  return text;
}

}  // namespace testing_support
