/*
 * Runs the module's hash, cipher and signature entries on inputs whose answers are known, and
 * reports the first result that differs. kpvSelfTest() goes through the tests in turn with the
 * caller's context and stops at the first failure. A test passes on the code that an entry
 * returned, or answers wrongAnswer when the entry succeeded but its output isn't the expected one.
 * Parameters and keys belong to the test that made them, which also frees them after a failure.
 */
#include "platform/kpv/known_answers.h"

#include <string_view>

#include "platform/kpv.h"
#include "security/toolkit/context.h"

using namespace qe;
using namespace std::string_view_literals;

namespace {

constexpr uint32_t wrongAnswer = 0xF0FF;

const u8* bytes(std::string_view text) { return reinterpret_cast<const u8*>(text.data()); }

// The first bytes of an answer are enough to know it.
uint32_t compare(uint32_t code, const u8* answer, std::string_view expected) {
  // An earlier failure goes first, so the answer isn't read when the call that had to fill it
  // failed. The answer must hold at least expected.size() bytes, which is four in the calls here.
  return code ? code : equalSecrets(answer, bytes(expected), expected.size()) ? 0 : wrongAnswer;
}

uint32_t testHashes(Context* ctx) {
  // Room for the longest digest here, the 64 bytes of SHA-512. The shorter ones use only its
  // start.
  u8 digest[64];
  uint32_t code = kpv_SHA1Msg(20, 0, 3, bytes("abc"), digest, ctx);
  if ((code = compare(code, digest, "\xA9\x99\x3E\x36"sv))) return code;
  code = kpv_SHA256Msg(32, 0, 3, bytes("abc"), digest, ctx);
  if ((code = compare(code, digest, "\xBA\x78\x16\xBF"sv))) return code;
  code = kpv_SHA512Msg(64, 0, 3, bytes("abc"), digest, ctx);
  if ((code = compare(code, digest, "\xDD\xAF\x35\xA1"sv))) return code;
  constexpr auto question = "what do ya want for nothing?"sv;
  code = kpv_HMACSHA256Msg(4, bytes("Jefe"), 0, question.size(), bytes(question), 32, digest, ctx);
  return compare(code, digest, "\x5B\xDC\xC1\x46"sv);
}

uint32_t testAes(Context* ctx) {
  u8 key[32], block[16];
  for (u8 i = 0; i < sizeof key; ++i) key[i] = i;
  // Gives 00, 11, 22 and so on up to ff: 15 * 0x11 is 255, the most that a byte holds.
  for (u8 i = 0; i < sizeof block; ++i) block[i] = i * 0x11;
  SymParams* params = nullptr;
  SymKey* keyObject = nullptr;
  uint32_t code = kpv_AESParamsCreate(1, 128, nullptr, 0, &params, ctx);
  if (!code) code = kpv_AESKeySet(params, 256, key, &keyObject, ctx);
  // Works in place, so the decryption below starts from what this call made and must lead back to
  // the plain bytes.
  if (!code) code = kpv_AESEncryptMsg(params, keyObject, 0, nullptr, 16, block, block, ctx);
  // A code that is already set comes through compare() unchanged. So a failure above skips the
  // decryption and still reaches the calls that free the handles.
  code = compare(code, block, "\x8E\xA2\xB7\xCA"sv);
  if (!code) code = kpv_AESDecryptMsg(params, keyObject, 0, nullptr, 16, block, block, ctx);
  code = compare(code, block, "\x00\x11\x22\x33"sv);
  // The key goes before the parameters, because destroying it still takes them. A handle that is
  // null was never made.
  if (keyObject) kpv_AESKeyDestroy(params, &keyObject, ctx);
  if (params) kpv_AESParamsDestroy(&params, ctx);
  return code;
}

// Holds nothing but the bytes of a hex text, so that sizeof a Number is the length to pass to an
// entry. The digits must be lower-case and even in number.
template <size_t digits>
struct Number {
  u8 bytes[digits / 2] = {};

