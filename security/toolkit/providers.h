/*
 * Defines the tables of function pointers through which the toolkit's operations reach an
 * implementation, so that one provider can replace another without a change to its callers.
 * Objects pass through them as handles: a create, set, generate or begin entry hands one out
 * through a pointer, later entries take it back, and an end or destroy entry takes the handle's
 * address to release it. Parameters come first, keys are made under them, and running contexts are
 * made from both, so release goes in the opposite order. One-shot entries take the whole input in
 * a single call. State lives in these objects and in the `Context` passed along, not in the
 * tables.
 */
#pragma once

#include <cstdint>
#include <type_traits>

#include "security/toolkit/objects.h"

// The entries of each algorithm family. A provider fills the record of its family with its
// functions and registers it (register.h); the operations in api.h call them. An entry that a
// provider lacks is null.
//
// All entries answer a code of codes.h. Bytes are unsigned big-endian numbers unless told
// otherwise. An output of variable length takes a pointer to the buffer's length, in and out: with
// a null buffer the needed length comes back, with a buffer too small 0xE123 too. A handle given
// for a new object holds null when there is none.
namespace qe {

using u8 = uint8_t;
using u32 = uint32_t;

// The type of the functions that an entry can hold.
template <class Pointer>
using Entry = std::remove_pointer_t<Pointer>;

// In the mode word described below, CTR with a 128-bit counter is 7 + 128 * 256 = 0x8007, and XTS
// with data units of 512 bytes is 8 + 512 * 256 = 0x20008.
struct AesEntries {
  // The mode word: bits 0-6 the mode (1 ECB, 2 CBC, 3 CFB-128, 4 OFB, 5 key wrap, 6 CFB-8, 7 CTR,
  // 8 XTS; 0 leaves it to `beginV2`), from bit 8 the counter's width in bits or the data unit's
  // length in bytes. The block size is 128 bits, for key wrap 64.
  u32 (*paramsCreate)(u32 mode, u32 blockBits, Rng*, u32 reserved, SymParams** out, Context*);
  u32 (*paramsGet)(const SymParams*, u32* mode, u32* blockBits, Context*);
  u32 (*paramsDestroy)(SymParams**, Context*);
  // No generator is passed here; the one that `paramsCreate` took is what the parameters can offer
  // for the new key.
  u32 (*keyGen)(const SymParams*, u32 bits, SymKey** out, Context*);
  // The length counts bits while `key` points to bytes: 128 means that 16 bytes are read.
  u32 (*keySet)(const SymParams*, u32 bits, const u8* key, SymKey** out, Context*);
  u32 (*keyGet)(const SymParams*, const SymKey*, u32* bits, u8* key, Context*);
  u32 (*keyDestroy)(const SymParams*, SymKey**, Context*);
  u32 (*begin)(const SymParams*, SymKey*, u32 ivLength, const u8* iv, SymCtx** out, Context*);
  // Takes the mode with the call, so that one parameter object and key can serve contexts of
  // different modes.
  u32 (*beginV2)(const SymParams*, SymKey*, u32 mode, u32 ivLength, const u8* iv, SymCtx** out,
                 Context*);
  // May be called again and again on one context, which carries the chaining value or counter on.
  // No output length comes back: the output is as long as the input, and ECB and CBC need whole
  // blocks of 16 bytes.
  u32 (*encrypt)(SymCtx*, u32 length, const u8* input, u8* output, Context*);
  u32 (*decrypt)(SymCtx*, u32 length, const u8* input, u8* output, Context*);
  // Starts another message under the same key without a new context. The IV comes before the
  // context here. In CTR and OFB an IV must not return under the same key, or the keystream
  // repeats.
  u32 (*ctxReset)(u32 ivLength, const u8* iv, SymCtx*, Context*);
  u32 (*end)(SymCtx**, Context*);
  u32 (*encryptMsg)(const SymParams*, SymKey*, u32 ivLength, const u8* iv, u32 length,
                    const u8* input, u8* output, Context*);
  u32 (*decryptMsg)(const SymParams*, SymKey*, u32 ivLength, const u8* iv, u32 length,
                    const u8* input, u8* output, Context*);
  // Wrapping adds 8 bytes, so a key of 16 bytes gives 24 and one of 32 gives 40; `outputLength`
  // must allow for that.
  u32 (*keyWrap)(const SymParams*, SymKey*, u32 length, const u8* input, u32* outputLength,
                 u8* output, Context*);
  // The reverse, 24 bytes to 16. The wrapped form holds a check value, so a wrong key or altered
  // input shows as an error.
  u32 (*keyUnwrap)(const SymParams*, SymKey*, u32 length, const u8* input, u32* outputLength,
                   u8* output, Context*);
  u32 (*encryptKeyGen)(const SymParams*, u32 bits, SymKey** out, Context*);
  u32 (*encryptKeySet)(const SymParams*, u32 bits, const u8* key, SymKey** out, Context*);
  // AES deciphers with round keys in another order or form, hence a key for one direction. CFB,
  // OFB and CTR run the cipher forwards even to decrypt.
  u32 (*decryptKeySet)(const SymParams*, u32 bits, const u8* key, SymKey** out, Context*);
  // The tag stands behind the ciphertext; `length` of a decryption counts it.
  u32 (*ccmStarAuthEncrypt)(const SymParams*, SymKey*, u32 nonceLength, const u8* nonce,
                            u32 aadLength, const u8* aad, u32 length, const u8* input,
                            u32 tagLength, u8* output, Context*);
  // A message of 20 bytes with a tag of 8 encrypts to 28; decryption is then called with `length`
  // 28 and yields 20. CCM* also permits a tag of length 0, which leaves the message
  // unauthenticated.
  u32 (*ccmStarAuthDecrypt)(const SymParams*, SymKey*, u32 nonceLength, const u8* nonce,
                            u32 aadLength, const u8* aad, u32 length, const u8* input,
                            u32 tagLength, u8* output, Context*);
};

// Modes that are built on a symmetric cipher: CCM and CCM*.
struct ModeEntries {
  u32 (*paramsCreate)(const SymParams*, SymKey*, ModeKey** out, Context*);
  u32 (*paramsDestroy)(ModeKey**, Context*);
  // CCM puts the lengths into the first block that it authenticates, so they must be known before
  // any data and the updates must add up to them. The nonce limits the message: with 13 bytes, 15
  // - 13 = 2 bytes remain for its length, so at most 65535 bytes.
  u32 (*begin)(const SymParams*, ModeKey*, u32 nonceLength, const u8* nonce, u32 aadLength,
               u32 length, u32 tagLength, ModeCtx** out, Context*);
  // All associated data has to go in before the first byte of the message, because CCM
  // authenticates it first.
  u32 (*aadUpdate)(ModeCtx*, u32 length, const u8* data, Context*);
  u32 (*encryptUpdate)(ModeCtx*, u32 length, const u8* input, u8* output, Context*);
  // Hands out plaintext before the tag has been compared; the caller must not act on it until
  // `decryptEnd` succeeds.
  u32 (*decryptUpdate)(ModeCtx*, u32 length, const u8* input, u8* output, Context*);
  u32 (*encryptEnd)(ModeCtx**, u32 tagLength, u8* tag, Context*);
  // Here the tag is an input to compare with. There is no separate verdict, so a mismatch can only
  // show in the code.
  u32 (*decryptEnd)(ModeCtx**, u32 tagLength, const u8* tag, Context*);
  // The tag has its own buffer, unlike in `ccmStarAuthEncrypt`, so `length` counts the message
  // alone in both directions.
  u32 (*authEncrypt)(const SymParams*, u32 reserved, ModeKey*, u32 nonceLength, const u8* nonce,
                     u32 aadLength, const u8* aad, u32 length, const u8* input, u32 tagLength,
                     u8* tag, u8* output, Context*);
  u32 (*authDecrypt)(const SymParams*, u32 reserved, ModeKey*, u32 nonceLength, const u8* nonce,
                     u32 aadLength, const u8* aad, u32 length, const u8* input, u32 tagLength,
                     const u8* tag, u8* output, Context*);
};

// A context goes from `begin` through any number of `hash` calls to `end`, which releases it.
// `begin` is told the digest length although the record already fixes the algorithm; the software
// SHA providers refuse a length that doesn't match with 0xE901.
struct HashEntries {
  u32 (*begin)(u32 digestLength, u32 reserved, HashCtx** out, Context*);
  u32 (*hash)(HashCtx*, u32 length, const u8* data, Context*);
  u32 (*end)(HashCtx**, u8* digest, Context*);  // null digest: releases only, 0xE120
  // Leaves the context fit for more data. Finishing a `Sha` uses it up, so a provider built on
  // that class has to finish a copy.
  u32 (*digestGet)(const HashCtx*, u8* digest, Context*);
  u32 (*ctxReset)(HashCtx*, Context*);
  // Afterwards the two run independently and each needs its own `end`. A common beginning of
  // several messages can thus be hashed once.
  u32 (*ctxDuplicate)(const HashCtx*, HashCtx** out, Context*);
  u32 (*msg)(u32 digestLength, u32 reserved, u32 length, const u8* data, u8* digest, Context*);
};

// Two sets of operations share this record. The first takes the key's bytes at each start and the
// tag length by value; the V2 set works from a `MacKey`, which must outlive the contexts begun
// with it, and takes the tag length in and out.
struct HmacEntries {
  u32 (*begin)(u32 keyLength, const u8* key, u32 reserved, MacCtx** out, Context*);
  u32 (*hash)(MacCtx*, u32 length, const u8* data, Context*);
  u32 (*end)(MacCtx**, u32 tagLength, u8* tag, Context*);
  u32 (*msg)(u32 keyLength, const u8* key, u32 reserved, u32 length, const u8* data, u32 tagLength,
             u8* tag, Context*);
  // Takes no key, so the context goes on with the one it was begun with.
  u32 (*ctxReset)(MacCtx*, u32 reserved1, u32 reserved2, Context*);
  u32 (*tagGet)(MacCtx*, u32 tagLength, u8* tag, Context*);
  u32 (*keySet)(u32 keyLength, const u8* key, MacKey** out, Context*);
  // No length is passed, so the provider settles how long the new key is.
  u32 (*keyGen)(Rng*, MacKey** out, Context*);
  u32 (*keyGet)(const MacKey*, u32* hashId, u32* keyLength, u8* key, Context*);
  u32 (*keyDestroy)(MacKey**, Context*);
  u32 (*beginV2)(const MacKey*, MacCtxV2** out, Context*);
  u32 (*updateV2)(MacCtxV2*, u32 length, const u8* data, Context*);
  u32 (*endV2)(MacCtxV2**, u32* tagLength, u8* tag, Context*);
  u32 (*msgV2)(const MacKey*, u32 length, const u8* data, u32* tagLength, u8* tag, Context*);
  u32 (*ctxResetV2)(MacCtxV2*, Context*);
  u32 (*tagGetV2)(MacCtxV2*, u32* tagLength, u8* tag, Context*);
};

// The fixed-hash entries share one signature, so a caller can choose among them by number and call
// the choice in one place. The output length is given by value: the caller says how much it wants
// and gets no length back.
struct KdfEntries {
  using Derive = u32(u32 secretLength, const u8* secret, u32 infoLength, const u8* info,
                     u32 outputLength, u8* output, Context*);
  Derive* ansiSha1;
  Derive* ieee;
  Derive* ansiSha224;
  Derive* ansiSha256;
  Derive* ansiSha384;
  Derive* ansiSha512;
  Derive* reserved;
  u32 (*nistAlt1)(u32 selector, u32 secretLength, const u8* secret, u32 infoLength, const u8* info,
                  u32 outputLength, u8* output, Context*);
};

struct ZModEntries {
  // Base to the exponent, modulo the modulus. The result is below the modulus, so `output` needs
  // room for `modulusLength` bytes: 5 to the 3rd modulo 13 is 125 - 117 = 8.
  u32 (*calcExpo)(u32 baseLength, const u8* base, u32 exponentLength, const u8* exponent,
                  u32 modulusLength, const u8* modulus, u8* output, const Progress*, Context*);
};

// Only making and releasing a generator goes through this record; `generate` and `reseed` travel
// as pointers inside the `Rng` itself.
struct RngEntries {
  // The callback fills `length` bytes of fresh seed before each output.
  using Entropy = u32(void* argument, u32 length, u8* output, Context*);
  u32 (*create)(u32 seedLength, const u8* seed, Entropy* callback, void* argument, u32 reserved,
                Rng** out, Context*);
  u32 (*destroy)(Rng**, Context*);
};

struct RsaEntries {
  u32 (*paramsCreate)(u32 modulusBits, Rng*, const Progress*, RsaParams** out, Context*);
  u32 (*paramsGet)(const RsaParams*, u32* modulusBits, Context*);
  u32 (*paramsDestroy)(RsaParams**, Context*);
  // The last five numbers serve the faster private operation by the Chinese remainder theorem. For
  // p = 11, q = 3, e = 3 and d = 7: n = 33, dp = 7 mod 10 = 7, dq = 7 mod 2 = 1, and qinv = 4,
  // since 3 * 4 = 12 is 1 modulo 11.
  u32 (*keySet)(const RsaParams*, u32 eLength, const u8* e, u32 nLength, const u8* n, u32 dLength,
                const u8* d, u32 pLength, const u8* p, u32 qLength, const u8* q, u32 dpLength,
                const u8* dp, u32 dqLength, const u8* dq, u32 qinvLength, const u8* qinv,
                RsaPrivateKey**, RsaPublicKey**, Context*);
  u32 (*keyGen)(const RsaParams*, u32 eLength, const u8* e, RsaPrivateKey**, RsaPublicKey**,
                Context*);
  u32 (*reserved)();
  // Each number has its own length, in and out, so a first call with null buffers can size all of
  // them.
  u32 (*keyGetV2)(const RsaParams*, const RsaPrivateKey*, const RsaPublicKey*, u32* eLength, u8* e,
                  u32* nLength, u8* n, u32* dLength, u8* d, u32* pLength, u8* p, u32* qLength,
                  u8* q, u32* dpLength, u8* dp, u32* dqLength, u8* dq, u32* qinvLength, u8* qinv,
                  Context*);
  // Works across two contexts, which is why the context isn't the last argument here. The
  // generator and progress after `destination` are for the new parameters.
  u32 (*keyPairCopy)(Context* source, const RsaParams*, const RsaPrivateKey*, const RsaPublicKey*,
                     Context* destination, Rng*, const Progress*, RsaParams**, RsaPrivateKey**,
                     RsaPublicKey**);
  u32 (*keyDestroy)(const RsaParams*, RsaPrivateKey**, RsaPublicKey**, Context*);

