/*
 * Puts the toolkit's own providers into a context, by handing each family's constant descriptor to
 * the setter of its table. A setter replaces the whole table, so of two providers for one family
 * the last one registered counts. Curves are the exception: they share one table and are added to
 * it one by one.
 */
#include "security/toolkit/register.h"

using namespace qe;

uint32_t qe::setCurve(Curve id, CurveEntries::Create* create, Context* ctx) {
  CurveEntries curves;
  if (const uint32_t code = qe_CurveTableGet(sizeof curves, &curves, nullptr, ctx)) return code;
  // The table is read, changed in one place and written back, because the setter would otherwise
  // wipe the other curves. Ids count from 1, so id 1 goes to create[0]. The table's id becomes
  // descriptorId again.
  curves.create[id - 1] = create;
  return qe_CurveTableSet(curves, ctx);
}

uint32_t qe_CurveTableGet(uint32_t size, CurveEntries* out, uint32_t* id, Context* ctx) {
  if (size > sizeof(CurveEntries)) return descriptorTooLarge;
  if (!out) return nullOutput;
  if (!ctx) return nullContext;
  // A smaller size copies just the front of the table; the rest of the output stays as it was.
  qe_CtxMemCopy(out, static_cast<const CurveEntries*>(&ctx->curves), size, ctx);
  if (id) *id = ctx->curves.id;
  return success;
}

uint32_t qe_RegisterKpAES(Context* ctx) {
  // An error further on leaves the tables set before it in place.
  if (const uint32_t code = qe_AESTableSet(software::aes, ctx)) return code;
  if (const uint32_t code = qe_RegisterKpModeTable1(ctx)) return code;
  return qe_RegisterKpModeTable2(ctx);
}
uint32_t qe_RegisterKpModeTable1(Context* ctx) { return qe_ModeTable1Set(software::ccm, ctx); }
uint32_t qe_RegisterKpModeTable2(Context* ctx) { return qe_ModeTable2Set(software::ccmStar, ctx); }
// Shares its table with the FIPS 140 generator. Generators that exist already keep their
// functions, since createRng stores them in the Rng.
uint32_t qe_RegisterKpANSIRng(Context* ctx) { return qe_RngTableSet(software::ansiRng, ctx); }
uint32_t qe_RegisterKpFIPS140ANSIRng(Context* ctx) {
  return qe_RngTableSet(software::fips140AnsiRng, ctx);
}
uint32_t qe_RegisterKpECC(Context* ctx) {
  if (const uint32_t code = qe_ECCTableSet(software::ecc, ctx)) return code;
  return qe_ECCExtTableSet(software::eccExt, ctx);
}
uint32_t qe_RegisterKpECCSecp160r1(Context* ctx) {
  return setCurve(secp160r1, software::createSecp160r1, ctx);
}
uint32_t qe_RegisterKpECCSecp521r1(Context* ctx) {
  return setCurve(secp521r1, software::createSecp521r1, ctx);
}
uint32_t qe_RegisterKpKdfDerive(Context* ctx) { return qe_KDFTableSet(software::kdf, ctx); }
uint32_t qe_RegisterKpRSA(Context* ctx) { return qe_RSATableSet(software::rsa, ctx); }
// Takes the same table as qe_RegisterKpRSA, so the later of the two calls wins.
uint32_t qe_RegisterKpRSABlinding(Context* ctx) {
  return qe_RSATableSet(software::rsaBlinding, ctx);
}
uint32_t qe_RegisterKpSHA1(Context* ctx) { return qe_SHA1TableSet(software::sha1, ctx); }
uint32_t qe_RegisterKpSHA256(Context* ctx) { return qe_SHA256TableSet(software::sha256, ctx); }
uint32_t qe_RegisterKpSHA512(Context* ctx) { return qe_SHA512TableSet(software::sha512, ctx); }
uint32_t qe_RegisterKpHMACSHA256(Context* ctx) {
  return qe_HMACSHA256TableSet(software::hmacSha256, ctx);
}
uint32_t qe_RegisterKpHMACSHA512(Context* ctx) {
  return qe_HMACSHA512TableSet(software::hmacSha512, ctx);
}
uint32_t qe_RegisterKpZModCalcExpo(Context* ctx) { return qe_ZModTableSet(software::zmod, ctx); }
