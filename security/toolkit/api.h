/*
 * Gives the toolkit's operations callable names. Many are constexpr objects of the Dispatch
 * template, which takes the Context from the end of the arguments, reads a function pointer out of
 * one of its tables and calls it with the same arguments; the rest are declared as ordinary
 * functions. Both kinds answer with a uint32_t code and hand their results back through pointers.
 * Parameters, keys and streams are made by one call and released by another, which takes the
 * address of the caller's pointer.
 */
#pragma once

#include <tuple>

#include "security/toolkit/context.h"

// The toolkit's operations. Each calls an entry of the provider that is registered in the context,
// its last argument; providers.h tells the arguments. Without a context they answer 0xEF01, without
// the entry the missing code of the family.
namespace qe {

// Has no body, so only the specialization below can be used: an entry that isn't a member of the
// table's type, such as `&HashEntries::begin` with `Context::aes`, fails to compile.
template <auto table, auto entry, uint32_t missing>
struct Dispatch;
// Takes the parameter types from the type of the entry itself. A changed signature in the entries
// thus reaches the callers with no edit here, as long as the function still returns uint32_t and
// ends in a context pointer.
template <class Entries, Table<Entries> Context::*table, class... Arguments,
          uint32_t (*Entries::*entry)(Arguments...), uint32_t missing>
struct Dispatch<table, entry, missing> {
  // Has plain parameters and not forwarding references, so arguments convert as in a direct call
  // of the entry, nullptr included. It is const because the objects below are constexpr.
  uint32_t operator()(Arguments... arguments) const {
    // `std::tie` makes a tuple of references, of which the last is taken. For
    // `paramsDestroy(SymParams**, Context*)` there are two arguments, so index 1 is the context.
    const Context* ctx = std::get<sizeof...(Arguments) - 1>(std::tie(arguments...));
    if (!ctx) return nullContext;
    // Read once, so the pointer that is tested is also the one that is called.
    const auto function = (ctx->*table).*entry;
    return function ? function(arguments...) : missing;
  }
};

}  // namespace qe

namespace qe::call {

// An alias fixes the table and its missing code, so that a name further down gives only the entry.
template <auto entry>
using Aes = Dispatch<&Context::aes, entry, aesMissing>;
template <auto entry>
using Ecc = Dispatch<&Context::ecc, entry, eccMissing>;
template <auto entry>
using Rsa = Dispatch<&Context::rsa, entry, rsaMissing>;
// From here to HashId9 the aliases differ in the table but share HashEntries. The compiler
// therefore can't tell a wrong one: a SHA-224 name bound through Sha256 would build and call the
// other hash.
template <auto entry>
using Sha1 = Dispatch<&Context::sha1, entry, sha1Missing>;
template <auto entry>
using Sha256 = Dispatch<&Context::sha256, entry, sha256Missing>;
template <auto entry>
using Sha512 = Dispatch<&Context::sha512, entry, sha512Missing>;
template <auto entry>
using Md5 = Dispatch<&Context::md5, entry, md5Missing>;
template <auto entry>
using Sha224 = Dispatch<&Context::sha224, entry, sha224Missing>;
template <auto entry>
using Sha384 = Dispatch<&Context::sha384, entry, sha384Missing>;
template <auto entry>
using HashId1 = Dispatch<&Context::hashId1, entry, hashId1Missing>;
template <auto entry>
using HashId2 = Dispatch<&Context::hashId2, entry, hashId2Missing>;
template <auto entry>
using HashId9 = Dispatch<&Context::hashId9, entry, hashId9Missing>;
// HmacEntries is a type of its own, so `&HashEntries::begin` doesn't fit here in spite of the
// equal member name.
template <auto entry>
using HmacSha256 = Dispatch<&Context::hmacSha256, entry, hmacSha256Missing>;

}  // namespace qe::call

