/*
 * Puts the compile-time arithmetic of each curve behind the virtual interfaces EcField and
 * EcPoints, so that callers can choose a curve at run time. createCurve fills an EcCurve with
 * pointers to one constant set of these objects per curve, and to a generator whose table is built
 * on first use. The functions for sums and multiples at the end pass on to the curve's points.
 * Numbers come in and go out as 32-bit words: load makes elements or points of them, and store
 * writes reduced words back.
 */
#include "security/toolkit/engine/curve.h"

#include "security/toolkit/context.h"
#include "security/toolkit/engine/constants.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/engine/multiply.h"

namespace qe {
namespace {

// It is also the tableMode of the curves, so public keys get the same kind of table as the
// generator.
constexpr uint32_t quickTable = 2;

// Each operation loads its operands before it stores, which is why a result may be an operand.
template <class Element, const auto& prime, uint32_t primeBits>
class FieldOf final : public EcField {
  static constexpr size_t count = prime.size();

 public:
  constexpr FieldOf() : EcField(count, primeBits, prime.data()) {}

  void normalise(uint32_t* x) const override { store(load(x), x); }
  void reduceProduct(const uint32_t* product, uint32_t* r) const override {
    // 2^(32 * count) doesn't fit into count words, so it is made as 2^(32 * (count - 1)) * 2^32.
    // For the 160-bit prime it is 2^160, which leaves 2^31 + 1. The upper half times this plus the
    // lower half has the same remainder as the whole product.
    static constexpr Element high = [] {  // what a 1 above the lower half stands for
      Words<count> top{};
      top[count - 1] = 1;
      return Element::from(top) * Element::from({0, 1});
    }();
    store(load(product) + load(product + count) * high, r);
  }
  void add(const uint32_t* a, const uint32_t* b, uint32_t* r) const override {
    store(load(a) + load(b), r);
  }
  void sub(const uint32_t* a, const uint32_t* b, uint32_t* r) const override {
    store(load(a) - load(b), r);
  }
  void mul(const uint32_t* a, const uint32_t* b, uint32_t* r) const override {
    store(load(a) * load(b), r);
  }
  uint32_t invert(const uint32_t* x, uint32_t* r) const override {
    const Element element = load(x);
    // The loaded element is tested, so the modulus itself counts as zero too. r isn't written
    // then.
    if (element.isZero()) return divisionByZero;
    store(inverse(element), r);
    return success;
  }
  uint32_t sqrt(const uint32_t* x, uint32_t* r, const Progress* progress) const override {
    // Both primes are 3 mod 4, so x^((p + 1) / 4) is a root of x or of -x.
    uint32_t exponent[count + 1] = {};
    // The exponent becomes p + 1, and the loop leaves out its two lowest bits, which divides by 4.
    // The loop starts at bit number bits, hence the additional word: bit 160 lies beyond the five
    // words of the smaller prime. For the larger one p + 1 is 2^521, so only that first bit is set
    // and x is squared 519 times.
    qe_MpAdd(count + 1, exponent, count, modulus, exponent);
    qe_MpIncrement(count + 1, exponent);
    const Element element = load(x);
    Element root = Element::one();
    for (uint32_t bit = bits + 1; bit-- > 2;) {
      root = square(root);
      // The branch depends on the modulus alone, not on x.
      if (bitsAt(exponent, bit, 1)) root = root * element;
      // Reports twice for 160 bits, at 128 and 64, and eight times for 521.
      if (bit % 64 == 0) report(progress);
    }
    // r is written even if x has no root; it then holds a root of -x, and only the code tells the
    // difference.
    store(root, r);
    return (square(root) - element).isZero() ? success : noSquareRoot;
  }
  bool isZero(const uint32_t* x) const override { return load(x).isZero(); }
  bool equal(const uint32_t* a, const uint32_t* b) const override {
    return (load(a) - load(b)).isZero();
  }

