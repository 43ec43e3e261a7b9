/*
 * Routes calls for curves, key derivation, modes, ciphers and MACs to the provider entries
 * registered in the context. A creating call chooses by the number it is given, while later calls
 * on ciphers, modes and MACs choose by the `type` stored in the object. Where a table has no
 * entry, the result is the family's code for a missing provider, for curves and MACs raised by the
 * id or position. The argument checks run in an order that differs between operations, and the
 * first that fails decides the code.
 */
#include <cstring>
#include <string_view>

#include "security/toolkit/api.h"
#include "security/toolkit/ciphers/aes_modes.h"

// The operations that choose the provider from one of their arguments.
using namespace qe;
using namespace std::string_view_literals;

// Curves

namespace {

// Object identifiers in DER, in the order of the curves' ids.
constexpr std::string_view curveOids[] = {
    "\x06\x05\x2B\x81\x04\x00\x01"sv,                  // sect163k1
    "\x06\x05\x2B\x81\x04\x00\x0F"sv,                  // sect163r2
    "\x06\x05\x2B\x81\x04\x00\x1A"sv,                  // sect233k1
    "\x06\x05\x2B\x81\x04\x00\x1B"sv,                  // sect233r1
    "\x06\x05\x2B\x81\x04\x00\x03"sv,                  // sect239k1
    "\x06\x05\x2B\x81\x04\x00\x10"sv,                  // sect283k1
    "\x06\x05\x2B\x81\x04\x00\x11"sv,                  // sect283r1
    "\x06\x05\x2B\x81\x04\x00\x24"sv,                  // sect409k1
    "\x06\x05\x2B\x81\x04\x00\x25"sv,                  // sect409r1
    "\x06\x05\x2B\x81\x04\x00\x26"sv,                  // sect571k1
    "\x06\x05\x2B\x81\x04\x00\x27"sv,                  // sect571r1
    "\x06\x05\x2B\x81\x04\x00\x08"sv,                  // secp160r1
    "\x06\x08\x2A\x86\x48\xCE\x3D\x03\x01\x01"sv,      // secp192r1
    "\x06\x05\x2B\x81\x04\x00\x21"sv,                  // secp224r1
    "\x06\x08\x2A\x86\x48\xCE\x3D\x03\x01\x07"sv,      // secp256r1
    "\x06\x05\x2B\x81\x04\x00\x22"sv,                  // secp384r1
    "\x06\x05\x2B\x81\x04\x00\x23"sv,                  // secp521r1
    "\x06\x08\x2A\x86\x48\xCE\x3D\x03\x00\x01"sv,      // c2pnb163v1
    "\x06\x09\x2A\x81\x1C\xD7\x63\x01\x01\x02\x01"sv,  // 1.2.156.11235.1.1.2.1
    "\x06\x05\x2B\x81\x04\x00\x02"sv,                  // sect163r1
};
// This is also the id of the last curve, on which qe_ECCParamsCreate relies: a curve appended to
// the list would take over the special case of id 20.
constexpr u32 curveCount = std::size(curveOids);

}  // namespace

// Ids 1 to 18 use the slot `id - 1`. Id 19 has an object identifier but no slot, so it ends as
// `eccMissing + 19`, and id 20 takes the slot that 19 would have had, `create[18]`.
u32 qe_ECCParamsCreate(u32 curveId, Rng* rng, const Progress* progress, EccParams** out,
                       Context* ctx) {
  if (!ctx) return nullContext;
  if (curveId < 1 || curveId > curveCount) return curveUnsupported;
  CurveEntries::Create* create = nullptr;
  if (curveId == curveCount) {
    create = ctx->curves.create[curveCount - 2];
  } else if (curveId < curveCount - 1) {
    create = ctx->curves.create[curveId - 1];
  }
  return create ? create(rng, progress, out, ctx) : eccMissing + curveId;
}

