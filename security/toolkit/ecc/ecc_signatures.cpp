/*
 * Signs and verifies digests with one routine per direction, shared by both schemes; the exported
 * functions at the end only pick the scheme. Arguments are checked first, in an order that callers
 * notice by the code they get. The numbers are then handled as word arrays modulo the order.
 * Signing takes a fresh key pair from qe_ECKeyPairGen in each attempt, and verification rebuilds
 * the same point from public values. A signature that doesn't match is reported through valid,
 * with success as the return code.
 */
#include "security/toolkit/ecc/ecc.h"
#include "security/toolkit/engine/integers.h"

// ECDSA (ANSI X9.62) and Nyberg-Rueppel signatures (IEEE 1363) of digests. Below, x is the first
// coordinate of a fresh point k * G, e the digest, d the private key, all modulo the order.
namespace qe::ecc {
namespace {

enum class Scheme { dsa, nybergRueppel };

u32 sign(Scheme scheme, const EccParams* object, const EccPrivateKey* key, u32 digestLength,
         const u8* digest, u32* sLength, u8* s, u32* rLength, u8* r, Context* ctx) {
  // The test ChecksArgumentsInOrder pins this sequence, so moving a check changes results that it
  // expects.
  if (!digest) return nullInput;
  if (!digestLength) return badInputLength;
  if (!rLength) return nullRLength;
  if (!sLength) return nullSLength;
  if (const u32 code = check(object, key)) return code;
  const Params& params = get(object);
  const EcCurve& curve = *params.curve;
  const EcField& order = *curve.order;
  const u32 length = params.orderLength();
  // Without a buffer this is a question about the size: only the length that belongs to a missing
  // buffer is written, and nothing is signed.
  if (!s || !r) {
    if (!s) *sLength = length;
    if (!r) *rLength = length;
    return success;
  }
  if (*sLength < length) return badSLength;
  if (*rLength < length) return badRLength;

  u32 e[EcField::maxWords], rValue[EcField::maxWords] = {};
  SecretScalar sValue(ctx);
  digestToScalar(order.bits, digestLength, digest, e);
  // A zero r or s would be refused by verify, so another k is tried. The owners live inside the
  // loop, which frees a rejected k before the next one is drawn.
  do {
    EccPrivateKey* k = nullptr;
    EccPublicKey* point = nullptr;
    if (const u32 code = qe_ECKeyPairGen(object, 0, nullptr, 0, nullptr, &k, &point, ctx))
      return code;
    const Owner<PrivateKey> ownedK(static_cast<PrivateKey*>(k), {ctx});
    const Owner<PublicKey> ownedPoint(static_cast<PublicKey*>(point), {ctx});
    // x is below the field's prime, which on secp521r1 is larger than the order, so it has to be
    // reduced.
    order.normalise(ownedPoint->point.x);
    qe_MpCopy(order.words, ownedPoint->point.x, rValue);
    // With order 7, d = 3, k = 2, x = 5 and e = 4, s is (4 + 15) / 2 = 5 * 4 = 6, as 4 is the
    // inverse of 2. The other scheme gives r = 9 = 2 and s = 2 - 6 = 3.
    if (scheme == Scheme::dsa) {  // r = x, s = (e + dr) / k
      order.mul(get(key).d, rValue, sValue);
      order.add(sValue, e, sValue);
      // Overwrites k with its inverse, which is fine as k isn't used again in this round.
      order.invert(ownedK->d, ownedK->d);
      order.mul(sValue, ownedK->d, sValue);
    } else {  // r = x + e, s = k - dr
      order.add(rValue, e, rValue);
      order.mul(get(key).d, rValue, sValue);
      order.sub(ownedK->d, sValue, sValue);
    }
  } while (order.isZero(rValue) || order.isZero(sValue));
  qe_MpToBytes(true, order.words, sValue, length, s);
  qe_MpToBytes(true, order.words, rValue, length, r);
  *sLength = *rLength = length;
  return success;
}

u32 verify(Scheme scheme, const EccParams* object, const EccPublicKey* key, u32 digestLength,
           const u8* digest, u32 sLength, const u8* s, u32 rLength, const u8* r, u32* valid) {
  if (!digest) return nullInput;
  if (!digestLength) return badInputLength;
  // The answer is set to 0 right after this check, so each later failure leaves it there.
  if (!valid) return nullBuffer;
  *valid = 0;
  if (!r) return nullR;
  if (!s) return nullS;
  if (const u32 code = check(object, key)) return code;
  const Params& params = get(object);
  const EcCurve& curve = *params.curve;
  const EcField& order = *curve.order;
  // The length must be exact here, while sign also takes larger buffers.
  if (sLength != params.orderLength()) return badSLength;
  if (rLength != sLength) return badRLength;

  u32 e[EcField::maxWords], sValue[EcField::maxWords], rValue[EcField::maxWords];
  digestToScalar(order.bits, digestLength, digest, e);
  const auto read = [&order](u32 length, const u8* bytes, u32* value) {
    qe_MpFromBytes(length, bytes, order.words, value);
    // Only 1 to order - 1 passes; a zero s would have no inverse.
    return !qe_MpIsZero(order.words, value) &&
           qe_MpCompare(order.words, value, order.words, order.modulus) < 0;
  };
  if (!read(sLength, s, sValue) || !read(rLength, r, rValue)) return badSignature;

  u32 u1[EcField::maxWords], u2[EcField::maxWords];
  // Both schemes rebuild k * G as u1 * G + u2 * (d * G). In the example from sign, 1 / s is 6, u1
  // = 24 = 3 and u2 = 30 = 2, and 3 + 2 * 3 = 9 = 2 is k again.
  if (scheme == Scheme::dsa) {
    order.invert(sValue, sValue);
    order.mul(e, sValue, u1);
    order.mul(rValue, sValue, u2);
  } else {
    // No inversion is needed: s + r * d = 3 + 2 * 3 = 9 = 2 is k.
    qe_MpCopy(order.words, sValue, u1);
    qe_MpCopy(order.words, rValue, u2);
  }
  EcPoint point{};
  if (qe_ECTwinScalarMul(&curve, u1, curve.generator, u2, &get(key).point, &point))
    return badSignature;
  if (scheme == Scheme::dsa) {
    *valid = order.equal(point.x, rValue);
  } else {
    // Taking x from r leaves the digest: 2 - 5 = 4 modulo 7, which is e.
    order.sub(rValue, point.x, rValue);
    *valid = order.equal(rValue, e);
  }
  return success;
}

}  // namespace

u32 dsaSign(const EccParams* params, const EccPrivateKey* key, u32 digestLength, const u8* digest,
            u32* sLength, u8* s, u32* rLength, u8* r, Context* ctx) {
  return sign(Scheme::dsa, params, key, digestLength, digest, sLength, s, rLength, r, ctx);
}
// The context goes unused, as verify holds no secrets and creates no objects.
u32 dsaVerify(const EccParams* params, const EccPublicKey* key, u32 digestLength, const u8* digest,
              u32 sLength, const u8* s, u32 rLength, const u8* r, u32* valid, Context*) {
  return verify(Scheme::dsa, params, key, digestLength, digest, sLength, s, rLength, r, valid);
}
u32 nrSign(const EccParams* params, const EccPrivateKey* key, u32 digestLength, const u8* digest,
           u32* sLength, u8* s, u32* rLength, u8* r, Context* ctx) {
  return sign(Scheme::nybergRueppel, params, key, digestLength, digest, sLength, s, rLength, r,
              ctx);
}
u32 nrVerify(const EccParams* params, const EccPublicKey* key, u32 digestLength, const u8* digest,
             u32 sLength, const u8* s, u32 rLength, const u8* r, u32* valid, Context*) {
  return verify(Scheme::nybergRueppel, params, key, digestLength, digest, sLength, s, rLength, r,
                valid);
}

}  // namespace qe::ecc
