#pragma once

#include "security/toolkit/engine/inverse.h"

namespace qe {

inline constexpr auto prime521 = wordsOf<17>(
    "01FF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF"
    "FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF");

// A number modulo p = 2^521 - 1, in nine limbs of 58 bits, or in eighteen of 29.
//
// A limb may exceed its bits: those of a Field521<Limb, size> stay below about `size` times their
// mask. Sums just add limbs, so their size grows; products need small factors and are of size 1
// again. As the type tells the size, the compiler puts a carry exactly where a formula needs one,
// and proves that nothing overflows. No operation branches on a value.
template <class Limb, unsigned size = 1>
struct Field521 {
  using Product = typename Wide<Limb>::Product;
  static constexpr unsigned bits = widthOf<Limb> == 64 ? 58 : 29;
  static constexpr size_t count = 522 / bits;
  static constexpr Limb mask = (Limb{1} << bits) - 1;

  static constexpr unsigned limbRoom = (1u << (widthOf<Limb> - bits)) - 1;
  // A column of a product is a sum of at most 2 * count - 1 products of two limbs.
  static constexpr unsigned productRoom =
      ((1u << 2 * (widthOf<Limb> - bits)) - 1) / (2 * count - 1);
  static_assert(0 < size && size <= limbRoom);

  // What coordinates are kept in: sums, unless each product had to carry them first.
  using Sum = Field521<Limb, productRoom / 20 ? 10 : 1>;

  std::array<Limb, count> limbs{};

  constexpr Field521() = default;
  explicit constexpr Field521(const std::array<Limb, count>& value) : limbs(value) {}

  // The same number; where its limbs are too large for the new size, what is above their bits is
  // carried. 2^522 is 2.
  template <unsigned other>
  requires(other != size) constexpr Field521(const Field521<Limb, other>& from) {
    if constexpr (other < size) {
      limbs = from.limbs;
      return;
    }
    limbs[0] = (from.limbs[0] & mask) + 2 * (from.limbs[count - 1] >> bits);
    for (size_t i = 1; i < count; ++i)
      limbs[i] = (from.limbs[i] & mask) + (from.limbs[i - 1] >> bits);
  }

  // From any 17 words, and to those of the number below p.
  static constexpr Field521 from(const Words<17>& words) {
    Field521 r(recut<Limb, count, bits, 32>(words));
    r.limbs[0] += 2 * sliceOf<Limb, 522, 22, 32>(words);
    return r;
  }
  constexpr Words<17> words() const { return recut<uint32_t, 17, 32, bits>(reduced()); }

  static constexpr Field521 one() { return Field521({1}); }

  constexpr bool isZero() const {
    Limb any = 0;
    for (Limb limb : reduced()) any |= limb;
    return any == 0;
  }

  // Takes the other's value where the mask's bits are set.
  constexpr void select(Limb where, const Field521& other) {
    for (size_t i = 0; i < count; ++i) limbs[i] ^= where & (limbs[i] ^ other.limbs[i]);
  }

  // Adds up the columns of a product, where those above `count` have wrapped around, and carries.
  template <class Column>
  [[gnu::always_inline]] static constexpr Field521 carried(const Column& column) {
    Field521 r;
    Product sum = 0;
#pragma GCC unroll 18
    for (size_t k = 0; k < count; ++k) {
      sum += column(k);
      r.limbs[k] = static_cast<Limb>(sum) & mask;
      sum >>= bits;
    }
    sum = 2 * sum + r.limbs[0];
    r.limbs[0] = static_cast<Limb>(sum) & mask;
    r.limbs[1] += static_cast<Limb>(sum >> bits);
    return r;
  }