// These are objects and not functions: they don't convert to a function pointer for use as a
// callback. Being inline, each is one object in the whole program, however many sources include
// the header.
inline constexpr qe::call::Aes<&qe::AesEntries::paramsCreate> qe_AESParamsCreate;
inline constexpr qe::call::Aes<&qe::AesEntries::paramsGet> qe_AESParamsGet;
inline constexpr qe::call::Aes<&qe::AesEntries::paramsDestroy> qe_AESParamsDestroy;
// Key lengths count bits. The toolkit's own provider draws the key from the generator given with
// the parameters and answers nullRng if there was none.
inline constexpr qe::call::Aes<&qe::AesEntries::keyGen> qe_AESKeyGen;
inline constexpr qe::call::Aes<&qe::AesEntries::keySet> qe_AESKeySet;
inline constexpr qe::call::Aes<&qe::AesEntries::keyGet> qe_AESKeyGet;
inline constexpr qe::call::Aes<&qe::AesEntries::keyDestroy> qe_AESKeyDestroy;
// A stream runs from begin through any number of encrypt calls to end. This begin has no mode
// argument; the mode is that of the parameters.
inline constexpr qe::call::Aes<&qe::AesEntries::begin> qe_AESBegin;
inline constexpr qe::call::Aes<&qe::AesEntries::encrypt> qe_AESEncrypt;
inline constexpr qe::call::Aes<&qe::AesEntries::end> qe_AESEnd;
// Keys for one direction. In the toolkit's own provider qe_AESEncrypt refuses a key set for
// decryption with wrongKey, while one from qe_AESKeySet serves both ways.
inline constexpr qe::call::Aes<&qe::AesEntries::encryptKeySet> qe_AESEncryptKeySet;
inline constexpr qe::call::Aes<&qe::AesEntries::decryptKeySet> qe_AESDecryptKeySet;

// The curve operations are split: creating parameters, reading the curve id and verifying a
// signature are functions declared further down, and the names here go straight to the table.
inline constexpr qe::call::Ecc<&qe::EccEntries::paramsGet> qe_ECCParamsGet;
inline constexpr qe::call::Ecc<&qe::EccEntries::paramsModeSet> qe_ECCParamsModeSet;
inline constexpr qe::call::Ecc<&qe::EccEntries::paramsModeGet> qe_ECCParamsModeGet;
inline constexpr qe::call::Ecc<&qe::EccEntries::paramsDestroy> qe_ECCParamsDestroy;
inline constexpr qe::call::Ecc<&qe::EccEntries::keyGen> qe_ECCKeyGen;
inline constexpr qe::call::Ecc<&qe::EccEntries::keySet> qe_ECCKeySet;
inline constexpr qe::call::Ecc<&qe::EccEntries::keyGet> qe_ECCKeyGet;
inline constexpr qe::call::Ecc<&qe::EccEntries::keyDestroy> qe_ECCKeyDestroy;
inline constexpr qe::call::Ecc<&qe::EccEntries::dsaNoHashSign> qe_ECDSANoHashSign;
inline constexpr qe::call::Ecc<&qe::EccEntries::dhCofacRawSharedGen> qe_ECDHCofacRawSharedGen;
inline constexpr qe::call::Ecc<&qe::EccEntries::dhRawSharedGen> qe_ECDHRawSharedGen;
inline constexpr qe::call::Ecc<&qe::EccEntries::iesEncrypt> qe_ECIESEncrypt;
inline constexpr qe::call::Ecc<&qe::EccEntries::iesDecrypt> qe_ECIESDecrypt;
// Comes from a table of its own, `eccExt`, so it can be absent while the other curve operations
// are there. Its missing code is still that of the ECC family.
inline constexpr qe::Dispatch<&qe::Context::eccExt, &qe::EccExtEntries::spekeKeyGen, qe::eccMissing>
    qe_ECSPEKEKeyGen;

