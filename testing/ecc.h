/*
 * Wraps the C interface of an ECC provider so that tests can make keys, read them back, sign,
 * verify and agree on secrets in one line each. The helpers pass the same parameters and context
 * and check the result code themselves, except verify, which returns it. Keys made here are listed
 * and destroyed together with the curve, so tests must not destroy them.
 */
#pragma once

#include <vector>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

// What the tests of the ECC provider share.
namespace testing {

using qe::u32;
using qe::u8;

inline Bytes uncompressed(const Bytes& x, const Bytes& y) { return Bytes{4} + x + y; }

// Parameters of a curve and the keys made with them.
class TestCurve {
 public:
  explicit TestCurve(qe::Curve id = qe::secp521r1) : id(id) {
    qe_RegisterKpECC(ctx);
    qe_RegisterKpECCSecp160r1(ctx);
    qe_RegisterKpECCSecp521r1(ctx);
    qe_RegisterKpSHA256(ctx);
    qe_RegisterKpHMACSHA256(ctx);
    qe_RegisterKpKdfDerive(ctx);
    EXPECT_EQ(qe_ECCParamsCreate(id, &rng, nullptr, &params, ctx), 0);
  }
  ~TestCurve() {
    // Destroying a key takes the parameters, so these go last.
    for (auto& key : privateKeys_) qe_ECCKeyDestroy(params, &key, nullptr, ctx);
    for (auto& key : publicKeys_) qe_ECCKeyDestroy(params, nullptr, &key, ctx);
    qe_ECCParamsDestroy(&params, ctx);
  }

  // In bytes, rounded up: 521 bits need 66 and 160 bits need 20, but the order of secp160r1 has
  // 161 bits and needs 21.
  size_t fieldLength() const { return id == qe::secp521r1 ? 66 : 20; }
  size_t orderLength() const { return id == qe::secp521r1 ? 66 : 21; }

  // Keys that live as long as this.
  qe::EccPrivateKey* own(qe::EccPrivateKey* key) {
    // A null from a failed creation is not listed, as EXPECT_EQ lets the test go on.
    return key ? privateKeys_.emplace_back(key) : key;
  }
  qe::EccPublicKey* own(qe::EccPublicKey* key) { return key ? publicKeys_.emplace_back(key) : key; }

  struct Pair {
    qe::EccPrivateKey* secret = nullptr;
    qe::EccPublicKey* open = nullptr;
  };
  Pair generate() {
    Pair pair;
    EXPECT_EQ(qe_ECCKeyGen(params, &pair.secret, &pair.open, ctx), 0);
    return {own(pair.secret), own(pair.open)};
  }
  qe::EccPrivateKey* secret(const Bytes& d) {
    qe::EccPrivateKey* key = nullptr;
    EXPECT_EQ(qe_ECCKeySet(params, d.size(), d.data(), 0, nullptr, &key, nullptr, ctx), 0);
    return own(key);
  }
  qe::EccPublicKey* open(const Bytes& point) {
    qe::EccPublicKey* key = nullptr;
    EXPECT_EQ(qe_ECCKeySet(params, 0, nullptr, point.size(), point.data(), nullptr, &key, ctx), 0);
    return own(key);
  }
  Bytes bytes(const qe::EccPrivateKey* key) {
    Bytes d(orderLength());
    u32 length = d.size();
    EXPECT_EQ(qe_ECCKeyGet(params, key, nullptr, &length, d.data(), nullptr, nullptr, ctx), 0);
    return d;
  }
  Bytes bytes(const qe::EccPublicKey* key, u32 format = 4) {
    // Room for the leading byte, two coordinates and a spare byte: 134 for secp521r1, whose point
    // takes 133. An intact 0xEE behind the reported length shows that nothing was written there.
    Bytes point(2 * fieldLength() + 2, 0xEE);
    u32 length = point.size();
    EXPECT_EQ(qe_ECCParamsModeSet(0, format, params, ctx), 0);
    EXPECT_EQ(qe_ECCKeyGet(params, nullptr, key, nullptr, nullptr, &length, point.data(), ctx), 0);
    EXPECT_EQ(point[length], 0xEE);
    point.resize(length);
    return point;
  }

  struct Signature {
    Bytes s, r;
  };
  using Sign = qe::EccEntries::Sign;
  using Verify = qe::EccEntries::Verify;
  Signature sign(Sign* entry, const qe::EccPrivateKey* key, const Bytes& digest) {
    u32 sLength = orderLength(), rLength = sLength;
    Signature signature{Bytes(sLength), Bytes(rLength)};
    EXPECT_EQ(entry(params, key, digest.size(), digest.data(), &sLength, signature.s.data(),
                    &rLength, signature.r.data(), ctx),
              0);
    return signature;
  }
  // The result code, or else whether the signature is valid.
  u32 verify(Verify* entry, const qe::EccPublicKey* key, const Bytes& digest,
             const Signature& signature) {
    // Neither 0 nor 1, so a success without a verdict stands out.
    u32 valid = 2;
    const u32 code = entry(params, key, digest.size(), digest.data(), signature.s.size(),
                           signature.s.data(), signature.r.size(), signature.r.data(), &valid, ctx);
    return code ? code : valid;
  }
  Bytes agree(const qe::EccPrivateKey* key, const qe::EccPublicKey* peer) {
    Bytes secret(fieldLength());
    u32 length = secret.size();
    EXPECT_EQ(qe_ECDHCofacRawSharedGen(params, key, peer, &length, secret.data(), ctx), 0);
    return secret;
  }

  const qe::Curve id;
  WatchedContext ctx;
  TestRng rng;
  qe::EccParams* params = nullptr;

 private:
  std::vector<qe::EccPrivateKey*> privateKeys_;
  std::vector<qe::EccPublicKey*> publicKeys_;
};

// What a generator must give for the scalar k: 64 bits more than the order has, at the top.
inline Bytes randomFor(const Bytes& k) {
  // Both orders leave the top 7 bits of k's bytes empty, so a shift left by 7 moves the number to
  // the top: 8 + 66 bytes hold 592 bits, of which the first 64 + 521 count. The added zero byte
  // gives the last byte a neighbour: 0x01 there becomes 0x80.
  Bytes shifted = Bytes(8) + k + Bytes{0};
  for (size_t i = 0; i + 1 < shifted.size(); ++i)
    shifted[i] = shifted[i] << 7 | shifted[i + 1] >> 1;
  shifted.pop_back();
  return shifted;
}

}  // namespace testing
