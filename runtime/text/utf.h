#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Text is UTF-8 inside; these convert from and to what devices, files and peers use. All append to
// their output and never clear it; a pos beyond the input throws std::out_of_range.
namespace yul::string {

namespace utf8 {

// The code point at pos, which moves behind it, or -1 for an invalid or cut sequence; then pos
// moves past the bytes that its first byte announces, good ones included.
std::int32_t decodeNext(std::string_view text, std::size_t& pos);

void append(std::string& output, char32_t codePoint);

// The position count code points after begin, or end.
const char* advance(const char* begin, const char* end, std::size_t count);

void truncate(std::string& text, std::size_t count);  // keeps the first count code points
void assignPrefix(std::string& output, std::string_view text, std::size_t count);

}  // namespace utf8

namespace utf16 {
// False, with nothing appended, for an odd number of bytes. Unpaired surrogates are dropped.
bool toUtf8(std::string& output, std::string_view input, std::size_t pos = 0,
            std::size_t n = std::string::npos, bool bigEndian = false);
void fromUtf8(std::string& output, std::string_view input, std::size_t pos = 0,
              std::size_t n = std::string::npos, bool bigEndian = false);
}  // namespace utf16

namespace iso8859 {
void fromUtf8(std::string& output, std::string_view input, std::size_t pos = 0,
              std::size_t n = std::string::npos);  // '?' for what ISO-8859-1 lacks
}

namespace windows1252 {
void toUtf8(std::string& output, std::string_view bytes);
}

}  // namespace yul::string