inline constexpr qe::call::Rsa<&qe::RsaEntries::paramsCreate> qe_RSAParamsCreate;
inline constexpr qe::call::Rsa<&qe::RsaEntries::paramsGet> qe_RSAParamsGet;
inline constexpr qe::call::Rsa<&qe::RsaEntries::paramsDestroy> qe_RSAParamsDestroy;
inline constexpr qe::call::Rsa<&qe::RsaEntries::keySet> qe_RSAKeySet;
inline constexpr qe::call::Rsa<&qe::RsaEntries::keyGetV2> qe_RSAKeyGetV2;
inline constexpr qe::call::Rsa<&qe::RsaEntries::keyDestroy> qe_RSAKeyDestroy;
inline constexpr qe::call::Rsa<&qe::RsaEntries::pkcs1v15NoHashVerify> qe_RSAPKCS1v15NoHashVerify;
inline constexpr qe::call::Rsa<&qe::RsaEntries::pkcs1v15Enc> qe_RSAPKCS1v15Enc;

// The nine hash groups from here on name the same entries in the same order: begin, hash, end,
// digestGet and ctxReset. Only the table differs, so the groups can be compared line by line.
inline constexpr qe::call::Sha1<&qe::HashEntries::begin> qe_SHA1Begin;
inline constexpr qe::call::Sha1<&qe::HashEntries::hash> qe_SHA1Hash;
inline constexpr qe::call::Sha1<&qe::HashEntries::end> qe_SHA1End;
inline constexpr qe::call::Sha1<&qe::HashEntries::digestGet> qe_SHA1DigestGet;
inline constexpr qe::call::Sha1<&qe::HashEntries::ctxReset> qe_SHA1CtxReset;
inline constexpr qe::call::Sha1<&qe::HashEntries::msg> qe_SHA1Msg;

inline constexpr qe::call::Sha256<&qe::HashEntries::begin> qe_SHA256Begin;
inline constexpr qe::call::Sha256<&qe::HashEntries::hash> qe_SHA256Hash;
inline constexpr qe::call::Sha256<&qe::HashEntries::end> qe_SHA256End;
inline constexpr qe::call::Sha256<&qe::HashEntries::digestGet> qe_SHA256DigestGet;
inline constexpr qe::call::Sha256<&qe::HashEntries::ctxReset> qe_SHA256CtxReset;
// Bound for SHA-256 alone. The member belongs to HashEntries and so exists for the other hashes as
// well; a name for one of them takes one more line, and answers the missing code if its provider
// leaves the entry null.
inline constexpr qe::call::Sha256<&qe::HashEntries::ctxDuplicate> qe_SHA256CtxDuplicate;
inline constexpr qe::call::Sha256<&qe::HashEntries::msg> qe_SHA256Msg;

inline constexpr qe::call::Sha512<&qe::HashEntries::begin> qe_SHA512Begin;
inline constexpr qe::call::Sha512<&qe::HashEntries::hash> qe_SHA512Hash;
inline constexpr qe::call::Sha512<&qe::HashEntries::end> qe_SHA512End;
inline constexpr qe::call::Sha512<&qe::HashEntries::digestGet> qe_SHA512DigestGet;
inline constexpr qe::call::Sha512<&qe::HashEntries::ctxReset> qe_SHA512CtxReset;
inline constexpr qe::call::Sha512<&qe::HashEntries::msg> qe_SHA512Msg;

inline constexpr qe::call::Md5<&qe::HashEntries::begin> qe_MD5Begin;
inline constexpr qe::call::Md5<&qe::HashEntries::hash> qe_MD5Hash;
inline constexpr qe::call::Md5<&qe::HashEntries::end> qe_MD5End;
inline constexpr qe::call::Md5<&qe::HashEntries::digestGet> qe_MD5DigestGet;
inline constexpr qe::call::Md5<&qe::HashEntries::ctxReset> qe_MD5CtxReset;
inline constexpr qe::call::Md5<&qe::HashEntries::msg> qe_MD5Msg;

// This group and those after it up to hash id 9 have no msg name, though their tables have the
// member.
inline constexpr qe::call::Sha224<&qe::HashEntries::begin> qe_SHA224Begin;
inline constexpr qe::call::Sha224<&qe::HashEntries::hash> qe_SHA224Hash;
inline constexpr qe::call::Sha224<&qe::HashEntries::end> qe_SHA224End;
inline constexpr qe::call::Sha224<&qe::HashEntries::digestGet> qe_SHA224DigestGet;
inline constexpr qe::call::Sha224<&qe::HashEntries::ctxReset> qe_SHA224CtxReset;