  // Input and output have the modulus' length.
  u32 (*privateEncrypt)(const RsaParams*, const RsaPrivateKey*, const u8* input, u8* output,
                        Context*);
  // No padding is added or removed. The input, read as a number, must be below the modulus; for
  // 2048 bits both buffers are 256 bytes.
  u32 (*publicDecrypt)(const RsaParams*, const RsaPublicKey*, const u8* input, u8* output,
                       Context*);
  // The digest comes ready made; `hashId` is needed because this padding also encodes which hash
  // produced it.
  u32 (*pkcs1v15NoHashSign)(const RsaParams*, const RsaPrivateKey*, u32 hashId, u32 digestLength,
                            const u8* digest, u32* signatureLength, u8* signature, Context*);
  // The verdict is in `valid`, apart from the returned code, so a caller has to look at both.
  u32 (*pkcs1v15NoHashVerify)(const RsaParams*, const RsaPublicKey*, u32 hashId, u32 digestLength,
                              const u8* digest, u32 signatureLength, const u8* signature,
                              u32* valid, Context*);
  // Takes no hash id, so the data is padded as it stands. The padding needs at least 11 bytes: a
  // modulus of 256 bytes leaves 245 for data.
  u32 (*pkcs1v15SigPadExponent)(const RsaParams*, const RsaPrivateKey*, u32 length, const u8* data,
                                u32* signatureLength, u8* signature, Context*);
  u32 (*pkcs1v15VerPadExponent)(const RsaParams*, const RsaPublicKey*, u32 signatureLength,
                                const u8* signature, u32* length, u8* data, Context*);
  u32 (*pkcs1v15Enc)(const RsaParams*, const RsaPublicKey*, u32 length, const u8* message,
                     u32* outputLength, u8* output, Context*);
  u32 (*pkcs1v15Dec)(const RsaParams*, const RsaPrivateKey*, u32 length, const u8* input,
                     u32* outputLength, u8* output, Context*);

