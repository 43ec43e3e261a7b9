/*
 * Converts 16, 32 and 64-bit integers to and from big-endian bytes, whatever the machine's own
 * order.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// Big-endian numbers in bytes.
namespace qe {

inline uint16_t swapBytes(uint16_t value) { return __builtin_bswap16(value); }
inline uint32_t swapBytes(uint32_t value) { return __builtin_bswap32(value); }
inline uint64_t swapBytes(uint64_t value) { return __builtin_bswap64(value); }

template <class Word>
Word loadBig(const uint8_t* bytes) {
  // Copied, not read through a cast pointer, since `bytes` may be unaligned. The bytes 12 34 load
  // as 0x1234.
  Word value;
  std::memcpy(&value, bytes, sizeof value);
  return std::endian::native == std::endian::little ? swapBytes(value) : value;
}

template <class Word>
void storeBig(Word value, uint8_t* bytes) {
  if (std::endian::native == std::endian::little) value = swapBytes(value);
  std::memcpy(bytes, &value, sizeof value);
}

}  // namespace qe
