/*
 * Manages the parameters and keys of elliptic curve operations and fills the entry tables through
 * which they are reached. createParams joins a curve, a random number source and a point format in
 * one Params object, from which the key functions learn sizes and encodings. Keys are made by
 * qe_ECKeyPairGen, through keyGen or keySet, and leave as bytes through keyGet. Export, import and
 * copy are built from these steps. Keys have to be destroyed while their parameters still exist,
 * because keyDestroy checks the parameters before it releases anything.
 */
#include "security/toolkit/ecc/ecc.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/register.h"

// Parameters and keys of the software ECC provider.
namespace qe::ecc {
namespace {

using CreateCurve = u32(const Progress*, EcCurve**, Context*);

// The handle is cleared first and set only once the curve exists, so a caller never sees
// half-built parameters. Mode 4 means format 4 with the strict bit clear. When the curve can't be
// made, the object is released here, because nobody else knows of it yet.
u32 createParams(CreateCurve* createCurve, Rng* rng, const Progress* progress, EccParams** out,
                 Context* ctx) {
  if (!out) return nullParamsHandle;
  *out = nullptr;
  auto* params = create<Params>(ctx);
  if (!params) return noMemory;
  params->type = typeEccParams;
  params->mode = 4;
  params->rng = rng;
  if (const u32 code = createCurve(progress, &params->curve, ctx)) {
    destroy(params, ctx);
    return code;
  }
  *out = params;
  return success;
}

// The curve belongs to the parameters and goes first. If that fails, the object and the caller's
// handle stay as they were, and the handle is cleared only after both are gone.
u32 paramsDestroy(EccParams** handle, Context* ctx) {
  if (!handle) return nullParamsHandle;
  if (!*handle) return nullParams;
  if ((*handle)->type != typeEccParams) return wrongParams;
  auto* params = static_cast<Params*>(*handle);
  if (const u32 code = qe_ECCurveDestroy(&params->curve, ctx)) return code;
  destroy(params, ctx);
  *handle = nullptr;
  return success;
}

// Format and strictness share one number: the formats 2, 4 and 6 leave bit 0 free for the strict
// flag. Format 6 with strict 1 is stored as 7, which paramsModeGet splits again into 7 & 1 = 1 and
// 7 & 6 = 6.
u32 paramsModeSet(u32 strict, u32 format, EccParams* params, Context*) {
  if (strict > 1 || (format != 2 && format != 4 && format != 6)) return invalidValue;
  if (!params) return nullParams;
  if (params->type != typeEccParams) return wrongParams;
  static_cast<Params*>(params)->mode = format | strict;
  return success;
}

u32 paramsModeGet(const EccParams* params, u32* strict, u32* format, Context*) {
  if (!params) return nullParams;
  if (params->type != typeEccParams) return wrongParams;
  if (strict) *strict = get(params).mode & 1;
  if (format) *format = get(params).mode & 6;
  return success;
}

// Gives a value of which the caller asks for the length, or for the bytes too.
template <class Write>
u32 give(u32 size, u32* length, u8* out, const Write& write) {
  if (!length) return success;
  // The capacity has to be compared before the needed size overwrites it. The caller thus learns
  // the size even when the buffer is too small or absent, while a null length means that the value
  // isn't wanted at all.
  const bool fits = *length >= size;
  *length = size;
  if (!out) return success;
  if (!fits) return outputTooSmall;
  write(out);
  return success;
}

// The values are given one after the other, and the first buffer that is too small ends the call:
// values before it are already written, and the lengths after it are not updated. To learn all
// sizes in one call, pass the lengths with null buffers.
u32 paramsGet(const EccParams* object, u32* fieldType, u32* pLength, u8* p, u32* seedLength,
              u8* seed, u32* aLength, u8* a, u32* bLength, u8* b, u32* gLength, u8* g, u32* nLength,
              u8* n, u32* hLength, u8* h, u32* oidLength, u8* oid, Context*) {
  if (!object) return nullParams;
  if (object->type != typeEccParams) return wrongParams;
  const Params& params = get(object);
  const EcCurve& curve = *params.curve;
  const auto number = [](const EcField& field, const u32* words, u32* length, u8* out) {
    const u32 size = field.bytes();
    return give(size, length, out,
                [&](u8* to) { qe_MpToBytes(true, field.words, words, size, to); });
  };
  const auto bytes = [](const u8* from, u32 size, u32* length, u8* out) {
    return give(size, length, out, [&](u8* to) { std::memcpy(to, from, size); });
  };
  if (fieldType) *fieldType = 3;  // a prime field
  if (const u32 code = number(*curve.prime, curve.prime->modulus, pLength, p)) return code;
  if (const u32 code = bytes(curve.seed, 20, seedLength, seed)) return code;
  if (const u32 code = number(*curve.prime, curve.a, aLength, a)) return code;
  if (const u32 code = number(*curve.prime, curve.b, bLength, b)) return code;
  u32 pointLength;
  // The generator's length isn't fixed by the curve alone, as it follows the point format that is
  // set in the parameters, so changing the mode changes the size reported here.
  const EcFormat format = qe_ECFormatOfMode(params, &pointLength);
  if (const u32 code = give(pointLength, gLength, g, [&](u8* to) {
        qe_ECPointEncode(curve, *curve.generator, format, pointLength, to);
      }))
    return code;
  if (const u32 code = number(*curve.order, curve.order->modulus, nLength, n)) return code;
  // The cofactor is written at the full byte length of the order, however small it is, so its
  // buffer must be as large as the one for the order.
  if (const u32 code = number(*curve.order, curve.cofactor, hLength, h)) return code;
  return bytes(curve.oid, curve.oidLength, oidLength, oid);
}

u32 keyGen(const EccParams* params, EccPrivateKey** privateKey, EccPublicKey** publicKey,
           Context* ctx) {
  return qe_ECKeyPairGen(params, 0, nullptr, 0, nullptr, privateKey, publicKey, ctx);
}

u32 keySet(const EccParams* params, u32 privateLength, const u8* privateBytes, u32 publicLength,
           const u8* publicBytes, EccPrivateKey** privateKey, EccPublicKey** publicKey,
           Context* ctx) {
  // A private key that is asked for must come with its bytes. A public key may come without,
  // provided that the private bytes are there to compute it from; with neither, there is nothing
  // to make it of.
  if (privateKey && !(privateLength && privateBytes)) return nullPrivateKeyData;
  if (publicKey && !(privateLength && privateBytes) && !(publicLength && publicBytes))
    return nullPublicKeyData;
  return qe_ECKeyPairGen(params, privateLength, privateBytes, publicLength, publicBytes, privateKey,
                         publicKey, ctx);
}

u32 keyGet(const EccParams* object, const EccPrivateKey* privateKey, const EccPublicKey* publicKey,
           u32* privateLength, u8* privateOut, u32* publicLength, u8* publicOut, Context*) {
  if (!object) return nullParams;
  if (!privateKey && !publicKey) return nullArgument;
  if (object->type != typeEccParams) return wrongParams;
  if (privateKey && privateKey->type != typeEccPrivateKey) return wrongPrivateKey;
  if (publicKey && publicKey->type != typeEccPublicKey) return wrongPublicKey;
  const Params& params = get(object);
  const u32 privateSize = params.orderLength();
  u32 publicSize;
  const EcFormat format = qe_ECFormatOfMode(params, &publicSize);
  // Differs from give in that a null length is an error, since the key was asked for by passing
  // it. A null output only queries the size, so any incoming length will do then.
  const auto check = [](u32 size, u32* length, const u8* out, u32 tooSmall) -> u32 {
    if (!length) return nullKeyLength;
    const bool fits = !out || *length >= size;
    *length = size;
    return fits ? u32{success} : tooSmall;
  };
  // Both lengths are checked before either key is written, so a public buffer that is too short
  // leaves the private key's buffer untouched.
  if (privateKey) {
    if (const u32 code = check(privateSize, privateLength, privateOut, badPrivateKeyLength))
      return code;
  }
  if (publicKey) {
    if (const u32 code = check(publicSize, publicLength, publicOut, badPublicKeyLength))
      return code;
  }
  if (privateKey && privateOut)
    qe_MpToBytes(true, params.curve->order->words, get(privateKey).d, privateSize, privateOut);
  if (!publicKey || !publicOut) return success;
  return qe_ECPointEncode(*params.curve, get(publicKey).point, format, publicSize, publicOut);
}

u32 keyExpand(const EccParams* object, u32, EccPublicKey* key, Context* ctx) {
  if (!object) return nullParams;
  if (!key) return nullPublicKey;
  if (object->type != typeEccParams) return wrongParams;
  if (key->type != typeEccPublicKey) return wrongPublicKey;
  const EcCurve& curve = *get(object).curve;
  EcPoint& point = static_cast<PublicKey*>(key)->point;
  // A point that already has a table is done, so expanding a key twice neither builds the table
  // again nor loses the first one.
  if (point.table) return success;
  const u32 length = curve.points->tableSize(curve.tableMode);
  auto* table = static_cast<u32*>(qe_CtxAlloc(length, ctx));
  if (!table) return noMemory;
  curve.points->tableBuild(curve.tableMode, point, table, curve.progress);
  // The point gets its table only after the build. A nonzero ownedLength marks the table as the
  // key's own: Destroyer frees it with exactly this length, and without it the memory would never
  // be released.
  point.table = table;
  point.ownedLength = length;
  return success;
}

u32 keyDestroy(const EccParams* params, EccPrivateKey** privateKey, EccPublicKey** publicKey,
               Context* ctx) {
  // All checks come before the first release, so a wrong handle among the two leaves both keys
  // alive. A null pointer to a handle means that this key isn't to be destroyed, whereas a handle
  // that holds null is an error.
  if (privateKey && !*privateKey) return nullPrivateKey;
  if (publicKey && !*publicKey) return nullPublicKey;
  if (!params) return nullParams;
  if (params->type != typeEccParams) return wrongParams;
  if (privateKey && (*privateKey)->type != typeEccPrivateKey) return wrongPrivateKey;
  if (publicKey && (*publicKey)->type != typeEccPublicKey) return wrongPublicKey;
  const Destroyer destroyer{ctx};
  // The handle is emptied in the same step that passes the key on, so the caller keeps no pointer
  // to released memory.
  if (privateKey) destroyer(static_cast<PrivateKey*>(std::exchange(*privateKey, nullptr)));
  if (publicKey) destroyer(static_cast<PublicKey*>(std::exchange(*publicKey, nullptr)));
  return success;
}

// The import itself is the test: the key is built from the bytes as keySet would build it and is
// then thrown away. The result is that of the import, and what keyDestroy returns doesn't replace
// it.
u32 publicKeyValidate(const EccParams* params, u32 length, const u8* bytes, Context* ctx) {
  EccPublicKey* key = nullptr;
  const u32 code = keySet(params, 0, nullptr, length, bytes, nullptr, &key, ctx);
  if (key) keyDestroy(params, nullptr, &key, ctx);
  return code;
}

// A key pair as data: a version, the curve's id, then both keys, each after its length.
constexpr u8 dataVersion[] = {1, 2};

u32 keyPairExportData(const EccParams* params, const EccPrivateKey* privateKey,
                      const EccPublicKey* publicKey, u32* length, u8* data, Context* ctx) {
  // keyGet doesn't touch the length of a key that is absent, so the zeros set here become an empty
  // field for that key.
  u32 id, privateLength = 0, publicLength = 0;
  if (const u32 code = qe_ECCParamsCurveIdGet(params, &id, ctx)) return code;
  if (const u32 code = keyGet(params, privateKey, publicKey, &privateLength, nullptr, &publicLength,
                              nullptr, ctx))
    return code;
  if (!length) return nullOutputLength;
  // The fixed 10 bytes are 2 for the version, 4 for the curve's id and 2 for each key's length. A
  // private key of 66 bytes and a public key of 133 make 209 in total.
  const u32 total = privateLength + publicLength + 10;
  const bool fits = *length >= total;
  *length = total;
  if (!data) return success;
  if (!fits) return outputTooSmall;
  // The pointer skips the version and the 4 bytes of the id, which is filled in afterwards at
  // privateField - 4. With a 66-byte private key the private length stands at offset 6 and the
  // public length at 6 + 2 + 66 = 74.
  u8* const privateField = std::ranges::copy(dataVersion, data).out + 4;
  u8* const publicField = privateField + 2 + privateLength;
  storeBig(id, privateField - 4);
  storeBig(static_cast<uint16_t>(privateLength), privateField);
  storeBig(static_cast<uint16_t>(publicLength), publicField);
  return keyGet(params, privateKey, publicKey, &privateLength, privateField + 2, &publicLength,
                publicField + 2, ctx);
}

u32 keyPairImportData(u32 length, const u8* data, Rng* rng, const Progress* progress,
                      EccParams** params, EccPrivateKey** privateKey, EccPublicKey** publicKey,
                      Context* ctx) {
  // The version and the id take 6 bytes; a shorter input would make length - 6 below wrap around
  // to a huge size.
  if (length < 6) return inputTooShort;
  if (!data) return nullInput;
  if (!std::ranges::equal(dataVersion, std::span(data, 2))) return keyPairVersionUnsupported;
  std::span<const u8> rest(data + 6, length - 6), keys[2];
  // Each round takes a 2-byte big-endian length and then that many bytes, and checks what is left
  // before both reads. A length of zero is valid and gives an empty key, which keySet refuses only
  // if that key is wanted and can't be computed.
  for (auto& key : keys) {
    if (rest.size() < 2) return invalidValue;
    const size_t size = loadBig<uint16_t>(rest.data());
    rest = rest.subspan(2);
    if (rest.size() < size) return invalidValue;
    key = rest.first(size);
    rest = rest.subspan(size);
  }
  const u32 id = loadBig<u32>(data + 2);
  if (const u32 code = qe_ECCParamsCreate(id, rng, progress, params, ctx)) return code;
  const u32 code =
      qe_ECCKeySet(*params, static_cast<u32>(keys[0].size()), keys[0].data(),
                   static_cast<u32>(keys[1].size()), keys[1].data(), privateKey, publicKey, ctx);
  // The parameters were made by this call, so when the keys can't be imported they are destroyed
  // too, and success means that everything asked for is there.
  if (code) qe_ECCParamsDestroy(params, ctx);
  return code;
}

u32 keyPairCopy(Context* source, const EccParams* sourceParams, const EccPrivateKey* sourcePrivate,
                const EccPublicKey* sourcePublic, Context* ctx, Rng* rng, const Progress* progress,
                EccParams** params, EccPrivateKey** privateKey, EccPublicKey** publicKey) {
  if (!source || !ctx) return nullContext;
  if (!sourceParams) return nullParams;
  if (!params) return nullParamsHandle;
  if (privateKey && !sourcePrivate) return nullPrivateKey;
  if (publicKey && !sourcePublic) return nullPublicKey;

  u32 id, strict, format, privateLength = 0, publicLength = 0;
  // Parameters are not copied field by field: the curve's id is read in the source context and a
  // new object is created from it in the target context, with its own random source and progress.
  if (const u32 code = qe_ECCParamsCurveIdGet(sourceParams, &id, source)) return code;
  if (const u32 code = qe_ECCParamsCreate(id, rng, progress, params, ctx)) return code;
  const u32 code = [&]() -> u32 {
    u32 code = qe_ECCParamsModeGet(sourceParams, &strict, &format, source);
    if (!code) code = qe_ECCParamsModeSet(strict, format, *params, ctx);
    // Parameters for which the mode calls return eccMissing can still be copied; the new ones then
    // keep the mode that they were created with. Any other failure ends the copy.
    if (code && code != eccMissing) return code;
    // Only the keys that are wanted are read.
    if (!privateKey) sourcePrivate = nullptr;
    if (!publicKey) sourcePublic = nullptr;
    if (!sourcePrivate && !sourcePublic) return success;
    // The first call only asks for the lengths, so that the buffers fit; the second one below
    // fills them.
    if ((code = qe_ECCKeyGet(sourceParams, sourcePrivate, sourcePublic, &privateLength, nullptr,
                             &publicLength, nullptr, source)))
      return code;
    const Scratch<u8> privateBytes(privateLength, ctx), publicBytes(publicLength, ctx);
    if (!privateBytes || !publicBytes) return noMemory;
    if ((code = qe_ECCKeyGet(sourceParams, sourcePrivate, sourcePublic, &privateLength,
                             privateBytes.get(), &publicLength, publicBytes.get(), source)))
      return code;
    return qe_ECCKeySet(*params, privateLength, privateBytes.get(), publicLength, publicBytes.get(),
                        privateKey, publicKey, ctx);
  }();
  if (code) qe_ECCParamsDestroy(params, ctx);
  return code;
}

}  // namespace
}  // namespace qe::ecc

