/*
 * Derives keys by hashing a shared secret together with optional info, and offers the functions in
 * one table. The X9.63 form hashes once per counter value until the output is full, the IEEE form
 * gives exactly one SHA-1 digest, and the concatenation form is passed on to another toolkit
 * function.
 */
#include <algorithm>
#include <cstring>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"
#include "security/toolkit/hashes/sha.h"
#include "security/toolkit/register.h"

// Key derivation over the toolkit's own hashes.
namespace qe {

namespace {

// Both local derivations call this after checking the output, so output errors win. Info may be
// null only when its length is zero; an empty secret is refused.
u32 check(u32 secretLength, const u8* secret, u32 infoLength, const u8* info) {
  if (infoLength && !info) return nullOptionalData;
  if (!secret) return nullInput;
  if (!secretLength) return badInputLength;
  return success;
}

// ANSI X9.63: the digests of secret, counter and info for the counters from 1.
template <class Hash>
u32 ansiDerive(u32 secretLength, const u8* secret, u32 infoLength, const u8* info, u32 outputLength,
               u8* output, Context* ctx) {
  if (!output) return nullOutput;
  if (!outputLength) return outputTooSmall;
  if (const u32 code = check(secretLength, secret, infoLength, info)) return code;

  struct {
    Hash hash;
    u8 digest[Hash::digestLength];
  } work;
  const Wiper wiper(work, ctx);
  // With SHA-256, 48 bytes take 32 from counter 1 and 16 from counter 2. A 32-bit output length
  // ends the loop long before the counter could wrap. The secret and info are read again in each
  // round, so the output must not overlap them.
  for (u32 counter = 1; outputLength; ++counter) {
    u8 counterBytes[4];
    storeBig(counter, counterBytes);
    work.hash.reset();
    work.hash.update(secretLength, secret);
    work.hash.update(sizeof counterBytes, counterBytes);
    if (infoLength) work.hash.update(infoLength, info);
    work.hash.finish(work.digest);
    const u32 count = std::min(outputLength, Hash::digestLength);
    std::memcpy(output, work.digest, count);
    output += count;
    outputLength -= count;
  }
  return success;
}

// KDF1 of IEEE 1363.
u32 ieeeDerive(u32 secretLength, const u8* secret, u32 infoLength, const u8* info, u32 outputLength,
               u8* output, Context* ctx) {
  if (!output) return nullOutput;
  // The length must be exactly 20; a longer request gets the same code as a shorter one.
  if (outputLength != Sha1::digestLength) return outputTooSmall;
  if (const u32 code = check(secretLength, secret, infoLength, info)) return code;
  Sha1 hash;
  const Wiper wiper(hash, ctx);
  hash.reset();
  hash.update(secretLength, secret);
  if (infoLength) hash.update(infoLength, info);
  hash.finish(output);
  return success;
}

// Checks nothing itself and returns the other function's code unchanged.
u32 nistDerive(u32 selector, u32 secretLength, const u8* secret, u32 infoLength, const u8* info,
               u32 outputLength, u8* output, Context* ctx) {
  return qe_KDFConcatDerive(selector, secretLength, secret, infoLength, info, 1, outputLength,
                            output, ctx);
}

}  // namespace

namespace software {

constinit const KdfEntries kdf{.ansiSha1 = ansiDerive<Sha1>,
                               .ieee = ieeeDerive,
                               .ansiSha224 = ansiDerive<Sha224>,
                               .ansiSha256 = ansiDerive<Sha256>,
                               .ansiSha384 = ansiDerive<Sha384>,
                               .ansiSha512 = ansiDerive<Sha512>,
                               .reserved = nullptr,
                               .nistAlt1 = nistDerive};

}  // namespace software
}  // namespace qe
