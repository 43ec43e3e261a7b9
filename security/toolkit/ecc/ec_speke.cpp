/*
 * Derives a curve generator from a password, then makes a random private key and the public key
 * that belongs to it on that generator. spekeKeyGen checks the arguments and the curve,
 * findGenerator hashes the password into a point, and that point is multiplied by the new private
 * key. The three results are handed out together at the end, so a failure on the way yields none
 * of them.
 */
#include <algorithm>
#include <span>

#include "security/toolkit/ecc/ecc.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/rsa/rsa_encoding.h"

// SPEKE: a key pair on a generator that only those know who know the password.
namespace qe::ecc {
namespace {

constexpr u32 knownVariant = 0x806;
constexpr u32 seedSize = 96;

// The mask of the mask generation function, over SHA-256.
u32 maskOf(u32 length, const u8* seed, u8 (&mask)[seedSize], Context* ctx) {
  if (!ctx->sha256.begin) return sha256Missing;
  // findGenerator passes the same candidate buffer on each attempt, so clearing it here keeps
  // bytes of the last mask out of the next one.
  std::ranges::fill(mask, 0);
  return qe_MGF1(ctx->sha256, 32, length, seed, seedSize, mask, ctx);
}

// The first point whose x comes from the password's seed or one of the numbers after it.
u32 findGenerator(const EcCurve& curve, u32 length, const u8* password, EcPoint& out,
                  Context* ctx) {
  const EcField& field = *curve.prime;
  u8 seed[seedSize], candidate[seedSize];
  u32 x[2 * EcField::maxWords], square[EcField::maxWords];
  const Wiper wipeSeed(seed, ctx);
  const Wiper wipeCandidate(candidate, ctx);
  const Wiper wipeX(x, ctx);
  const Wiper wipeSquare(square, ctx);
  if (const u32 code = maskOf(length, password, seed, ctx)) return code;
  for (int attempt = 0; attempt < 256; ++attempt) {
    if (const u32 code = maskOf(seedSize, seed, candidate, ctx)) return code;
    qe_MpFromBytes(seedSize, candidate, 2 * field.words, x);
    field.reduceProduct(x, out.x);
    if (field.isZero(out.x)) return noSquareRoot;
    curve.ySquare(out.x, square);
    if (!field.sqrt(square, out.y, curve.progress)) {
      // The roots are y and p - y, and as p is odd, exactly one of them is odd. The seed's lowest
      // bit picks it, so both sides reach the same point: with p = 23, y = 8 and an odd last seed
      // byte, y becomes 15.
      if ((out.y[0] ^ seed[seedSize - 1]) & 1) field.sub(field.modulus, out.y, out.y);
      return success;
    }
    // Adds one to the seed as a big-endian number, moving to the next higher byte only while a
    // byte wraps to zero: an end of 00 FF becomes 01 00.
    for (u32 i = seedSize; i-- > 0 && !++seed[i];) {
    }
  }
  return noSquareRoot;
}

}  // namespace

u32 spekeKeyGen(const EccParams* object, u32 variant, u32 seedLength, u32 passwordLength,
                const u8* password, EccPublicKey** generatorOut, EccPrivateKey** privateOut,
                EccPublicKey** publicOut, Context* ctx) {
  static constexpr u8 oid[] = {0x06, 0x05, 0x2B, 0x81, 0x04, 0x00, 0x23};
  if (!ctx) return nullContext;
  if (variant != knownVariant) return notAvailable;
  if (seedLength != seedSize) return bufferTooShort;
  if (!passwordLength) return inputTooShort;
  if (!password) return nullArgument;
  if (!generatorOut) return nullBuffer;
  if (!privateOut) return nullPrivateKey;
  if (!publicOut) return nullPublicKey;
  *generatorOut = nullptr;
  *privateOut = nullptr;
  *publicOut = nullptr;
  if (!object) return nullParams;
  if (object->type != typeEccParams) return wrongParams;
  const EcCurve& curve = *get(object).curve;
  if (!std::ranges::equal(oid, std::span(curve.oid, curve.oidLength))) return notAvailable;

  // The curve's cofactor is 1, so that every point on it generates the whole group.
  auto generator = createPublicKey(ctx);
  auto publicKey = createPublicKey(ctx);
  if (!generator || !publicKey) return noMemory;
  if (const u32 code = findGenerator(curve, passwordLength, password, generator->point, ctx))
    return code;
  EccPrivateKey* privateKey = nullptr;
  // Without private bytes the key is random. The public key isn't asked for, since it would belong
  // to the curve's own generator and not to the password's.
  if (const u32 code = qe_ECKeyPairGen(object, 0, nullptr, 0, nullptr, &privateKey, nullptr, ctx))
    return code;
  Owner<PrivateKey> ownedPrivate(static_cast<PrivateKey*>(privateKey), {ctx});
  if (const u32 code =
          qe_ECScalarMul(&curve, ownedPrivate->d, &generator->point, &publicKey->point, ctx))
    return code;
  *generatorOut = generator.release();
  *privateOut = ownedPrivate.release();
  *publicOut = publicKey.release();
  return success;
}

}  // namespace qe::ecc
