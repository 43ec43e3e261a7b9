/*
 * Implements RSA encryption, signatures and the transport of a raw secret for two provider tables.
 * The padded schemes share one pattern: a block of k bytes, the length of the modulus, is built or
 * taken apart in scratch memory, with qe_RSAPublicOp or qe_RSAPrivateOp on the other side of it.
 * Apart from the raw operations and the verifying of digests, a call without an output buffer just
 * reports the length needed, or an upper bound where the real one is known only after decryption.
 * Such calls pass through the argument checks that stand before that point.
 */
#include "security/toolkit/rsa/rsa.h"

#include <algorithm>
#include <utility>

#include "security/toolkit/api.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/engine/modulus.h"
#include "security/toolkit/register.h"
#include "security/toolkit/rsa/rsa_encoding.h"

// The operations of the software RSA providers.
namespace qe::rsa {

namespace {

// Two leading bytes, eight or more of padding and a zero that ends it: 2 + 8 + 1. A modulus of 128
// bytes so carries at most 117 bytes of message.
constexpr u32 blockOverhead = 11;  // of a padded block, at least

// The length of the parameters' modulus.
u32 getLength(const RsaParams* params, u32& k) {
  // The type is compared before the cast, which checks nothing itself. k is set on success only.
  if (!params) return nullParams;
  if (params->type != typeRsaParams) return wrongParams;
  k = static_cast<const Params*>(params)->length();
  return success;
}

// The bare operation on one block. Neither buffer comes with a length: both are as long as the
// modulus, which the callers below ensure.
u32 privateEncrypt(const RsaParams* params, const RsaPrivateKey* key, const u8* input, u8* output,
                   Context* ctx) {
  if (!params) return nullParams;
  if (!key) return nullPrivateKey;
  if (!input) return nullInput;
  if (!output) return nullOutput;
  return qe_RSAPrivateOp(params, key, input, output, ctx);
}

// The counterpart with the public key, which recovers the padded block from a signature.
u32 publicDecrypt(const RsaParams* params, const RsaPublicKey* key, const u8* input, u8* output,
                  Context* ctx) {
  if (!params) return nullParams;
  if (!key) return nullPublicKey;
  if (!input) return nullInput;
  if (!output) return nullOutput;
  return qe_RSAPublicOp(params, key, input, output, ctx);
}

u32 pkcs1v15Enc(const RsaParams* paramsObject, const RsaPublicKey* key, u32 length,
                const u8* message, u32* outputLength, u8* output, Context* ctx) {
  if (!paramsObject) return nullParams;
  if (!key) return nullPublicKey;
  if (!outputLength) return nullOutputLength;
  if (length && !message) return nullInput;
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (key->type != typeRsaPublicKey) return wrongPublicKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  const u32 k = params.length();
  // The padding is random, so a generator is required, even by a call that only asks for the
  // length.
  if (!params.rng) return nullRng;
  if (length > k - blockOverhead) return badInputLength;
  // The needed length is stored before the room is judged, so a caller who gets outputTooSmall
  // knows what to allocate.
  const u32 room = std::exchange(*outputLength, k);
  if (!output) return success;
  if (room < k) return outputTooSmall;

  // The padded message is built apart from the output, which receives nothing but the result of
  // the public operation.
  const Scratch<u8> block(k, ctx);
  if (!block) return noMemory;
  const u32 code = qe_PKCS1v15EncPad(params.rng, length, message, k, block.get(), ctx);
  return code ? code : qe_RSAPublicOp(&params, key, block.get(), output, ctx);
}

u32 pkcs1v15Dec(const RsaParams* paramsObject, const RsaPrivateKey* key, u32 length,
                const u8* input, u32* outputLength, u8* output, Context* ctx) {
  if (!paramsObject) return nullParams;
  if (!key) return nullPrivateKey;
  if (!outputLength) return nullOutputLength;
  if (length && !input) return nullInput;
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (key->type != typeRsaPrivateKey) return wrongPrivateKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  const u32 k = params.length();
  if (length != k) return badInputLength;
  // How long the message is shows only after decryption, so the most that fits is reported: 117
  // for a k of 128.
  if (!output) {
    *outputLength = k - blockOverhead;
    return success;
  }
  const Scratch<u8> block(k, ctx);
  if (!block) return noMemory;
  const u32 code = qe_RSAPrivateOp(&params, key, input, block.get(), ctx);
  // Here *outputLength still holds the caller's room. Unlike in encryption it must not be replaced
  // by k beforehand.
  return code ? code : qe_PKCS1v15EncUnpad(k, block.get(), outputLength, output);
}

// Signs data as it is, without naming a hash; pkcs1v15NoHashSign puts a DigestInfo in first. The
// key is first looked at by privateEncrypt, so asking for the length works without one.
u32 pkcs1v15SigPadExponent(const RsaParams* params, const RsaPrivateKey* key, u32 length,
                           const u8* data, u32* signatureLength, u8* signature, Context* ctx) {
  if (!data) return nullInput;
  if (!signatureLength) return nullOutputLength;
  u32 k;
  if (const u32 code = getLength(params, k)) return code;
  if (length > k - blockOverhead) return badInputLength;
  const u32 room = std::exchange(*signatureLength, k);
  if (!signature) return success;
  if (room < k) return outputTooSmall;
  const Scratch<u8> block(k, ctx);
  if (!block) return noMemory;
  // The length was limited above, so the padding has its minimum. No generator is involved: this
  // padding is fixed, and equal data gives equal blocks.
  qe_PKCS1v15SigPad(length, data, k, block.get());
  return privateEncrypt(params, key, block.get(), signature, ctx);
}

// Returns the data that was signed and leaves the comparison to the caller, as
// pkcs1v15NoHashVerify does it.
u32 pkcs1v15VerPadExponent(const RsaParams* params, const RsaPublicKey* key, u32 signatureLength,
                           const u8* signature, u32* length, u8* data, Context* ctx) {
  if (!length) return nullOutputLength;
  if (signatureLength && !signature) return nullInput;
  u32 k;
  if (const u32 code = getLength(params, k)) return code;
  if (signatureLength != k) return badInputLength;
  // Again an upper bound, since the padding may be longer than its minimum.
  if (!data) {
    *length = k - blockOverhead;
    return success;
  }
  const Scratch<u8> block(k, ctx);
  if (!block) return noMemory;
  const u32 code = publicDecrypt(params, key, signature, block.get(), ctx);
  return code ? code : qe_PKCS1v15SigUnpad(k, block.get(), length, data);
}

u32 pkcs1v15NoHashSign(const RsaParams* params, const RsaPrivateKey* key, u32 hashId,
                       u32 digestLength, const u8* digest, u32* signatureLength, u8* signature,
                       Context* ctx) {
  if (!signatureLength) return nullOutputLength;
  if (!digest) return nullInput;
  u32 k;
  if (const u32 code = getLength(params, k)) return code;
  // The room is only read here: when it suffices, pkcs1v15SigPadExponent judges it once more and
  // then stores k.
  const u32 room = *signatureLength;
  if (!signature || room < k) {
    *signatureLength = k;
    return signature ? outputTooSmall : success;
  }
  // The DigestInfo may take up to k bytes here, but the padding step accepts 11 fewer. For SHA-256
  // it has 19 + 32 = 51 bytes, so k must be at least 62.
  const Scratch<u8> info(k, ctx);
  if (!info) return noMemory;
  u32 length = k;
  const u32 code = qe_DigestInfoEncode(hashId, digestLength, digest, &length, info.get());
  if (code) return code;
  return pkcs1v15SigPadExponent(params, key, length, info.get(), signatureLength, signature, ctx);
}

// The outcome is in two places: the code tells whether the check could be carried out, and valid
// whether the digest matches. Callers need both.
u32 pkcs1v15NoHashVerify(const RsaParams* params, const RsaPublicKey* key, u32 hashId,
                         u32 digestLength, const u8* digest, u32 signatureLength,
                         const u8* signature, u32* valid, Context* ctx) {
  if (!digest) return nullInput;
  if (!signature) return nullSignature;
  // A prefix of 19 bytes and a digest of 64.
  u8 expected[83];  // that of SHA-512 is the longest
  u32 expectedLength = sizeof expected;
  u32 code = qe_DigestInfoEncode(hashId, digestLength, digest, &expectedLength, expected);
  if (code) return code;
  // Returns before this point leave the caller's variable untouched; those after it leave 0 there
  // unless the digests agree.
  if (!valid) return nullBuffer;
  *valid = 0;
  u32 k;
  if ((code = getLength(params, k))) return code;
  if (signatureLength != k) return badSignatureLength;
  // Unpadding yields fewer than k bytes, so k is room enough for whatever the signature contains.
  const Scratch<u8> info(k, ctx);
  if (!info) return noMemory;
  u32 length = k;
  code = pkcs1v15VerPadExponent(params, key, signatureLength, signature, &length, info.get(), ctx);
  if (code) return code;
  // The prefix names the hash; for SHA-256 it is the first 51 - 32 = 19 bytes. A different length
  // or prefix is an error of its own, while a different digest is a success with valid at 0.
  // Comparing the lengths first keeps both comparisons within the recovered data.
  const u32 prefixLength = expectedLength - digestLength;
  if (length != expectedLength || qe_CtxMemCompare(info.get(), expected, prefixLength, ctx))
    return hashUnsupported;
  *valid = !qe_CtxMemCompare(info.get() + prefixLength, digest, digestLength, ctx);
  return success;
}

// The hash and its length in bytes are template arguments, so each instance has the plain
// signature that the table wants and finds its hash without a parameter.
template <const HashEntries& hash, u32 h>
u32 pssSign(const RsaParams* paramsObject, const RsaPrivateKey* key, const u8* digest,
            u32 saltLength, u32* signatureLength, u8* signature, Context* ctx) {
  if (!paramsObject) return nullParams;
  if (!key) return nullPrivateKey;
  if (!digest) return nullInput;
  if (!signatureLength) return nullOutputLength;
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (key->type != typeRsaPrivateKey) return wrongPrivateKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  // Without a salt nothing is random, and the parameters may lack a generator.
  if (saltLength && !params.rng) return saltWithoutRng;
  // Declarators are initialized from left to right, so k is ready when it is stored as the length.
  const u32 k = params.length(), room = std::exchange(*signatureLength, k);
  if (!signature) return success;
  if (room < k) return outputTooSmall;
  const Scratch<u8> block(k, ctx);
  if (!block) return noMemory;
  // PSS measures its block in bits, hence params.bits here in place of k.
  const u32 code =
      qe_PSSEncode(hash, h, digest, saltLength, params.rng, params.bits, block.get(), ctx);
  return code ? code : qe_RSAPrivateOp(&params, key, block.get(), signature, ctx);
}

// The reverse of pssSign: the public operation recovers the block and qe_PSSCheck judges it
// against the digest. The caller states the salt length.
template <const HashEntries& hash, u32 h>
u32 pssVerify(const RsaParams* paramsObject, const RsaPublicKey* key, const u8* digest,
              u32 saltLength, u32 signatureLength, const u8* signature, u32* valid, Context* ctx) {
  if (!paramsObject) return nullParams;
  if (!key) return nullPublicKey;
  if (!digest) return nullInput;
  if (!signature) return nullSignature;
  if (!valid) return nullBuffer;
  *valid = 0;
  // From here on valid is 0 until qe_PSSCheck decides, so an early return cannot leave an old
  // value behind.
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (key->type != typeRsaPublicKey) return wrongPublicKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  if (signatureLength != params.length()) return badSignatureLength;
  // The signature was just found to be as long as the modulus, so its length also serves for the
  // block.
  const Scratch<u8> block(signatureLength, ctx);
  if (!block) return noMemory;
  const u32 code = qe_RSAPublicOp(&params, key, signature, block.get(), ctx);
  return code ? code
              : qe_PSSCheck(hash, h, digest, saltLength, params.bits, block.get(), valid, ctx);
}

constexpr u32 sha1Length = 20;

u32 pkcs1v21Sha1Encrypt(const RsaParams* paramsObject, const RsaPublicKey* key, u32 labelLength,
                        const u8* label, u32 length, const u8* message, u32* outputLength,
                        u8* output, Context* ctx) {
  if (!paramsObject) return nullParams;
  if (!key) return nullPublicKey;
  if (labelLength && !label) return nullOptionalData;
  if (length && !message) return nullInput;
  if (!outputLength) return nullOutputLength;
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (key->type != typeRsaPublicKey) return wrongPublicKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  if (!params.rng) return nullRng;
  const u32 k = params.length();
  // OAEP needs a zero byte, a seed and a label hash of 20 bytes each, and a byte that ends the
  // padding: 42 in all. A k of 128 leaves 86 for the message.
  if (length > k - 2 * sha1Length - 2) return badInputLength;
  const u32 room = std::exchange(*outputLength, k);
  if (!output) return success;
  if (room < k) return outputTooSmall;
  const Scratch<u8> block(k, ctx);
  if (!block) return noMemory;
  // The label is not transmitted; the block holds its hash, so whoever decrypts must supply the
  // same bytes. An empty label may be null.
  const u32 code = qe_OAEPEncode(software::sha1, sha1Length, labelLength, label, length, message,
                                 params.rng, k, block.get(), ctx);
  return code ? code : qe_RSAPublicOp(&params, key, block.get(), output, ctx);
}

u32 pkcs1v21Sha1Decrypt(const RsaParams* paramsObject, const RsaPrivateKey* key, u32 labelLength,
                        const u8* label, u32 length, const u8* input, u32* outputLength, u8* output,
                        Context* ctx) {
  if (!paramsObject) return nullParams;
  if (!key) return nullPrivateKey;
  if (labelLength && !label) return nullOptionalData;
  if (!input) return nullInput;
  if (!outputLength) return nullOutputLength;
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (key->type != typeRsaPrivateKey) return wrongPrivateKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  const u32 k = params.length();
  if (length != k) return badInputLength;
  // The bound is the same 42 bytes below k. The input must be present and of the right length even
  // for this query.
  if (!output) {
    *outputLength = k - 2 * sha1Length - 2;
    return success;
  }
  const Scratch<u8> block(k, ctx);
  if (!block) return noMemory;
  const u32 code = qe_RSAPrivateOp(&params, key, input, block.get(), ctx);
  return code ? code
              : qe_OAEPDecode(software::sha1, sha1Length, labelLength, label, k, block.get(),
                              outputLength, output, ctx);
}

// A random number below the modulus, and what the public key makes of it.
u32 kemRawSecretEncrypt(const RsaParams* params, const RsaPublicKey* key, u32* secretLength,
                        u8* secret, u32* outputLength, u8* output, Context* ctx) {
  if (!params) return nullParams;
  if (!key) return nullPublicKey;
  if (!secretLength || !outputLength) return nullOutputLength;
  u32 k;
  if (const u32 code = getLength(params, k)) return code;
  // Both lengths become k, and the smaller of the old rooms decides: 128 and 100 count as 100, too
  // little for a k of 128.
  const u32 room = std::min(std::exchange(*secretLength, k), std::exchange(*outputLength, k));
  if (!secret || !output) return success;
  if (room < k) return badInputLength;
  // The random bytes are drawn straight into the caller's buffer, where the reduced number later
  // replaces them.
  if (const u32 code = qe_RngGetBytes(static_cast<const Params*>(params)->rng, k, secret, ctx))
    return code;
  if (key->type != typeRsaPublicKey) return wrongPublicKey;
  const auto& publicKey = static_cast<const PublicKey&>(*key);
  const u32 words = publicKey.words;
  // The number gets as many words as the key's modulus, since it is reduced in place by a modulus
  // of that size.
  const Scratch<u32> number(words, ctx);
  if (!number) return noMemory;
  Modulus modulus(ctx);
  u32 code = qe_MpFromBytes(k, secret, words, number.get());
  if (!code) code = qe_ZModCreate(32 * words, publicKey[n], modulus.out(), ctx);
  // The k random bytes may exceed the modulus, and decryption returns only the remainder. Were the
  // modulus 15 and the number 17, the receiver would get 2, so the sender must keep 2 as well.
  if (!code) code = qe_ZModReduce(modulus, words, number.get(), ctx);
  if (code) return code;
  // The secret is written back over all k bytes, so a small number keeps its leading zeros and
  // both sides hold equally long strings.
  qe_MpToBytes(true, words, number.get(), k, secret);
  return qe_RSAPublicOp(params, key, secret, output, ctx);
}

// There is no padding to remove: the k bytes from the private operation are the secret itself.
u32 kemRawSecretDecrypt(const RsaParams* params, const RsaPrivateKey* key, u32 length,
                        const u8* input, u32* secretLength, u8* secret, Context* ctx) {
  if (!params) return nullParams;
  if (!key) return nullPrivateKey;
  if (!input) return nullInput;
  if (!secretLength) return nullOutputLength;
  u32 k;
  if (const u32 code = getLength(params, k)) return code;
  const u32 room = std::exchange(*secretLength, k);
  if (!secret) return success;
  // A wrong input length and too little room share one code. The secret's length already holds k
  // by now.
  if (length != k || room < k) return badInputLength;
  return privateEncrypt(params, key, input, secret, ctx);
}

// Fills the table for both providers, which differ in how parameters are created. Designated
// initializers must follow the order in which RsaEntries declares its members, and a member left
// out would be null.
constexpr RsaEntries entriesWith(decltype(RsaEntries::paramsCreate) create) {
  using namespace software;
  return {.paramsCreate = create,
          .paramsGet = paramsGet,
          .paramsDestroy = paramsDestroy,
          .keySet = keySet,
          .keyGen = keyGen,
          .reserved = nullptr,
          .keyGetV2 = keyGetV2,
          .keyPairCopy = keyPairCopy,
          .keyDestroy = keyDestroy,
          .privateEncrypt = privateEncrypt,
          .publicDecrypt = publicDecrypt,
          .pkcs1v15NoHashSign = pkcs1v15NoHashSign,
          .pkcs1v15NoHashVerify = pkcs1v15NoHashVerify,
          .pkcs1v15SigPadExponent = pkcs1v15SigPadExponent,
          .pkcs1v15VerPadExponent = pkcs1v15VerPadExponent,
          .pkcs1v15Enc = pkcs1v15Enc,
          .pkcs1v15Dec = pkcs1v15Dec,
          .pssSha1NoHashSign = pssSign<sha1, 20>,
          .pssSha224NoHashSign = pssSign<sha224, 28>,
          .pssSha256NoHashSign = pssSign<sha256, 32>,
          .pssSha384NoHashSign = pssSign<sha384, 48>,
          .pssSha512NoHashSign = pssSign<sha512, 64>,
          .pssSha1NoHashVerify = pssVerify<sha1, 20>,
          .pssSha224NoHashVerify = pssVerify<sha224, 28>,
          .pssSha256NoHashVerify = pssVerify<sha256, 32>,
          .pssSha384NoHashVerify = pssVerify<sha384, 48>,
          .pssSha512NoHashVerify = pssVerify<sha512, 64>,
          .pkcs1v21Sha1Decrypt = pkcs1v21Sha1Decrypt,
          .pkcs1v21Sha1Encrypt = pkcs1v21Sha1Encrypt,
          .keyPairExportData = keyPairExportData,
          .keyPairImportData = keyPairImportData,
          .kemRawSecretEncrypt = kemRawSecretEncrypt,
          .kemRawSecretDecrypt = kemRawSecretDecrypt,
          .nSizeGet = nSizeGet};
}

}  // namespace

}  // namespace qe::rsa

namespace qe::software {

// constinit makes the compiler insist on constant initialization, so the tables are complete
// before any dynamic initializer runs.
constinit const RsaEntries rsa = rsa::entriesWith(rsa::paramsCreate);
constinit const RsaEntries rsaBlinding = rsa::entriesWith(rsa::paramsCreateBlinding);

}  // namespace qe::software