 private:
  static Element load(const uint32_t* x) { return Element::from(wordsAt<count>(x)); }
  static void store(const Element& x, uint32_t* r) { std::ranges::copy(x.words(), r); }
};

template <class C>
class PointsOf final : public EcPoints {
  using F = typename C::Field;
  static constexpr size_t fieldWords = C::p.size(), scalarWords = C::n.size();
  using Scalar = Words<scalarWords>;

 public:
  void add(const EcPoint& p, const EcPoint& q, EcPoint& r) const override {
    // (0, 0) isn't on the curve, so an infinite q can't go into the mixed addition. An infinite p
    // can, as a sum whose z is zero.
    if (isInfinity(q)) {
      r = p;
    } else {
      JacobianPoint<F> sum;
      if (!isInfinity(p)) {
        const AffinePoint<F> first = load(p);
        sum = {first.x, first.y, F::one()};
      }
      store(qe_ECMixedAdd(sum, load(q)), r);
    }
    // r = p has copied the table of p, and an r that was an operand still has its own. Neither
    // belongs to the sum, and r must not claim to own it.
    r.table = nullptr;
    r.ownedLength = 0;
  }

  uint32_t mul(const uint32_t* k, const EcPoint& p, EcPoint& r, const Progress* progress,
               Context* ctx) const override {
    if (isInfinity(p)) return store({}, r);
    // Callers may pass any words: k = n becomes 0 here and gives infinity.
    Scalar scalar = reduced(k);
    // Declared after the scalar and so destroyed before it, while its memory is still there. The
    // same goes for wipeProduct.
    const Wiper wipeScalar(scalar, ctx);
    JacobianPoint<F> product =
        p.table ? secretProduct(scalar.data(), CombTable<C>(p.table), progress, ctx)
                : secretProduct<C>(scalar.data(), load(p), progress, ctx);
    const Wiper wipeProduct(product, ctx);
    // It is infinity for zero, and wrongly for a handful of other scalars.
    if (product.z.isZero())
      product = publicSum<C, 1>({{{scalar.data(), load(p), p.table}}}, progress);
    return store(product, r);
  }

  uint32_t twinMul(const uint32_t* k1, const EcPoint& p1, const uint32_t* k2, const EcPoint& p2,
                   EcPoint& r, const Progress* progress) const override {
    // The zero scalar keeps the coordinates (0, 0) of an infinite point out of the sum.
    const Scalar scalar1 = isInfinity(p1) ? Scalar{} : reduced(k1);
    const Scalar scalar2 = isInfinity(p2) ? Scalar{} : reduced(k2);
    return store(publicSum<C, 2>(
                     {{{scalar1.data(), load(p1), p1.table}, {scalar2.data(), load(p2), p2.table}}},
                     progress),
                 r);
  }

  uint32_t tableSize(uint32_t mode) const override { return CombTable<C>::size(mode); }
  void tableBuild(uint32_t mode, const EcPoint& p, uint32_t* table,
                  const Progress* progress) const override {
    CombTable<C>::build(mode, load(p), table, progress);
  }

