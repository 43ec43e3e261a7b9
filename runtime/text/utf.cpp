#include "runtime/text/utf.h"

#include <algorithm>

#include "runtime/text/part.h"

namespace yul::string {
namespace {

constexpr bool isContinuation(char c) { return (c & 0xC0) == 0x80; }
constexpr bool isHighSurrogate(char32_t unit) { return unit >= 0xD800 && unit <= 0xDBFF; }
constexpr bool isLowSurrogate(char32_t unit) { return unit >= 0xDC00 && unit <= 0xDFFF; }

// The code points of the bytes 0x80 to 0x9F.
constexpr char16_t windows1252Table[] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

}  // namespace

std::int32_t utf8::decodeNext(std::string_view text, std::size_t& pos) {
  if (pos >= text.size()) return -1;
  const auto lead = static_cast<std::uint8_t>(text[pos]);
  if (lead < 0x80) return ++pos, lead;

  const std::size_t length = lead < 0xC0 || lead > 0xF7 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  const auto sequence = text.substr(pos, length);
  pos += sequence.size();
  if (length == 1 || sequence.size() < length) return -1;

  std::int32_t codePoint = lead & (0x7F >> length);
  for (const char c : sequence.substr(1)) {
    if (!isContinuation(c)) return -1;
    codePoint = codePoint << 6 | (c & 0x3F);
  }
  constexpr std::int32_t least[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool overlong = codePoint < least[length];
  const bool surrogate = codePoint >= 0xD800 && codePoint <= 0xDFFF;
  return overlong || surrogate || codePoint > 0x10FFFF ? -1 : codePoint;
}

void utf8::append(std::string& output, char32_t codePoint) {
  const auto continuation = [&](int shift) {
    output += static_cast<char>(0x80 | (codePoint >> shift & 0x3F));
  };
  if (codePoint < 0x80) {
    output += static_cast<char>(codePoint);
  } else if (codePoint < 0x800) {
    output += static_cast<char>(0xC0 | codePoint >> 6);
    continuation(0);
  } else if (codePoint < 0x10000) {
    output += static_cast<char>(0xE0 | codePoint >> 12);
    continuation(6);
    continuation(0);
  } else {
    output += static_cast<char>(0xF0 | codePoint >> 18);
    continuation(12);
    continuation(6);
    continuation(0);
  }
}

const char* utf8::advance(const char* begin, const char* end, std::size_t count) {
  if (static_cast<std::size_t>(end - begin) <= count) return end;
  while (count && begin != end) {
    if (++begin == end || !isContinuation(*begin)) --count;
  }
  return begin;
}

void utf8::truncate(std::string& text, std::size_t count) {
  const char* begin = text.data();
  text.resize(advance(begin, begin + text.size(), count) - begin);
}

void utf8::assignPrefix(std::string& output, std::string_view text, std::size_t count) {
  output.assign(text.data(), advance(text.data(), text.data() + text.size(), count));
}

bool utf16::toUtf8(std::string& output, std::string_view input, std::size_t pos, std::size_t n,
                   bool bigEndian) {
  input = part(input, pos, n, "yul::string::utf16::toUtf8: pos exceeds bounds of input");
  if (input.size() % 2) return false;

  const auto take = [&] {
    const auto first = static_cast<std::uint8_t>(input[0]);
    const auto second = static_cast<std::uint8_t>(input[1]);
    input.remove_prefix(2);
    return char32_t(bigEndian ? first << 8 | second : second << 8 | first);
  };
  output.reserve(output.size() + input.size() / 2 * 3);
  while (!input.empty()) {
    const char32_t unit = take();
    if (isHighSurrogate(unit)) {
      if (input.empty()) break;
      const char32_t low = take();
      if (!isLowSurrogate(low)) continue;
      utf8::append(output, 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00));
    } else if (!isLowSurrogate(unit)) {
      utf8::append(output, unit);
    }
  }
  return true;
}

void utf16::fromUtf8(std::string& output, std::string_view input, std::size_t pos, std::size_t n,
                     bool bigEndian) {
  input = part(input, pos, n, "yul::string::utf16::fromUtf8: pos exceeds bounds of input");
  const auto put = [&](std::int32_t unit) {
    const char high = static_cast<char>(unit >> 8), low = static_cast<char>(unit);
    output += bigEndian ? high : low;
    output += bigEndian ? low : high;
  };
  output.reserve(output.size() + input.size() * 2);
  for (std::size_t next = 0; next < input.size();) {
    const std::int32_t codePoint = utf8::decodeNext(input, next);
    if (codePoint >= 0x10000) {
      put(0xD800 + ((codePoint - 0x10000) >> 10));
      put(0xDC00 + (codePoint & 0x3FF));
    } else if (codePoint >= 0) {
      put(codePoint);
    }
  }
}

void iso8859::fromUtf8(std::string& output, std::string_view input, std::size_t pos,
                       std::size_t n) {
  input = part(input, pos, n, "yul::string::iso8859::fromUtf8: pos exceeds bounds of input");
  output.reserve(output.size() + input.size());
  for (std::size_t next = 0; next < input.size();) {
    const std::int32_t codePoint = utf8::decodeNext(input, next);
    output += codePoint >= 0 && codePoint < 256 ? static_cast<char>(codePoint) : '?';
  }
}

void windows1252::toUtf8(std::string& output, std::string_view bytes) {
  while (!bytes.empty()) {
    const auto ascii = std::find_if(bytes.begin(), bytes.end(), [](char c) { return c & 0x80; });
    output.append(bytes.begin(), ascii);
    bytes.remove_prefix(ascii - bytes.begin());
    if (bytes.empty()) break;
    const auto byte = static_cast<std::uint8_t>(bytes.front());
    utf8::append(output, byte < 0xA0 ? windows1252Table[byte - 0x80] : byte);
    bytes.remove_prefix(1);
  }
}

}  // namespace yul::string