  using PssSign = u32(const RsaParams*, const RsaPrivateKey*, const u8* digest, u32 saltLength,
                      u32* signatureLength, u8* signature, Context*);
  using PssVerify = u32(const RsaParams*, const RsaPublicKey*, const u8* digest, u32 saltLength,
                        u32 signatureLength, const u8* signature, u32* valid, Context*);
  // No digest length is passed, since the hash in the entry's name fixes it. Digest, salt and 2
  // bytes must fit into the modulus: SHA-512 with a salt of 64 needs 130 bytes, too many for a
  // 1024-bit key with its 128.
  PssSign* pssSha1NoHashSign;
  PssSign* pssSha224NoHashSign;
  PssSign* pssSha256NoHashSign;
  PssSign* pssSha384NoHashSign;
  PssSign* pssSha512NoHashSign;
  PssVerify* pssSha1NoHashVerify;
  PssVerify* pssSha224NoHashVerify;
  PssVerify* pssSha256NoHashVerify;
  PssVerify* pssSha384NoHashVerify;
  PssVerify* pssSha512NoHashVerify;

  u32 (*pkcs1v21Sha1Decrypt)(const RsaParams*, const RsaPrivateKey*, u32 labelLength,
                             const u8* label, u32 length, const u8* input, u32* outputLength,
                             u8* output, Context*);
  // The label isn't sent but must be the same at decryption. With SHA-1 the padding takes 2 * 20 +
  // 2 = 42 bytes, so a 2048-bit key carries up to 214.
  u32 (*pkcs1v21Sha1Encrypt)(const RsaParams*, const RsaPublicKey*, u32 labelLength,
                             const u8* label, u32 length, const u8* message, u32* outputLength,
                             u8* output, Context*);
  u32 (*keyPairExportData)(const RsaParams*, const RsaPrivateKey*, const RsaPublicKey*, u32* length,
                           u8* data, Context*);
  // Takes no parameters but creates them together with both keys, so the caller need not know the
  // key's size beforehand.
  u32 (*keyPairImportData)(u32 length, const u8* data, Rng*, const Progress*, RsaParams**,
                           RsaPrivateKey**, RsaPublicKey**, Context*);
  // The secret is an output here, not an input: the caller gets a new one together with its
  // encrypted form, and the holder of the private key recovers it.
  u32 (*kemRawSecretEncrypt)(const RsaParams*, const RsaPublicKey*, u32* secretLength, u8* secret,
                             u32* outputLength, u8* output, Context*);
  u32 (*kemRawSecretDecrypt)(const RsaParams*, const RsaPrivateKey*, u32 length, const u8* input,
                             u32* secretLength, u8* secret, Context*);
  // The factors' sizes alone don't settle the product's: 5 and 7 both have 3 bits, but 5 * 5 = 25
  // has 5 bits and 5 * 7 = 35 has 6.
  u32 (*nSizeGet)(u32 pLength, const u8* p, u32 qLength, const u8* q, u32* modulusBits, Context*);
};

// The constructors of curves 1 to 18, each at its id less one, and of curve 20 at the end.
struct CurveEntries {
  using Create = u32(Rng*, const Progress*, EccParams** out, Context*);
  // `secp160r1`, id 12, stands at index 11 and `secp521r1`, id 17, at 16. Curve 20 stands at index
  // 18, not 19, which would lie past the end; id 19 has no place.
  Create* create[19];
};

enum Curve : u32 { secp160r1 = 12, secp521r1 = 17 };

struct EccEntries {
  u32 (*paramsGet)(const EccParams*, u32* fieldType, u32* pLength, u8* p, u32* seedLength, u8* seed,
                   u32* aLength, u8* a, u32* bLength, u8* b, u32* gLength, u8* g, u32* nLength,
                   u8* n, u32* hLength, u8* h, u32* oidLength, u8* oid, Context*);
  // Formats of encoded points: 2 uncompressed, 4 compressed, 6 hybrid.
  u32 (*paramsModeSet)(u32 strict, u32 format, EccParams*, Context*);
  u32 (*paramsModeGet)(const EccParams*, u32* strict, u32* format, Context*);
  u32 (*paramsDestroy)(EccParams**, Context*);
  u32 (*keyGen)(const EccParams*, EccPrivateKey**, EccPublicKey**, Context*);
  // The public key is an encoded point. On `secp521r1` a coordinate takes 66 bytes, so the
  // uncompressed form has 1 + 2 * 66 = 133 and the compressed one 67.
  u32 (*keySet)(const EccParams*, u32 privateLength, const u8* privateKey, u32 publicLength,
                const u8* publicKey, EccPrivateKey**, EccPublicKey**, Context*);
  u32 (*keyGet)(const EccParams*, const EccPrivateKey*, const EccPublicKey*, u32* privateLength,
                u8* privateKey, u32* publicLength, u8* publicKey, Context*);
  // The key isn't const: the call works on the object itself and makes no new one.
  u32 (*keyExpand)(const EccParams*, u32 reserved, EccPublicKey*, Context*);
  u32 (*keyPairCopy)(Context* source, const EccParams*, const EccPrivateKey*, const EccPublicKey*,
                     Context* destination, Rng*, const Progress*, EccParams**, EccPrivateKey**,
                     EccPublicKey**);
  u32 (*keyDestroy)(const EccParams*, EccPrivateKey**, EccPublicKey**, Context*);
  // Takes the encoded bytes instead of a key object, so a point received from a peer can be
  // checked before a key is made of it.
  u32 (*publicKeyValidate)(const EccParams*, u32 length, const u8* publicKey, Context*);
  u32 (*keyPairExportData)(const EccParams*, const EccPrivateKey*, const EccPublicKey*, u32* length,
                           u8* data, Context*);
  u32 (*keyPairImportData)(u32 length, const u8* data, Rng*, const Progress*, EccParams**,
                           EccPrivateKey**, EccPublicKey**, Context*);

