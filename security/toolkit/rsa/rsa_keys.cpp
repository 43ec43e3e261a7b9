/*
 * Creates, fills, reads and destroys the parameters and keys. A key is a single block of memory,
 * the object followed by its numbers, all with as many words as the modulus takes. setKeys and
 * getKeys do the work behind the entries with long argument lists and behind import and export;
 * both go by the order of Number. New keys stay with an owner until all steps have succeeded, so a
 * failure hands out nothing. Entries check the type of an object before they cast it.
 */
#include <utility>

#include "security/toolkit/api.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/rsa/rsa.h"

namespace qe::rsa {

namespace {

constexpr u32 minimumBits = 512;

u32 create(u32 bits, u32 blinding, Rng* rng, const Progress* progress, RsaParams** out,
           Context* ctx) {
  if (bits < minimumBits) return invalidValue;
  // The handle is set even when memory is short, and is then null.
  if (!out) return nullParamsHandle;
  auto* params = qe::create<Params>(ctx);
  *out = params;
  if (!params) return noMemory;
  params->type = typeRsaParams;
  params->bits = bits;
  params->blinding = blinding;
  // Generator and progress are kept as pointers, so both must outlive the parameters. A null
  // generator is accepted here, but keyGen refuses to work without one.
  params->rng = rng;
  params->progress = progress;
  return success;
}

template <class AnyKey>
uint64_t sizeFor(uint32_t words) {
  // The numbers lie directly behind the object. The sum has 64 bits, so that createKey can see a
  // size that is too large instead of a wrapped one.
  return sizeof(AnyKey) + uint64_t{AnyKey::numbersHeld} * words * sizeof(u32);
}

template <class AnyKey>
void destroyKey(AnyKey* key, Context* ctx) {
  // The size is worked out again from words, which therefore must not change during a key's life.
  // The cast loses nothing, as createKey refuses larger sizes.
  qe_CtxSecureFree(key, static_cast<u32>(sizeFor<AnyKey>(key->words)), ctx);
}

// From n and d, or from the primes and what goes with them.
u32 setPrivate(const Params& params, const KeyIn& given, PrivateKey& key, Context* ctx) {
  // One prime without the other counts as none.
  const bool primes = given[p] && given[q];
  // With both primes, d or the pair dp and dq is enough, and n may be missing. Without them, both
  // d and n are needed.
  const bool enough = primes ? given[d] || (given[dp] && given[dq]) : given[d] && given[n];
  if (!enough) return invalidValue;
  // The exponent is already set, so this starts at n. Without both primes it stops before p, so a
  // lone prime or CRT value is ignored.
  for (u32 i = n; i < (primes ? numberCount : p); ++i) {
    const NumberIn& number = given[i];
    if (!number) continue;
    const u32 code = qe_MpFromBytes(number.length, number.bytes, key.words, key[Number(i)]);
    if (code) return code;
  }
  // A key made from primes, dp and dq works without d. The flag lets sizeOf report d as absent
  // instead of giving out zeros.
  key.hasD = static_cast<bool>(given[d]);
  if (!primes) {
    if (qe_MpBitLength(key.words, key[n]) != params.bits) return modulusSizeMismatch;
    // Finds p and q from n, d and e, so setExponent must have run before.
    if (const u32 code = qe_RSAFactorModulus(params, key, ctx)) return code;
    return qe_RSACrtParams(key, ctx);
  }
  // Measured from the numbers, since given primes needn't split the modulus evenly. The sizes of
  // p, q and the CRT values come from these.
  key.pBits = qe_MpBitLength(key.words, key[p]);
  key.qBits = qe_MpBitLength(key.words, key[q]);
  if (!given[n]) {
    // Each given prime may fill all of key.words, so the product gets double the room and its
    // length is checked before the low half is copied.
    const Scratch<u32> product(2 * key.words, ctx);
    if (!product) return noMemory;
    qe_MpMulLow(key.words, key[p], key.words, key[q], 2 * key.words, product.get());
    if (qe_MpBitLength(2 * key.words, product.get()) != params.bits) return modulusSizeMismatch;
    qe_MpCopy(key.words, product.get(), key[n]);
  }
  return qe_RSACrtParams(key, ctx);
}

u32 setPublic(const Params& params, const NumberIn& modulus, PublicKey& key) {
  if (!modulus) return invalidValue;
  // A modulus that can't be converted gets the same error as one with the wrong number of bits.
  if (qe_MpFromBytes(modulus.length, modulus.bytes, key.words, key[n]) ||
      qe_MpBitLength(key.words, key[n]) != params.bits)
    return modulusSizeMismatch;
  return success;
}

// The size of a number as it is read from a key; 0 for one that the key doesn't have.
u32 sizeOf(Number number, const Params& params, const PrivateKey* privateKey,
           const PublicKey* publicKey) {
  // The exponent comes back in the length it was given, with any leading zeros, while n and d fill
  // the length of the modulus.
  if (number == e) return privateKey ? privateKey->eLength : publicKey->eLength;
  if (number == n) return params.length();
  if (!privateKey) return 0;
  if (number == d) return privateKey->hasD ? params.length() : 0;
  // dq is below q, and dp and qinv are below p. In a key of 1025 bits split into 513 and 512, p,
  // dp and qinv take 65 bytes, q and dq 64.
  return ((number == q || number == dq ? privateKey->qBits : privateKey->pBits) + 7) / 8;
}

}  // namespace

void KeyDestroyer::operator()(PrivateKey* key) const { destroyKey(key, ctx); }
void KeyDestroyer::operator()(PublicKey* key) const { destroyKey(key, ctx); }

template <class AnyKey>
KeyOwner<AnyKey> createKey(const Params& params, Context* ctx) {
  // Rounds up without adding to bits first, which could wrap: 2048 bits take 64 words, 2049 take
  // 65.
  const u32 words = params.bits / 32 + (params.bits % 32 != 0);
  const uint64_t size = sizeFor<AnyKey>(words);
  auto* key =
      size <= UINT32_MAX ? static_cast<AnyKey*>(qe_CtxAlloc(static_cast<u32>(size), ctx)) : nullptr;
  if (key) {
    // Numbers that are never set, and the upper words of short ones, must read as zero.
    qe_CtxMemSet(key, 0, static_cast<u32>(size), ctx);
    key->type = AnyKey::keyType;
    key->words = words;
    key->numbers = reinterpret_cast<u32*>(key + 1);
  }
  return {key, KeyDestroyer{ctx}};
}
// The templates are defined here but also used by key generation, so both kinds of key are
// instantiated for it.
template KeyOwner<PrivateKey> createKey(const Params&, Context*);
template KeyOwner<PublicKey> createKey(const Params&, Context*);

template <class AnyKey>
u32 setExponent(AnyKey& key, const NumberIn& exponent) {
  static constexpr u8 usual[] = {1, 0, 1};
  // Calls itself with the three bytes of 65537, so that eLength becomes 3 as if the caller had
  // given them.
  if (!exponent) return setExponent(key, {sizeof usual, usual});
  key.eLength = exponent.length;
  return qe_MpFromBytes(exponent.length, exponent.bytes, key.words, key[e]);
}
template u32 setExponent(PrivateKey&, const NumberIn&);
template u32 setExponent(PublicKey&, const NumberIn&);

u32 paramsCreate(u32 modulusBits, Rng* rng, const Progress* progress, RsaParams** out,
                 Context* ctx) {
  return create(modulusBits, false, rng, progress, out, ctx);
}

u32 paramsCreateBlinding(u32 modulusBits, Rng* rng, const Progress* progress, RsaParams** out,
                         Context* ctx) {
  return create(modulusBits, true, rng, progress, out, ctx);
}

u32 paramsGet(const RsaParams* params, u32* modulusBits, Context*) {
  if (!params) return nullParams;
  if (!modulusBits) return nullBuffer;
  if (params->type != typeRsaParams) return wrongParams;
  *modulusBits = static_cast<const Params*>(params)->bits;
  return success;
}

// Leaves keys alone. They have to be destroyed first, because keyDestroy needs these parameters.
u32 paramsDestroy(RsaParams** handle, Context* ctx) {
  if (!handle) return nullParamsHandle;
  if (!*handle) return nullParams;
  if ((*handle)->type != typeRsaParams) return wrongParams;
  destroy(static_cast<Params*>(*handle), ctx);
  *handle = nullptr;
  return success;
}

// Either handle may be null when that key isn't wanted, but not both. Where both are asked for,
// the caller gets both or neither.
u32 setKeys(const RsaParams* object, const KeyIn& given, RsaPrivateKey** privateOut,
            RsaPublicKey** publicOut, Context* ctx) {
  if (!object) return nullParams;
  if (!privateOut && !publicOut) return nullBuffer;
  if (privateOut) *privateOut = nullptr;
  if (publicOut) *publicOut = nullptr;
  // Compares lengths in bytes, leading zeros included, and only where both numbers are given.
  if (given[e] && given[n] && given[e].length > given[n].length) return exponentTooLong;
  if (object->type != typeRsaParams) return wrongParams;
  const auto& params = static_cast<const Params&>(*object);

  KeyOwner<PrivateKey> privateKey(nullptr, {ctx});
  KeyOwner<PublicKey> publicKey(nullptr, {ctx});
  if (privateOut) {
    privateKey = createKey<PrivateKey>(params, ctx);
    if (!privateKey) return noMemory;
    if (const u32 code = setExponent(*privateKey, given[e])) return code;
    if (const u32 code = setPrivate(params, given, *privateKey, ctx)) return code;
  }
  if (publicOut) {
    publicKey = createKey<PublicKey>(params, ctx);
    if (!publicKey) return noMemory;
    if (const u32 code = setExponent(*publicKey, given[e])) return code;
    // The public key takes n from the caller only, not from the private key built above: primes
    // without n give a private key, but asking for the public one as well ends in invalidValue.
    if (const u32 code = setPublic(params, given[n], *publicKey)) return code;
  }
  if (privateOut) *privateOut = privateKey.release();
  if (publicOut) *publicOut = publicKey.release();
  return success;
}

u32 keySet(const RsaParams* params, u32 eLength, const u8* eBytes, u32 nLength, const u8* nBytes,
           u32 dLength, const u8* dBytes, u32 pLength, const u8* pBytes, u32 qLength,
           const u8* qBytes, u32 dpLength, const u8* dpBytes, u32 dqLength, const u8* dqBytes,
           u32 qinvLength, const u8* qinvBytes, RsaPrivateKey** privateOut,
           RsaPublicKey** publicOut, Context* ctx) {
  // Must follow the order of Number, because setKeys picks each entry by that index.
  return setKeys(params,
                 {{{eLength, eBytes},
                   {nLength, nBytes},
                   {dLength, dBytes},
                   {pLength, pBytes},
                   {qLength, qBytes},
                   {dpLength, dpBytes},
                   {dqLength, dqBytes},
                   {qinvLength, qinvBytes}}},
                 privateOut, publicOut, ctx);
}

// Reads from the private key where there is one, and from the public key otherwise. A number that
// the key lacks gets the length 0 and is no error.
u32 getKeys(const RsaParams* object, const RsaPrivateKey* privateObject,
            const RsaPublicKey* publicObject, const KeyOut& wanted) {
  if (!object) return nullParams;
  if (!privateObject && !publicObject) return nullArgument;
  if (object->type != typeRsaParams) return wrongParams;
  if (privateObject && privateObject->type != typeRsaPrivateKey) return wrongPrivateKey;
  if (publicObject && publicObject->type != typeRsaPublicKey) return wrongPublicKey;
  const auto& params = static_cast<const Params&>(*object);
  const auto* privateKey = static_cast<const PrivateKey*>(privateObject);
  const auto* publicKey = static_cast<const PublicKey*>(publicObject);

  for (u32 i = 0; i < numberCount; ++i) {
    const auto number = static_cast<Number>(i);
    const NumberOut& out = wanted[i];
    if (!out.length) continue;
    const u32 size = sizeOf(number, params, privateKey, publicKey);
    // The needed size replaces the room even when the buffer is missing or too small.
    const u32 room = std::exchange(*out.length, size);
    // A public key has a size for e and n only, so the read below never asks it for another
    // number.
    if (!out.bytes || !size) continue;
    // Numbers earlier in the order have been written by now, and the lengths of later ones are
    // still untouched.
    if (room < size) return outputTooSmall;
    if (privateKey)
      qe_MpToBytes(true, privateKey->words, (*privateKey)[number], size, out.bytes);
    else
      qe_MpToBytes(true, publicKey->words, (*publicKey)[number], size, out.bytes);
  }
  return success;
}

u32 keyGetV2(const RsaParams* params, const RsaPrivateKey* privateKey,
             const RsaPublicKey* publicKey, u32* eLength, u8* eBytes, u32* nLength, u8* nBytes,
             u32* dLength, u8* dBytes, u32* pLength, u8* pBytes, u32* qLength, u8* qBytes,
             u32* dpLength, u8* dpBytes, u32* dqLength, u8* dqBytes, u32* qinvLength, u8* qinvBytes,
             Context*) {
  // The order has to match Number here too.
  return getKeys(params, privateKey, publicKey,
                 {{{eLength, eBytes},
                   {nLength, nBytes},
                   {dLength, dBytes},
                   {pLength, pBytes},
                   {qLength, qBytes},
                   {dpLength, dpBytes},
                   {dqLength, dqBytes},
                   {qinvLength, qinvBytes}}});
}

u32 keyDestroy(const RsaParams* params, RsaPrivateKey** privateHandle, RsaPublicKey** publicHandle,
               Context* ctx) {
  if (!params) return nullParams;
  if (params->type != typeRsaParams) return wrongParams;
  // All checks come before the first key is freed, so an error leaves both keys as they were. A
  // null handle means there is nothing to destroy, while a handle to a null key is an error.
  if (privateHandle && !*privateHandle) return nullPrivateKey;
  if (privateHandle && (*privateHandle)->type != typeRsaPrivateKey) return wrongPrivateKey;
  if (publicHandle && !*publicHandle) return nullPublicKey;
  if (publicHandle && (*publicHandle)->type != typeRsaPublicKey) return wrongPublicKey;
  if (privateHandle)
    destroyKey(static_cast<PrivateKey*>(std::exchange(*privateHandle, nullptr)), ctx);
  if (publicHandle) destroyKey(static_cast<PublicKey*>(std::exchange(*publicHandle, nullptr)), ctx);
  return success;
}

u32 nSizeGet(u32 pLength, const u8* pBytes, u32 qLength, const u8* qBytes, u32* modulusBits,
             Context* ctx) {
  if (!pLength || !qLength) return badInputLength;
  if (!pBytes || !qBytes) return nullInput;
  if (!modulusBits) return nullBuffer;
  // Always enough words for the bytes: 5 bytes get 2 words, 128 bytes get 33. That is why the
  // conversions below can't run out of room.
  const u32 pWords = pLength / 4 + 1, qWords = qLength / 4 + 1;
  // Both factors take pWords + qWords together, and the product as many again.
  const Scratch<u32> numbers(2 * (pWords + qWords), ctx);
  if (!numbers) return noMemory;
  u32 *const first = numbers.get(), *const second = first + pWords;
  qe_MpFromBytes(pLength, pBytes, pWords, first);
  qe_MpFromBytes(qLength, qBytes, qWords, second);
  if (qe_MpIsZero(pWords, first) || qe_MpIsZero(qWords, second)) return invalidValue;
  u32* const product = second + qWords;
  // The size depends on the values and not just on the lengths: 0xFF times 0xFF is 0xFE01 with 16
  // bits, 0x80 times 0x80 is 0x4000 with 15.
  qe_MpMulLow(pWords, first, qWords, second, pWords + qWords, product);
  *modulusBits = qe_MpBitLength(pWords + qWords, product);
  return success;
}

}  // namespace qe::rsa
