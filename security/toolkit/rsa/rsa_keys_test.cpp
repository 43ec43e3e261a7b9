/*
 * These tests drive the making, completing, moving and refusing of RSA keys through the function
 * table that rsa() gives, with the fixture's start(), generate(), set() and get() around it.
 * Parameters come first, then a key made by generate() or set() under them, and get() reads its
 * numbers back so that they can be compared with arithmetic, with libcrypto or with a key seen
 * earlier. The handles params_, private_ and public_ are shared fixture state, so a test calls
 * start() again when it wants a fresh key.
 */
#include "testing/rsa.h"

using namespace testing;

namespace {

using RsaKeys = Rsa;

TEST_F(RsaKeys, GeneratesKeysForAnExponent) {
  // No exponent stands for 65537, {0, 17} has a leading zero, and the nine bytes are 2^64 + 1,
  // more than a 64-bit word holds.
  for (const Bytes& exponent : std::vector<Bytes>{{}, {3}, {0, 17}, {1, 0, 0, 0, 0, 0, 0, 0, 1}}) {
    generate(513, exponent);
    const Numbers key = get();
    const Bignum one = 1, p1 = numberOf(key[p]) - 1, q1 = numberOf(key[q]) - 1;
    const Bignum exponentNumber = exponent.empty() ? Bignum(65537) : numberOf(exponent);
    EXPECT_EQ(numberOf(key[e]), exponentNumber);
    EXPECT_EQ(numberOf(key[n]).bits(), 513);
    EXPECT_GT(BN_cmp(p1.get(), q1.get()), 0);
    // The product is (p-1)(q-1) itself, so a d reduced by their least common multiple would
    // generally fail here.
    EXPECT_EQ(numberOf(key[d]) * exponentNumber % (p1 * q1), one);
    EXPECT_TRUE(OpensslKey(key).isSound());
  }
  // No prime goes with an even exponent.
  const u8 even = 2;
  start(512);
  EXPECT_EQ(rsa().keyGen(params_, 1, &even, &private_, &public_, ctx_), 0xFE01);
  EXPECT_EQ(private_, nullptr);
  EXPECT_EQ(public_, nullptr);
}

TEST_F(RsaKeys, CompletesKeysFromWhatIsGiven) {
  generate(1024);
  const Numbers whole = get();
  const struct {
    std::vector<Number> given;
    u32 code;
  } cases[] = {
      {{n, d}, 0},           {{e, n, d}, 0}, {{n, p, q, d}, 0},       {{n, p, q, dp, dq}, 0},
      {{n, p, q, dp, d}, 0}, {{n}, 0xE11E},  {{p, q, n, dp}, 0xE11E}, {{d, p, n}, 0},
      {{d}, 0xE11E},         {{}, 0xE11E},
  };
  for (const auto& c : cases) {
    start(1024);
    Numbers part;
    for (const Number number : c.given) part[number] = whole[number];
    ASSERT_EQ(set(part), c.code) << PrintToString(c.given);
    if (c.code) continue;
    Numbers key = get();
    if (part[d].empty()) key[d] = whole[d];  // isn't needed, so stays away
    EXPECT_EQ(key, whole) << PrintToString(c.given);
  }
  // The private key alone does without the modulus too.
  start(1024);
  Numbers part = whole;
  part[n].clear();
  ASSERT_EQ(set(part, true, false), 0);
  EXPECT_EQ(get(), whole);
  start(1023);
  EXPECT_EQ(set(part, true, false), 0xE704);
  EXPECT_EQ(set(whole, false), 0xE704);

  // The smaller prime may come first.
  start(1024);
  part = whole;
  std::swap(part[p], part[q]);
  std::swap(part[dp], part[dq]);
  // qinv belongs to one order of the primes, so it can't be carried over and has to be computed
  // anew.
  part[qinv].clear();
  ASSERT_EQ(set(part), 0);
  const Bytes message = random(40);
  EXPECT_EQ(decrypt(encrypt(message)), message);

  // A wrong exponent doesn't lead to the primes.
  start(1024);
  part = {};
  part[n] = whole[n];
  part[d] = whole[d];
  part[d].back() ^= 2;
  EXPECT_EQ(set(part), 0xFC01);
  // Here e * d - 1 is 0, which says nothing about the factors of n.
  part[d] = {1};
  part[e] = {1};
  EXPECT_EQ(set(part), 0xFC01);
}

TEST_F(RsaKeys, MovesKeysToOtherContexts) {
  generate(1024);
  const Numbers key = get();
  u32 length;
  ASSERT_EQ(rsa().keyPairExportData(params_, private_, public_, &length, nullptr, ctx_), 0);
  Bytes data(length);
  // One byte too little is refused, and the call has to put the needed length back, as the next
  // one relies on it.
  --length;
  EXPECT_EQ(rsa().keyPairExportData(params_, private_, public_, &length, data.data(), ctx_),
            0xE123);
  ASSERT_EQ(rsa().keyPairExportData(params_, private_, public_, &length, data.data(), ctx_), 0);
  // The exponent takes 3 bytes, n and d 128 each, the five numbers of a prime's size 64 each: 601
  // in all.
  EXPECT_EQ(length, 22 + 3 + 2 * 128 + 5 * 64);
  EXPECT_THAT(Bytes(data.begin(), data.begin() + 11), ElementsAre(1, 1, 0, 0, 4, 0, 0, 3, 1, 0, 1));

  const WatchedContext other;
  qe_RegisterKpRSABlinding(other);
  qe::RsaParams* params = nullptr;
  qe::RsaPrivateKey* privateKey = nullptr;
  qe::RsaPublicKey* publicKey = nullptr;
  ASSERT_EQ(rsa().keyPairCopy(ctx_, params_, private_, public_, other, &rng_, nullptr, &params,
                              &privateKey, &publicKey),
            0);
  Bytes copy(length);
  EXPECT_EQ(rsa().keyPairExportData(params, privateKey, publicKey, &length, copy.data(), other), 0);
  EXPECT_EQ(copy, data);
  rsa().keyDestroy(params, &privateKey, &publicKey, other);
  rsa().paramsDestroy(&params, other);

  clear();
  const auto import = [&](const Bytes& bytes) {
    return rsa().keyPairImportData(bytes.size(), bytes.data(), &rng_, nullptr, &params_, &private_,
                                   &public_, ctx_);
  };
  // The cuts are multiples of 5, so 0 and 5 end within the first six bytes and 600 lacks just the
  // last one.
  for (u32 cut = 0; cut < length; cut += 5) {
    EXPECT_EQ(import({data.begin(), data.begin() + cut}), cut < 6 ? 0xE11B : 0xE11E);
    EXPECT_EQ(params_, nullptr);
  }
  ASSERT_EQ(import(data), 0);
  EXPECT_EQ(get(), key);
  data[1] = 2;
  EXPECT_EQ(import(data), 0x3011);
}

TEST_F(RsaKeys, ChecksWhatMakesAKey) {
  EXPECT_EQ(rsa().paramsCreate(511, &rng_, nullptr, &params_, ctx_), 0xE11E);
  EXPECT_EQ(rsa().paramsCreate(1024, &rng_, nullptr, nullptr, ctx_), 0xE102);
  EXPECT_EQ(rsa().paramsDestroy(&params_, ctx_), 0xE101);
  ASSERT_EQ(rsa().paramsCreate(1024, nullptr, nullptr, &params_, ctx_), 0);
  // Parameters may be made without a generator; it is keyGen that misses it.
  EXPECT_EQ(rsa().keyGen(params_, 0, nullptr, &private_, &public_, ctx_), 0xE108);
  start(1024);
  const Bytes number(129, 1);
  const u8* const bytes = number.data();
  EXPECT_EQ(rsa().keyGen(params_, 129, bytes, &private_, &public_, ctx_), 0xE706);
  EXPECT_EQ(rsa().keyGen(params_, 0, nullptr, &private_, nullptr, ctx_), 0xE11F);
  EXPECT_EQ(rsa().keyDestroy(params_, &private_, nullptr, ctx_), 0xE111);
  EXPECT_EQ(rsa().keyDestroy(params_, nullptr, &public_, ctx_), 0xE115);

  u32 bits = 0;
  EXPECT_EQ(rsa().nSizeGet(64, bytes, 65, bytes, &bits, ctx_), 0);
  // 64 and 65 bytes of 0x01 have 505 and 513 bits, their product 1017 rather than 8 * 129 = 1032.
  EXPECT_EQ(bits, (numberOf(Bytes(64, 1)) * numberOf(Bytes(65, 1))).bits());
  // With length 0 the length is reported, not the null pointer.
  EXPECT_EQ(rsa().nSizeGet(0, nullptr, 1, bytes, &bits, ctx_), 0xE11D);
  EXPECT_EQ(rsa().nSizeGet(1, nullptr, 1, bytes, &bits, ctx_), 0xE11C);
  const u8 zero = 0;
  EXPECT_EQ(rsa().nSizeGet(1, &zero, 1, bytes, &bits, ctx_), 0xE11E);
}

}  // namespace
