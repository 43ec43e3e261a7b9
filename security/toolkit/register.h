#pragma once

#include "security/toolkit/context.h"

// How algorithms get into a context. The family's table is replaced; what the new descriptor
// doesn't cover is missing from then on.

// The toolkit's own providers, each defined in its family's source file.
namespace qe::software {

extern const AesEntries aes;
extern const ModeEntries ccm, ccmStar;
extern const HashEntries sha1, sha224, sha256, sha384, sha512;
extern const HmacEntries hmacSha1;  // begin, hash and end only; no table takes it
extern const HmacEntries hmacSha256, hmacSha512;
extern const KdfEntries kdf;
extern const RngEntries ansiRng, fips140AnsiRng;
extern const RsaEntries rsa, rsaBlinding;
extern const EccEntries ecc;
extern const EccExtEntries eccExt;
extern const ZModEntries zmod;
CurveEntries::Create createSecp160r1, createSecp521r1;

}  // namespace qe::software

// Each puts providers of the toolkit's own into a context, and stops at the first error.
uint32_t qe_RegisterKpAES(qe::Context*);  // with both mode tables
uint32_t qe_RegisterKpModeTable1(qe::Context*);
uint32_t qe_RegisterKpModeTable2(qe::Context*);
uint32_t qe_RegisterKpANSIRng(qe::Context*);
uint32_t qe_RegisterKpFIPS140ANSIRng(qe::Context*);
uint32_t qe_RegisterKpECC(qe::Context*);  // no curve
uint32_t qe_RegisterKpECCSecp160r1(qe::Context*);
uint32_t qe_RegisterKpECCSecp521r1(qe::Context*);
uint32_t qe_RegisterKpKdfDerive(qe::Context*);
uint32_t qe_RegisterKpRSA(qe::Context*);
uint32_t qe_RegisterKpRSABlinding(qe::Context*);
uint32_t qe_RegisterKpSHA1(qe::Context*);
uint32_t qe_RegisterKpSHA256(qe::Context*);
uint32_t qe_RegisterKpSHA512(qe::Context*);
uint32_t qe_RegisterKpHMACSHA256(qe::Context*);
uint32_t qe_RegisterKpHMACSHA512(qe::Context*);
uint32_t qe_RegisterKpZModCalcExpo(qe::Context*);

// The platform's FIPS module: its start and end, and its tables.
uint32_t qe_KpvModuleInit(qe::Context*);
uint32_t qe_KpvModuleDeinit(qe::Context*);
uint32_t qe_RegisterKpvAES(qe::Context*);
uint32_t qe_RegisterKpvECC(qe::Context*);
uint32_t qe_RegisterKpvECCSecp521r1(qe::Context*);
uint32_t qe_RegisterKpvANSIRng(qe::Context*);
uint32_t qe_RegisterKpvKDF(qe::Context*);
uint32_t qe_RegisterKpvMD5(qe::Context*);
uint32_t qe_RegisterKpvRSA(qe::Context*);
uint32_t qe_RegisterKpvSHA1(qe::Context*);
uint32_t qe_RegisterKpvSHA256(qe::Context*);
uint32_t qe_RegisterKpvSHA512(qe::Context*);
uint32_t qe_RegisterKpvHMACSHA256(qe::Context*);
uint32_t qe_RegisterKpvZModCalcExpo(qe::Context*);

namespace qe {

constexpr uint32_t descriptorId = 0xB001;

// Copies `size` bytes of a descriptor into the family's table.
template <auto table>
struct TableSet;
template <class Entries, Table<Entries> Context::*table>
struct TableSet<table> {
  uint32_t operator()(uint32_t id, uint32_t size, const Entries* descriptor, Context* ctx) const {
    if (!ctx) return nullContext;
    if (!descriptor) return nullInput;
    if (!(id & descriptorId)) return badDescriptorId;
    if (size > sizeof(Entries)) return descriptorTooLarge;
    Entries entries{};
    qe_CtxMemCopy(&entries, descriptor, size, ctx);
    ctx->*table = {entries, id};
    return success;
  }
  // A whole descriptor.
  uint32_t operator()(const Entries& descriptor, Context* ctx) const {
    return (*this)(descriptorId, sizeof descriptor, &descriptor, ctx);
  }
};

}  // namespace qe

inline constexpr qe::TableSet<&qe::Context::aes> qe_AESTableSet;
inline constexpr qe::TableSet<&qe::Context::mode1> qe_ModeTable1Set;
inline constexpr qe::TableSet<&qe::Context::mode2> qe_ModeTable2Set;
inline constexpr qe::TableSet<&qe::Context::ecc> qe_ECCTableSet;
inline constexpr qe::TableSet<&qe::Context::eccExt> qe_ECCExtTableSet;
inline constexpr qe::TableSet<&qe::Context::curves> qe_CurveTableSet;
inline constexpr qe::TableSet<&qe::Context::sha1> qe_SHA1TableSet;
inline constexpr qe::TableSet<&qe::Context::sha256> qe_SHA256TableSet;
inline constexpr qe::TableSet<&qe::Context::sha512> qe_SHA512TableSet;
inline constexpr qe::TableSet<&qe::Context::md5> qe_MD5TableSet;
inline constexpr qe::TableSet<&qe::Context::hmacSha256> qe_HMACSHA256TableSet;
inline constexpr qe::TableSet<&qe::Context::hmacSha512> qe_HMACSHA512TableSet;
inline constexpr qe::TableSet<&qe::Context::kdf> qe_KDFTableSet;
inline constexpr qe::TableSet<&qe::Context::zmod> qe_ZModTableSet;
inline constexpr qe::TableSet<&qe::Context::rng> qe_RngTableSet;
inline constexpr qe::TableSet<&qe::Context::rsa> qe_RSATableSet;

// The curve table as it stands, cut to `size` bytes, and its id (0 without one).
uint32_t qe_CurveTableGet(uint32_t size, qe::CurveEntries* out, uint32_t* id, qe::Context*);

namespace qe {

// Sets the constructor of one curve; the others stay.
uint32_t setCurve(Curve, CurveEntries::Create*, Context*);

}  // namespace qe