inline constexpr qe::call::Sha384<&qe::HashEntries::begin> qe_SHA384Begin;
inline constexpr qe::call::Sha384<&qe::HashEntries::hash> qe_SHA384Hash;
inline constexpr qe::call::Sha384<&qe::HashEntries::end> qe_SHA384End;
inline constexpr qe::call::Sha384<&qe::HashEntries::digestGet> qe_SHA384DigestGet;
inline constexpr qe::call::Sha384<&qe::HashEntries::ctxReset> qe_SHA384CtxReset;

inline constexpr qe::call::HashId1<&qe::HashEntries::begin> qe_HashId1Begin;
inline constexpr qe::call::HashId1<&qe::HashEntries::hash> qe_HashId1Hash;
inline constexpr qe::call::HashId1<&qe::HashEntries::end> qe_HashId1End;
inline constexpr qe::call::HashId1<&qe::HashEntries::digestGet> qe_HashId1DigestGet;
inline constexpr qe::call::HashId1<&qe::HashEntries::ctxReset> qe_HashId1CtxReset;

inline constexpr qe::call::HashId2<&qe::HashEntries::begin> qe_HashId2Begin;
inline constexpr qe::call::HashId2<&qe::HashEntries::hash> qe_HashId2Hash;
inline constexpr qe::call::HashId2<&qe::HashEntries::end> qe_HashId2End;
inline constexpr qe::call::HashId2<&qe::HashEntries::digestGet> qe_HashId2DigestGet;
inline constexpr qe::call::HashId2<&qe::HashEntries::ctxReset> qe_HashId2CtxReset;

// The same hash id 9 stands behind the last KDF selector, 0x107: 0x102 to 0x106 are the five SHA
// variants.
inline constexpr qe::call::HashId9<&qe::HashEntries::begin> qe_HashId9Begin;
inline constexpr qe::call::HashId9<&qe::HashEntries::hash> qe_HashId9Hash;
inline constexpr qe::call::HashId9<&qe::HashEntries::end> qe_HashId9End;
inline constexpr qe::call::HashId9<&qe::HashEntries::digestGet> qe_HashId9DigestGet;
inline constexpr qe::call::HashId9<&qe::HashEntries::ctxReset> qe_HashId9CtxReset;

inline constexpr qe::call::HmacSha256<&qe::HmacEntries::begin> qe_HMACSHA256Begin;
inline constexpr qe::call::HmacSha256<&qe::HmacEntries::hash> qe_HMACSHA256Hash;
inline constexpr qe::call::HmacSha256<&qe::HmacEntries::end> qe_HMACSHA256End;
inline constexpr qe::call::HmacSha256<&qe::HmacEntries::msg> qe_HMACSHA256Msg;
// The one name for this table, so it gives the table and the code in full and not by an alias.
inline constexpr qe::Dispatch<&qe::Context::hmacSha512, &qe::HmacEntries::msg,
                              qe::hmacSha512Missing>
    qe_HMACSHA512Msg;

// Creating and destroying a generator go straight to the table, while drawing bytes and reseeding
// are functions.
inline constexpr qe::Dispatch<&qe::Context::rng, &qe::RngEntries::create, qe::rngMissing>
    qe_RngCreate;
inline constexpr qe::Dispatch<&qe::Context::rng, &qe::RngEntries::destroy, qe::rngMissing>
    qe_RngDestroy;
// `length` counts bytes: for a new AES key of 256 bits the toolkit asks for 32. After a code other
// than 0 the output must not be used. Here and in the functions below, a length stands before the
// buffer it measures.
uint32_t qe_RngGetBytes(qe::Rng*, uint32_t length, uint8_t* output, qe::Context*);
uint32_t qe_RngReseed(qe::Rng*, uint32_t seedLength, const uint8_t* seed, qe::Context*);

// Fills the buffer from the system's random device, or else from what changes in the system.
uint32_t qe_SeedFromSystem(uint32_t* length, uint8_t* buffer, qe::Context*);

// Parameters of one of the curves 1 to 20 (qe::Curve).
uint32_t qe_ECCParamsCreate(uint32_t curveId, qe::Rng*, const qe::Progress*, qe::EccParams** out,
                            qe::Context*);
