#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace yul::string::base64 {

// Bits 0 to 6 choose the last two characters and the padding: 0 for "+/" and '=', 1 for "-_" and
// '=', 2 for "-_" and '.'. Bit 7 pads to groups of four, and requires them when decoding.
using Variant = std::uint8_t;
inline constexpr Variant standard = 0x80;
inline constexpr Variant url = 0x01;

// Both append what they make of input.substr(pos, n) and never clear the output; a pos beyond the
// input throws std::out_of_range.
bool encode(Variant variant, std::string& output, std::string_view input, std::size_t pos = 0,
            std::size_t n = std::string::npos);
// False, with the output as it was, for anything but exact Base64: line ends don't pass either.
bool decode(Variant variant, std::string& output, std::string_view input, std::size_t pos = 0,
            std::size_t n = std::string::npos);

}  // namespace yul::string::base64