// Asks the provider for the encoded object identifier and looks it up in `curveOids`. The id is
// the index plus one, so secp256r1 at index 14 gives 15. An identifier that isn't in the list
// gives `notAvailable` and leaves `id` alone.
u32 qe_ECCParamsCurveIdGet(const EccParams* params, u32* id, Context* ctx) {
  u8 oid[256];
  u32 length = sizeof oid;
  if (const u32 code = qe_ECCParamsGet(params, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr, &length, oid, ctx)) {
    return code;
  }
  for (u32 i = 0; i < curveCount; ++i) {
    // Comparing the lengths first keeps the compare within both strings and stops a mere prefix
    // from matching.
    if (length == curveOids[i].size() &&
        qe_CtxMemCompare(oid, curveOids[i].data(), length, ctx) == 0) {
      // A caller may pass null to learn only whether the curve is known.
      if (id) *id = i + 1;
      return success;
    }
  }
  return notAvailable;
}

namespace {

// A signature's value, with zeros in front when it is shorter than the curve's order.
class PaddedValue {
 public:
  // A value that is null, empty, as long as the order or longer stays as it came; nothing is cut
  // off here. With an order of 4 bytes, 01 02 03 is copied to offset 4 - 3 = 1 of the zero-filled
  // buffer and becomes 00 01 02 03.
  PaddedValue(u32 length, const u8* value, u32 orderLength, Context* ctx)
      : length(length),
        value(value),
        pads_(value && length && length < orderLength),
        buffer_(pads_ ? orderLength : 0, ctx) {
    if (!pads_ || !buffer_) return;
    qe_CtxMemCopy(buffer_.get() + orderLength - length, value, length, ctx);
    this->length = orderLength;
    this->value = buffer_.get();
  }
  // False means that an allocation failed. Without padding the count is 0, for which Scratch still
  // takes one byte, so an unpadded value also turns true once that byte is there.
  explicit operator bool() const { return static_cast<bool>(buffer_); }

  u32 length;
  // Points either to the caller's bytes, which must outlive this object, or into `buffer_`, which
  // is wiped and released with it.
  const u8* value;

 private:
  // Must stay declared before `buffer_`, whose size is computed from it: members are initialised
  // in the order of their declaration.
  bool pads_;
  Scratch<u8> buffer_;
};

}  // namespace

// Gets the length of the curve's order from the parameters, then widens s and r to it before
// handing them over. The padded copies last only until the return, so the provider can't keep
// pointers to them. Its code is returned as it is.
u32 qe_ECDSANoHashVerify(const EccParams* params, const EccPublicKey* key, u32 digestLength,
                         const u8* digest, u32 sLength, const u8* s, u32 rLength, const u8* r,
                         u32* valid, Context* ctx) {
  if (!ctx) return nullContext;
  if (!ctx->ecc.dsaNoHashVerify) return eccMissing;
  u32 orderLength = 0;
  if (const u32 code = qe_ECCParamsGet(params, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr, nullptr, nullptr, &orderLength,
                                       nullptr, nullptr, nullptr, nullptr, nullptr, ctx)) {
    return code;
  }
  const PaddedValue paddedS(sLength, s, orderLength, ctx), paddedR(rLength, r, orderLength, ctx);
  if (!paddedS || !paddedR) return noMemory;
  return ctx->ecc.dsaNoHashVerify(params, key, digestLength, digest, paddedS.length, paddedS.value,
                                  paddedR.length, paddedR.value, valid, ctx);
}

// Key derivation

u32 qe_KDFDerive(u32 selector, u32 secretLength, const u8* secret, u32 infoLength, const u8* info,
                 u32 outputLength, u8* output, Context* ctx) {
  if (!ctx) return nullContext;
  const KdfEntries& kdf = ctx->kdf;
  // These six selectors share one entry, which gets the selector as its first argument, unlike the
  // entries below.
  if (selector >= 0x102 && selector <= 0x107) {
    return kdf.nistAlt1 ? kdf.nistAlt1(selector, secretLength, secret, infoLength, info,
                                       outputLength, output, ctx)
                        : kdfNistMissing;
  }
  // The rows stand in the order of selectors 1 to 6, so moving one changes what a selector means.
  // Selector 3 picks index 2, the SHA-224 entry, or its own code when that is absent.
  const struct {
    KdfEntries::Derive* derive;
    Code missing;
  } families[] = {{kdf.ieee, kdfIeeeMissing},
                  {kdf.ansiSha1, kdfAnsiSha1Missing},
                  {kdf.ansiSha224, kdfAnsiSha224Missing},
                  {kdf.ansiSha256, kdfAnsiSha256Missing},
                  {kdf.ansiSha384, kdfAnsiSha384Missing},
                  {kdf.ansiSha512, kdfAnsiSha512Missing}};
  // Zero has to be refused here, since `selector - 1` would wrap round to a huge index.
  if (selector < 1 || selector > std::size(families)) return kdfUnsupported;
  const auto& [derive, missing] = families[selector - 1];
  return derive ? derive(secretLength, secret, infoLength, info, outputLength, output, ctx)
                : missing;
}