uint32_t qe_ECCParamsCurveIdGet(const qe::EccParams*, uint32_t* id, qe::Context*);
// The values of the signature may be shorter than the curve's order.
uint32_t qe_ECDSANoHashVerify(const qe::EccParams*, const qe::EccPublicKey*, uint32_t digestLength,
                              const uint8_t* digest, uint32_t sLength, const uint8_t* s,
                              uint32_t rLength, const uint8_t* r, uint32_t* valid, qe::Context*);

// Selectors: 1 IEEE 1363, 2 to 6 ANSI X9.63 over SHA-1, 224, 256, 384 and 512, 0x102 to 0x107 the
// concatenation KDF over the same and hash id 9.
uint32_t qe_KDFDerive(uint32_t selector, uint32_t secretLength, const uint8_t* secret,
                      uint32_t infoLength, const uint8_t* info, uint32_t outputLength,
                      uint8_t* output, qe::Context*);

// CCM (mode number 1) and CCM* (2).
uint32_t qe_ModeKeyCreate(const qe::SymParams*, qe::SymKey*, uint32_t mode, qe::ModeKey** out,
                          qe::Context*);
// The mode key is an object apart from the SymKey it was made from, which stays the caller's to
// destroy. The CCM* functions of ciphers/aes.cpp make and destroy one for a single message.
uint32_t qe_ModeKeyDestroy(qe::ModeKey**, qe::Context*);

// Symmetric ciphers of any kind, as the parameters tell. AES is algorithm 10 (also 4 and 9); its
// modes are those of `paramsCreate`, but 5 stands for OFB, 6 for CFB-128 and 8 for CFB-8.
uint32_t qe_SymParamsCreate(uint32_t algorithm, uint32_t mode, qe::Rng*, uint32_t reserved,
                            qe::SymParams** out, qe::Context*);
uint32_t qe_SymParamsDestroy(qe::SymParams**, qe::Context*);
// The key isn't const because the start of a stream may change its decryption schedule into the
// form that the mode needs. Parameters and key must live until qe_SymEnd, as an AES stream keeps
// pointers to both.
uint32_t qe_SymBegin(const qe::SymParams*, qe::SymKey*, uint32_t ivLength, const uint8_t* iv,
                     qe::SymCtx** out, qe::Context*);
// The mode comes with the call, so one set of parameters can serve streams of several modes.
uint32_t qe_SymBeginV2(const qe::SymParams*, qe::SymKey*, uint32_t mode, uint32_t ivLength,
                       const uint8_t* iv, qe::SymCtx** out, qe::Context*);
// The pieces of a message go in their order, since the state that one leaves is the start of the
// next. The output needs room for `length` bytes.
uint32_t qe_SymEncrypt(qe::SymCtx*, uint32_t length, const uint8_t* input, uint8_t* output,
                       qe::Context*);
// A start names no direction; it follows from the function called, and for AES the type of the key
// decides whether that is allowed.
uint32_t qe_SymDecrypt(qe::SymCtx*, uint32_t length, const uint8_t* input, uint8_t* output,
                       qe::Context*);
// Also needed after a failed encryption or decryption: for AES those report the error and leave
// the stream in place.
uint32_t qe_SymEnd(qe::SymCtx**, qe::Context*);
uint32_t qe_SymEncryptMsg(const qe::SymParams*, qe::SymKey*, uint32_t ivLength, const uint8_t* iv,
                          uint32_t length, const uint8_t* input, uint8_t* output, qe::Context*);
uint32_t qe_SymDecryptMsg(const qe::SymParams*, qe::SymKey*, uint32_t ivLength, const uint8_t* iv,
                          uint32_t length, const uint8_t* input, uint8_t* output, qe::Context*);

// The same with padding to whole blocks (PKCS #7) where the mode needs it; elsewhere the output is
// as long as the input. An update keeps what doesn't fill a block; a decryption also keeps the last
// block, for `qe_PadStreamFinal` to check. That one releases the stream, and with neither output
// nor length does nothing else.
uint32_t qe_PadStreamCreate(const qe::SymParams*, qe::SymKey*, uint32_t ivLength, const uint8_t* iv,
                            qe::PadStream** out, qe::Context*);
