#pragma once

#include "security/toolkit/engine/inverse.h"

namespace qe {

// A number modulo an odd m, kept as x * R mod m with R = 2^(all bits of the limbs) and multiplied
// as Montgomery has it. No operation branches on a value.
template <const auto& modulus, unsigned modulusBits, class Limb = NativeLimb>
class Residue {
  using Product = typename Wide<Limb>::Product;
  static constexpr unsigned width = widthOf<Limb>;
  static constexpr size_t count = (modulusBits + width - 1) / width;
  using Limbs = std::array<Limb, count>;

 public:
  using Value = std::remove_cvref_t<decltype(modulus)>;
  using Sum = Residue;  // what sums are kept in, for fields where that differs

  constexpr Residue() = default;

  // From any number of that many words, and to that below the modulus.
  static constexpr Residue from(const Value& words) {
    static_assert(std::tuple_size_v<Value> * 32 <= count * width);
    return product(recut<Limb, count, width, 32>(words), square2R);
  }
  constexpr Value words() const {
    return recut<uint32_t, std::tuple_size_v<Value>, 32, width>(product(limbs_, Limbs{1}).limbs_);
  }

  static constexpr Residue one() { return from({1}); }

  constexpr bool isZero() const {
    Limb any = 0;
    for (Limb limb : limbs_) any |= limb;
    return any == 0;
  }

  // Takes the other's value where the mask's bits are set.
  constexpr void select(Limb where, const Residue& other) {
    for (size_t i = 0; i < count; ++i) limbs_[i] ^= where & (limbs_[i] ^ other.limbs_[i]);
  }

  friend constexpr Residue operator+(const Residue& a, const Residue& b) {
    Limbs sum;
    Limb carry = 0;
    for (size_t i = 0; i < count; ++i) {
      const Product s = Product{a.limbs_[i]} + b.limbs_[i] + carry;
      sum[i] = static_cast<Limb>(s);
      carry = static_cast<Limb>(s >> width);
    }
    return below(sum, carry);
  }
  friend constexpr Residue operator-(const Residue& a, const Residue& b) {
    Residue r;
    Limb borrow = subtract(a.limbs_, b.limbs_, r.limbs_), carry = 0;
    for (size_t i = 0; i < count; ++i) {
      const Product s = Product{r.limbs_[i]} + (m[i] & -borrow) + carry;
      r.limbs_[i] = static_cast<Limb>(s);
      carry = static_cast<Limb>(s >> width);
    }
    return r;
  }
  friend constexpr Residue operator*(const Residue& a, const Residue& b) {
    return product(a.limbs_, b.limbs_);
  }
  friend constexpr Residue square(const Residue& a) { return a * a; }
  friend constexpr Residue factor(const Residue& a) { return a; }
  friend Residue inverse(const Residue& a) {
    return from(Inverse<modulus, modulusBits, Limb>::of(a.words()));
  }
  template <unsigned factor>
  friend constexpr Residue scaled(const Residue& a) {
    if constexpr (factor == 1)
      return a;
    else
      return factor % 2 ? scaled<factor - 1>(a) + a : scaled<factor / 2>(a + a);
  }

 private:
  Limbs limbs_{};

  static constexpr Limbs m = recut<Limb, count, width, 32>(modulus);
  static constexpr Limb minusInverseOfLowest = -inverseOf(m[0]);
  static constexpr Limbs square2R = [] {  // R^2 mod m
    Residue r;
    r.limbs_[0] = 1;
    for (size_t i = 0; i < 2 * count * width; ++i) r = r + r;
    return r.limbs_;
  }();

  static constexpr Limb subtract(const Limbs& a, const Limbs& b, Limbs& r) {
    Limb borrow = 0;
    for (size_t i = 0; i < count; ++i) {
      const Product s = Product{a[i]} - b[i] - borrow;
      r[i] = static_cast<Limb>(s);
      borrow = static_cast<Limb>(s >> width) & 1;
    }
    return borrow;
  }

  // The value with that carry, which is below 2m.
  static constexpr Residue below(const Limbs& value, Limb carry) {
    Residue r, reduced;
    const Limb borrow = subtract(value, m, reduced.limbs_);
    r.limbs_ = value;
    r.select(-(carry | (borrow ^ 1)), reduced);
    return r;
  }

  static constexpr Residue product(const Limbs& a, const Limbs& b) {
    std::array<Limb, count + 1> t{};
    for (Limb x : a) {
      const Limb q = (t[0] + x * b[0]) * minusInverseOfLowest;
      Limb carry = 0, fold = 0;  // of t + x * b, and of that + q * m, which ends in a zero limb
      for (size_t i = 0; i < count; ++i) {
        const Product s = Product{x} * b[i] + t[i] + carry;
        const Product u = Product{q} * m[i] + static_cast<Limb>(s) + fold;
        if (i > 0) t[i - 1] = static_cast<Limb>(u);
        carry = static_cast<Limb>(s >> width);
        fold = static_cast<Limb>(u >> width);
      }
      const Product s = Product{t[count]} + carry + fold;
      t[count - 1] = static_cast<Limb>(s);
      t[count] = static_cast<Limb>(s >> width);
    }
    Limbs low;
    std::copy_n(t.begin(), count, low.begin());
    return below(low, t[count]);
  }
};

}  // namespace qe