// Modes: of the four that have a number, two have a provider.

u32 qe_ModeKeyCreate(const SymParams* params, SymKey* key, u32 mode, ModeKey** out, Context* ctx) {
  if (!out) return nullKeyHandle;
  if (!params) return nullParams;
  if (!key) return nullKey;
  // Modes 3 and 4 pass this check although they have no table, and give `modeMissing` once there
  // is a context. Mode 5 gives `badMode` even without one.
  if (mode < 1 || mode > 4) return badMode;
  if (!ctx) return nullContext;
  if (mode > 2) return modeMissing;
  const auto create = (mode == 1 ? ctx->mode1 : ctx->mode2).paramsCreate;
  return create ? create(params, key, out, ctx) : modeMissing;
}

u32 qe_ModeKeyDestroy(ModeKey** handle, Context* ctx) {
  if (!handle) return nullKeyHandle;
  if (!*handle) return nullKey;
  // The low four bits tell the mode: 0 belongs to `mode1` and 1 to `mode2`. Kinds 2 and 6 are
  // recognised but have no table, so they give `modeMissing`. The rest, such as 3 in type 0x6003,
  // give `badMode`.
  const u32 kind = (*handle)->type & 0xF;
  if (kind != 0 && kind != 1 && kind != 2 && kind != 6) return badMode;
  if (!ctx) return nullContext;
  if (kind > 1) return modeMissing;
  const auto destroy = (kind == 0 ? ctx->mode1 : ctx->mode2).paramsDestroy;
  return destroy ? destroy(handle, ctx) : modeMissing;
}

// Symmetric ciphers. Objects of three other kinds could exist, but nothing provides them.

namespace {

// Sorts an object by bits 8 to 11 of its type and succeeds only for 0x200, the kind that goes on
// to AES; type 0x3300, say, is of kind 0x300. The three other known kinds need a context before
// they are reported missing. For 0x200 a null context passes, so it is left to the call that
// follows. An unknown kind gives the caller's `wrongType`, whatever the context.
u32 checkKind(u32 type, Code wrongType, Context* ctx) {
  switch (type & 0xF00) {
    case 0x200:
      return success;
    case 0x000:
      return ctx ? symmetric2Missing : nullContext;
    case 0x300:
      return ctx ? symmetric3Missing : nullContext;
    case 0xA00:
      return ctx ? symmetric5Missing : nullContext;
    default:
      return wrongType;
  }
}

// The mode numbers of AES differ from those that all ciphers share.
u32 aesMode(u32 mode) {
  // Only the low byte is translated: 5 becomes 4, 6 becomes 3 and 8 becomes 6. The bits above it
  // are kept, so 0x8006 becomes 0x8003 while 0x8007 stays.
  const u32 number = mode & 0xFF;
  return (mode & ~0xFFu) | (number == 5 ? 4 : number == 6 ? 3 : number == 8 ? 6 : number);
}

}  // namespace