namespace qe::software {

// The agreement entries come from ecc_agreement.cpp, the others outside this file are declared in
// ecc.h. With constinit the table is ready before any code runs at startup, so other static
// initializers may rely on it.
constinit const EccEntries ecc{.paramsGet = ecc::paramsGet,
                               .paramsModeSet = ecc::paramsModeSet,
                               .paramsModeGet = ecc::paramsModeGet,
                               .paramsDestroy = ecc::paramsDestroy,
                               .keyGen = ecc::keyGen,
                               .keySet = ecc::keySet,
                               .keyGet = ecc::keyGet,
                               .keyExpand = ecc::keyExpand,
                               .keyPairCopy = ecc::keyPairCopy,
                               .keyDestroy = ecc::keyDestroy,
                               .publicKeyValidate = ecc::publicKeyValidate,
                               .keyPairExportData = ecc::keyPairExportData,
                               .keyPairImportData = ecc::keyPairImportData,
                               .dsaNoHashSign = ecc::dsaSign,
                               .dsaNoHashVerify = ecc::dsaVerify,
                               .dhCofacRawSharedGen = ecc::dhCofacRaw,
                               .dhRawSharedGen = ecc::dhRaw,
                               .dhCofacSharedGen = ecc::dhCofac,
                               .dhKdfIeeeSharedGen = ecc::dhKdfIeee,
                               .dhSharedGen = ecc::dh,
                               .dhCofacRawXySharedGen = ecc::dhCofacRawXy,
                               .iesEncrypt = ecc::iesEncrypt,
                               .iesDecrypt = ecc::iesDecrypt,
                               .iesKdfXorEncrypt = ecc::iesKdfXorEncrypt,
                               .iesKdfXorDecrypt = ecc::iesKdfXorDecrypt};

constinit const EccExtEntries eccExt{.mqvSharedGen = ecc::mqv,
                                     .mqvRawSharedGen = ecc::mqvRaw,
                                     .qvPubKeyReconstGen = ecc::qvPubKeyReconstGen,
                                     .qvPriKeyReconstGen = ecc::qvPriKeyReconstGen,
                                     .qvPriKeyDerive = ecc::qvPriKeyDerive,
                                     .qvPriKeyValidate = ecc::qvPriKeyValidate,
                                     .qvPubKeyConv = ecc::qvPubKeyConv,
                                     .nrNoHashSign = ecc::nrSign,
                                     .nrNoHashVerify = ecc::nrVerify,
                                     .spekeKeyGen = ecc::spekeKeyGen};

// The same function stands in security/toolkit/ecc.cpp with a body that only reports it as
// unbuilt, so a program can link just one of the two files.
u32 createSecp160r1(Rng* rng, const Progress* progress, EccParams** out, Context* ctx) {
  return ecc::createParams(qe_ECCurveCreateSecp160r1, rng, progress, out, ctx);
}
u32 createSecp521r1(Rng* rng, const Progress* progress, EccParams** out, Context* ctx) {
  return ecc::createParams(qe_ECCurveCreateSecp521r1, rng, progress, out, ctx);
}

}  // namespace qe::software
