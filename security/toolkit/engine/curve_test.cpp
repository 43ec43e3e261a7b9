/*
 * Compares the toolkit's curve arithmetic with libcrypto on the same inputs, from field elements
 * up to multiples of points. Elements runs the compile-time fields with native and 32-bit limbs
 * against Bignum. Points uses a Curve, which holds one curve in both libraries: its sum lets
 * libcrypto compute the expected point, and its read turns that into an EcPoint. The random
 * generators have a fixed seed, so a failure repeats. The last tests cover progress reports and
 * threads that share the generators' tables.
 */
#include "security/toolkit/engine/curve.h"

#include <gmock/gmock.h>
#include <openssl/ec.h>
#include <openssl/obj_mac.h>

#include <thread>

#include "security/toolkit/engine/constants.h"
#include "security/toolkit/engine/multiply.h"
#include "testing/bignum.h"
#include "testing/toolkit.h"

using namespace testing;

namespace {

// The arithmetic for processors with and without products of 64 bits.
template <class Element, const auto& modulus>
struct Case {
  using E = Element;
  static constexpr auto& m = modulus;
};
using Wide = qe::NativeLimb;
using Narrow = uint32_t;
template <class Limb>
using P521 = Case<qe::Field521<Limb>, qe::prime521>;
// The modulus comes from the default instantiation for both limbs, as its words don't depend on
// the limb.
template <class Limb>
using N521 = Case<typename qe::Secp521r1<Limb>::Scalar, qe::Secp521r1<>::n>;
template <class Limb>
using P160 = Case<typename qe::Secp160r1<Limb>::Field, qe::Secp160r1<>::p>;
template <class Limb>
using N160 = Case<typename qe::Secp160r1<Limb>::Scalar, qe::Secp160r1<>::n>;

template <class C>
struct Elements : Test {};
using Cases = Types<P521<Wide>, P521<Narrow>, N521<Wide>, N521<Narrow>, P160<Wide>, P160<Narrow>,
                    N160<Wide>, N160<Narrow>>;
TYPED_TEST_SUITE(Elements, Cases);

TYPED_TEST(Elements, CountLikeLibcrypto) {
  using E = typename TypeParam::E;
  constexpr size_t count = TypeParam::m.size();
  const Bignum m(Words(TypeParam::m.begin(), TypeParam::m.end()));
  std::mt19937 random(1);
  const auto next = [&](int i) {  // any number of the words, or one close to the modulus
    // Every fourth number lies between m - 2 and m + 2, where one subtraction of the modulus more
    // or less decides the result.
    return i % 4 ? randomWords(random, count) : (m + Bignum(random() % 5) - Bignum(2)).words(count);
  };
  const auto words = [](const auto& x) {
    const auto result = x.words();
    return Words(result.begin(), result.end());
  };
  for (int i = 0; i < 2000; ++i) {
    // With i / 4, b changes its kind more slowly than a, so all pairings of random and close
    // numbers occur. Both are close when i is a multiple of 16, which is 125 times.
    const Words a = next(i), b = next(i / 4);
    const E x = E::from(qe::wordsAt<count>(a.data())), y = E::from(qe::wordsAt<count>(b.data()));
    // a may be above the modulus, so from has to accept unreduced words.
    ASSERT_EQ(words(x), (Bignum(a) % m).words(count));
    ASSERT_EQ(words(x + y), ((Bignum(a) + b) % m).words(count));
    ASSERT_EQ(words(x - y), ((Bignum(a) - b) % m).words(count));
    ASSERT_EQ(words(x * y), ((Bignum(a) * b) % m).words(count));
    ASSERT_EQ(words(square(x)), ((Bignum(a) * a) % m).words(count));
    // Sums that are carried only where a product needs it
    ASSERT_EQ(words((x - y - y) * scaled<3>(x)),
              ((Bignum(a) - b - b) * (Bignum(3) * a) % m).words(count));
    ASSERT_EQ((x - y).isZero(), Bignum(a) % m == Bignum(b) % m);
    // The inverse of zero has to be zero: PointsOf::store in curve.cpp relies on it to write (0,
    // 0) at infinity.
    ASSERT_EQ(words(inverse(x) * x), Words(words(x.isZero() ? x : E::one())));
  }
}

// A curve here and in libcrypto.
class Curve {
 public:
  // ctx is declared before the other members, so it exists when the body creates the curve and
  // still does when the destructor destroys it.
  explicit Curve(int nid) : group(EC_GROUP_new_by_curve_name(nid)) {
    (nid == NID_secp521r1 ? qe_ECCurveCreateSecp521r1 : qe_ECCurveCreateSecp160r1)(nullptr, &curve,
                                                                                   ctx);
  }
  ~Curve() {
    qe_ECCurveDestroy(&curve, ctx);
    EC_GROUP_free(group);
  }