u32 qe_SymParamsCreate(u32 algorithm, u32 mode, Rng* rng, u32 reserved, SymParams** out,
                       Context* ctx) {
  if (algorithm < 1 || algorithm > 10) return symmetricAlgorithmUnsupported;
  const u32 number = mode & 0xFF;
  // Algorithms 4, 9 and 10 go to AES. Numbers 3 and 4 are refused before the translation, because
  // aesMode would pass them on unchanged and they would then select the AES modes that 6 and 5
  // stand for.
  if (algorithm == 4 || algorithm >= 9) {
    if (number > 8 || number == 3 || number == 4) return badMode;
    return qe_AESParamsCreate(aesMode(mode), 128, rng, reserved, out, ctx);
  }
  // The whole mode is compared here, not just its low byte, so bits above that are refused as
  // well. Algorithm 5 is exempt and reports its missing provider whatever the mode.
  if (algorithm != 5 && mode > 4) return badMode;
  if (!ctx) return nullContext;
  return algorithm < 4 ? symmetric2Missing : algorithm == 5 ? symmetric5Missing : symmetric3Missing;
}

u32 qe_SymParamsDestroy(SymParams** handle, Context* ctx) {
  if (!handle) return nullParamsHandle;
  if (!*handle) return nullParams;
  // The top four bits are checked before the kind, because checkKind looks only at the bits below
  // them and couldn't tell parameters from another object.
  if (((*handle)->type & 0xF000) != 0x3000) return wrongParams;
  if (const u32 code = checkKind((*handle)->type, wrongParams, ctx)) return code;
  return qe_AESParamsDestroy(handle, ctx);
}

u32 qe_SymBegin(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv, SymCtx** out,
                Context* ctx) {
  if (!params) return nullParams;
  if (const u32 code = checkKind(params->type, wrongParams, ctx)) return code;
  return qe_AESBegin(params, key, ivLength, iv, out, ctx);
}

u32 qe_SymBeginV2(const SymParams* params, SymKey* key, u32 mode, u32 ivLength, const u8* iv,
                  SymCtx** out, Context* ctx) {
  if (!params) return nullParams;
  if (const u32 code = checkKind(params->type, wrongParams, ctx)) return code;
  // The mode arrives in the shared numbering, as in qe_SymParamsCreate, and needs the same
  // translation.
  return call::Aes<&AesEntries::beginV2>{}(params, key, aesMode(mode), ivLength, iv, out, ctx);
}

u32 qe_SymEncrypt(SymCtx* object, u32 length, const u8* input, u8* output, Context* ctx) {
  if (!object) return nullObject;
  if (const u32 code = checkKind(object->type, wrongObject, ctx)) return code;
  return qe_AESEncrypt(object, length, input, output, ctx);
}

u32 qe_SymDecrypt(SymCtx* object, u32 length, const u8* input, u8* output, Context* ctx) {
  if (!object) return nullObject;
  if (const u32 code = checkKind(object->type, wrongObject, ctx)) return code;
  return call::Aes<&AesEntries::decrypt>{}(object, length, input, output, ctx);
}

u32 qe_SymEnd(SymCtx** handle, Context* ctx) {
  if (!handle) return nullHandle;
  if (!*handle) return nullObject;
  if (const u32 code = checkKind((*handle)->type, wrongObject, ctx)) return code;
  return qe_AESEnd(handle, ctx);
}

// Passes the shared functions to the template as its steps instead of calling AES directly, so the
// kind of the parameters is checked in qe_SymBegin and not here.
u32 qe_SymEncryptMsg(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv, u32 length,
                     const u8* input, u8* output, Context* ctx) {
  return qe_AESMsgTemplate(qe_SymBegin, qe_SymEncrypt, qe_SymEnd, params, key, ivLength, iv, length,
                           input, output, ctx);
}

// Differs from encryption only in the middle step; begin and end serve both directions.
u32 qe_SymDecryptMsg(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv, u32 length,
                     const u8* input, u8* output, Context* ctx) {
  return qe_AESMsgTemplate(qe_SymBegin, qe_SymDecrypt, qe_SymEnd, params, key, ivLength, iv, length,
                           input, output, ctx);
}

// MACs