  // A signature is s, then r.
  using Sign = u32(const EccParams*, const EccPrivateKey*, u32 digestLength, const u8* digest,
                   u32* sLength, u8* s, u32* rLength, u8* r, Context*);
  using Verify = u32(const EccParams*, const EccPublicKey*, u32 digestLength, const u8* digest,
                     u32 sLength, const u8* s, u32 rLength, const u8* r, u32* valid, Context*);
  // Both halves have their own length, in and out. Common encodings put r first, so code that
  // converts must swap them.
  Sign* dsaNoHashSign;
  Verify* dsaNoHashVerify;

  using RawShared = u32(const EccParams*, const EccPrivateKey*, const EccPublicKey* peer,
                        u32* length, u8* output, Context*);
  using Shared = u32(const EccParams*, const EccPrivateKey*, const EccPublicKey* peer,
                     u32 infoLength, const u8* info, u32 length, u8* output, Context*);
  RawShared* dhCofacRawSharedGen;
  RawShared* dhRawSharedGen;
  // The length is a plain number here, as the output is derived from the shared value and can be
  // as long as the caller asks. Both sides must give the same `info`.
  Shared* dhCofacSharedGen;
  Shared* dhKdfIeeeSharedGen;
  Shared* dhSharedGen;
  u32 (*dhCofacRawXySharedGen)(const EccParams*, const EccPrivateKey*, const EccPublicKey* peer,
                               u32* length, u8* x, u8* y, Context*);

