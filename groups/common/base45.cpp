/*
 * Treats the bytes as one large number: encoding divides it by 45 until nothing is left, decoding
 * multiplies and adds its way back. Both compute the check characters over the prefix and then the
 * digits, so a decoder has to pass the encoder's prefix.
 */
#include "groups/common/base45.h"

#include <algorithm>
#include <array>

namespace kgx::utils {

namespace {

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789 $%*+-./:";

constexpr auto crcTable = [] {
  std::array<std::uint16_t, 256> table{};
  for (unsigned i = 0; i < table.size(); ++i) {
    unsigned crc = i;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x8408 : 0);
    table[i] = static_cast<std::uint16_t>(crc);
  }
  return table;
}();

std::string checkCharacters(std::string_view prefix, std::string_view digits) {
  const unsigned crc = crc16(crc16(0xFFFF, prefix), digits);
  // Two characters keep the CRC modulo 2025. With no prefix and no digits it stays 65535, which
  // gives 16 and 15, "QP".
  return {alphabet[crc / 45 % 45], alphabet[crc % 45]};
}

}  // namespace

std::uint16_t crc16(std::uint16_t crc, std::string_view bytes) {
  for (const unsigned char byte : bytes) {
    crc = static_cast<std::uint16_t>(crc >> 8 ^ crcTable[(crc ^ byte) & 0xFF]);
  }
  return crc;
}

std::string base45Encode(std::string_view bytes, std::string_view prefix) {
  std::string number(bytes), text;
  auto first = number.begin();  // of the number's digits, base 256
  // Each pass yields one digit, the lowest first: 01 00 is 256, leaves 31 ('5'), then 5 ('F'), and
  // reversed reads "F5".
  while ((first = std::find_if(first, number.end(), [](char c) { return c != 0; })) !=
         number.end()) {
    unsigned remainder = 0;
    for (auto digit = first; digit != number.end(); ++digit) {
      // The remainder is at most 44, so the value is at most 11519 and its quotient fits a byte.
      const unsigned value = remainder * 256 + static_cast<unsigned char>(*digit);
      *digit = static_cast<char>(value / 45);
      remainder = value % 45;
    }
    text += alphabet[remainder];
  }
  std::ranges::reverse(text);
  return text + checkCharacters(prefix, text);
}

std::optional<std::string> base45Decode(std::string_view text, std::string_view prefix) {
  if (text.size() < 2) return {};
  const auto digits = text.substr(0, text.size() - 2);
  if (text.substr(digits.size()) != checkCharacters(prefix, digits)) return {};
  std::string number;  // the least significant byte first
  for (const char character : digits) {
    auto carry = static_cast<unsigned>(alphabet.find(character));
    // A character outside the alphabet gives npos, which is still too large after the cast.
    if (carry >= alphabet.size()) return {};
    for (char& byte : number) {
      carry += 45 * static_cast<unsigned char>(byte);
      byte = static_cast<char>(carry);
      carry >>= 8;
    }
    // At most 44 is left, so one byte holds it.
    if (carry) number += static_cast<char>(carry);
  }
  std::ranges::reverse(number);
  return number;
}

}  // namespace kgx::utils
