/*
 * Checks the decoders on three kinds of input: certificates and keys that libcrypto makes afresh,
 * the same bytes with random damage, and short elements written by hand. The certificate tests
 * follow one path: decode, take the key info from the object, then take exponent and modulus from
 * that info. The info points into the certificate's bytes, so it is read before the object is
 * destroyed, or from a buffer that the test itself still owns.
 */
#include "security/toolkit/rsa/der.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "testing/bignum.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::DerElement;

namespace {

// An i2d function that is handed a null pointer allocates the buffer itself, so it is copied and
// then given back with OPENSSL_free.
template <class Object, class Encode>
Bytes encode(const Object* object, Encode encode) {
  uint8_t* der = nullptr;
  const int length = encode(object, &der);
  const Bytes bytes(der, der + length);
  OPENSSL_free(der);
  return bytes;
}

// A certificate of libcrypto's, for a key of the kind.
struct Certificate {
  // Takes ownership of the key. The certificate is signed with that same key and valid for one
  // second, which suffices because decoding verifies nothing.
  explicit Certificate(EVP_PKEY* newKey, long version = X509_VERSION_3) : key(newKey) {
    const std::unique_ptr<X509, decltype(&X509_free)> x509(X509_new(), X509_free);
    X509_set_version(x509.get(), version);
    X509_gmtime_adj(X509_getm_notBefore(x509.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(x509.get()), 1);
    X509_set_pubkey(x509.get(), key.get());
    X509_sign(x509.get(), key.get(), EVP_sha256());
    der = encode(x509.get(), i2d_X509);
  }

  struct Free {
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  };
  std::unique_ptr<EVP_PKEY, Free> key;
  Bytes der;
};

TEST(Der, FindsTheKeyOfACertificate) {
  const WatchedContext ctx;
  // Version 1 is the default and therefore left out of the DER, so the key info stands one field
  // earlier than in version 3.
  for (const long version : {X509_VERSION_1, X509_VERSION_3}) {
    const Certificate certificate(EVP_RSA_gen(1024), version);
    for (const auto mode :
         {qe::CertificateBytes::copy, qe::CertificateBytes::refer, qe::CertificateBytes::adopt}) {
      Bytes referred = certificate.der;
      const uint8_t* data = referred.data();
      if (mode == qe::CertificateBytes::adopt) {
        void* const memory = qe_CtxAlloc(referred.size(), ctx);
        std::memcpy(memory, data, referred.size());
        data = static_cast<const uint8_t*>(memory);
      }
      qe::Certificate* decoded = nullptr;
      ASSERT_EQ(qe_X509CertDecode(data, referred.size(), mode, &decoded, ctx), 0);
      // With the source wiped, the comparisons below can succeed only on a real copy.
      if (mode == qe::CertificateBytes::copy) referred.assign(referred.size(), 0);

      uint32_t length, eLength, nLength;
      const uint8_t *info, *e, *n;
      ASSERT_EQ(qe_X509CertPublicKeyInfoGet(decoded, &info, &length), 0);
      EXPECT_EQ(Bytes(info, info + length), encode(certificate.key.get(), i2d_PUBKEY));
      ASSERT_EQ(qe_X509RSAPublicKeyDecode(info, length, &e, &eLength, &n, &nLength, ctx), 0);
      EXPECT_EQ(Bytes(e, e + eLength), Bytes({1, 0, 1}));
      BIGNUM* modulus = nullptr;
      EVP_PKEY_get_bn_param(certificate.key.get(), "n", &modulus);
      // BN_num_bytes counts no leading zero, whereas DER puts one before a modulus whose top bit
      // is set: 129 bytes for 1024 bits. Equality with these 128 bytes shows that it was skipped.
      Bytes expected(BN_num_bytes(modulus));
      BN_bn2bin(modulus, expected.data());
      BN_free(modulus);
      EXPECT_EQ(Bytes(n, n + nLength), expected);

      EXPECT_EQ(qe_X509CertDestroy(&decoded, ctx), 0);
      // The same variable is passed again; this must be answered with an error and not release the
      // memory twice.
      EXPECT_EQ(qe_X509CertDestroy(&decoded, ctx), 0xE104);
    }
  }
}

TEST(Der, RefusesOtherKeysAndBrokenCertificates) {
  const WatchedContext ctx;
  // An elliptic curve key has a well-formed SubjectPublicKeyInfo too, so the refusal must come
  // from its algorithm.
  const Certificate certificate(EVP_EC_gen("P-256"));
  const Bytes info = encode(certificate.key.get(), i2d_PUBKEY);
  EXPECT_EQ(
      qe_X509RSAPublicKeyDecode(info.data(), info.size(), nullptr, nullptr, nullptr, nullptr, ctx),
      0x5012);

  // For input that must fail: it also expects the result to stay null, and would not free an
  // object.
  const auto decode = [&](const Bytes& der) {
    qe::Certificate* decoded = nullptr;
    const auto refer = qe::CertificateBytes::refer;
    const uint32_t code = qe_X509CertDecode(der.data(), der.size(), refer, &decoded, ctx);
    EXPECT_EQ(decoded, nullptr);
    return code;
  };
  // Each proper prefix, from one byte up, must be refused.
  for (size_t length = 1; length < certificate.der.size(); ++length)
    EXPECT_NE(decode({certificate.der.begin(), certificate.der.begin() + length}), 0);
  EXPECT_EQ(decode({0x30, 8, 0x30, 0, 0x30, 0, 0x03, 0, 0x05, 0}), 0x511B);  // four parts
  EXPECT_EQ(decode({0x30, 6, 0x30, 0, 0x30, 0, 0x03, 0}), 0x511B);           // no fields
}

// Whatever the bytes are, what is found lies within them.
TEST(Der, StaysWithinChangedCertificates) {
  const WatchedContext ctx;
  const Certificate certificate(EVP_RSA_gen(512));
  const Bytes publicKey = encode(certificate.key.get(), i2d_PUBKEY);
  // The fixed seed makes every run try the same changes.
  std::mt19937 random(1);
  uint32_t decoded = 0;
  for (int round = 0; round < 50'000; ++round) {
    Bytes der = round % 2 ? certificate.der : publicKey;
    // Changes up to three bytes. The limit of the position is itself random, which favours the
    // first bytes, where an error in a length reaches furthest.
    for (uint32_t change = random() % 4; change; --change)
      der[random() % std::min<size_t>(der.size(), 1 + random() % 300)] = random();
    // One round in eight also cuts off the end, but at least one byte remains. Shrinking asks for
    // an allocation that ends with the data, so a memory checker can notice reads beyond it.
    der.resize(der.size() - (random() % 8 ? 0 : random() % der.size()));
    der.shrink_to_fit();
    const uint8_t *info = der.data(), *e = nullptr, *n = nullptr;
    uint32_t length = der.size(), eLength, nLength;
    qe::Certificate* object = nullptr;
    const auto refer = qe::CertificateBytes::refer;
    // When this fails, as for a bare public key, info still denotes the whole buffer and goes to
    // the key decoder directly. Otherwise it is narrowed to the certificate's key; destroying the
    // object leaves the referred bytes alone.
    if (!qe_X509CertDecode(info, length, refer, &object, ctx)) {
      qe_X509CertPublicKeyInfoGet(object, &info, &length);
      qe_X509CertDestroy(&object, ctx);
    }
    if (qe_X509RSAPublicKeyDecode(info, length, &e, &eLength, &n, &nLength, ctx)) continue;
    ++decoded;
    for (const auto& [part, size] : {std::pair(e, eLength), std::pair(n, nLength)}) {
      if (!part) continue;
      EXPECT_GE(part, der.data());
      EXPECT_LE(part + size, der.data() + der.size());
    }
  }
  // Without a minimum of successes the test could pass by having checked nothing.
  EXPECT_GT(decoded, 1000);
}

TEST(Der, CountsChildrenOrTellsWhatIsWrong) {
  // The tag bytes 0x81, 0x7F give the number 1 * 128 + 127 = 255, which is accepted, while 0x82,
  // 0x00 give 256 and are refused. Likewise a length in five bytes is fine with the value 2, but
  // 2^32 does not fit. An end mark belongs to indefinite length alone, and that to constructed
  // elements alone.
  const struct {
    Bytes der;
    uint32_t code;
    uint32_t count = 0;
  } cases[] = {
      {{0x30, 0}, 0, 0},
      {{0x30, 5, 0x02, 1, 7, 0x05, 0}, 0, 2},
      {{0x30, 0x85, 0, 0, 0, 0, 2, 0x05, 0}, 0, 1},
      {{0x30, 3, 0x5F, 0x81, 0x7F, 0}, 0x511F},
      {{0x30, 4, 0x5F, 0x81, 0x7F, 0}, 0, 1},
      {{0x30, 4, 0x5F, 0x82, 0x00, 0}, 0x5106},
      {{0x30, 0x80, 0x30, 0x80, 0x05, 0, 0, 0, 0x05, 0, 0, 0}, 0, 2},
      {{0x30, 0x80, 0x30, 0x80, 0x05, 0, 0, 0}, 0xFFFF},
      {{0x02, 0}, 0x511B},
      {{0x30}, 0x5107},
      {{0x30, 2, 0x05}, 0x5107},
      {{0x30, 1, 0x05}, 0x5107},
      {{0x30, 3, 0x05, 0, 0x05}, 0x5122},
      {{0x30, 2, 0x02, 1, 7}, 0x511F},
      {{0x30, 2, 0, 0}, 0x5118},
      {{0x30, 2, 0x04, 0x80}, 0x511E},
      {{0x30, 0x85, 1, 0, 0, 0, 0}, 0x5108},
  };
  for (const auto& c : cases) {
    uint32_t count = 99;
    EXPECT_EQ(qe_DERChildrenDecode(c.der.data(), c.der.size(), 0, 10, nullptr, &count), c.code)
        << PrintToString(c.der);
    if (!c.code) EXPECT_EQ(count, c.count);
  }
  // The outermost element counts as a level: ten nested ones pass with a depth of 10, eleven do
  // not.
  for (const uint32_t levels : {10, 11}) {
    Bytes nested;
    for (uint32_t i = 0; i < levels; ++i) nested = Bytes{0x30, 0x80} + nested + Bytes{0, 0};
    uint32_t count;
    EXPECT_EQ(qe_DERChildrenDecode(nested.data(), nested.size(), 0, 10, nullptr, &count),
              levels > 10 ? 0x5120 : 0);
  }
}

TEST(Der, ListsChildrenFromAnIndexOn) {
  // The children are a NULL and the integers 7 and 8; index 1 skips the NULL. Room for one child
  // yields just the 7 without an error, and room for five yields both.
  const uint8_t der[] = {0x30, 8, 0x05, 0, 0x02, 1, 7, 0x02, 1, 8};
  DerElement children[5] = {};
  uint32_t count = 1;
  EXPECT_EQ(qe_DERChildrenDecode(der, sizeof der, 1, 10, children, &count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(*children[0].content(), 7);
  count = 5;
  EXPECT_EQ(qe_DERChildrenDecode(der, sizeof der, 1, 10, children, &count), 0);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(*children[1].content(), 8);

  EXPECT_EQ(qe_DERChildrenDecode(nullptr, 1, 0, 10, children, &count), 0xE119);
  EXPECT_EQ(qe_DERChildrenDecode(der, 0, 0, 10, children, &count), 0xE119);
  EXPECT_EQ(qe_DERChildrenDecode(der, sizeof der, 0, 10, children, nullptr), 0xE11F);
  EXPECT_EQ(qe_DERChildrenDecode(der, sizeof der, -1, 10, children, &count), 0x5003);
  // No room is an error when an array is given, unlike the call without an array that only counts.
  count = 0;
  EXPECT_EQ(qe_DERChildrenDecode(der, sizeof der, 0, 10, children, &count), 0xE11F);
}

}  // namespace