  // Needs only the recipient's public key. The output is longer than the message, as it also
  // carries a one-time public key and a tag; a call with a null buffer tells the size.
  u32 (*iesEncrypt)(const EccParams*, const EccPublicKey*, u32 info1Length, const u8* info1,
                    u32 info2Length, const u8* info2, u32 length, const u8* message,
                    u32* outputLength, u8* output, Context*);
  u32 (*iesDecrypt)(const EccParams*, const EccPrivateKey*, u32 info1Length, const u8* info1,
                    u32 info2Length, const u8* info2, u32 length, const u8* input,
                    u32* outputLength, u8* output, Context*);
  // `info2` comes before `info1` here, the reverse of `iesEncrypt`. Both have the same types, so
  // the compiler won't notice a mix-up. Decryption must be given the same selectors and infos.
  u32 (*iesKdfXorEncrypt)(const EccParams*, const EccPublicKey*, u32 derivation, u32 cofactor,
                          u32 macId, u32 info2Length, const u8* info2, u32 kdfSelector,
                          u32 info1Length, const u8* info1, u32 length, const u8* message,
                          u32* outputLength, u8* output, Context*);
  u32 (*iesKdfXorDecrypt)(const EccParams*, const EccPrivateKey*, u32 derivation, u32 cofactor,
                          u32 macId, u32 info2Length, const u8* info2, u32 kdfSelector,
                          u32 info1Length, const u8* info1, u32 length, const u8* input,
                          u32* outputLength, u8* output, Context*);
};

struct EccExtEntries {
  // Each side brings a lasting and a one-time key. The own one-time public key is passed too,
  // because the computation uses its coordinates and not just the private number.
  u32 (*mqvSharedGen)(const EccParams*, const EccPrivateKey*, const EccPrivateKey* ephemeral,
                      const EccPublicKey* ephemeralPublic, const EccPublicKey* peer,
                      const EccPublicKey* peerEphemeral, u32 infoLength, const u8* info, u32 length,
                      u8* output, Context*);
  u32 (*mqvRawSharedGen)(const EccParams*, const EccPrivateKey*, const EccPrivateKey* ephemeral,
                         const EccPublicKey* ephemeralPublic, const EccPublicKey* peer,
                         const EccPublicKey* peerEphemeral, u32* length, u8* output, Context*);
  u32 (*qvPubKeyReconstGen)(const EccParams*, const EccPublicKey*, const EccPublicKey*,
                            EccPublicKey** out, Context*);
  using DerivePrivate = u32(const EccParams*, const EccPrivateKey*, const EccPrivateKey*,
                            u32 digestLength, const u8* digest, EccPrivateKey** out, Context*);
  DerivePrivate* qvPriKeyReconstGen;
  DerivePrivate* qvPriKeyDerive;
  // As in signature checks, the result is in `valid` and the code only tells how the call went.
  u32 (*qvPriKeyValidate)(const EccParams*, const EccPrivateKey*, const EccPublicKey*,
                          const EccPublicKey*, const EccPublicKey*, u32 digestLength,
                          const u8* digest, u32* valid, Context*);
  u32 (*qvPubKeyConv)(const EccParams*, const EccPublicKey*, const EccPublicKey*, u32 digestLength,
                      const u8* digest, EccPublicKey** out, Context*);
  // These reuse the signature types of `EccEntries`, so s comes before r here as well.
  EccEntries::Sign* nrNoHashSign;
  EccEntries::Verify* nrNoHashVerify;
  // The generator that the password gives, and a new key pair on it.
  u32 (*spekeKeyGen)(const EccParams*, u32 variant, u32 seedLength, u32 passwordLength,
                     const u8* password, EccPublicKey** generator, EccPrivateKey**, EccPublicKey**,
                     Context*);
};

}  // namespace qe
