/*
 * Connects the toolkit to the platform's kpv functions. A table of their addresses is filled at
 * compile time, and each register call hands one family of it to a context through that family's
 * setter. Two further calls start and stop the module and count one particular nonzero code each
 * as success.
 */
#include "platform/kpv.h"

#include "security/toolkit/register.h"

using namespace qe;

namespace {

// Each item of KPV_ENTRIES expands to one assignment into the table and entry it names; the count
// isn't used here. Entries that the list doesn't name keep their defaults.
constexpr KpvTables tables = [] {
  KpvTables result{};
#define FILL(table, name, entry, count) result.table.entry = name;
  KPV_ENTRIES(FILL)
#undef FILL
  return result;
}();

}  // namespace

uint32_t qe_KpvModuleInit(Context* ctx) {
  static constexpr uint8_t first[] = "kmxcore: the module's first key.";
  static constexpr uint8_t second[] = "kmxcore: the module's other key.";
  // Each array is 32 characters and a closing zero. Only the 32 are passed on, and the assertion
  // stops a build in which an edit changed the length.
  static_assert(sizeof first == 33 && sizeof second == 33);
  if (!ctx) return nullContext;
  uint8_t work[4096] = {};
  const uint32_t code = kpv_FIPS140Initialize(32, first, 32, second, 0, 0, 0, work, ctx);
  return code == 0xF00D ? success : code;  // it runs already
}

uint32_t qe_KpvModuleDeinit(Context* ctx) {
  if (!ctx) return nullContext;
  const uint32_t code = kpv_FIPS140Deinitialize(ctx);
  return code == 0xF00E ? success : code;
}

uint32_t qe_RegisterKpvAES(Context* ctx) { return qe_AESTableSet(tables.aes, ctx); }
uint32_t qe_RegisterKpvECC(Context* ctx) {
  // The extended table is tried only once the basic one is accepted.
  const uint32_t code = qe_ECCTableSet(tables.ecc, ctx);
  return code ? code : qe_ECCExtTableSet(tables.eccExt, ctx);
}
uint32_t qe_RegisterKpvECCSecp521r1(Context* ctx) {
  return setCurve(secp521r1, kpv_ECCsecp521r1_2ParamsCreate, ctx);
}
uint32_t qe_RegisterKpvANSIRng(Context* ctx) { return qe_RngTableSet(tables.rng, ctx); }
uint32_t qe_RegisterKpvKDF(Context* ctx) { return qe_KDFTableSet(tables.kdf, ctx); }
uint32_t qe_RegisterKpvMD5(Context* ctx) { return qe_MD5TableSet(tables.md5, ctx); }
uint32_t qe_RegisterKpvRSA(Context* ctx) { return qe_RSATableSet(tables.rsa, ctx); }
uint32_t qe_RegisterKpvSHA1(Context* ctx) { return qe_SHA1TableSet(tables.sha1, ctx); }
uint32_t qe_RegisterKpvSHA256(Context* ctx) { return qe_SHA256TableSet(tables.sha256, ctx); }
uint32_t qe_RegisterKpvSHA512(Context* ctx) { return qe_SHA512TableSet(tables.sha512, ctx); }
uint32_t qe_RegisterKpvHMACSHA256(Context* ctx) {
  return qe_HMACSHA256TableSet(tables.hmacSha256, ctx);
}
uint32_t qe_RegisterKpvZModCalcExpo(Context* ctx) { return qe_ZModTableSet(tables.zmod, ctx); }