// In CBC, 20 bytes give 16 bytes of output and leave 4 waiting. The final call then adds 12 bytes
// of value 12 and puts out the second block.
uint32_t qe_PadStreamEncryptUpdate(qe::PadStream*, uint32_t length, const uint8_t* input,
                                   uint32_t* outputLength, uint8_t* output, qe::Context*);
// Of 32 bytes in CBC only 16 come out: the last block may hold the padding, which can't be told
// before the final call.
uint32_t qe_PadStreamDecryptUpdate(qe::PadStream*, uint32_t length, const uint8_t* input,
                                   uint32_t* outputLength, uint8_t* output, qe::Context*);
// Takes the stream's handle, so a stream that is given up halfway is released here too, with both
// output arguments null.
uint32_t qe_PadStreamFinal(qe::PadStream**, uint32_t* outputLength, uint8_t* output, qe::Context*);
// PKCS #7 pads whole blocks as well, so 16 bytes become 32 in a mode that pads. The output must
// have room for that.
uint32_t qe_PadEncrypt(const qe::SymParams*, qe::SymKey*, uint32_t ivLength, const uint8_t* iv,
                       uint32_t length, const uint8_t* input, uint32_t* outputLength,
                       uint8_t* output, qe::Context*);
// The length of the message is known only once the padding has been read, hence `outputLength` is
// a pointer.
uint32_t qe_PadDecrypt(const qe::SymParams*, qe::SymKey*, uint32_t ivLength, const uint8_t* iv,
                       uint32_t length, const uint8_t* input, uint32_t* outputLength,
                       uint8_t* output, qe::Context*);

// MACs under a key object. Selectors: 3 to 8 HMAC over hashes 1 to 6 (6 SHA-256, 8 SHA-512), 0x104
// and 0x204, 0x209, 0x20A MACs of block ciphers.
uint32_t qe_MACKeySet(uint32_t selector, uint32_t keyLength, const uint8_t* key, qe::MacKey** out,
                      qe::Context*);
uint32_t qe_MACKeyDestroy(qe::MacKey**, qe::Context*);
// The key is const, unlike that of qe_SymBegin.
uint32_t qe_MACBegin(const qe::MacKey*, qe::MacCtxV2** out, qe::Context*);
uint32_t qe_MACUpdate(qe::MacCtxV2*, uint32_t length, const uint8_t* data, qe::Context*);
// The last call for a context, as it takes the handle. The tag length depends on the MAC: 32 bytes
// for HMAC with SHA-256, 64 with SHA-512.
uint32_t qe_MACEnd(qe::MacCtxV2**, uint32_t* tagLength, uint8_t* tag, qe::Context*);

// Hashes by number: 3 MD5, 4 SHA-1, 5 SHA-224, 6 SHA-256, 7 SHA-384, 8 SHA-512.
uint32_t qe_HashBeginById(uint32_t id, uint32_t digestLength, uint32_t reserved, qe::HashCtx** out,
                          qe::Context*);
uint32_t qe_HashUpdate(qe::HashCtx*, uint32_t length, const uint8_t* data, qe::Context*);
// No length goes with the output, so it needs room for the whole digest: 16 bytes for MD5, 64 for
// SHA-512. The context is const here, where qe_HashEnd takes its handle.
uint32_t qe_HashDigestGet(const qe::HashCtx*, uint8_t* output, qe::Context*);
uint32_t qe_HashCtxReset(qe::HashCtx*, qe::Context*);
uint32_t qe_HashEnd(qe::HashCtx**, uint8_t* output, qe::Context*);
// Here the caller supplies a counter, an argument that qe_KDFDerive doesn't have.
uint32_t qe_KDFConcatDerive(uint32_t selector, uint32_t secretLength, const uint8_t* secret,
                            uint32_t infoLength, const uint8_t* info, uint32_t counter,
                            uint32_t outputLength, uint8_t* output, qe::Context*);
