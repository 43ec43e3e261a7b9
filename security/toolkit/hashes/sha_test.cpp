/*
 * Runs the five SHA providers against libcrypto and checks the codes they answer for bad
 * arguments, first through their entry records and then through the calls that find a provider by
 * number or by an object's type. The parameterised tests run once for each row of `families`, and
 * the fixture takes entries and digest length from that row. The two plain tests at the end work
 * on the dispatching calls alone: one registers a record of lambdas under several numbers, the
 * other registers nothing. Each test gets its own context, so registrations don't carry over.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

// One row of the table. `id` is the number that `qe_HashBeginById` takes, and `entries` refers to
// the provider's own record instead of a copy.
struct Family {
  const char* name;  // libcrypto's
  const qe::HashEntries& entries;
  u32 id, digestLength;
  const char* ofAbc;  // the digest's first bytes
};

// Each prefix has 16 hex digits, so it pins the first 8 bytes without libcrypto; the whole digest
// is compared later.
const Family families[] = {{"SHA1", qe::software::sha1, 4, 20, "A9993E364706816A"},
                           {"SHA224", qe::software::sha224, 5, 28, "23097D223405D822"},
                           {"SHA256", qe::software::sha256, 6, 32, "BA7816BF8F01CFEA"},
                           {"SHA384", qe::software::sha384, 7, 48, "CB00753F45A35E8B"},
                           {"SHA512", qe::software::sha512, 8, 64, "DDAF35A193617ABA"}};

class Sha : public TestWithParam<Family> {
 protected:
  const qe::HashEntries& hash_ = GetParam().entries;
  const u32 digestLength_ = GetParam().digestLength;
  WatchedContext ctx_;
};

// The expected digest, hashed in one piece. Its size comes from libcrypto, so comparing two
// `Bytes` checks the length as well.
Bytes digestOf(const char* name, const Bytes& message) {
  const EVP_MD* const md = EVP_get_digestbyname(name);
  Bytes digest(EVP_MD_get_size(md));
  EVP_Digest(message.data(), message.size(), digest.data(), nullptr, md, nullptr);
  return digest;
}

TEST_P(Sha, AgreesWithLibcrypto) {
  const Bytes abc{'a', 'b', 'c'};
  // One byte more than the digest needs; it must still be 0xEE afterwards, which shows that `msg`
  // didn't write past the end.
  Bytes digest(digestLength_ + 1, 0xEE);
  ASSERT_EQ(hash_.msg(digestLength_, 0, 3, abc.data(), digest.data(), ctx_), 0);
  const Bytes start = bytesOf(GetParam().ofAbc);
  EXPECT_TRUE(std::equal(start.begin(), start.end(), digest.begin()));
  EXPECT_EQ(digest.back(), 0xEE);
  digest.pop_back();

  // Pieces of any size, with a look at the digest, a copy and a reset on the way.
  std::mt19937 random(1);
  // One object serves all 1000 rounds, so each reset has to clear what the round before left in
  // it.
  qe::HashCtx *object, *copy;
  ASSERT_EQ(hash_.begin(digestLength_, 0, &object, ctx_), 0);
  for (u32 length = 0; length < 1000; ++length) {
    const Bytes message = randomBytes(random, length);
    ASSERT_EQ(hash_.ctxReset(object, ctx_), 0);
    for (u32 done = 0; done < length;) {
      // The draw can be 0, so empty pieces are hashed too. Draws reach 19 or 299 bytes, against
      // blocks of 64 or 128, so pieces end inside a block or span several. With 10 bytes left and
      // a draw of 250, `count` is 10.
      const u32 count = std::min<u32>(length - done, random() % (random() % 2 ? 300 : 20));
      ASSERT_EQ(hash_.hash(object, count, message.data() + done, ctx_), 0);
      done += count;
      if (random() % 8 == 0) {
        // Hashing goes on with the same object after this, so a look at the digest must leave the
        // running state as it was.
        ASSERT_EQ(hash_.digestGet(object, digest.data(), ctx_), 0);
        ASSERT_EQ(digest, digestOf(GetParam().name, {message.begin(), message.begin() + done}));
      }
    }
    // Only the copy is ended; the original stays alive for the reset of the next round.
    ASSERT_EQ(hash_.ctxDuplicate(object, &copy, ctx_), 0);
    ASSERT_EQ(hash_.end(&copy, digest.data(), ctx_), 0);
    ASSERT_EQ(digest, digestOf(GetParam().name, message)) << length;
  }
  ASSERT_EQ(hash_.end(&object, digest.data(), ctx_), 0);
}

// Several calls carry two wrong arguments at once, so the expected code also fixes which check
// comes first.
TEST_P(Sha, ChecksItsArguments) {
  uint8_t digest[64];
  qe::HashCtx* object = nullptr;
  qe::HashCtx* copy = nullptr;
  // A hash object by its C++ type, but its type word belongs to none of the families under test.
  qe::HashCtx foreign{{qe::typeMd5}};
  qe::HashCtx* foreignHandle = &foreign;
  EXPECT_EQ(hash_.begin(1, 0, nullptr, ctx_), 0xE105);
  EXPECT_EQ(hash_.begin(digestLength_ - 1, 0, &object, ctx_), 0xE901);
  // `begin` must answer the failure and leave the handle null. The same context serves a
  // successful `begin` further down.
  ctx_.failAt(1);
  EXPECT_EQ(hash_.begin(digestLength_, 0, &object, ctx_), 0xF001);
  EXPECT_EQ(object, nullptr);
  EXPECT_EQ(hash_.hash(nullptr, 0, nullptr, ctx_), 0xE104);
  // A length of 0 succeeds before data or type are looked at; with length 1, null data is reported
  // before the wrong type.
  EXPECT_EQ(hash_.hash(&foreign, 0, nullptr, ctx_), 0);
  EXPECT_EQ(hash_.hash(&foreign, 1, nullptr, ctx_), 0xE11C);
  EXPECT_EQ(hash_.hash(&foreign, 1, digest, ctx_), 0xE106);
  EXPECT_EQ(hash_.end(nullptr, nullptr, ctx_), 0xE105);
  EXPECT_EQ(hash_.end(&object, nullptr, ctx_), 0xE104);
  EXPECT_EQ(hash_.end(&foreignHandle, nullptr, ctx_), 0xE106);
  EXPECT_EQ(hash_.digestGet(nullptr, nullptr, ctx_), 0xE104);
  EXPECT_EQ(hash_.digestGet(&foreign, nullptr, ctx_), 0xE120);
  EXPECT_EQ(hash_.digestGet(&foreign, digest, ctx_), 0xE106);
  EXPECT_EQ(hash_.ctxReset(nullptr, ctx_), 0xE104);
  EXPECT_EQ(hash_.ctxReset(&foreign, ctx_), 0xE106);
  EXPECT_EQ(hash_.ctxDuplicate(nullptr, nullptr, ctx_), 0xE104);
  EXPECT_EQ(hash_.ctxDuplicate(&foreign, nullptr, ctx_), 0xE105);
  EXPECT_EQ(hash_.ctxDuplicate(&foreign, &copy, ctx_), 0xE106);
  EXPECT_EQ(hash_.msg(digestLength_, 0, 1, nullptr, digest, ctx_), 0xE11C);
  ASSERT_EQ(hash_.begin(digestLength_, 0, &object, ctx_), 0);
  // A null digest is an error, yet the object is released and the handle cleared.
  EXPECT_EQ(hash_.end(&object, nullptr, ctx_), 0xE120);
  EXPECT_EQ(object, nullptr);
}

TEST_P(Sha, GoesByItsNumber) {
  qe_RegisterKpSHA1(ctx_);
  qe_RegisterKpSHA256(ctx_);
  qe_RegisterKpSHA512(ctx_);
  const Bytes message{'a', 'b', 'c', 'd'};
  Bytes digest(digestLength_);
  qe::HashCtx* object = nullptr;
  ASSERT_EQ(qe_HashBeginById(GetParam().id, digestLength_, 0, &object, ctx_), 0);
  // These three bytes must not show in the digest, since the reset follows.
  EXPECT_EQ(qe_HashUpdate(object, 3, message.data(), ctx_), 0);
  EXPECT_EQ(qe_HashCtxReset(object, ctx_), 0);
  EXPECT_EQ(qe_HashUpdate(object, 4, message.data(), ctx_), 0);
  EXPECT_EQ(qe_HashDigestGet(object, digest.data(), ctx_), 0);
  EXPECT_EQ(digest, digestOf(GetParam().name, message));
  EXPECT_EQ(qe_HashEnd(&object, digest.data(), ctx_), 0);
  EXPECT_EQ(digest, digestOf(GetParam().name, message));
}

INSTANTIATE_TEST_SUITE_P(Families, Sha, ValuesIn(families),
                         [](const auto& info) { return info.param.name; });

TEST(HashNumbers, LeadToTheProvidersOfOthers) {
  static qe::HashCtx theirs;
  // Each lambda answers its own number, so the result tells which entry was reached. The null
  // entries stand for operations that this provider lacks.
  const qe::HashEntries entries{
      .begin = [](u32, u32, qe::HashCtx** out, qe::Context*) { return *out = &theirs, u32{1}; },
      .hash = [](qe::HashCtx*, u32, const uint8_t*, qe::Context*) { return u32{2}; },
      .end = [](qe::HashCtx**, uint8_t*, qe::Context*) { return u32{3}; },
      .digestGet = [](const qe::HashCtx*, uint8_t*, qe::Context*) { return u32{4}; },
      .ctxReset = nullptr,
      .ctxDuplicate = nullptr,
      .msg = nullptr};
  // `missing` is expected both before registration and for a null entry. In the calls below it is
  // 0x303F plus the id: 0x3046 for id 7.
  const auto expect = [&](u32 id, u32 type, u32 missing, auto registration, auto begin, auto hash,
                          auto end, auto digestGet, auto ctxReset) {
    WatchedContext ctx;
    // `qe_HashUpdate` gets no id, so the object's type word has to lead it to the provider.
    theirs.type = type;
    qe::HashCtx* object = nullptr;
    EXPECT_EQ(begin(0, 0, &object, ctx), missing) << id;
    ASSERT_EQ(registration(entries, ctx), 0);
    EXPECT_EQ(begin(0, 0, &object, ctx), 1) << id;
    EXPECT_EQ(hash(object, 0, nullptr, ctx), 2);
    EXPECT_EQ(end(&object, nullptr, ctx), 3);
    EXPECT_EQ(digestGet(object, nullptr, ctx), 4);
    EXPECT_EQ(ctxReset(object, ctx), missing);
    EXPECT_EQ(qe_HashBeginById(id, 0, 0, &object, ctx), 1) << id;
    EXPECT_EQ(qe_HashUpdate(object, 0, nullptr, ctx), 2);
    EXPECT_EQ(qe_HashCtxReset(object, ctx), missing);
  };
  using qe::Context, qe::TableSet;
  expect(1, 0x4201, 0x3040, TableSet<&Context::hashId1>(), qe_HashId1Begin, qe_HashId1Hash,
         qe_HashId1End, qe_HashId1DigestGet, qe_HashId1CtxReset);
  expect(2, 0x4601, 0x3041, TableSet<&Context::hashId2>(), qe_HashId2Begin, qe_HashId2Hash,
         qe_HashId2End, qe_HashId2DigestGet, qe_HashId2CtxReset);
  expect(5, 0x4701, 0x3044, TableSet<&Context::sha224>(), qe_SHA224Begin, qe_SHA224Hash,
         qe_SHA224End, qe_SHA224DigestGet, qe_SHA224CtxReset);
  expect(7, 0x4401, 0x3046, TableSet<&Context::sha384>(), qe_SHA384Begin, qe_SHA384Hash,
         qe_SHA384End, qe_SHA384DigestGet, qe_SHA384CtxReset);
  expect(9, 0x4801, 0x3048, TableSet<&Context::hashId9>(), qe_HashId9Begin, qe_HashId9Hash,
         qe_HashId9End, qe_HashId9DigestGet, qe_HashId9CtxReset);
}

TEST(HashNumbers, AreRefused) {
  WatchedContext ctx;
  qe::HashCtx* object = nullptr;
  qe::HashCtx unknown{{0x4900}};
  // Ids 0 and 10 lie outside the range and get a code of their own; the others are known numbers
  // without a provider.
  const std::pair<u32, u32> codes[] = {{0, 0xE30B}, {1, 0x3040}, {2, 0x3041}, {3, 0x3042},
                                       {4, 0x3043}, {6, 0x3045}, {9, 0x3048}, {10, 0xE30B}};
  for (const auto& [id, code] : codes) {
    EXPECT_EQ(qe_HashBeginById(id, 20, 0, &object, ctx), code) << id;
  }
  EXPECT_EQ(qe_HashBeginById(4, 20, 0, &object, nullptr), 0xEF01);
  EXPECT_EQ(qe_HashUpdate(nullptr, 0, nullptr, ctx), 0xE104);
  // Unlike the providers' own `hash`, this refuses an unknown type even for length 0, because it
  // needs the type to find an entry.
  EXPECT_EQ(qe_HashUpdate(&unknown, 0, nullptr, ctx), 0xE106);
  EXPECT_EQ(qe_HashEnd(nullptr, nullptr, ctx), 0xE105);
  EXPECT_EQ(qe_HashEnd(&object, nullptr, ctx), 0xE104);
}

}  // namespace
