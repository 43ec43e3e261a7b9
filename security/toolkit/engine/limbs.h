#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

// Numbers cut into limbs, for the arithmetic of the elliptic curves. Everywhere the least
// significant limb stands first. The arithmetic is written for limbs of 64 and of 32 bits; a build
// uses the widest whose products its compiler can hold.
namespace qe {

template <class Limb>
struct Wide;
template <>
struct Wide<uint32_t> {
  using Product = uint64_t;
  using SignedProduct = int64_t;
};
#ifdef __SIZEOF_INT128__
template <>
struct Wide<uint64_t> {
  using Product = unsigned __int128;
  using SignedProduct = __int128;
};
using NativeLimb = uint64_t;
#else
using NativeLimb = uint32_t;
#endif

template <class Limb>
constexpr unsigned widthOf = 8 * sizeof(Limb);

// The inverse of an odd word or limb modulo its range. Each step doubles the number of right bits.
template <class Unsigned>
constexpr Unsigned inverseOf(Unsigned odd) {
  Unsigned x = (3 * odd) ^ 2;
  for (unsigned bits = 5; bits < 8 * sizeof odd; bits *= 2) x *= 2 - odd * x;
  return x;
}

// All bits set when a is b, else none, without a branch; for numbers below 2^31.
constexpr NativeLimb maskOfEqual(uint32_t a, uint32_t b) {
  return -static_cast<NativeLimb>(((a ^ b) - 1) >> 31);
}

// A number in the words that the rest of the toolkit uses.
template <size_t count>
using Words = std::array<uint32_t, count>;

template <size_t count>
constexpr Words<count> wordsAt(const uint32_t* from) {
  Words<count> words;
  std::copy_n(from, count, words.begin());
  return words;
}

template <size_t count>
consteval Words<count> wordsOf(std::string_view hex) {
  Words<count> words{};
  unsigned bit = 0;
  for (size_t i = hex.size(); i-- > 0;) {
    if (hex[i] == ' ') continue;
    const uint32_t digit = hex[i] <= '9' ? hex[i] - '0' : hex[i] - 'A' + 10;
    words[bit / 32] |= digit << bit % 32;
    bit += 4;
  }
  return words;
}

// The bits from `at` to `at + bits` of a number in limbs of `width` bits.
template <class To, unsigned at, unsigned bits, unsigned width, class From, size_t count>
constexpr To sliceOf(const std::array<From, count>& limbs) {
  constexpr size_t first = at / width;
  constexpr size_t last = std::min<size_t>((at + bits + width - 1) / width, count);
  To value = 0;
  if constexpr (first < last) {
    [&]<size_t... i>(std::index_sequence<i...>) {
      value = static_cast<To>(limbs[first] >> at % width);
      ((value |= static_cast<To>(limbs[first + 1 + i]) << ((first + 1 + i) * width - at)), ...);
    }
    (std::make_index_sequence<last - first - 1>());
  }
  if constexpr (bits < widthOf<To>) value &= (To{1} << bits) - 1;
  return value;
}

// The same number in `count` limbs of other bits.
template <class To, size_t count, unsigned bits, unsigned width, class From, size_t from>
constexpr std::array<To, count> recut(const std::array<From, from>& limbs) {
  return [&]<size_t... i>(std::index_sequence<i...>) {
    return std::array<To, count>{sliceOf<To, i * bits, bits, width>(limbs)...};
  }
  (std::make_index_sequence<count>());
}

}  // namespace qe
