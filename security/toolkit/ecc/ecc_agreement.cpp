/*
 * Computes secrets that both sides of a key agreement reach from their own private keys and the
 * other's public keys. Each variant forms a scalar and a point, and writeShared multiplies them
 * and writes the coordinates. The raw functions give the x coordinate itself, one of them y as
 * well, while dh, dhCofac, dhKdfIeee and mqv run a raw function inside derive and give out only
 * what the key derivation makes of it. Scalars, shared points and intermediate secrets are wiped
 * on every way out.
 */
#include "security/toolkit/ecc/ecc.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/engine/limbs.h"
#include "security/toolkit/register.h"

// Secrets that two key pairs share: Diffie-Hellman, and MQV (IEEE 1363), which takes an ephemeral
// pair of each side too.
namespace qe::ecc {
namespace {

// Writes the coordinates of scalar * point, y only when asked for.
u32 writeShared(const Params& params, const u32* scalar, const EcPoint& point, u32* length, u8* x,
                u8* y, Context* ctx) {
  const EcField& field = *params.curve->prime;
  const u32 size = params.fieldLength();
  const bool fits = *length >= size;
  *length = size;
  // With no x buffer the call is a size query and ends before any point arithmetic. Otherwise x
  // and y, if wanted, must each hold the size reported, as one length serves both.
  if (!x) return success;
  if (!fits) return outputTooSmall;
  EcPoint shared;
  const Wiper wiper(shared, ctx);
  if (qe_ECScalarMul(params.curve, scalar, &point, &shared, ctx)) return sharedPointAtInfinity;
  qe_MpToBytes(true, field.words, shared.x, size, x);
  if (y) qe_MpToBytes(true, field.words, shared.y, size, y);
  return success;
}

u32 agree(bool cofactor, const EccParams* object, const EccPrivateKey* key,
          const EccPublicKey* peer, u32* length, u8* x, u8* y, Context* ctx) {
  if (!object) return nullParams;
  if (!key) return nullPrivateKey;
  if (!peer) return nullPublicKey;
  if (!length) return zeroLength;
  if (object->type != typeEccParams) return wrongParams;
  if (key->type != typeEccPrivateKey) return wrongPrivateKey;
  if (peer->type != typeEccPublicKey) return wrongPublicKey;
  const EcCurve& curve = *get(object).curve;
  SecretScalar scalar(ctx);
  // The cofactor goes into the scalar, so both variants share the single point multiplication in
  // writeShared. The plain variant copies the key as it is, which may be a number not below the
  // order.
  if (cofactor)
    curve.order->mul(curve.cofactor, get(key).d, scalar);
  else
    qe_MpCopy(curve.order->words, get(key).d, scalar);
  return writeShared(get(object), scalar, get(peer).point, length, x, y, ctx);
}

// Runs an agreement for a secret that only goes through a key derivation.
template <class Agreement>
u32 derive(KdfEntries::Derive* kdf, u32 infoLength, const u8* info, u32 length, u8* output,
           Context* ctx, const Agreement& agreement) {
  // Room for one coordinate of the widest field, at 4 bytes a word. The agreement gets this
  // capacity in secretLength and replaces it with the real size, and only that many bytes enter
  // the derivation.
  u8 secret[4 * EcField::maxWords];
  const Wiper wiper(secret, ctx);
  u32 secretLength = sizeof secret;
  if (const u32 code = agreement(&secretLength, secret)) return code;
  return kdf(secretLength, secret, infoLength, info, length, output, ctx);
}

}  // namespace

u32 dhRaw(const EccParams* params, const EccPrivateKey* key, const EccPublicKey* peer, u32* length,
          u8* output, Context* ctx) {
  return agree(false, params, key, peer, length, output, nullptr, ctx);
}
u32 dhCofacRaw(const EccParams* params, const EccPrivateKey* key, const EccPublicKey* peer,
               u32* length, u8* output, Context* ctx) {
  return agree(true, params, key, peer, length, output, nullptr, ctx);
}
u32 dhCofacRawXy(const EccParams* params, const EccPrivateKey* key, const EccPublicKey* peer,
                 u32* length, u8* x, u8* y, Context* ctx) {
  return agree(true, params, key, peer, length, x, y, ctx);
}

u32 dh(const EccParams* params, const EccPrivateKey* key, const EccPublicKey* peer, u32 infoLength,
       const u8* info, u32 length, u8* output, Context* ctx) {
  return derive(software::kdf.ansiSha1, infoLength, info, length, output, ctx,
                [&](u32* size, u8* z) { return dhRaw(params, key, peer, size, z, ctx); });
}
u32 dhCofac(const EccParams* params, const EccPrivateKey* key, const EccPublicKey* peer,
            u32 infoLength, const u8* info, u32 length, u8* output, Context* ctx) {
  return derive(software::kdf.ansiSha1, infoLength, info, length, output, ctx,
                [&](u32* size, u8* z) { return dhCofacRaw(params, key, peer, size, z, ctx); });
}
u32 dhKdfIeee(const EccParams* params, const EccPrivateKey* key, const EccPublicKey* peer,
              u32 infoLength, const u8* info, u32 length, u8* output, Context* ctx) {
  return derive(software::kdf.ieee, infoLength, info, length, output, ctx,
                [&](u32* size, u8* z) { return dhRaw(params, key, peer, size, z, ctx); });
}

u32 mqvRaw(const EccParams* object, const EccPrivateKey* key, const EccPrivateKey* ephemeral,
           const EccPublicKey* ephemeralPublic, const EccPublicKey* peer,
           const EccPublicKey* peerEphemeral, u32* length, u8* output, Context* ctx) {
  if (!length) return zeroLength;
  if (!peerEphemeral) return nullPeerEphemeralKey;
  if (!peer) return nullPeerStaticKey;
  if (!ephemeralPublic) return nullOwnEphemeralPublicKey;
  if (!ephemeral) return nullOwnEphemeralPrivateKey;
  if (!key) return nullPrivateKey;
  if (!object) return nullParams;
  if (object->type != typeEccParams) return wrongParams;
  if (key->type != typeEccPrivateKey) return wrongPrivateKey;
  if (ephemeral->type != typeEccPrivateKey) return wrongOwnEphemeralPrivateKey;
  if (ephemeralPublic->type != typeEccPublicKey) return wrongOwnEphemeralPublicKey;
  if (peer->type != typeEccPublicKey) return wrongPeerStaticKey;
  if (peerEphemeral->type != typeEccPublicKey) return wrongPeerEphemeralKey;
  const EcCurve& curve = *get(object).curve;
  const EcField& order = *curve.order;

  // The lower half of the bits of an ephemeral key's x, with a bit set above them
  using Half = Words<EcField::maxWords>;
  const auto halfOf = [&order](const EccPublicKey* from) {
    // For a 521-bit order, bits is 261 and top is 8: words 0 to 7 stay whole, word 8 keeps its low
    // 5 bits, and bit 5 of it, which is bit 261 overall, is set. The set bit means that the result
    // is never zero.
    const u32 bits = (order.bits + 1) / 2, top = bits / 32;
    Half half{};
    std::copy_n(get(from).point.x, top + 1, half.begin());
    half[top] = (half[top] & ((1u << bits % 32) - 1)) | 1u << bits % 32;
    return half;
  };
  SecretScalar scalar(ctx);
  EcPoint sum{};
  // A size query skips the arithmetic; writeShared then returns before it looks at the zero scalar
  // and sum.
  if (output) {
    // With private keys d and e and the half h of the own ephemeral x, the scalar is (e + h * d)
    // times the cofactor. The peer's sum is its ephemeral point plus its own half times its static
    // point, so both sides reach the same product. That holds only if ephemeralPublic belongs to
    // ephemeral.
    order.mul(halfOf(ephemeralPublic).data(), get(key).d, scalar);
    order.add(scalar, get(ephemeral).d, scalar);
    order.mul(scalar, curve.cofactor, scalar);
    // The peer's sum is public, so that only one multiplication sees the secret.
    qe_ECTwinScalarMul(&curve, Half{1}.data(), &get(peerEphemeral).point,
                       halfOf(peerEphemeral).data(), &get(peer).point, &sum);
  }
  return writeShared(get(object), scalar, sum, length, output, nullptr, ctx);
}

u32 mqv(const EccParams* params, const EccPrivateKey* key, const EccPrivateKey* ephemeral,
        const EccPublicKey* ephemeralPublic, const EccPublicKey* peer,
        const EccPublicKey* peerEphemeral, u32 infoLength, const u8* info, u32 length, u8* output,
        Context* ctx) {
  return derive(
      software::kdf.ansiSha1, infoLength, info, length, output, ctx, [&](u32* size, u8* z) {
        return mqvRaw(params, key, ephemeral, ephemeralPublic, peer, peerEphemeral, size, z, ctx);
      });
}

}  // namespace qe::ecc
