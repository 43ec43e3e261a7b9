/*
 * Wraps BIGNUM in a type with the usual operators, as a reference for other arithmetic, and makes
 * random operands for it. Numbers come in as words and leave through words(). The arithmetic
 * operators go through result(), which gives each a fresh number to write to. Copies of a Bignum
 * share one BIGNUM, so a change through get() shows in all of them.
 */
#pragma once

#include <openssl/bn.h>

#include <cstdint>
#include <memory>
#include <random>
#include <vector>

namespace testing {

using Words = std::vector<uint32_t>;  // least significant word first

// Numbers of libcrypto, to check arithmetic against.
class Bignum {
 public:
  // 2^32 + 5 becomes the words {5, 1}.
  Bignum(uint64_t value = 0) : Bignum(Words{uint32_t(value), uint32_t(value >> 32)}) {}
  // The words are read as bytes, lowest first, which fits only a little-endian machine.
  Bignum(const Words& words)
      : number_(
            BN_lebin2bn(reinterpret_cast<const uint8_t*>(words.data()), 4 * words.size(), nullptr),
            BN_free) {}
  static Bignum powerOf2(int bit) {
    Bignum r;
    BN_set_bit(r.get(), bit);
    return r;
  }

  BIGNUM* get() const { return number_.get(); }
  int bits() const { return BN_num_bits(get()); }
  // The lowest words of a number that isn't negative.
  Words words(size_t count) const {
    // Rounded up, so 33 bits take two words. BN_bn2lebinpad fails when the number doesn't fit, so
    // it is written whole and cut afterwards: words(1) of 2^32 + 5 is {5}. A shorter number is
    // filled up with zeros.
    Words all(std::max<size_t>(count, (bits() + 31) / 32));
    BN_bn2lebinpad(get(), reinterpret_cast<uint8_t*>(all.data()), 4 * all.size());
    all.resize(count);
    return all;
  }

  friend Bignum operator+(const Bignum& a, const Bignum& b) {
    return result([&](BIGNUM* r, BN_CTX*) { BN_add(r, a.get(), b.get()); });
  }
  friend Bignum operator-(const Bignum& a, const Bignum& b) {
    return result([&](BIGNUM* r, BN_CTX*) { BN_sub(r, a.get(), b.get()); });
  }
  friend Bignum operator*(const Bignum& a, const Bignum& b) {
    return result([&](BIGNUM* r, BN_CTX* ctx) { BN_mul(r, a.get(), b.get(), ctx); });
  }
  // The remainder is dropped, and the quotient is rounded towards zero.
  friend Bignum operator/(const Bignum& a, const Bignum& b) {
    return result([&](BIGNUM* r, BN_CTX* ctx) { BN_div(r, nullptr, a.get(), b.get(), ctx); });
  }
  friend Bignum operator%(const Bignum& a, const Bignum& b) {  // never negative
    return result([&](BIGNUM* r, BN_CTX* ctx) { BN_nnmod(r, a.get(), b.get(), ctx); });
  }
  friend bool operator==(const Bignum& a, const Bignum& b) { return !BN_cmp(a.get(), b.get()); }
  friend Bignum commonDivisor(const Bignum& a, const Bignum& b) {
    return result([&](BIGNUM* r, BN_CTX* ctx) { BN_gcd(r, a.get(), b.get(), ctx); });
  }
  friend Bignum power(const Bignum& a, const Bignum& e, const Bignum& m) {
    return result([&](BIGNUM* r, BN_CTX* ctx) { BN_mod_exp(r, a.get(), e.get(), m.get(), ctx); });
  }

 private:
  template <class Operation>
  static Bignum result(Operation operation) {
    Bignum r;
    const std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> ctx(BN_CTX_new(), BN_CTX_free);
    operation(r.get(), ctx.get());
    return r;
  }

  std::shared_ptr<BIGNUM> number_;
};

// Random numbers with many words of only zeros or ones, where carries go wrong.
inline Words randomWords(std::mt19937& random, size_t count) {
  Words words(count);
  for (uint32_t& word : words) {
    // About one word in eight is zero, and one in eight has all bits set. The same seed gives the
    // same words.
    const uint32_t kind = random() % 8;
    word = kind == 0 ? 0 : kind == 1 ? UINT32_MAX : random();
  }
  return words;
}

}  // namespace testing
