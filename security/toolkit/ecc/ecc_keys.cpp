/*
 * Makes ECC key objects from bytes or from random numbers, and converts points to and from their
 * encoded form. In qe_ECKeyPairGen the private scalar comes first, imported or drawn by
 * generateScalar; the public point is then either decoded, after qe_ECFormatCheck has approved its
 * first byte and length, or computed from that scalar. Random bytes and digests both pass through
 * qe_ECHashToInteger, which cuts them to a number of bits. New keys stay with their owners until
 * no step can fail any more.
 */
#include <algorithm>

#include "security/toolkit/api.h"
#include "security/toolkit/ecc/ecc.h"
#include "security/toolkit/engine/integers.h"

using namespace qe;

namespace {

constexpr u32 maxWords = EcField::maxWords;

u32 lengthOf(EcFormat format, u32 fieldLength) {
  return format == EcFormat::compressed ? fieldLength + 1 : 2 * fieldLength + 1;
}

// A random number below the order: 64 bits more than that has, so that none is likelier.
u32 generateScalar(const ecc::Params& params, u32* d, Context* ctx) {
  // Parameters made without a generator can still import keys; only drawing a new one ends here.
  if (!params.rng) return nullRng;
  const EcField& order = *params.curve->order;
  // For an order of 521 bits this is 585, so 74 bytes are drawn and qe_ECHashToInteger shifts out
  // the 592 - 585 = 7 surplus bits. The result is wider than the order, hence the double-width
  // buffer and reduceProduct.
  const u32 bits = order.bits + 64;
  u8 random[4 * maxWords + 8];
  u32 wide[2 * maxWords];
  const Wiper wipeRandom(random, ctx);
  const Wiper wipeWide(wide, ctx);
  u32 length = (bits + 7) / 8;
  if (const u32 code = qe_RngGetBytes(params.rng, length, random, ctx)) return code;
  qe_ECHashToInteger(bits, &length, random);
  qe_MpFromBytes(length, random, 2 * order.words, wide);
  order.reduceProduct(wide, d);
  return success;
}

}  // namespace

ecc::Owner<ecc::PrivateKey> ecc::createPrivateKey(Context* ctx) {
  auto* key = create<PrivateKey>(ctx);
  if (key) key->type = typeEccPrivateKey;
  return {key, Destroyer{ctx}};
}

ecc::Owner<ecc::PublicKey> ecc::createPublicKey(Context* ctx) {
  auto* key = create<PublicKey>(ctx);
  if (key) key->type = typeEccPublicKey;
  return {key, Destroyer{ctx}};
}

// Keeps the leftmost bits of the digest. With 161 bits, a digest of 64 bytes is cut to 21 and
// shifted right by 7, while one of 20 bytes is used whole. The shift works in place, so it needs a
// copy. The result is below 2^bits but not reduced modulo the order, and scalar must have room for
// maxWords words.
void ecc::digestToScalar(u32 bits, u32 digestLength, const u8* digest, u32* scalar) {
  u8 kept[4 * maxWords];
  u32 length = std::min(digestLength, (bits + 7) / 8);
  std::copy_n(digest, length, kept);
  qe_ECHashToInteger(bits, &length, kept);
  qe_MpFromBytes(length, kept, maxWords, scalar);
}

EcFormat qe_ECFormatOfMode(const ecc::Params& params, u32* length) {
  // Bits 1 and 2 choose the format, and both 0 and 2 mean uncompressed. Bit 0 is left to
  // qe_ECFormatCheck.
  const u32 mode = params.mode & 6;
  const EcFormat format = mode == 4   ? EcFormat::compressed
                          : mode == 6 ? EcFormat::hybrid
                                      : EcFormat::uncompressed;
  *length = lengthOf(format, params.fieldLength());
  return format;
}

u32 qe_ECFormatCheck(const ecc::Params& params, u8 first, EcFormat* format, u32* length) {
  *length = 0;
  switch (first) {
    case 2:
    case 3:
      *format = EcFormat::compressed;
      break;
    case 4:
      *format = EcFormat::uncompressed;
      break;
    case 6:
    case 7:
      *format = EcFormat::hybrid;
      break;
    default:
      return invalidValue;
  }
  u32 ownLength;
  // With bit 0 of the mode set, only the format chosen by the mode passes: mode 5 takes a first
  // byte of 2 or 3 and refuses 4.
  if (params.mode & 1 && *format != qe_ECFormatOfMode(params, &ownLength)) return invalidValue;
  *length = lengthOf(*format, params.fieldLength());
  return success;
}

u32 qe_ECPointEncode(const EcCurve& curve, const EcPoint& point, EcFormat format, u32 length,
                     u8* out) {
  const EcField& field = *curve.prime;
  const u32 size = field.bytes();
  if (!out) return nullPointOutput;
  if (length < lengthOf(format, size)) return bufferTooShort;
  // Both coordinates zero stand for the point at infinity, which has no encoding here.
  if (qe_MpIsZero(field.words, point.x) && qe_MpIsZero(field.words, point.y))
    return pointAtInfinity;
  const u8 odd = point.y[0] & 1;
  // An odd y gives 3 or 7, an even one 2 or 6; the uncompressed form has 4 for both.
  out[0] = format == EcFormat::compressed ? 2 + odd : format == EcFormat::hybrid ? 6 + odd : 4;
  qe_MpToBytes(true, field.words, point.x, size, out + 1);
  if (format != EcFormat::compressed)
    qe_MpToBytes(true, field.words, point.y, size, out + 1 + size);
  return success;
}

