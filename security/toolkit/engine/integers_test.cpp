/*
 * Checks the integer routines in two ways: random operands are compared with libcrypto's big
 * numbers, and small fixed cases pin down error codes, byte order and what is left in the outputs.
 * In the random rounds, one pair of operands passes through nearly all the routines, and later
 * checks reuse the same result buffer. The fixture supplies the context that division, divisors
 * and inverses take for their memory, and a generator with a fixed seed, so that a failing round
 * comes back on the next run.
 */
#include "security/toolkit/engine/integers.h"

#include <gmock/gmock.h>

#include "security/toolkit/context.h"
#include "testing/bignum.h"

using namespace testing;

namespace {

class Integers : public Test {
 protected:
  Integers() { qe_GlobalCtxCreateDefault(&ctx_); }
  ~Integers() override { qe_GlobalCtxDestroy(&ctx_); }

  Words random(size_t count) { return randomWords(random_, count); }
  uint32_t below(uint32_t limit) { return random_() % limit; }

  qe::Context* ctx_ = nullptr;
  std::mt19937 random_{1};
};

TEST_F(Integers, AgreeWithLibcrypto) {
  for (int round = 0; round < 3000; ++round) {
    SCOPED_TRACE(round);
    // Sum and difference need nb <= na.
    const uint32_t na = 1 + below(40), nb = 1 + below(na);
    const Words a = random(na), b = random(nb);
    const Bignum x = a, y = b, range = Bignum::powerOf2(32 * na);

    EXPECT_EQ(qe_MpCompare(na, a.data(), nb, b.data()), BN_cmp(x.get(), y.get()));
    EXPECT_EQ(qe_MpBitLength(na, a.data()), x.bits());

    Words r(na);
    // The sum is below twice the range, so the quotient is the carry itself.
    EXPECT_EQ(qe_MpAdd(na, a.data(), nb, b.data(), r.data()), (x + y) / range == 1);
    EXPECT_EQ(r, (x + y).words(na));
    EXPECT_EQ(qe_MpSub(na, a.data(), nb, b.data(), r.data()), BN_cmp(x.get(), y.get()) < 0);
    EXPECT_EQ(r, ((x - y) % range).words(na));
    r = a;
    qe_MpNegate(na, r.data());
    EXPECT_EQ(r, ((range - x) % range).words(na));
    // When a is all ones, a + 1 is cut to zero words here, and the answer must be no.
    EXPECT_EQ(qe_MpIsPredecessor(na, a.data(), (x + 1).words(na).data()), !(x + 1 == range));

    const uint32_t shift = 1 + below(31);
    r = a;
    qe_MpShiftLeft(na, shift, r.data());
    EXPECT_EQ(r, (x * Bignum::powerOf2(shift)).words(na));
    r = a;
    qe_MpShiftRight(na, shift, r.data());
    EXPECT_EQ(r, (x / Bignum::powerOf2(shift)).words(na));

    // Reaches from a product cut to one word to one with two zero words on top.
    const uint32_t w = random(1)[0], nr = 1 + below(na + nb + 2);
    Words product(nr);
    qe_MpMulLow(na, a.data(), nb, b.data(), nr, product.data());
    EXPECT_EQ(product, (x * y).words(nr));
    Words sum = random(na + 1);
    const Bignum expected = Bignum(sum) + x * w;
    EXPECT_EQ(qe_MpMulAddWord(na, a.data(), w, sum.data()),
              expected / Bignum::powerOf2(32 * (na + 1)) == 1);
    EXPECT_EQ(sum, expected.words(na + 1));

    const uint32_t divisor = 1 + below(0xFFFF);
    EXPECT_EQ(Bignum(qe_MpModWord(na, a.data(), divisor)), x % divisor);
    // Division by y comes next, which needs a y other than zero.
    if (!y.bits()) continue;

    const Bignum multiple = x * y;
    // One word more than x needs: the bit lengths of x * y and y can differ by 32 * na, and the
    // division asks for room for that bit as well.
    Words quotient(na + 1);
    EXPECT_EQ(qe_MpDivExact(na + nb, multiple.words(na + nb).data(), nb, b.data(), na + 1,
                            quotient.data(), nullptr, ctx_),
              x.bits() ? 0 : 0xE11E);
    EXPECT_EQ(quotient, x.words(na + 1));

    const Bignum common = commonDivisor(x, y);
    EXPECT_EQ(qe_MpGcd(na, a.data(), nb, b.data(), na, r.data(), nullptr, ctx_), 0);
    EXPECT_EQ(r, common.words(na));
    // Without an output the call only tells whether the numbers are coprime.
    EXPECT_EQ(qe_MpGcd(na, a.data(), nb, b.data(), 0, nullptr, nullptr, ctx_),
              common == 1 ? 0 : 0xE123);

    Words odd = a;
    // Inverses modulo a power of two need an odd number, and the later ones an odd modulus.
    odd[0] |= 1;
    const uint32_t bits = 1 + below(32 * na);
    const Bignum power = Bignum::powerOf2(bits);
    ASSERT_EQ(qe_MpInversePow2(odd.data(), bits, r.data(), ctx_), 0);
    // Only these words were written; those above still hold the common divisor.
    r.resize((bits + 31) / 32);
    EXPECT_LE(Bignum(r).bits(), bits);
    EXPECT_EQ(Bignum(r) * odd % power, 1 % power);

    // Filled with ones, so that the zero expected where there is no inverse must come from the
    // call.
    r.assign(na, 1);
    const Bignum modulus = odd;
    // Modulo 1 every remainder is 0, so the product below could not be 1.
    if (modulus == 1) continue;
    const bool invertible = commonDivisor(y, modulus) == 1;
    EXPECT_EQ(qe_MpInverseOdd(nb, b.data(), na, odd.data(), r.data(), nullptr, ctx_),
              invertible ? 0 : 0xFB02);
    // The product leaves 1 with an inverse and 0 without, as r is then zero.
    EXPECT_EQ(Bignum(r) * y % modulus, invertible);
    EXPECT_LT(BN_cmp(Bignum(r).get(), modulus.get()), 0);
  }
}

TEST_F(Integers, DivideWithTheCodesOfTheirFailures) {
  const struct {
    uint32_t a, b, code, quotient;
  } cases[] = {{91, 7, 0, 13}, {92, 7, 0xE11E, 13}, {3, 7, 0xE11E, 0}, {91, 0, 0xFB01, 0}};
  for (const auto& c : cases) {
    // A value no case expects, to show that q is written even on failure.
    uint32_t q = 99;
    EXPECT_EQ(qe_MpDivExact(1, &c.a, 1, &c.b, 1, &q, nullptr, ctx_), c.code);
    EXPECT_EQ(q, c.quotient);
  }
  // This is 2^32, whose quotient by 1 needs a second word; q must then keep its old value.
  const uint32_t a[] = {0, 1}, b = 1;
  uint32_t q = 99;
  EXPECT_EQ(qe_MpDivExact(2, a, 1, &b, 1, &q, nullptr, ctx_), 0xE123);
  EXPECT_EQ(q, 99);
}

TEST_F(Integers, AreReadFromBytesAndWritten) {
  const uint8_t bytes[] = {0, 0, 1, 2, 3, 4, 5};
  uint32_t a[2] = {9, 9};
  EXPECT_EQ(qe_MpFromBytes(7, bytes, 2, a), 0);
  EXPECT_THAT(a, ElementsAre(0x02030405, 1));
  // Of seven bytes three are surplus for one word, and the third is not zero. Only that one word
  // is cleared; a[1] keeps the 1 from before.
  EXPECT_EQ(qe_MpFromBytes(7, bytes, 1, a), 0xE12A);
  EXPECT_THAT(a, ElementsAre(0, 1));

  const struct {
    uint32_t value;
    bool pad;
    uint32_t size;
    std::vector<uint8_t> written;
  } cases[] = {{0, false, 4, {0}},        {0, true, 4, {0, 0, 0, 0}},
               {0x102, false, 4, {1, 2}}, {0x102, true, 4, {0, 0, 1, 2}},
               {0x102, true, 1, {2}},     {0x102, true, 6, {0, 0, 0, 0, 1, 2}}};
  for (const auto& c : cases) {
    std::vector<uint8_t> out(8, 0xEE);
    const uint32_t length = qe_MpToBytes(c.pad, 1, &c.value, c.size, out.data());
    // Nothing may be written past the returned length.
    EXPECT_THAT(std::vector(out.begin() + length, out.end()), Each(0xEE));
    out.resize(length);
    EXPECT_EQ(out, c.written);
  }
}

TEST_F(Integers, FillFromTheShiftRegister) {
  uint32_t r[3], state = 1;
  qe_MpTestFill(3, r, &state);
  EXPECT_THAT(r, ElementsAre(2, 4, 8));
  // The top bit drops out, so what remains is the feedback alone.
  state = 0x80000000;
  qe_MpTestFill(1, r, &state);
  EXPECT_EQ(r[0], 0xC5);
}

TEST_F(Integers, SieveOutMultiples) {
  // The base is odd, as the map requires, and larger than the primes, so none of them is marked as
  // its own multiple.
  constexpr uint32_t base = 100'001, bits = 100;
  uint32_t map[(bits + 31) / 32] = {};
  for (const uint32_t p : {3, 5, 7, 11, 13}) qe_MpSieveMark(bits, map, base % p, p);
  std::vector<uint32_t> left, expected;
  // The loop has no step of its own, since each call marks what it finds.
  for (uint32_t position = 0; qe_MpSieveNext(bits, map, &position);) left.push_back(position);
  // The same offsets, found by testing each odd number for a common factor with the five primes.
  for (uint32_t i = 0; i < 2 * bits; i += 2)
    if (std::gcd(base + i, 3 * 5 * 7 * 11 * 13) == 1) expected.push_back(i);
  EXPECT_EQ(left, expected);
}

}  // namespace
