#pragma once

#include <cstddef>
#include <iosfwd>
#include <string>
#include <string_view>

namespace yul::string {

// Bytes that print as two hexadecimal digits each: log << Hex{data, size}.
struct Hex {
  const void* bytes;
  std::size_t count;
  bool upperCase = false;
};

std::ostream& operator<<(std::ostream& out, const Hex& hex);

namespace hex {
// Appends two digits for each byte.
void encode(std::string& output, const void* bytes, std::size_t count, bool upperCase = false);
inline void encode(std::string& output, std::string_view bytes, bool upperCase = false) {
  encode(output, bytes.data(), bytes.size(), upperCase);
}
}  // namespace hex

}  // namespace yul::string
