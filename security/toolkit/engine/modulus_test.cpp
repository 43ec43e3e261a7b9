/*
 * Checks modular arithmetic against big numbers computed independently, then at the edges that
 * random numbers hardly reach: even moduli that are powers of two or multiples of them, operands
 * without an inverse, and moduli that are too short. The fixture owns one context at a time, which
 * `modulo` replaces, and draws its numbers from a fixed seed, so a failing round comes back in the
 * next run.
 */
#include "security/toolkit/engine/modulus.h"

#include <gmock/gmock.h>

#include "security/toolkit/context.h"
#include "testing/bignum.h"

using namespace testing;

namespace {

using testing::Words;

class Modulus : public Test {
 protected:
  Modulus() { qe_GlobalCtxCreateDefault(&ctx_); }
  ~Modulus() override {
    if (modulus_) qe_ZModDestroy(&modulus_, ctx_);
    qe_GlobalCtxDestroy(&ctx_);
  }

  // The pointer is good until the next call, which destroys the context behind it.
  const qe_ZMod* modulo(const Bignum& m, bool montgomery = false) {
    if (modulus_) qe_ZModDestroy(&modulus_, ctx_);
    const auto create = montgomery ? qe_ZModCreateMont : qe_ZModCreate;
    EXPECT_EQ(create(m.bits(), m.words((m.bits() + 31) / 32).data(), &modulus_, ctx_), 0);
    return modulus_;
  }

  qe::Context* ctx_ = nullptr;
  qe_ZMod* modulus_ = nullptr;
  std::mt19937 random_{1};
};

TEST_F(Modulus, AgreesWithLibcrypto) {
  for (int round = 0; round < 1000; ++round) {
    SCOPED_TRACE(round);
    const bool montgomery = round % 2;
    // Up to 16 words, but up to 68 in each fiftieth round, which is an even and so a classical
    // one.
    const uint32_t n = 5 + random_() % (round % 50 ? 12 : 64);
    Words words = randomWords(random_, n);
    words[0] |= montgomery;
    // Keeps the top word from being zero, so that m really has n words and, with n at least 5,
    // more than 128 bits.
    words[n - 1] |= 1;
    const Bignum m = words;
    const qe_ZMod* const z = modulo(m, montgomery);

    Words x = randomWords(random_, 1 + random_() % (3 * n));
    const Bignum reduced = Bignum(x) % m;
    ASSERT_EQ(qe_ZModReduce(z, x.size(), x.data(), ctx_), 0);
    EXPECT_EQ(x, reduced.words(x.size()));

    const Words a = randomWords(random_, n), b = randomWords(random_, n);
    Words r(n);
    ASSERT_EQ(qe_ZModMul(z, a.data(), b.data(), r.data(), ctx_), 0);
    EXPECT_EQ(r, (Bignum(a) * b % m).words(n));
    ASSERT_EQ(qe_ZModSqr(z, a.data(), r.data(), ctx_), 0);
    EXPECT_EQ(r, (Bignum(a) * a % m).words(n));

    // One word takes the path for public exponents, two to four the one for secret exponents.
    const Words e = randomWords(random_, 1 + random_() % 4);
    const Words base = randomWords(random_, 1 + random_() % (2 * n));
    ASSERT_EQ(qe_ZModExpo(z, base.size(), base.data(), e.size(), e.data(), r.data(), nullptr, ctx_),
              0);
    EXPECT_EQ(r, power(base, e, m).words(n));

    const bool invertible = commonDivisor(a, m) == 1;
    EXPECT_EQ(qe_ZModInverse(z, a.data(), r.data(), nullptr, ctx_), invertible ? 0 : 0xFB02);
    EXPECT_EQ(Bignum(r) * a % m, invertible);
    // The product alone would also accept an r that is too large by a multiple of m.
    EXPECT_LT(BN_cmp(Bignum(r).get(), m.get()), 0);
    ASSERT_EQ(qe_ZModInverse65537(z, r.data(), ctx_), 0);
    EXPECT_EQ(Bignum(r) * 65537 % m, 1);
  }
}

TEST_F(Modulus, InvertsModuloPowersOfTwoAndTheirMultiples) {
  const Bignum power128 = Bignum::powerOf2(128);
  const struct {
    // With 2^128 the power of two ends at a whole word, with 2^126 * 5 inside one. The inverses of
    // 3 are exact: 2^129 + 1 and 2^126 * 5 + 1 are multiples of 3.
    Bignum modulus;
    uint32_t a;
    Bignum inverse;  // 0: none
  } cases[] = {
      {power128, 3, (Bignum::powerOf2(129) + 1) / 3},
      {power128, 2, 0},
      {power128, 0, 0},
      {Bignum::powerOf2(126) * 5, 3, (Bignum::powerOf2(126) * 5 + 1) / 3},
      {Bignum::powerOf2(126) * 5, 5, 0},
  };
  for (const auto& c : cases) {
    // The nines show whether a failure really sets r to zero.
    Words a(5), r(5, 9);
    a[0] = c.a;
    const qe_ZMod* const z = modulo(c.modulus);
    EXPECT_EQ(qe_ZModInverse(z, a.data(), r.data(), nullptr, ctx_), c.inverse.bits() ? 0 : 0xFB02);
    r.resize((c.modulus.bits() + 31) / 32);
    EXPECT_EQ(Bignum(r), c.inverse);
  }
  Words r(5, 9);
  EXPECT_EQ(qe_ZModInverse65537(modulo(power128 * 65537), r.data(), ctx_), 0xFB02);
  EXPECT_EQ(Bignum(r), 0);
}

TEST_F(Modulus, MustHave128Bits) {
  const Words small = (Bignum::powerOf2(127) - 1).words(4), even = Bignum::powerOf2(127).words(4);
  // The caller says 128 bits, but the top one is zero, and the length that counts is 127.
  EXPECT_EQ(qe_ZModCreate(128, small.data(), &modulus_, ctx_), 0xE129);
  EXPECT_EQ(qe_ZModCreate(96, small.data(), &modulus_, ctx_), 0xE129);
  EXPECT_EQ(qe_ZModCreateMont(128, even.data(), &modulus_, ctx_), 0xFB02);
  EXPECT_EQ(modulus_, nullptr);
  EXPECT_EQ(qe_ZModDestroy(&modulus_, ctx_), 0xE101);
  EXPECT_EQ(qe_ZModDestroy(nullptr, ctx_), 0xE101);
}

}  // namespace
