#include "runtime/text/uri.h"

#include <charconv>
#include <cstdint>

#include "runtime/text/hex.h"
#include "runtime/text/part.h"

namespace yul::string::uri {
namespace {

bool isUnreserved(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
         c == '.' || c == '_' || c == '~';
}

}  // namespace

void encode(std::string& output, std::string_view input, std::size_t pos, std::size_t n) {
  input = part(input, pos, n, "yul::string::uri::encode: pos not in string");
  output.reserve(output.size() + input.size() + 2);
  for (const char c : input) {
    if (isUnreserved(c)) {
      output += c;
    } else {
      output += '%';
      hex::encode(output, &c, 1);
    }
  }
}

std::string encode(std::string_view input, std::size_t pos, std::size_t n) {
  std::string output;
  encode(output, input, pos, n);
  return output;
}

void decode(std::string& output, std::string_view input, std::size_t pos, std::size_t n) {
  input = part(input, pos, n, "yul::string::uri::decode: pos not in string");
  output.reserve(output.size() + input.size() + 2);
  for (std::size_t i = 0; i < input.size(); ++i) {
    char c = input[i];
    if (c == '+') {
      c = ' ';
    } else if (c == '%' && input.size() - i > 2) {
      const char* const code = &input[i + 1];
      std::uint8_t byte;
      if (std::from_chars(code, code + 2, byte, 16).ptr == code + 2) {
        c = static_cast<char>(byte);
        i += 2;
      }
    }
    output += c;
  }
}

}  // namespace yul::string::uri