namespace {

// Calls the entry of the MAC family at a position, 1 to 8. Two of the families have a provider.
template <class... Parameters, class... Arguments>
u32 callMac(u32 position, u32 (*HmacEntries::*entry)(Parameters...), Context* ctx,
            Arguments... arguments) {
  // Stands in for the six positions without a table. Its entries are null, so the call ends as
  // `macMissing + position`, and the caller can tell from the code which family was wanted.
  static constexpr Table<HmacEntries> none{};
  // `ctx` must not be null here; the callers check it first.
  const HmacEntries& family = position == 4   ? ctx->hmacSha256
                              : position == 6 ? ctx->hmacSha512
                                              : none;
  const auto function = family.*entry;
  return function ? function(arguments..., ctx) : macMissing + position;
}

// Turns a key's type into the position that callMac takes: 0x4B07 to 0x4B0C give 1 to 6, and two
// more types give 7 and 8. Zero means that it is no MAC key. Callers must test for that, or
// callMac would report it as a missing family.
u32 keyPosition(u32 type) {
  if (type >= 0x4B07 && type <= 0x4B0C) return type - 0x4B06;
  return type == 0x4C00 ? 7 : type == 0x4C02 ? 8 : 0;
}

u32 ctxPosition(u32 type) {
  // The types of MAC contexts don't follow the order of the positions, hence this table. 0x4B03 is
  // index 2 and gives 4, the SHA-256 family, whose key type is 0x4B0A; 0x4B05 gives 6, the SHA-512
  // family.
  constexpr u8 hmacs[] = {2, 1, 4, 5, 6, 3};
  if (type >= 0x4B01 && type <= 0x4B06) return hmacs[type - 0x4B01];
  return type == 0x4C01 ? 7 : type == 0x4C03 ? 8 : 0;
}

}  // namespace

u32 qe_MACKeySet(u32 selector, u32 keyLength, const u8* key, MacKey** out, Context* ctx) {
  if (!ctx) return nullContext;
  if (selector == 0x104) return callMac(7, &HmacEntries::keySet, ctx, keyLength, key, out);
  // These three share position 8, and its entry isn't told the selector. Only the key length can
  // tell them apart there, so it must be exactly 16, 24 or 32 bytes. A wrong length is reported
  // even when there is no provider.
  if (selector == 0x204 || selector == 0x209 || selector == 0x20A) {
    const u32 needed = selector == 0x204 ? 16 : selector == 0x209 ? 24 : 32;
    if (keyLength != needed) return badKeyLength;
    return callMac(8, &HmacEntries::keySet, ctx, keyLength, key, out);
  }
  if (selector < 3 || selector > 8) return macSelectorUnsupported;
  // Selectors 3 to 8 become positions 1 to 6, so selector 6 reaches position 4.
  return callMac(selector - 2, &HmacEntries::keySet, ctx, keyLength, key, out);
}

u32 qe_MACKeyDestroy(MacKey** handle, Context* ctx) {
  if (!ctx) return nullContext;
  if (!handle) return nullKeyHandle;
  if (!*handle) return nullKey;
  const u32 position = keyPosition((*handle)->type);
  return position ? callMac(position, &HmacEntries::keyDestroy, ctx, handle) : wrongKey;
}

u32 qe_MACBegin(const MacKey* key, MacCtxV2** out, Context* ctx) {
  if (!ctx) return nullContext;
  if (!key) return nullKey;
  // Begin reads the type of the key, whereas update and end read the type of the object that begin
  // made, so each side has its own mapping to the same position.
  const u32 position = keyPosition(key->type);
  return position ? callMac(position, &HmacEntries::beginV2, ctx, key, out) : wrongKey;
}

u32 qe_MACUpdate(MacCtxV2* object, u32 length, const u8* data, Context* ctx) {
  if (!ctx) return nullContext;
  if (!object) return nullObject;
  const u32 position = ctxPosition(object->type);
  return position ? callMac(position, &HmacEntries::updateV2, ctx, object, length, data)
                  : wrongObject;
}

u32 qe_MACEnd(MacCtxV2** handle, u32* tagLength, u8* tag, Context* ctx) {
  if (!ctx) return nullContext;
  if (!handle) return nullHandle;
  if (!*handle) return nullObject;
  const u32 position = ctxPosition((*handle)->type);
  return position ? callMac(position, &HmacEntries::endV2, ctx, handle, tagLength, tag)
                  : wrongObject;
}