 private:
  constexpr std::array<Limb, count> reduced() const {
    const Field521<Limb> small = *this;
    auto r = small.limbs;
    Limb& top = r[count - 1];
    for (int pass = 0; pass < 2; ++pass) {
      Limb carry = top >> (bits - 1);
      top &= mask >> 1;
      for (size_t i = 0; i < count - 1; ++i) {
        r[i] += carry;
        carry = r[i] >> bits;
        r[i] &= mask;
      }
      top += carry;
    }
    // Now it is below 2^521: either reduced or p itself.
    Limb differs = top ^ mask >> 1;
    for (size_t i = 0; i < count - 1; ++i) differs |= r[i] ^ mask;
    const Limb keep = -Limb{differs != 0};
    for (Limb& limb : r) limb &= keep;
    return r;
  }
};

template <class Limb, unsigned a, unsigned b>
constexpr Field521<Limb, a + b> operator+(const Field521<Limb, a>& x, const Field521<Limb, b>& y) {
  Field521<Limb, a + b> r;
  for (size_t i = 0; i < r.count; ++i) r.limbs[i] = x.limbs[i] + y.limbs[i];
  return r;
}

template <class Limb, unsigned a, unsigned b>
constexpr Field521<Limb, a + b + 1> operator-(const Field521<Limb, a>& x,
                                              const Field521<Limb, b>& y) {
  Field521<Limb, a + b + 1> r;  // x + (b + 1) * 2p - y, where no limb goes below zero
  r.limbs[0] = x.limbs[0] + (b + 1) * (r.mask - 1) - y.limbs[0];
  for (size_t i = 1; i < r.count; ++i) r.limbs[i] = x.limbs[i] + (b + 1) * r.mask - y.limbs[i];
  return r;
}

template <unsigned factor, class Limb, unsigned size>
constexpr Field521<Limb, factor * size> scaled(const Field521<Limb, size>& x) {
  Field521<Limb, factor * size> r;
  for (size_t i = 0; i < r.count; ++i) r.limbs[i] = x.limbs[i] * factor;
  return r;
}

template <class Limb, unsigned a, unsigned b>
constexpr Field521<Limb> operator*(const Field521<Limb, a>& x, const Field521<Limb, b>& y) {
  using F = Field521<Limb>;
  if constexpr (a * b > F::productRoom) {
    if constexpr (a > b)
      return F(x) * y;
    else
      return x * F(y);
  } else {
    return F::carried([&](size_t k) __attribute__((always_inline)) {
      typename F::Product sum = 0;
#pragma GCC unroll 18
      for (size_t i = k + 1; i < F::count; ++i)
        sum += typename F::Product{x.limbs[i]} * y.limbs[k + F::count - i];
      sum *= 2;
#pragma GCC unroll 18
      for (size_t i = 0; i <= k; ++i) sum += typename F::Product{x.limbs[i]} * y.limbs[k - i];
      return sum;
    });
  }
}

template <class Limb, unsigned size>
constexpr Field521<Limb> square(const Field521<Limb, size>& x) {
  using F = Field521<Limb>;
  if constexpr (size * size > F::productRoom) {
    return square(F(x));
  } else {
    // The sum of x[i] * x[j] over all i + j = k, both above or both below the middle.
    const auto half = [&x](size_t from, size_t k) __attribute__((always_inline)) {
      typename F::Product sum = 0;
#pragma GCC unroll 18
      for (size_t i = from; 2 * i < k; ++i) sum += typename F::Product{x.limbs[i]} * x.limbs[k - i];
      sum *= 2;
      if (k % 2 == 0) sum += typename F::Product{x.limbs[k / 2]} * x.limbs[k / 2];
      return sum;
    };
    return F::carried([&](size_t k) __attribute__((always_inline)) {
      return 2 * half(k + 1, k + F::count) + half(0, k);
    });
  }
}

// x, made ready to be a factor of several products.
template <class Limb, unsigned size>
constexpr auto factor(const Field521<Limb, size>& x) {
  constexpr unsigned kept = size * size <= Field521<Limb>::productRoom ? size : 1;
  return Field521<Limb, kept>(x);
}

template <class Limb>
Field521<Limb> inverse(const Field521<Limb>& x) {
  return Field521<Limb>::from(Inverse<prime521, 521, Limb>::of(x.words()));
}

}  // namespace qe
