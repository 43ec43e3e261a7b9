#pragma once

#include <bit>

#include "security/toolkit/context.h"
#include "security/toolkit/engine/points.h"

// Multiples of points on one of the curves of constants.h. Scalars are below the order; points
// aren't infinity.
namespace qe {

inline uint32_t bitsAt(const uint32_t* k, uint32_t at, uint32_t count) {
  const uint64_t high = at % 32 + count > 32 ? k[at / 32 + 1] : 0;
  return static_cast<uint32_t>((high << 32 | k[at / 32]) >> at % 32) & ((1u << count) - 1);
}

// The multiples that make a point quick to multiply. A scalar is written in `teeth` rows of bits,
// and each row cut into `combs` parts. For every part and every choice of rows there is the sum of
// the multiples that the lowest bits of that part of those rows stand for, so that one doubling
// serves all rows and parts.
template <class C>
class CombTable {
  using F = typename C::Field;
  using Affine = AffinePoint<F>;
  static constexpr uint32_t pointWords = 2 * C::p.size();

 public:
  // Reads a table as it lies in memory: a word that tells the mode, then the reduced coordinates.
  explicit CombTable(const uint32_t* table) : CombTable(*table) { entries_ = table + 1; }

  static constexpr uint32_t size(uint32_t mode) {  // in bytes; 0 for unknown modes
    const CombTable shape(mode);
    return shape.teeth_ ? 4 * (1 + shape.combs_ * shape.choices() * pointWords) : 0;
  }
  static void build(uint32_t mode, const Affine& p, uint32_t* table, const Progress*);

  uint32_t combs() const { return combs_; }
  uint32_t places() const { return (row() + combs_ - 1) / combs_; }

  // Which rows have their bit set at a place of a part.
  uint32_t digit(const uint32_t* k, uint32_t comb, uint32_t place) const {
    const uint32_t column = comb * places() + place;
    uint32_t digit = 0;
    for (uint32_t i = 0; i < teeth_ && column < row(); ++i)
      digit |= bitsAt(k, i * row() + column, 1) << i;
    return digit;
  }

  Affine at(uint32_t comb, uint32_t digit) const { return point(entry(comb, digit)); }
  // The same for a secret digit, which may be 0: looks at all that it might be.
  Affine secretAt(uint32_t comb, uint32_t digit) const {
    constexpr uint32_t blocks = pointWords & ~3u;  // a count that compilers turn into vectors
    uint32_t found[pointWords] = {};
    for (uint32_t i = 1; i <= choices(); ++i) {
      const auto mask = static_cast<uint32_t>(maskOfEqual(i, digit));
      const uint32_t* words = entry(comb, i);
      for (uint32_t j = 0; j < blocks; ++j) found[j] |= words[j] & mask;
      for (uint32_t j = blocks; j < pointWords; ++j) found[j] |= words[j] & mask;
    }
    return point(found);
  }

 private:
  explicit constexpr CombTable(uint32_t mode)
      : teeth_(mode <= 2 ? 3 * mode : 0), combs_(mode == 1 ? 3 : 8) {}

  constexpr uint32_t choices() const { return (1u << teeth_) - 1; }
  uint32_t row() const { return (C::orderBits + teeth_ - 1) / teeth_; }
  const uint32_t* entry(uint32_t comb, uint32_t digit) const {
    return entries_ + (comb * choices() + digit - 1) * pointWords;
  }
  static Affine point(const uint32_t* words) {
    return {F::from(wordsAt<C::p.size()>(words)),
            F::from(wordsAt<C::p.size()>(words + C::p.size()))};
  }

  uint32_t teeth_, combs_;
  const uint32_t* entries_ = nullptr;
};

template <class C>
void CombTable<C>::build(uint32_t mode, const Affine& p, uint32_t* table,
                         const Progress* progress) {
  const CombTable shape(mode);
  std::array<JacobianPoint<F>, 6> lowest;  // what the lowest bit of each row stands for
  std::array<Affine, 6> affineLowest;
  std::array<JacobianPoint<F>, 63> sums;
  std::array<Affine, 63> entries;
  const auto doubled = [progress](JacobianPoint<F> point, uint32_t times) {
    for (; times > 0; --times) {
      point = qe_ECJacobianDouble(point);
      report(progress);
    }
    return point;
  };

  *table++ = mode;
  for (uint32_t comb = 0; comb < shape.combs_; ++comb) {
    for (uint32_t i = 0; i < shape.teeth_; ++i)
      lowest[i] = comb > 0 ? doubled(lowest[i], shape.places())
                  : i > 0  ? doubled(lowest[i - 1], shape.row())
                           : JacobianPoint<F>{p.x, p.y, F::one()};
    toAffine<F>(std::span(lowest).first(shape.teeth_), affineLowest);
    for (uint32_t digit = 1; digit <= shape.choices(); ++digit) {
      const int row = std::countr_zero(digit);
      const uint32_t rest = digit & (digit - 1);
      sums[digit - 1] = rest ? sumOfDistinct(sums[rest - 1], affineLowest[row]) : lowest[row];
    }
    toAffine<F>(std::span(sums).first(shape.choices()), entries);
    for (const Affine& entry : std::span(entries).first(shape.choices())) {
      for (const F& coordinate : {entry.x, entry.y})
        table = std::ranges::copy(coordinate.words(), table).out;
      report(progress);
    }
  }
}

// p, 2p, 3p up to 16p.
template <class F>
std::array<AffinePoint<F>, 16> firstMultiples(const AffinePoint<F>& p) {
  std::array<JacobianPoint<F>, 16> multiples{{{p.x, p.y, F::one()}}};
  for (size_t i = 1; i < multiples.size(); ++i)
    multiples[i] =
        i % 2 ? qe_ECJacobianDouble(multiples[i / 2]) : sumOfDistinct(multiples[i - 1], p);
  std::array<AffinePoint<F>, 16> r;
  toAffine<F>(multiples, r);
  return r;
}

// Signed digits of k: each is odd and below 16, and has at least four zeros after it.
template <size_t count>
void qe_ECNafRecode(const uint32_t* k, std::array<int8_t, count>& digits) {
  digits.fill(0);
  uint32_t carry = 0;
  for (size_t at = 0; at < count; ++at) {
    if (bitsAt(k, at, 1) == carry) continue;
    const uint32_t window = bitsAt(k, at, 5) + carry;
    carry = window >> 4;
    digits[at] = static_cast<int8_t>(window - (carry << 5));
    at += 4;
  }
}

// One term of a sum of products, k * p, in a time that depends on both.
template <class C>
class PublicProduct {
  using F = typename C::Field;