  Bignum order() const {
    return Words(curve->order->modulus, curve->order->modulus + curve->order->words);
  }

  // k1 * G + k2 * p
  EC_POINT* sum(const Bignum& k1, const EC_POINT* p, const Bignum& k2) {
    // points_ owns the point, so the returned pointer is valid as long as the Curve, and callers
    // free nothing. Growth of the vector moves the owners, not the points.
    points_.emplace_back(EC_POINT_new(group), EC_POINT_free);
    EC_POINT_mul(group, points_.back().get(), k1.get(), p, p ? k2.get() : nullptr, nullptr);
    return points_.back().get();
  }
  qe::EcPoint read(const EC_POINT* from) const {
    qe::EcPoint point{};
    // Infinity has no affine coordinates to ask for. The zeros of point{} are the toolkit's form
    // of it.
    if (EC_POINT_is_at_infinity(group, from)) return point;
    Bignum x, y;
    EC_POINT_get_affine_coordinates(group, from, x.get(), y.get(), nullptr);
    std::ranges::copy(x.words(curve->prime->words), point.x);
    std::ranges::copy(y.words(curve->prime->words), point.y);
    return point;
  }

  WatchedContext ctx;
  EC_GROUP* group;
  qe::EcCurve* curve = nullptr;

 private:
  std::vector<std::unique_ptr<EC_POINT, decltype(&EC_POINT_free)>> points_;
};

// Tables are left out, so a point with a table matches the same one without.
MATCHER_P(IsPoint, expected, "") {
  return std::ranges::equal(arg.x, expected.x) && std::ranges::equal(arg.y, expected.y);
}

class Points : public TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, Points, Values(NID_secp160r1, NID_secp521r1));

// Scalars where sums meet the same point twice, or infinity, and others; some are above the order.
std::vector<Bignum> scalarsFor(const Bignum& n, size_t words) {
  std::vector<Bignum> scalars;
  for (int i = 0; i < 34; ++i) {
    // i = 0 gives 0 and n, which both lead to infinity, and i = 33 gives 33 and n - 33.
    scalars.push_back(i);
    scalars.push_back(n - Bignum(i));
  }
  // For 161 bits these are the six bits 5, 34, 63, 92, 121 and 150, for 521 bits there are 18.
  // Random numbers fill up the list to 200. They use all the words, 192 bits for the order of 161.
  for (int bit = 5; bit < n.bits(); bit += 29) scalars.push_back(Bignum::powerOf2(bit));
  std::mt19937 random(1);
  while (scalars.size() < 200) scalars.push_back(randomWords(random, words));
  return scalars;
}

