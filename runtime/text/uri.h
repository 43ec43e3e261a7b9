#pragma once

#include <string>
#include <string_view>

// Percent-encoding of parts of URLs. The functions append to their output and never clear it; a pos
// beyond the input throws std::out_of_range.
namespace yul::string::uri {

// Letters, digits and "-._~" stay, every other byte becomes "%" and two lower-case digits.
void encode(std::string& output, std::string_view input, std::size_t pos = 0,
            std::size_t n = std::string::npos);
std::string encode(std::string_view input, std::size_t pos = 0, std::size_t n = std::string::npos);

// '+' becomes a space; a '%' that begins no code stays.
void decode(std::string& output, std::string_view input, std::size_t pos = 0,
            std::size_t n = std::string::npos);

}  // namespace yul::string::uri
