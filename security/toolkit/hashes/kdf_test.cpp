/*
 * Tests key derivation through the public qe_KDFDerive call, which picks the method and hash by a
 * selector. Published keys come first, then random inputs whose results must equal those of
 * libcrypto, and last the codes for bad arguments, unknown selectors and a context in which
 * nothing is registered. The fixture registers the derivation functions and the hashes, and its
 * helper also watches for writes past the end of the output.
 */
#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

class Kdf : public Test {
 protected:
  // The hashes are registered next to the derivation table; the last test shows that a context
  // without these calls answers with error codes.
  Kdf() {
    qe_RegisterKpKdfDerive(ctx_);
    qe_RegisterKpSHA1(ctx_);
    qe_RegisterKpSHA256(ctx_);
    qe_RegisterKpSHA512(ctx_);
  }

  Bytes derive(u32 selector, const Bytes& secret, const Bytes& info, u32 length) {
    // One spare byte is filled with 0xEE and checked after the call, so a write just past the
    // requested length is noticed. It is removed before the result is compared.
    Bytes output(length + 1, 0xEE);
    EXPECT_EQ(qe_KDFDerive(selector, secret.size(), secret.data(), info.size(), info.data(), length,
                           output.data(), ctx_),
              0);
    EXPECT_EQ(output.back(), 0xEE);
    output.pop_back();
    return output;
  }

  WatchedContext ctx_;
};

// The length of each expected key is the length asked for. The first case wants 32 bytes from
// SHA-1 and so needs two digests, 20 bytes and then 12, while the first concatenation case wants
// 14, less than a single digest.
TEST_F(Kdf, GivesPublishedKeys) {
  const struct {
    u32 selector;
    const char *secret, *info, *key;
  } cases[] = {
      // ANSI X9.63, over SHA-1, 224, 256, 384 and 512
      {2, "FD17198B89AB39C4AB5D7CCA363B82F9FD7E23C3984DC8A2", "856A53F3E36A26BBC5792879F307CCE2",
       "6E5FAD865CB4A51C95209B16DF0CC490BC2C9064405C5BCCD4EE4832A531FBE7"},
      {3, "DA67A73072D521A8272C69023573012DDF9B46BFF65B3900", "727997AED53E78F74B1D66743A4EA4D2",
       "DFC3126C5EEBF9A58D89730E8D8FF7CC772592F28C10B349B437D9D068698A22"},
      {4, "22518B10E70F2A3F243810AE3254139EFBEE04AA57C7AF7D", "75EEF81AA3041E33B80971203D2C0C52",
       "C498AF77161CC59F2962B9A713E2B215152D139766CE34A776DF11866A69BF2E52"},
      {5, "C051FD22539C9DE791D6C43A854B8F80A6BF70190050854A", "1317504AA34759BB4C931E3B78201945",
       "CF6A84434734AC6949E1D7976743277BE789906908AD3CA3A8923DA7F476ABBEB574306D7243031A"},
      {6,
       "00AA5BB79B33E389FA58CEADC047197F14E73712F452CAA9FC4C9ADB369348B81507392F1A86DDFDB7C4FF8231"
       "C4BD0F44E44A1B55B1404747A9E2E753F55EF05A2D",
       "E3B5B4C1B0D5CF1D2B3A2F9937895D31",
       "4463F869F3CC18769B52264B0112B5858F7AD32A5A2D96D8CFFABF7FA733633D6E4DD2A599ACCEB3EA54A6217C"
       "E0B50EEF4F6B40A5C30250A5A8EEEE20800226"},
      // The concatenation KDF over SHA-224, 256 and 512
      {0x103, "4D8D9BC99F050D926EE1F490D2B6EFB253BBE8320951BCBC5E1159BC",
       "A1B2C3D4E53F066B40220A9D2D125991F31C5F434156536964F19AF31D70B22F1E90297F4EDBF64D82A4AF281E"
       "8DFD",
       "FB088E23CDBF257D0565DCB5C3C8"},
      {0x104, "8CA135D887D193F3ECA37D7CCB83300799D9B97E022DB6074F6BFD7D",
       "A1B2C3D4E5B56F3D543EE202EFEE8F040B6FCA43415653696414FB2E116717E026E5A4626806CF79985681BC03"
       "BD92",
       "9C89D1036CBA81636434E9E2F261"},
      {0x106,
       "013951627C1DEA63EA2D7702DD24E963EEF5FAAC6B4AF7E4B831CDE499DFF1CE45F6179F741C728AA733583B02"
       "4092088F0AF7FCE1D045EDBC5790931E8D5CA79C73",
       "A1B2C3D4E55E600BE5F367E0E8A465F4BF2704DB00C9325C9FBD216D12B49160B2AE5157650F43415653696421"
       "E68E",
       "19F49C6A0F118CA04F3BE7D62575817E5685EA593577C4A7D6CD1ED9B8465599"},
  };
  for (const auto& [selector, secret, info, key] : cases) {
    const Bytes expected = bytesOf(key);
    EXPECT_EQ(derive(selector, bytesOf(secret), bytesOf(info), expected.size()), expected)
        << selector;
  }
}