TEST_P(Points, MultiplyLikeLibcrypto) {
  Curve c(GetParam());
  const qe::EcCurve& curve = *c.curve;
  const size_t words = curve.order->words;
  std::vector<uint32_t> table(curve.points->tableSize(2) / 4),
      smallTable(curve.points->tableSize(1) / 4);
  const EC_POINT* const p = c.sum(12345, nullptr, 0);
  const qe::EcPoint plain = c.read(p);
  // The same point in three forms, without a table, with the quick one and with the small one, so
  // that mul and twinMul are tested with each.
  qe::EcPoint expanded = plain, slightlyExpanded = plain;
  curve.points->tableBuild(2, plain, table.data(), nullptr);
  curve.points->tableBuild(1, plain, smallTable.data(), nullptr);
  expanded.table = table.data();
  slightlyExpanded.table = smallTable.data();

  const auto scalars = scalarsFor(c.order(), words);
  for (size_t i = 0; i < scalars.size(); ++i) {
    // 7 and 200 have no common factor, so k2 runs through all the scalars once, in another order
    // than k1.
    const Bignum &k1 = scalars[i], &k2 = scalars[i * 7 % scalars.size()];
    const Words w1 = k1.words(words), w2 = k2.words(words);
    qe::EcPoint r{};
    const auto expected = c.read(c.sum(k1, nullptr, 0));
    // Both 0 and n count as zero here. Infinity is reported by the code, and r is still written,
    // as (0, 0).
    const uint32_t code = (k1 % c.order()) == Bignum(0) ? 0xFF00 : 0;
    EXPECT_EQ(qe_ECScalarMul(&curve, w1.data(), curve.generator, &r, c.ctx), code);
    EXPECT_THAT(r, IsPoint(expected)) << i;
    const auto multiple = c.read(c.sum(0, p, k2)), sum = c.read(c.sum(k1, p, k2));
    for (const qe::EcPoint& point : {plain, expanded, slightlyExpanded}) {
      qe_ECScalarMul(&curve, w2.data(), &point, &r, c.ctx);
      EXPECT_THAT(r, IsPoint(multiple)) << i;
      qe_ECTwinScalarMul(&curve, w1.data(), curve.generator, w2.data(), &point, &r);
      EXPECT_THAT(r, IsPoint(sum)) << i;
    }
    // Both operands come from libcrypto, so this tests the addition independently of the
    // multiplications above.
    qe_ECPointAdd(&curve, &expected, &multiple, &r);
    EXPECT_THAT(r, IsPoint(sum)) << i;
  }
}

TEST_P(Points, AddLikeLibcrypto) {
  Curve c(GetParam());
  // The 36 pairs include infinity on one side or both, doubling as in 1 + 1, and opposite points
  // as in 2 + (n - 2), whose sum is infinity.
  const std::vector<Bignum> multiples{0, 1, 2, 3, c.order() - 1, c.order() - 2};
  for (const Bignum& a : multiples) {
    for (const Bignum& b : multiples) {
      const auto p = c.read(c.sum(a, nullptr, 0)), q = c.read(c.sum(b, nullptr, 0));
      qe::EcPoint r;
      qe_ECPointAdd(c.curve, &p, &q, &r);
      EXPECT_THAT(r, IsPoint(c.read(c.sum(a + b, nullptr, 0))));
    }
  }
}

