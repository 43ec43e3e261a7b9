/*
 * Checks the HMAC tables for SHA-256 and SHA-512 by running the same tests over both. Tags are
 * compared with a published value and with those of libcrypto for many key lengths, through the
 * plain calls and the V2 calls. The other tests cover generating and reading keys, and the exact
 * code for each bad argument, including which check wins when several arguments are bad.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

// One row of parameters. The entries are held by reference, so the table must outlive the tests,
// which the global ones do.
struct Family {
  const char* name;
  const qe::HmacEntries& entries;
  u32 hashId, tagLength, blockLength;
  const char* published;  // RFC 4231, case 6: the beginning
};

const Family families[] = {
    {"SHA256", qe::software::hmacSha256, 6, 32, 64, "60E431591EE0B67F0D8A26AACBF5B77F"},
    {"SHA512", qe::software::hmacSha512, 8, 64, 128, "80B24263C7C1A3EBB71493C1DD7BE8B4"}};

class Hmac : public TestWithParam<Family> {
 protected:
  // The expected tag, computed by libcrypto from the same key and message.
  Bytes tagOf(const Bytes& key, const Bytes& message) const {
    Bytes tag(tagLength_);
    HMAC(EVP_get_digestbyname(GetParam().name), key.data(), key.size(), message.data(),
         message.size(), tag.data(), nullptr);
    return tag;
  }

  const qe::HmacEntries& hmac_ = GetParam().entries;
  const u32 tagLength_ = GetParam().tagLength;
  WatchedContext ctx_;
};

TEST_P(Hmac, AgreesWithLibcrypto) {
  constexpr std::string_view text = "Test Using Larger Than Block-Size Key - Hash Key First";
  // 131 bytes exceed the block of both hashes (64 and 128), so the key is replaced by its digest
  // in either case.
  const Bytes longKey(131, 0xAA);
  Bytes tag(tagLength_);
  ASSERT_EQ(hmac_.msg(longKey.size(), longKey.data(), 0, text.size(),
                      reinterpret_cast<const uint8_t*>(text.data()), tagLength_, tag.data(), ctx_),
            0);
  // The published string covers just the first 16 bytes of the tag.
  EXPECT_EQ(Bytes(tag.begin(), tag.begin() + 16), bytesOf(GetParam().published));

  std::mt19937 random(2);
  for (u32 round = 0; round < 1000; ++round) {
    // Runs through the lengths from 0 to 129 for SHA-256 and to 257 for SHA-512, so empty keys,
    // keys of exactly one block and keys one byte longer all occur.
    const u32 keyLength = round % (2 * GetParam().blockLength + 2);
    const Bytes key = randomBytes(random, keyLength);
    const Bytes first = randomBytes(random, random() % 200), rest = randomBytes(random, 70);
    const Bytes both = first + rest;

    // The tag can be read on the way, as often as one likes, and a reset keeps the key.
    qe::MacCtx* mac = nullptr;
    ASSERT_EQ(hmac_.begin(keyLength, key.data(), 0, &mac, ctx_), 0);
    // This data must leave no trace: the reset that follows has to bring back the state right
    // after the key.
    ASSERT_EQ(hmac_.hash(mac, rest.size(), rest.data(), ctx_), 0);
    ASSERT_EQ(hmac_.ctxReset(mac, 0, 0, ctx_), 0);
    ASSERT_EQ(hmac_.hash(mac, first.size(), first.data(), ctx_), 0);
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(hmac_.tagGet(mac, tagLength_, tag.data(), ctx_), 0);
      ASSERT_EQ(tag, tagOf(key, first)) << keyLength;
    }
    ASSERT_EQ(hmac_.hash(mac, rest.size(), rest.data(), ctx_), 0);
    ASSERT_EQ(hmac_.end(&mac, tagLength_, tag.data(), ctx_), 0);
    ASSERT_EQ(tag, tagOf(key, both));

    qe::MacKey* object = nullptr;
    // keySet refuses a null pointer even for an empty key, and an empty vector may have one, so
    // any other valid pointer stands in for it.
    ASSERT_EQ(hmac_.keySet(keyLength, keyLength ? key.data() : tag.data(), &object, ctx_), 0);
    qe::MacCtxV2* macV2 = nullptr;
    // More than a tag on purpose. The call must lower it to the tag's length, because the buffer
    // has no room for 100 bytes.
    u32 length = 100;
    ASSERT_EQ(hmac_.beginV2(object, &macV2, ctx_), 0);
    ASSERT_EQ(hmac_.updateV2(macV2, both.size(), both.data(), ctx_), 0);
    ASSERT_EQ(hmac_.tagGetV2(macV2, &length, tag.data(), ctx_), 0);
    ASSERT_EQ(tag, tagOf(key, both));
    ASSERT_EQ(hmac_.ctxResetV2(macV2, ctx_), 0);
    ASSERT_EQ(hmac_.updateV2(macV2, first.size(), first.data(), ctx_), 0);
    // tagGetV2 has lowered the length, so it is raised again to test the same rule in endV2.
    length = 100;
    ASSERT_EQ(hmac_.endV2(&macV2, &length, tag.data(), ctx_), 0);
    ASSERT_EQ(length, tagLength_);
    ASSERT_EQ(tag, tagOf(key, first));
    // Relies on endV2 having set length to the tag's length, as msgV2 refuses a larger one.
    ASSERT_EQ(hmac_.msgV2(object, both.size(), both.data(), &length, tag.data(), ctx_), 0);
    ASSERT_EQ(tag, tagOf(key, both));
    ASSERT_EQ(hmac_.keyDestroy(&object, ctx_), 0);
  }
}

TEST_P(Hmac, KeepsKeys) {
  TestRng rng;
  qe::MacKey* key = nullptr;
  // With both pointers null the handle is reported, not the generator.
  EXPECT_EQ(hmac_.keyGen(nullptr, nullptr, ctx_), 0xE10D);
  EXPECT_EQ(hmac_.keyGen(nullptr, &key, ctx_), 0xE108);
  ASSERT_EQ(hmac_.keyGen(&rng, &key, ctx_), 0);
  Bytes bytes(tagLength_);
  // One byte too few, so the call must refuse, report the needed length and still give the hash
  // id.
  u32 id = 0, length = tagLength_ - 1;
  EXPECT_EQ(hmac_.keyGet(key, &id, &length, bytes.data(), ctx_), 0xE123);
  EXPECT_EQ(length, tagLength_);
  EXPECT_EQ(id, GetParam().hashId);
  length = 1000;
  EXPECT_EQ(hmac_.keyGet(key, nullptr, &length, bytes.data(), ctx_), 0);
  EXPECT_EQ(length, 1000);
  // Shows that the key reached the buffer, which was all zeros until then.
  EXPECT_NE(bytes, Bytes(tagLength_));
  EXPECT_EQ(hmac_.keyGet(key, nullptr, nullptr, bytes.data(), ctx_), 0xE10F);
  EXPECT_EQ(hmac_.keyDestroy(&key, ctx_), 0);
}

TEST_P(Hmac, ChecksItsArguments) {
  Bytes tag(100, 0xEE);
  const uint8_t* const data = tag.data();
  qe::MacCtx* mac = nullptr;
  qe::MacCtxV2* macV2 = nullptr;
  qe::MacKey* key = nullptr;
  // Carries the type of another HMAC, so both families must refuse it.
  qe::MacCtx foreign{{qe::typeHmacSha1}};
  qe::MacKey foreignKey{{0x4B07}};
  EXPECT_EQ(hmac_.begin(1, nullptr, 0, nullptr, ctx_), 0xE105);
  EXPECT_EQ(hmac_.begin(1, nullptr, 0, &mac, ctx_), 0xE11C);
  EXPECT_EQ(hmac_.hash(nullptr, 1, nullptr, ctx_), 0xE104);
  // Null data is reported before the wrong type; the next line has valid data and gets the type
  // error.
  EXPECT_EQ(hmac_.hash(&foreign, 1, nullptr, ctx_), 0xE11C);
  EXPECT_EQ(hmac_.hash(&foreign, 1, data, ctx_), 0xE106);
  // The tag's length is checked before the handle, so these two report the length although the
  // handle is null as well.
  EXPECT_EQ(hmac_.end(nullptr, tagLength_ / 2 - 1, tag.data(), ctx_), 0xE123);
  EXPECT_EQ(hmac_.end(nullptr, tagLength_ + 1, tag.data(), ctx_), 0xE123);
  EXPECT_EQ(hmac_.end(nullptr, tagLength_, tag.data(), ctx_), 0xE105);
  // The failed begin above left mac null, which counts as a missing object rather than a missing
  // handle.
  EXPECT_EQ(hmac_.end(&mac, tagLength_, tag.data(), ctx_), 0xE104);
  EXPECT_EQ(hmac_.keySet(0, nullptr, nullptr, ctx_), 0xE10D);
  EXPECT_EQ(hmac_.keySet(0, nullptr, &key, ctx_), 0xE11C);
  EXPECT_EQ(hmac_.keyGet(nullptr, nullptr, nullptr, nullptr, ctx_), 0xE10C);
  EXPECT_EQ(hmac_.keyGet(&foreignKey, nullptr, nullptr, nullptr, ctx_), 0xE10E);
  EXPECT_EQ(hmac_.keyDestroy(&key, ctx_), 0xE10C);
  EXPECT_EQ(hmac_.beginV2(nullptr, nullptr, ctx_), 0xE10C);
  EXPECT_EQ(hmac_.beginV2(&foreignKey, nullptr, ctx_), 0xE10E);

  // A tag that is too short leaves the context open.
  ASSERT_EQ(hmac_.keySet(1, data, &key, ctx_), 0);
  EXPECT_EQ(hmac_.beginV2(key, nullptr, ctx_), 0xE105);
  ASSERT_EQ(hmac_.beginV2(key, &macV2, ctx_), 0);
  u32 length = tagLength_ / 2 - 1;
  EXPECT_EQ(hmac_.endV2(&macV2, nullptr, tag.data(), ctx_), 0xE121);
  EXPECT_EQ(hmac_.endV2(&macV2, &length, tag.data(), ctx_), 0xE123);
  EXPECT_EQ(hmac_.endV2(&macV2, &length, nullptr, ctx_), 0);
  EXPECT_EQ(length, tagLength_);
  // With both pointers null the call reports an error and yet closes the context, as the null
  // handle on the next line shows.
  EXPECT_EQ(hmac_.endV2(&macV2, nullptr, nullptr, ctx_), 0xE120);
  EXPECT_EQ(macV2, nullptr);
  length = 100;
  EXPECT_EQ(hmac_.msgV2(key, 0, nullptr, &length, tag.data(), ctx_), 0xE123);
  // None of the refused calls may have written to the buffer.
  EXPECT_EQ(tag, Bytes(100, 0xEE));
  EXPECT_EQ(hmac_.keyDestroy(&key, ctx_), 0);
}

INSTANTIATE_TEST_SUITE_P(Families, Hmac, ValuesIn(families),
                         [](const auto& info) { return info.param.name; });

}  // namespace
