#pragma once

#include "security/toolkit/engine/limbs.h"

namespace qe {

// Inverses modulo an odd number, by the division steps of Bernstein and Yang: always the same steps
// for the same modulus, whatever the number. 62 (or 30) steps at a time only look at the lowest
// limbs and give a matrix, which then changes the long numbers.
template <const auto& modulus, unsigned modulusBits, class Limb>
class Inverse {
 public:
  using Value = std::remove_cvref_t<decltype(modulus)>;

  // The inverse of a number below the modulus; zero for zero.
  static Value of(const Value& x) {
    Long f = m, g = recut<Signed, count, bits, 32>(x), d{}, e{1};
    Signed zeta = -1;
    for (unsigned i = 0; i < rounds; ++i) {
      const Matrix t = divide(zeta, f[0], g[0]);
      updateInverses(d, e, t);
      updateNumbers(f, g, t);
    }
    // Now f is 1 or -1, and d the inverse with f's sign, between -2m and m.
    const Signed negative = f[count - 1] >> (width - 1);
    add(d, d[count - 1] >> (width - 1));
    for (Signed& limb : d) limb = (limb ^ negative) - negative;
    carry(d);
    add(d, d[count - 1] >> (width - 1));
    return recut<uint32_t, std::tuple_size_v<Value>, 32, bits>(d);
  }

 private:
  using Signed = std::make_signed_t<Limb>;
  using Product = typename Wide<Limb>::SignedProduct;
  static constexpr unsigned width = widthOf<Limb>, bits = width - 2;
  static constexpr size_t count = (modulusBits + 2 + bits - 1) / bits;
  static constexpr unsigned rounds = ((45907 * modulusBits + 26313) / 19929 + bits) / bits;
  static constexpr Limb mask = (Limb{1} << bits) - 1;
  using Long = std::array<Signed, count>;
  struct Matrix {
    Signed u, v, q, r;
  };

  static constexpr Long m = recut<Signed, count, bits, 32>(modulus);
  static constexpr Limb inverseOfLowest = inverseOf(static_cast<Limb>(m[0]));

  static Matrix divide(Signed& zeta, Limb f, Limb g) {
    Limb u = 1, v = 0, q = 0, r = 1;
    for (unsigned i = 0; i < bits; ++i) {
      Limb swap = static_cast<Limb>(zeta >> (width - 1));
      const Limb odd = -(g & 1);
      g += ((f ^ swap) - swap) & odd;
      q += ((u ^ swap) - swap) & odd;
      r += ((v ^ swap) - swap) & odd;
      swap &= odd;
      zeta = (zeta ^ static_cast<Signed>(swap)) - 1;
      f += g & swap;
      u += q & swap;
      v += r & swap;
      g >>= 1;
      u <<= 1;
      v <<= 1;
    }
    return {static_cast<Signed>(u), static_cast<Signed>(v), static_cast<Signed>(q),
            static_cast<Signed>(r)};
  }

  // (f, g) = t * (f, g) / 2^bits
  static void updateNumbers(Long& f, Long& g, const Matrix& t) {
    Product cf = 0, cg = 0;
    for (size_t i = 0; i < count; ++i) {
      const Signed fi = f[i], gi = g[i];
      cf += Product{t.u} * fi + Product{t.v} * gi;
      cg += Product{t.q} * fi + Product{t.r} * gi;
      if (i > 0) {
        f[i - 1] = static_cast<Signed>(static_cast<Limb>(cf) & mask);
        g[i - 1] = static_cast<Signed>(static_cast<Limb>(cg) & mask);
      }
      cf >>= bits;
      cg >>= bits;
    }
    f[count - 1] = static_cast<Signed>(cf);
    g[count - 1] = static_cast<Signed>(cg);
  }

  // (d, e) = t * (d, e) / 2^bits modulo m, between -2m and m
  static void updateInverses(Long& d, Long& e, const Matrix& t) {
    const Signed dSign = d[count - 1] >> (width - 1), eSign = e[count - 1] >> (width - 1);
    // How many m make the sums divisible by 2^bits
    Signed md = (t.u & dSign) + (t.v & eSign), me = (t.q & dSign) + (t.r & eSign);
    Product cd = Product{t.u} * d[0] + Product{t.v} * e[0];
    Product ce = Product{t.q} * d[0] + Product{t.r} * e[0];
    md -= static_cast<Signed>((inverseOfLowest * static_cast<Limb>(cd) + md) & mask);
    me -= static_cast<Signed>((inverseOfLowest * static_cast<Limb>(ce) + me) & mask);
    cd = (cd + Product{m[0]} * md) >> bits;
    ce = (ce + Product{m[0]} * me) >> bits;
    for (size_t i = 1; i < count; ++i) {
      const Signed di = d[i], ei = e[i];
      cd += Product{t.u} * di + Product{t.v} * ei + Product{m[i]} * md;
      ce += Product{t.q} * di + Product{t.r} * ei + Product{m[i]} * me;
      d[i - 1] = static_cast<Signed>(static_cast<Limb>(cd) & mask);
      e[i - 1] = static_cast<Signed>(static_cast<Limb>(ce) & mask);
      cd >>= bits;
      ce >>= bits;
    }
    d[count - 1] = static_cast<Signed>(cd);
    e[count - 1] = static_cast<Signed>(ce);
  }

  static void add(Long& d, Signed whether) {
    for (size_t i = 0; i < count; ++i) d[i] += m[i] & whether;
    carry(d);
  }
  static void carry(Long& d) {
    for (size_t i = 1; i < count; ++i) {
      d[i] += d[i - 1] >> bits;
      d[i - 1] &= mask;
    }
  }
};

}  // namespace qe