TEST_P(Points, TablesHoldTheMultiplesOfTheirPlaces) {
  Curve c(GetParam());
  const bool big = GetParam() == NID_secp521r1;
  // The scalar's bits are taken in six rows: 6 * 87 = 522 covers the 521 bits of the order, and 6
  // * 27 = 162 the 161. Eight blocks cover a row: 8 * 11 = 88 and 8 * 4 = 32.
  const int row = big ? 87 : 27, place = big ? 11 : 4;
  // One word for the mode, then the points: 4 + 21 * 136 = 2860 bytes here and 4 + 504 * 136 =
  // 68548 in the quick table. With 40 bytes a point these are 844 and 20164.
  EXPECT_EQ(c.curve->points->tableSize(1), big ? 2860 : 844);
  EXPECT_EQ(c.curve->points->tableSize(2), big ? 68548 : 20164);
  EXPECT_EQ(c.curve->points->tableSize(3), 0);
  // Entry 63 * block + mask - 1 holds the sum of 2^(i * row + block * place) over the bits i of
  // the mask; a mask of 0 has no entry. So entry 2 has mask 3, which is 1 + 2^row, and 503 = 63 *
  // 7 + 63 - 1 has all six bits in block 7.
  const struct {
    int entry;
    Bignum k;
  } entries[] = {{0, 1},
                 {1, Bignum::powerOf2(row)},
                 {2, Bignum::powerOf2(row) + 1},
                 {63, Bignum::powerOf2(place)},
                 {503, [&] {
                    Bignum sum;
                    for (int i = 0; i < 6; ++i) sum = sum + Bignum::powerOf2(i * row + 7 * place);
                    return sum;
                  }()}};
  const uint32_t* const table = c.curve->generator->table;
  const size_t words = c.curve->prime->words;
  EXPECT_EQ(*table, 2);
  for (const auto& [entry, k] : entries) {
    const auto expected = c.read(c.sum(k, nullptr, 0));
    // Skips the mode's word. For secp521r1, entry 63 starts at word 1 + 34 * 63 = 2143.
    const uint32_t* const found = table + 1 + 2 * words * entry;
    EXPECT_TRUE(std::equal(found, found + words, expected.x)) << entry;
    EXPECT_TRUE(std::equal(found + words, found + 2 * words, expected.y)) << entry;
  }
}

// Runs the templates with the limbs of C and compares them with a curve that was created with
// native limbs.
template <class C>
void expectTheSameMultiples(const qe::EcCurve& curve, qe::Context* ctx) {
  using F = typename C::Field;
  const qe::AffinePoint<F> g{F::from(C::x), F::from(C::y)};
  std::vector<uint32_t> table(qe::CombTable<C>::size(2) / 4);
  qe::CombTable<C>::build(2, g, table.data(), nullptr);
  // The tables have to agree word for word, so their layout may not depend on the limb.
  EXPECT_TRUE(std::ranges::equal(table, std::span(curve.generator->table, table.size())));
  std::mt19937 random(1);
  for (int i = 0; i < 10; ++i) {
    Words k = randomWords(random, C::n.size());
    // The templates get the scalar directly, without the reduction that PointsOf::mul does first.
    curve.order->normalise(k.data());
    qe::EcPoint expected{};
    qe_ECScalarMul(&curve, k.data(), curve.generator, &expected, ctx);
    // From the point alone, from the table and as a public sum. The products are compared in
    // affine form, since one point has many Jacobian forms.
    for (const auto& product :
         {qe::secretProduct<C>(k.data(), g, nullptr, ctx),
          qe::secretProduct(k.data(), qe::CombTable<C>(table.data()), nullptr, ctx),
          qe::publicSum<C, 1>({{{k.data(), g, nullptr}}}, nullptr)}) {
      qe::AffinePoint<F> affine;
      qe::toAffine<F>({&product, 1}, {&affine, 1});
      EXPECT_TRUE(std::ranges::equal(affine.x.words(), std::span(expected.x, C::p.size())));
      EXPECT_TRUE(std::ranges::equal(affine.y.words(), std::span(expected.y, C::p.size())));
    }
  }
}

TEST_P(Points, AreTheSameWithNarrowLimbs) {
  Curve c(GetParam());
  if (GetParam() == NID_secp521r1)
    expectTheSameMultiples<qe::Secp521r1<Narrow>>(*c.curve, c.ctx);
  else
    expectTheSameMultiples<qe::Secp160r1<Narrow>>(*c.curve, c.ctx);
}