  constexpr Number(const char (&hex)[digits + 1]) {
    for (size_t i = 0; i < digits; ++i) {
      const char digit = hex[i];
      // Two digits share the byte at i / 2, and the second shifts the first into the upper half:
      // for "a5" the byte is 0x0a, then 0xa5.
      bytes[i / 2] =
          static_cast<u8>(bytes[i / 2] << 4 | (digit <= '9' ? digit - '0' : digit - 'a' + 10));
    }
  }
};
// Leaves out the final zero of the literal: "010001" is an array of 7 characters and becomes
// Number<6>, which has 3 bytes.
template <size_t size>
Number(const char (&)[size]) -> Number<size - 1>;

// A published signature of each kind, which holds for its own digest and for no other.
template <class Verify>
uint32_t testSignature(u8* digest, Verify verify) {
  for (const u32 expected : {1, 0}) {
    // Starts as the opposite of the expected answer, so that an entry which succeeds without
    // setting it fails the test.
    u32 valid = !expected;
    if (const uint32_t code = verify(&valid)) return code;
    if (valid != expected) return wrongAnswer;
    // After the first round this spoils the digest for the second; after the second it restores
    // it.
    digest[0] ^= 1;
  }
  return 0;
}

uint32_t testEcdsa(Context* ctx) {
  constexpr Number key(
      "020061387fd6b95914e885f912edfbb5fb274655027f216c4091ca83e19336740fd81aedfe047f51b42bdf681611"
      "21013e0d55b117a14e4303f926c8debb77a7fdaad1");
  constexpr Number s(
      "0087488c859a96fea266ea13bf6d114c429b163be97a57559086edb64aed4a18594b46fb9efc7fd25d8b2de8f09c"
      "a0587f54bd287299f47b2ff124aac566e8ee3b43");
  constexpr Number r(
      "004de826ea704ad10bc0f7538af8a3843f284f55c8b946af9235af5af74f2b76e099e4bc72fd79d28a380f8d4b4c"
      "919ac290d248c37983ba05aea42e2dd79fdd33e8");
  Number digest(
      "65f83408092261bda599389df03382c5be01a81fe00a36f3f4bb6541263f801627c440e50809712b0cace7c217e6"
      "e5051af81de9bfec3204dcd63c4f9a741047");
  EccParams* params = nullptr;
  EccPublicKey* keyObject = nullptr;
  uint32_t code = kpv_ECCsecp521r1_2ParamsCreate(nullptr, nullptr, &params, ctx);
  if (!code) {
    code = kpv_ECCKeySet(params, 0, nullptr, sizeof key, key.bytes, nullptr, &keyObject, ctx);
  }
  if (!code) {
    // The lambda refers to the same digest that testSignature() changes, so the second call sees
    // the flipped bit.
    code = testSignature(digest.bytes, [&](u32* valid) {
      return kpv_ECDSANoHashVerify(params, keyObject, sizeof digest, digest.bytes, sizeof s,
                                   s.bytes, sizeof r, r.bytes, valid, ctx);
    });
  }
  if (keyObject) kpv_ECCKeyDestroy(params, nullptr, &keyObject, ctx);
  if (params) kpv_ECCParamsDestroy(&params, ctx);
  return code;
}

uint32_t testRsa(Context* ctx) {
  constexpr Number modulus(
      "a56e4a0e701017589a5187dc7ea841d156f2ec0e36ad52a44dfeb1e61f7ad991d8c51056ffedb162b4c0f283a12a"
      "88a394dff526ab7291cbb307ceabfce0b1dfd5cd9508096d5b2b8b6df5d671ef6377c0921cb23c270a70e2598e6f"
      "f89d19f105acc2d3f0cb35f29280e1386b6f64c4ef22e1e1f20d0ce8cffb2249bd9a2137");
  constexpr Number signature(
      "6bc3a06656842930a247e30d5864b4d819236ba7c68965862ad7dbc4e24af28e86bb531f03358be5fb74777c6086"
      "f850caef893f0d6fcc2d0c91ec013693b4ea00b80cd49aac4ecb5f8911afe539ada4a8f3823d1d13e472d1490547"
      "c659c7617f3d24087ddb6f2b72096167fc097cab18e9a458fcb634cdce8ee35894c484d7");
  constexpr Number exponent("010001");
  Number digest("cd8b6538cb8e8de566b68bd067569dbf1ee2718e");
  constexpr u32 sha1 = 0;
  RsaParams* params = nullptr;
  RsaPublicKey* key = nullptr;
  // The size is in bits: the modulus has 128 bytes, which makes 1024.
  uint32_t code = kpv_RSAParamsCreate(8 * sizeof modulus, nullptr, nullptr, &params, ctx);
  if (!code) {
    // Verifying needs only the exponent and the modulus, so the other numbers are left out with
    // length 0.
    code = kpv_RSAKeySet(params, sizeof exponent, exponent.bytes, sizeof modulus, modulus.bytes, 0,
                         nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr,
                         nullptr, &key, ctx);
  }
  if (!code) {
    code = testSignature(digest.bytes, [&](u32* valid) {
      return kpv_RSAPKCS1v15NoHashVerify(params, key, sha1, sizeof digest, digest.bytes,
                                         sizeof signature, signature.bytes, valid, ctx);
    });
  }
  if (key) kpv_RSAKeyDestroy(params, nullptr, &key, ctx);
  if (params) kpv_RSAParamsDestroy(&params, ctx);
  return code;
}

}  // namespace

uint32_t kpvSelfTest(Context* ctx) {
  for (const auto test : {testHashes, testAes, testEcdsa, testRsa}) {
    if (const uint32_t code = test(ctx)) return code;
  }
  return 0;
}
