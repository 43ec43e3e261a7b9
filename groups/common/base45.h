#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Bytes as text for QR codes: the digits of one big number over the 45 characters that such codes
// hold most densely, then two characters that reveal a damaged text. Zero bytes at the front are
// lost.
namespace kgx::utils {

// The prefix isn't part of the text, but of what is checked.
std::string base45Encode(std::string_view bytes, std::string_view prefix = {});
std::optional<std::string> base45Decode(std::string_view text, std::string_view prefix = {});

std::uint16_t crc16(std::uint16_t crc, std::string_view bytes);  // CRC-16/MCRF4XX, from 0xFFFF on

}  // namespace kgx::utils
