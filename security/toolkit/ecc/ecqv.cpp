/*
 * Computes the keys of implicit certificates as linear combinations, with e read from the
 * certificate's digest: on scalars modulo the curve's order for private keys, on points for public
 * ones. The private functions share combine, the public ones createSum, and their results fit
 * together. With e = 3, qvPubKeyReconstGen adds 5G and 7G to 12G, and qvPriKeyReconstGen makes 3 *
 * 7 + 11 = 32 of 11 and 7. qvPriKeyDerive then makes 3 * 5 + 32 = 47 of 5 and 32, and qvPubKeyConv
 * gives the matching 3 * 12G + 11G = 47G.
 */
#include "security/toolkit/ecc/ecc.h"
#include "security/toolkit/engine/integers.h"

// Implicit certificates (ECQV, SEC 4). A certificate holds a point from which, with the issuer's
// public key, everybody computes the owner's public key.
namespace qe::ecc {
namespace {

using Scalar = u32[EcField::maxWords];
constexpr Scalar one = {1};

// The length is looked at first, so a null digest of length 0 gives inputTooShort and not
// nullInput.
u32 checkDigest(u32 length, const u8* digest) {
  if (!length) return inputTooShort;
  return digest ? u32{success} : u32{nullInput};
}

// Certificates count by one bit less of the digest than signatures do.
void readDigest(const EcCurve& curve, u32 length, const u8* digest, u32* e) {
  // 160 bits for secp160r1, whose order has 161, and 520 for secp521r1. A number that short is
  // below the order, whose top bit is set.
  digestToScalar(curve.order->bits - 1, length, digest, e);
}

// k1 * p1 + k2 * p2 as a new key
u32 createSum(const EcCurve& curve, const u32* k1, const EccPublicKey* p1, const u32* k2,
              const EccPublicKey* p2, EccPublicKey** out, Context* ctx) {
  auto key = createPublicKey(ctx);
  if (!key) return noMemory;
  const u32 code = qe_ECTwinScalarMul(&curve, k1, &get(p1).point, k2, &get(p2).point, &key->point);
  // At infinity the code isn't 0: the key is freed with its owner here, and *out stays null as the
  // callers have set it.
  if (!code) *out = key.release();
  return code;
}

// The codes for a key that isn't there or is of another type.
struct KeyCodes {
  u32 missing, wrong;
};
// The two callers of combine take these keys in opposite order, so each passes the codes along
// with the keys.
constexpr KeyCodes ephemeralCodes{nullOwnEphemeralPrivateKey, wrongOwnEphemeralPrivateKey};
constexpr KeyCodes staticCodes{nullPrivateKey, wrongPrivateKey};

// e * factor + summand as a new key, of which one is the first argument and the other the second
u32 combine(const EccParams* params, const EccPrivateKey* first, const KeyCodes& firstCodes,
            const EccPrivateKey* second, const KeyCodes& secondCodes, bool firstIsFactor,
            u32 digestLength, const u8* digest, EccPrivateKey** out, Context* ctx) {
  if (!out) return nullBuffer;
  *out = nullptr;
  if (const u32 code = checkDigest(digestLength, digest)) return code;
  // Second before first, and nulls before types: when several arguments are wrong, this order
  // decides which code the caller gets.
  if (!second) return secondCodes.missing;
  if (!first) return firstCodes.missing;
  if (!params) return nullParams;
  if (params->type != typeEccParams) return wrongParams;
  if (first->type != typeEccPrivateKey) return firstCodes.wrong;
  if (second->type != typeEccPrivateKey) return secondCodes.wrong;

  const EcCurve& curve = *get(params).curve;
  auto key = createPrivateKey(ctx);
  if (!key) return noMemory;
  Scalar e;
  readDigest(curve, digestLength, digest, e);
  // With firstIsFactor this is e * first + second, otherwise e * second + first. The sum is then
  // formed in place, which EcField allows.
  curve.order->mul(e, get(firstIsFactor ? first : second).d, key->d);
  curve.order->add(key->d, get(firstIsFactor ? second : first).d, key->d);
  // Zero is no private key, as its public point would be infinity. The new key is dropped and *out
  // stays null.
  if (curve.order->isZero(key->d)) return zeroPrivateKey;
  *out = key.release();
  return success;
}

}  // namespace

u32 qvPubKeyReconstGen(const EccParams* params, const EccPublicKey* first,
                       const EccPublicKey* second, EccPublicKey** out, Context* ctx) {
  if (!out) return nullBuffer;
  *out = nullptr;
  if (!second) return nullPublicKey;
  if (!first) return nullOwnEphemeralPublicKey;
  if (!params) return nullParams;
  if (params->type != typeEccParams) return wrongParams;
  if (first->type != typeEccPublicKey) return wrongOwnEphemeralPublicKey;
  if (second->type != typeEccPublicKey) return wrongPublicKey;
  // With both factors one this is a plain sum, but unlike qe_ECPointAdd it reports infinity, for
  // example when second is the negative of first.
  return createSum(*get(params).curve, one, first, one, second, out, ctx);
}

u32 qvPriKeyReconstGen(const EccParams* params, const EccPrivateKey* first,
                       const EccPrivateKey* second, u32 digestLength, const u8* digest,
                       EccPrivateKey** out, Context* ctx) {
  return combine(params, first, staticCodes, second, ephemeralCodes, false, digestLength, digest,
                 out, ctx);
}

u32 qvPriKeyDerive(const EccParams* params, const EccPrivateKey* first, const EccPrivateKey* second,
                   u32 digestLength, const u8* digest, EccPrivateKey** out, Context* ctx) {
  return combine(params, first, ephemeralCodes, second, staticCodes, true, digestLength, digest,
                 out, ctx);
}

u32 qvPubKeyConv(const EccParams* params, const EccPublicKey* key, const EccPublicKey* issuer,
                 u32 digestLength, const u8* digest, EccPublicKey** out, Context* ctx) {
  if (!out) return nullBuffer;
  *out = nullptr;
  if (const u32 code = checkDigest(digestLength, digest)) return code;
  if (!issuer) return nullPeerStaticKey;
  if (const u32 code = check(params, key)) return code;
  if (issuer->type != typeEccPublicKey) return wrongPeerStaticKey;
  const EcCurve& curve = *get(params).curve;
  Scalar e;
  readDigest(curve, digestLength, digest, e);
  return createSum(curve, e, key, one, issuer, out, ctx);
}

// Whether e * (second - first) + d * G is the third point.
u32 qvPriKeyValidate(const EccParams* params, const EccPrivateKey* key, const EccPublicKey* first,
                     const EccPublicKey* second, const EccPublicKey* third, u32 digestLength,
                     const u8* digest, u32* valid, Context* ctx) {
  // Success only says that the comparison took place. The answer is in *valid, which is 0 after
  // the errors below.
  if (!valid) return nullBuffer;
  *valid = 0;
  if (const u32 code = checkDigest(digestLength, digest)) return code;
  if (!third) return nullPeerStaticKey;
  if (!second) return nullOwnEphemeralPublicKey;
  if (!first) return nullPublicKey;
  if (const u32 code = check(params, key)) return code;
  if (first->type != typeEccPublicKey) return wrongPublicKey;
  if (second->type != typeEccPublicKey) return wrongOwnEphemeralPublicKey;
  if (third->type != typeEccPublicKey) return wrongPeerStaticKey;

  const EcCurve& curve = *get(params).curve;
  Scalar e, minusE;
  readDigest(curve, digestLength, digest, e);
  // This is -e modulo the order. The result is reduced, so e = 0 gives 0.
  curve.order->sub(curve.order->modulus, e, minusE);
  EcPoint sum{}, own{};
  // The private key goes through qe_ECScalarMul, since the time of the twin multiplication depends
  // on its scalars. Both can only report infinity, which the points carry on as (0, 0), so their
  // codes aren't needed. With e = 3, first = 12G, second = 5G and the key 32, the sum is -21G +
  // 32G = 11G.
  qe_ECTwinScalarMul(&curve, e, &get(second).point, minusE, &get(first).point, &sum);
  qe_ECScalarMul(&curve, get(key).d, curve.generator, &own, ctx);
  qe_ECPointAdd(&curve, &sum, &own, &sum);
  const EcPoint& expected = get(third).point;
  *valid = curve.prime->equal(sum.x, expected.x) && curve.prime->equal(sum.y, expected.y);
  return success;
}

}  // namespace qe::ecc
