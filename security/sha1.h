#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace yul::crypto {

// SHA-1 of bytes that come in pieces.
class Sha1 {
 public:
  void update(std::string_view data);
  void final(std::string& out);  // appends the 20 bytes; afterwards the object starts anew

 private:
  void prv_block(const unsigned char* data);

  std::array<std::uint32_t, 5> state_{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
  std::array<unsigned char, 64> block_;
  std::uint64_t length_ = 0;
};

}  // namespace yul::crypto
