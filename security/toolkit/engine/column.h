#pragma once

#include "security/toolkit/engine/limbs.h"

namespace qe {

// Numbers whose length is known only at run time are cut into these limbs.
#ifdef QE_NARROW_LIMBS
using Limb = uint32_t;
#else
using Limb = NativeLimb;
#endif
using LimbProduct = Wide<Limb>::Product;
constexpr uint32_t limbBits = widthOf<Limb>;

// r[0..n] += a * w; returns the carry out of r[n].
template <class Unsigned>
Unsigned addProduct(uint32_t n, const Unsigned* a, Unsigned w, Unsigned* r) {
  using Product = typename Wide<Unsigned>::Product;
  Product sum = 0;
  for (uint32_t i = 0; i < n; ++i) {
    sum += Product{a[i]} * w + r[i];
    r[i] = static_cast<Unsigned>(sum);
    sum >>= widthOf<Unsigned>;
  }
  sum += r[n];
  r[n] = static_cast<Unsigned>(sum);
  return static_cast<Unsigned>(sum >> widthOf<Unsigned>);
}

// Long multiplication by columns: sums up the products that belong to one column, and carries what
// is above its limb into the next.
class Column {
 public:
  void add(Limb a, Limb b) {
    const LimbProduct product = static_cast<LimbProduct>(a) * b;
    low_ += static_cast<Limb>(product);
    high_ += product >> limbBits;
  }
  // a[0] * b[0] + a[1] * b[-1] + a[2] * b[-2] …
  void add(uint32_t count, const Limb* a, const Limb* b) {
#pragma GCC unroll 4
    for (uint32_t i = 0; i < count; ++i) add(a[i], *(b - i));
  }

  Limb low() const { return static_cast<Limb>(low_); }

  // Returns this column's limb and goes on to the next column.
  Limb next() {
    const Limb limb = low();
    low_ = (low_ >> limbBits) + high_;
    high_ = 0;
    return limb;
  }

 private:
  LimbProduct low_ = 0, high_ = 0;  // sums of the products' lower and upper limbs
};

}  // namespace qe