 public:
  PublicProduct(const uint32_t* k, const AffinePoint<F>& p, const uint32_t* table)
      : k_(k), table_(table) {
    if (table) return;
    qe_ECNafRecode(k, digits_);
    multiples_ = firstMultiples(p);
  }

  // The sum is doubled before each step; steps count down to 0.
  uint32_t steps() const { return table_ ? CombTable<C>(table_).places() : digits_.size(); }
  void add(uint32_t step, JacobianPoint<F>& sum) const {
    if (step >= steps()) return;
    if (!table_) {
      const int digit = digits_[step];
      if (digit > 0) sum = qe_ECMixedAdd(sum, multiples_[digit - 1]);
      if (digit < 0) sum = qe_ECMixedAdd(sum, -multiples_[-digit - 1]);
      return;
    }
    const CombTable<C> table(table_);
    for (uint32_t comb = 0; comb < table.combs(); ++comb)
      if (const uint32_t digit = table.digit(k_, comb, step))
        sum = qe_ECMixedAdd(sum, table.at(comb, digit));
  }

 private:
  const uint32_t* k_;
  const uint32_t* table_;
  std::array<int8_t, C::orderBits + 1> digits_;
  std::array<AffinePoint<F>, 16> multiples_;
};

template <class C, size_t count>
JacobianPoint<typename C::Field> publicSum(const std::array<PublicProduct<C>, count>& products,
                                           const Progress* progress) {
  JacobianPoint<typename C::Field> sum;
  uint32_t steps = 0;
  for (const auto& product : products) steps = std::max(steps, product.steps());
  while (steps-- > 0) {
    sum = qe_ECJacobianDouble(sum);
    for (const auto& product : products) product.add(steps, sum);
    report(progress);
  }
  return sum;
}

// A sum that takes the same steps whatever its terms are. When it comes to add a point to itself,
// it ends as infinity; that can happen for a handful of scalars only.
template <class F>
class SecretSum {
 public:
  void twice() { sum_ = qe_ECJacobianDouble(sum_); }
  // Adds the term, unless the mask tells that it's infinity.
  void add(const AffinePoint<F>& term, NativeLimb infinity) {
    JacobianPoint<F> next = sumOfDistinct(sum_, term);
    next.select(empty_, {term.x, term.y, F::one()});
    sum_.select(~infinity, next);
    empty_ &= infinity;
  }
  JacobianPoint<F> value() const {
    JacobianPoint<F> r = sum_;
    r.select(empty_, {});
    return r;
  }

 private:
  JacobianPoint<F> sum_{F::one(), F::one(), F::one()};  // any numbers, while it's empty
  NativeLimb empty_ = ~NativeLimb{0};
};

// k * p in the same steps for every k, looking at the same memory.
template <class C>
JacobianPoint<typename C::Field> secretProduct(const uint32_t* k,
                                               const AffinePoint<typename C::Field>& p,
                                               const Progress* progress, Context* ctx) {
  const auto multiples = firstMultiples(p);
  SecretSum<typename C::Field> sum;
  const Wiper wipe(sum, ctx);
  for (uint32_t i = C::orderBits / 5 + 1; i-- > 0;) {
    for (int bit = 0; bit < 5; ++bit) sum.twice();
    // Five bits and the one below make a digit from -16 to 16.
    const uint32_t window = i > 0 ? bitsAt(k, 5 * i - 1, 6) : bitsAt(k, 0, 5) << 1;
    const uint32_t negative = -(window >> 5);
    const uint32_t digit = (((window ^ negative) & 63) + 1) >> 1;
    AffinePoint<typename C::Field> term;
    for (uint32_t j = 1; j <= multiples.size(); ++j)
      term.select(maskOfEqual(j, digit), multiples[j - 1]);
    term.select(-static_cast<NativeLimb>(negative & 1), -term);
    sum.add(term, maskOfEqual(digit, 0));
    report(progress);
  }
  return sum.value();
}

// The same for a point with a table.
template <class C>
JacobianPoint<typename C::Field> secretProduct(const uint32_t* k, const CombTable<C>& table,
                                               const Progress* progress, Context* ctx) {
  SecretSum<typename C::Field> sum;
  const Wiper wipe(sum, ctx);
  for (uint32_t place = table.places(); place-- > 0;) {
    sum.twice();
    for (uint32_t comb = 0; comb < table.combs(); ++comb) {
      const uint32_t digit = table.digit(k, comb, place);
      sum.add(table.secretAt(comb, digit), maskOfEqual(digit, 0));
    }
    report(progress);
  }
  return sum.value();
}

}  // namespace qe