 private:
  // (0, 0) is free to stand for infinity: b isn't zero on either curve, so x = 0 doesn't give y =
  // 0.
  static bool isInfinity(const EcPoint& p) {
    return qe_MpIsZero(fieldWords, p.x) && qe_MpIsZero(fieldWords, p.y);
  }
  static Scalar reduced(const uint32_t* k) {
    return C::Scalar::from(wordsAt<scalarWords>(k)).words();
  }
  static AffinePoint<F> load(const EcPoint& p) {
    return {F::from(wordsAt<fieldWords>(p.x)), F::from(wordsAt<fieldWords>(p.y))};
  }
  // Writes only the words of the field, 5 of 17 for secp160r1, and leaves table and ownedLength
  // alone, so r should come without a table.
  static uint32_t store(const JacobianPoint<F>& p, EcPoint& r) {
    AffinePoint<F> affine;  // remains zero at infinity, as the inverse of zero is zero
    toAffine<F>({&p, 1}, {&affine, 1});
    std::ranges::copy(affine.x.words(), r.x);
    std::ranges::copy(affine.y.words(), r.y);
    return p.z.isZero() ? pointAtInfinity : success;
  }
};

// The generator with its table, which the process computes when it first needs it.
template <class C>
const EcPoint& generator() {
  // A static local is initialised once, and other threads wait for it. The point refers to the
  // table beside it, so this object must not be copied.
  static const struct Generator {
    EcPoint point{};
    uint32_t table[CombTable<C>::size(quickTable) / 4];

    Generator() {
      std::ranges::copy(C::x, point.x);
      std::ranges::copy(C::y, point.y);
      PointsOf<C>().tableBuild(quickTable, point, table, nullptr);
      point.table = table;
    }
  } generator;
  return generator.point;
}

// The curve keeps progress as a pointer, so it has to outlive the curve. The fields and points are
// static, so curves may share them, and destroying one frees only the EcCurve.
template <class C>
uint32_t createCurve(const Progress* progress, EcCurve** out, Context* ctx) {
  static constexpr FieldOf<typename C::Field, C::p, C::fieldBits> prime;
  static constexpr FieldOf<typename C::Scalar, C::n, C::orderBits> order;
  static constexpr PointsOf<C> points;

  if (!out) return nullParamsHandle;
  *out = create<EcCurve>(ctx);
  if (!*out) return noMemory;
  **out = {.tag = EcCurve::kTag,
           .tableMode = quickTable,
           .oidLength = sizeof C::oid,
           .oid = C::oid,
           .seed = C::seed,
           .progress = progress,
           .prime = &prime,
           .order = &order,
           .generator = &generator<C>(),
           .cofactor = C::cofactor.data(),
           .a = C::a.data(),
           .b = C::b.data(),
           .points = &points};
  return success;
}

}  // namespace

// Computes (x^2 + a) * x + b. As x is needed again after the first step, the intermediate results
// go to t, and r may be x.
void EcCurve::ySquare(const uint32_t* x, uint32_t* r) const {
  uint32_t t[EcField::maxWords];
  prime->mul(x, x, t);
  prime->add(t, a, t);
  prime->mul(t, x, t);
  prime->add(t, b, r);
}

}  // namespace qe

using namespace qe;

uint32_t qe_ECCurveCreateSecp160r1(const Progress* progress, EcCurve** out, Context* ctx) {
  return createCurve<Secp160r1<>>(progress, out, ctx);
}
uint32_t qe_ECCurveCreateSecp521r1(const Progress* progress, EcCurve** out, Context* ctx) {
  return createCurve<Secp521r1<>>(progress, out, ctx);
}

uint32_t qe_ECCurveDestroy(EcCurve** handle, Context* ctx) {
  if (!handle) return nullParamsHandle;
  if (!*handle) return nullParams;
  if ((*handle)->tag != EcCurve::kTag) return wrongParams;
  // The generator and its table stay for other curves. As the handle is cleared next, a second
  // call returns nullParams and frees nothing.
  destroy(*handle, ctx);
  *handle = nullptr;
  return success;
}

void qe_ECPointAdd(const EcCurve* curve, const EcPoint* p, const EcPoint* q, EcPoint* r) {
  curve->points->add(*p, *q, *r);
}

uint32_t qe_ECScalarMul(const EcCurve* curve, const uint32_t* k, const EcPoint* p, EcPoint* r,
                        Context* ctx) {
  return curve->points->mul(k, *p, *r, curve->progress, ctx);
}

// Takes no context, as nothing is wiped here. The time depends on both scalars, so they must not
// be secret.
uint32_t qe_ECTwinScalarMul(const EcCurve* curve, const uint32_t* k1, const EcPoint* p1,
                            const uint32_t* k2, const EcPoint* p2, EcPoint* r) {
  return curve->points->twinMul(k1, *p1, k2, *p2, *r, curve->progress);
}