// Takes each of the three formats whatever the mode says, and ignores bytes after the point. A
// caller that wants the mode kept and the length exact must check them first, as qe_ECKeyPairGen
// does.
u32 qe_ECPointDecode(const EcCurve& curve, u32 length, const u8* bytes, EcPoint& out) {
  const EcField& field = *curve.prime;
  const u32 size = field.bytes();
  if (!length) return bufferTooShort;
  const u8 first = bytes[0];
  if (first < 2 || first > 7 || first == 5) return invalidValue;
  const bool compressed = first < 4;
  if (length < (compressed ? size : 2 * size) + 1) return bufferTooShort;

  out = {};
  const auto read = [&](const u8* from, u32* coordinate) {
    qe_MpFromBytes(size, from, field.words, coordinate);
    // A coordinate equal to the modulus or above it is refused, not reduced, so no second encoding
    // of the same coordinate gets in.
    return qe_MpCompare(field.words, coordinate, field.words, field.modulus) < 0;
  };
  if (!read(bytes + 1, out.x)) return invalidValue;

  u32 square[maxWords];
  curve.ySquare(out.x, square);
  if (compressed) {
    // A failing root means that no point of the curve has this x.
    if (field.sqrt(square, out.y, curve.progress)) return invalidValue;
    // The roots are y and p - y. As p is odd, one is even and the other odd, so the low bit of the
    // first byte settles which is meant.
    if ((out.y[0] & 1) != (first & 1)) field.sub(field.modulus, out.y, out.y);
    return success;
  }
  if (!read(bytes + 1 + size, out.y)) return invalidValue;
  u32 ySquare[maxWords];
  field.mul(out.y, out.y, ySquare);
  return field.equal(square, ySquare) ? success : invalidValue;
}

void qe_ECHashToInteger(u32 bits, u32* length, u8* digest) {
  const u32 size = (bits + 7) / 8;
  if (*length < size) return;
  std::fill(digest + size, digest + *length, 0);
  *length = size;
  const u32 shift = size * 8 - bits;
  // Runs from the last byte to the first, because each byte takes low bits from the one before it,
  // which must not be shifted yet. With a shift of 7, byte i becomes its own top bit below the low
  // 7 bits of byte i - 1. A shift of 0 skips the loop.
  for (u32 i = size; shift && i-- > 0;)
    digest[i] = static_cast<u8>(digest[i] >> shift | (i ? digest[i - 1] << (8 - shift) : 0));
}

u32 qe_ECKeyPairGen(const EccParams* object, u32 privateLength, const u8* privateBytes,
                    u32 publicLength, const u8* publicBytes, EccPrivateKey** privateOut,
                    EccPublicKey** publicOut, Context* ctx) {
  if (!object) return nullParams;
  if (privateLength && !privateBytes) return nullPrivateKeyData;
  if (publicLength && !publicBytes) return nullPublicKeyData;
  if (object->type != typeEccParams) return wrongParams;
  const ecc::Params& params = ecc::get(object);
  const EcCurve& curve = *params.curve;
  // Cleared before the remaining checks, so a caller finds null after a later failure.
  if (privateOut) *privateOut = nullptr;
  if (publicOut) *publicOut = nullptr;
  if (privateLength && privateLength != params.orderLength()) return badPrivateKeyLength;

  ecc::SecretScalar d(ctx);
  // The scalar is needed for a private key or to compute the public one; with public bytes alone
  // it stays unused.
  if (privateOut || !publicLength) {
    if (privateLength) {
      qe_MpFromBytes(privateLength, privateBytes, curve.order->words, d);
      if (qe_MpIsZero(curve.order->words, d)) return zeroPrivateKey;
    } else {
      if (!privateOut) return zeroPrivateKey;  // there is nothing to compute a public key from
      if (const u32 code = generateScalar(params, d, ctx)) return code;
    }
  }
  // Declared outside the block so that it still owns the private key while the public part can
  // fail; an early return then frees it.
  ecc::Owner<ecc::PrivateKey> privateKey(nullptr, {ctx});
  if (privateOut) {
    privateKey = ecc::createPrivateKey(ctx);
    if (!privateKey) return noMemory;
    qe_MpCopy(curve.order->words, d, privateKey->d);
  }
  if (publicOut) {
    auto publicKey = ecc::createPublicKey(ctx);
    if (!publicKey) return noMemory;
    if (publicLength) {
      EcFormat format;
      u32 length;
      if (const u32 code = qe_ECFormatCheck(params, *publicBytes, &format, &length)) return code;
      if (publicLength != length) return badPublicKeyLength;
      if (const u32 code = qe_ECPointDecode(curve, length, publicBytes, publicKey->point))
        return code;
    } else if (const u32 code =
                   qe_ECScalarMul(&curve, d, curve.generator, &publicKey->point, ctx)) {
      return code;
    }
    *publicOut = publicKey.release();
  }
  if (privateOut) *privateOut = privateKey.release();
  return success;
}
