#include "runtime/text/hex.h"

#include <cstdint>
#include <ostream>

namespace yul::string {

void hex::encode(std::string& output, const void* bytes, std::size_t count, bool upperCase) {
  const char* const digits = upperCase ? "0123456789ABCDEF" : "0123456789abcdef";
  const auto* in = static_cast<const std::uint8_t*>(bytes);
  const std::size_t begin = output.size();
  output.resize(begin + 2 * count);
  for (char* out = output.data() + begin; count; --count, ++in) {
    *out++ = digits[*in >> 4];
    *out++ = digits[*in & 0x0f];
  }
}

std::ostream& operator<<(std::ostream& out, const Hex& hex) {
  std::string digits;
  hex::encode(digits, hex.bytes, hex.count, hex.upperCase);
  return out << digits;
}

}  // namespace yul::string