TEST_F(Kdf, AgreesWithLibcrypto) {
  std::mt19937 random(3);
  const char* const hashes[] = {"SHA1", "SHA224", "SHA256", "SHA384", "SHA512"};
  for (int round = 0; round < 2000; ++round) {
    const bool concatenates = random() % 2;
    // An index into the names above. Added to 2 or 0x102 it gives the selector, so index 2
    // (SHA256) means 4 or 0x104.
    const u32 hash = random() % std::size(hashes);
    // The secret has at least one byte, because an empty one is refused; info may be empty.
    Bytes secret = randomBytes(random, 1 + random() % 200),
          info = randomBytes(random, random() % 90);
    // From 1 to 300 bytes, so the output may end inside a digest or need up to 15 of them with
    // SHA-1.
    Bytes expected(1 + random() % 300);
    const std::unique_ptr<EVP_KDF, decltype(&EVP_KDF_free)> kdf(
        EVP_KDF_fetch(nullptr, concatenates ? "SSKDF" : "X963KDF", nullptr), EVP_KDF_free);
    const std::unique_ptr<EVP_KDF_CTX, decltype(&EVP_KDF_CTX_free)> context(
        EVP_KDF_CTX_new(kdf.get()), EVP_KDF_CTX_free);
    // The parameters point into secret and info instead of copying them, so both must live until
    // the derivation below is done. The zero after the digest name makes libcrypto measure the
    // string.
    const OSSL_PARAM params[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(hashes[hash]), 0),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_KEY, secret.data(), secret.size()),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_INFO, info.data(), info.size()),
        OSSL_PARAM_construct_end()};
    ASSERT_EQ(EVP_KDF_derive(context.get(), expected.data(), expected.size(), params), 1);
    ASSERT_EQ(derive((concatenates ? 0x102 : 2) + hash, secret, info, expected.size()), expected);
  }
}

TEST_F(Kdf, ChecksItsArguments) {
  Bytes output(20, 0xEE);
  const Bytes secret = bytesOf("0102");
  // Info is passed as null, so a nonzero infoLength is an error by itself.
  const auto derive = [&](u32 selector, u32 secretLength, const uint8_t* secret, u32 infoLength,
                          u32 length, uint8_t* to) {
    return qe_KDFDerive(selector, secretLength, secret, infoLength, nullptr, length, to, ctx_);
  };
  // Each call mends one more argument than the call before, which pins the order of the checks:
  // output, its length, info, secret, secret length. The X9.63, IEEE and concatenation forms must
  // agree on it.
  for (const u32 selector : {1, 2, 6, 0x104}) {
    EXPECT_EQ(derive(selector, 0, nullptr, 5, 0, nullptr), 0xE120);
    EXPECT_EQ(derive(selector, 0, nullptr, 5, 0, output.data()), 0xE123);
    EXPECT_EQ(derive(selector, 0, nullptr, 5, 20, output.data()), 0xE124);
    EXPECT_EQ(derive(selector, 0, nullptr, 0, 20, output.data()), 0xE11C);
    EXPECT_EQ(derive(selector, 0, secret.data(), 0, 20, output.data()), 0xE11D);
  }
  // Selector 1 gives 20 bytes and nothing else, so a longer output is refused too.
  EXPECT_EQ(derive(1, 2, secret.data(), 0, 32, output.data()), 0xE123);
  // Values just outside the two ranges of selectors; the arguments are otherwise valid, so the
  // code can come only from the selector.
  for (const u32 selector : {0, 7, 0x101, 0x108}) {
    EXPECT_EQ(derive(selector, 2, secret.data(), 0, 20, output.data()), 0x306F);
  }
  EXPECT_EQ(derive(0x107, 2, secret.data(), 0, 20, output.data()), 0x3048);
  // The refused calls must not have written even part of a key.
  EXPECT_EQ(output, Bytes(20, 0xEE));

  // KDF1 is a plain digest.
  EXPECT_EQ(derive(1, 2, secret.data(), 0, 20, output.data()), 0);
  // Without info, the key has to equal the SHA-1 digest of the two secret bytes.
  Bytes digest(20);
  qe_SHA1Msg(20, 0, 2, secret.data(), digest.data(), ctx_);
  EXPECT_EQ(output, digest);

  // Nothing is registered here, so each method reports its own code. Selector 7 gets the same one
  // as in the full context above.
  WatchedContext empty;
  const std::pair<u32, u32> missing[] = {{1, 0x3062}, {2, 0x3061}, {3, 0x3063},
                                         {6, 0x3066}, {7, 0x306F}, {0x102, 0x3090}};
  for (const auto& [selector, code] : missing) {
    EXPECT_EQ(qe_KDFDerive(selector, 2, secret.data(), 0, nullptr, 20, output.data(), empty), code);
  }
}

}  // namespace
