/*
 * Sets up the toolkit's context and random generator, and draws random bytes and computes digests
 * with them. The constructor needs its order: the context first, then the function tables, then
 * the generator, which is seeded last. Outside the teardown, each toolkit call goes through
 * checkResult, which is given the text for the error.
 */
#include "security/kp_crypto.h"

#include <new>
#include <stdexcept>
#include <utility>

#include "runtime/text/hex.h"
#include "security/objects.h"
#include "security/toolkit/register.h"

namespace yul::crypto {

// When a step throws, ~State still runs, because state_ is a finished member by then; a destructor
// of KpCrypto itself would not.
KpCrypto::KpCrypto() {
  checkResult(qe_GlobalCtxCreateDefault(&state_.context), "Could not create default context");
  qe::Context* const ctx = state_.context;
  // The module lacks this one curve.
  checkResult(qe_RegisterKpECCSecp160r1(ctx), "Could not register ECCSecp160r1_2 functions");
  checkResult(qe_KpvModuleInit(ctx), "Could not initialize Kpv module");
  for (const auto registerTables :
       {qe_RegisterKpvAES, qe_RegisterKpvECC, qe_RegisterKpvRSA, qe_RegisterKpvANSIRng,
        qe_RegisterKpvSHA1, qe_RegisterKpvSHA256, qe_RegisterKpvSHA512, qe_RegisterKpvMD5,
        qe_RegisterKpvKDF, qe_RegisterKpvHMACSHA256, qe_RegisterKpvECCSecp521r1,
        qe_RegisterKpvZModCalcExpo}) {
    checkResult(registerTables(ctx), "Could not register #functions functions");
  }

  uint8_t seed[32];
  // Declared right after the seed, so that it ends before the array does, also when a check below
  // throws.
  const qe::Wiper wiper(seed, ctx);
  // Passed by address, so the calls below use the count that the system's source leaves in it.
  uint32_t seedLength = sizeof seed;
  checkResult(qe_SeedFromSystem(&seedLength, seed, ctx), "Could not generate a seed");
  checkResult(qe_RngCreate(seedLength, seed, nullptr, nullptr, 0, &state_.rng, ctx),
              "Could not create RNG context");
  // The generator's own output overwrites the system's seed and is then fed back to it.
  checkResult(qe_RngGetBytes(state_.rng, seedLength, seed, ctx), "Could not get random seed bytes");
  checkResult(qe_RngReseed(state_.rng, seedLength, seed, ctx), "Could not reseed RNG context");
}

// The context goes last, since the two calls before it still need it.
KpCrypto::State::~State() {
  qe_RngDestroy(&rng, context);
  qe_KpvModuleDeinit(context);
  qe_GlobalCtxDestroy(&context);
}

void KpCrypto::generateRandom(size_t count, void* destination) const {
  constexpr auto text = "Could not generate random bytes";
  // The toolkit counts in 32 bits: without this check 2^32 + 1 bytes would become a request for 1,
  // leaving the rest unfilled.
  if (!std::in_range<uint32_t>(count)) throw crypto_error(text, qe::badInputLength);
  checkResult(qe_RngGetBytes(rng(), static_cast<uint32_t>(count),
                             static_cast<uint8_t*>(destination), context()),
              text);
}

void KpCrypto::randomBytes(size_t count, std::string& output) const {
  // Happens before the draw, so after a failure the output already has its new size.
  output.resize(count);
  generateRandom(count, output.data());
}

uint32_t KpCrypto::randomUint32() const {
  uint32_t value;
  generateRandom(sizeof value, &value);
  return value;
}

namespace {

// The digest is made in a local buffer and appended only once it is complete. That keeps the
// output unchanged on failure, and lets the input be a view of the output itself.
template <uint32_t digestLength, class Message>
void appendDigest(const KpCrypto& crypto, const Message& message, std::string_view input,
                  std::string& output, const char* text) {
  uint8_t digest[digestLength];
  checkResult(message(digestLength, 0, length(input), bytes(input), digest, crypto.context()),
              text);
  try {
    output.append(reinterpret_cast<const char*>(digest), digestLength);
  } catch (const std::length_error&) {
    throw crypto_error("Can't resize string", 0);
  } catch (const std::bad_alloc&) {
    throw crypto_error("Can't resize string", 0);
  }
}

}  // namespace

void KpCrypto::md5(std::string_view input, std::string& output) const {
  appendDigest<16>(*this, qe_MD5Msg, input, output, "Could not generate MD5 hash");
}
void KpCrypto::sha1(std::string_view input, std::string& output) const {
  appendDigest<20>(*this, qe_SHA1Msg, input, output, "Could not generate SHA1 hash");
}
void KpCrypto::sha256(std::string_view input, std::string& output) const {
  appendDigest<32>(*this, qe_SHA256Msg, input, output, "Could not generate SHA256 hash");
}
void KpCrypto::sha512(std::string_view input, std::string& output) const {
  appendDigest<64>(*this, qe_SHA512Msg, input, output, "Could not generate SHA512 hash");
}

// A failed digest gives a fixed word instead of a crypto_error, so a log line doesn't fail over
// it.
std::string sensitive(const KpCrypto& crypto, std::string_view secret) {
  try {
    std::string digest, text;
    crypto.md5(secret, digest);
    string::hex::encode(text, digest);
    return text;
  } catch (const crypto_error&) {
    return "*sensitive*";
  }
}

}  // namespace yul::crypto