TEST_P(Points, FieldsKnowRootsAndRemainders) {
  Curve c(GetParam());
  std::mt19937 random(1);
  int roots = 0;
  for (int i = 0; i < 100; ++i) {
    const qe::EcField& field = i % 2 ? *c.curve->prime : *c.curve->order;
    const Bignum m(Words(field.modulus, field.modulus + field.words));
    const Words product = randomWords(random, 2 * field.words);
    Words x(field.words), r(field.words);
    field.reduceProduct(product.data(), x.data());
    EXPECT_EQ(x, (Bignum(product) % m).words(field.words));
    // Roots are only taken modulo the prime of coordinates, so 50 of the 100 rounds get further.
    if (&field == c.curve->order) continue;
    // Euler's criterion: a number other than zero is a square exactly when this power is 1.
    const bool isSquare = power(x, (m - 1) / 2, m) == Bignum(1);
    EXPECT_EQ(field.sqrt(x.data(), r.data(), nullptr), isSquare ? 0 : 0xFC01);
    // Either of the two roots will do, so the square is compared and not the root.
    if (isSquare) EXPECT_EQ((Bignum(r) * r % m).words(field.words), x);
    roots += isSquare;
  }
  // About half of the 50 should be squares. The wide bounds make sure that both outcomes occurred.
  EXPECT_THAT(roots, AllOf(Gt(10), Lt(40)));
  const Words zero(17);
  Words r(17);
  EXPECT_EQ(c.curve->order->invert(zero.data(), r.data()), 0xFB01);
  // The modulus is an unreduced zero and has to be refused like zero itself.
  EXPECT_EQ(c.curve->prime->invert(c.curve->prime->modulus, r.data()), 0xFB01);
}

TEST(Curves, ReportProgress) {
  WatchedContext ctx;
  int calls = 0;
  qe::Progress progress{
      {qe::typeProgress}, &calls, [](void* count) { ++*static_cast<int*>(count); }};
  qe::EcCurve* curve = nullptr;
  // Creation adds nothing to the count, as the generator's table is built without progress. So it
  // doesn't matter whether an earlier test has built it.
  ASSERT_EQ(qe_ECCurveCreateSecp521r1(&progress, &curve, ctx), 0);
  qe::EcPoint r{};
  // The cofactor serves as the scalar 1. The doublings are as many as the places between two
  // blocks of the quick table, 11 for secp521r1, even for so small a scalar.
  qe_ECScalarMul(curve, curve->cofactor, curve->generator, &r, ctx);
  EXPECT_EQ(calls, 11);  // one for each doubling
  // The curve has only a pointer to progress, so it sees the changed type and stops calling.
  progress.type = 0;
  qe_ECScalarMul(curve, curve->cofactor, curve->generator, &r, ctx);
  EXPECT_EQ(calls, 11);
  qe_ECCurveDestroy(&curve, ctx);
}

TEST(Curves, AreSharedByThreads) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // Each thread has its own context and curve but shares what the curves point to. If no earlier
    // test has needed the generators, four threads may ask for the same one at once.
    threads.emplace_back([i] {
      WatchedContext ctx;
      qe::EcCurve* curve = nullptr;
      ASSERT_EQ(
          (i % 2 ? qe_ECCurveCreateSecp521r1 : qe_ECCurveCreateSecp160r1)(nullptr, &curve, ctx), 0);
      qe::EcPoint r{};
      // The order times the generator is infinity, and once the generator is the generator again,
      // whichever thread has built its table.
      EXPECT_EQ(qe_ECScalarMul(curve, curve->order->modulus, curve->generator, &r, ctx), 0xFF00);
      EXPECT_EQ(qe_ECScalarMul(curve, curve->cofactor, curve->generator, &r, ctx), 0);
      EXPECT_THAT(r, IsPoint(*curve->generator));
      EXPECT_EQ(qe_ECCurveDestroy(&curve, ctx), 0);
      // The first call has set curve to null, which the second reports without touching memory.
      EXPECT_EQ(qe_ECCurveDestroy(&curve, ctx), 0xE101);
    });
  }
  for (auto& thread : threads) thread.join();
}

}  // namespace
