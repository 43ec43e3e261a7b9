/*
 * Sets up the crypto toolkit for one operation and holds a key pair on secp521r1. The base class
 * creates the context, registers the providers and, if asked, seeds a random generator; only then
 * can EccContext make its curve parameters from them. A key pair exists after setKey or generate,
 * and getKeys reads it out as bytes.
 */
#include "groups/sync/keys/contexts.h"

#include "security/secret.h"
#include "security/toolkit/register.h"

namespace kgx::crypto {

using namespace yul::crypto;

namespace {

// Each function stands beside its own message, so the loop in the constructor can tell which
// provider failed.
constexpr std::pair<std::uint32_t (*)(qe::Context*), const char*> providers[] = {
    {qe_RegisterKpAES, "Could not register AES functions"},
    {qe_RegisterKpANSIRng, "Could not register ANSIRng functions"},
    {qe_RegisterKpECC, "Could not register ECC functions"},
    {qe_RegisterKpECCSecp521r1, "Could not register ECCSecp521r1_2 functions"},
    {qe_RegisterKpHMACSHA512, "Could not register HMACSHA512 functions"},
    {qe_RegisterKpSHA1, "Could not register SHA1 functions"},
    {qe_RegisterKpSHA256, "Could not register SHA256 functions"},
    {qe_RegisterKpSHA512, "Could not register SHA512 functions"},
    {qe_RegisterKpKdfDerive, "Could not register KdfDerive functions"},
    {qe_RegisterKpZModCalcExpo, "Could not register ZModCalcExpo Function"},
};

}  // namespace

ToolkitContext::ToolkitContext(Randomness randomness)
    : context_(qe_GlobalCtxCreateDefault, qe_GlobalCtxDestroy, "Could not create default context") {
  qe::Context* const ctx = context();
  for (const auto& [add, failure] : providers) checkResult(add(ctx), failure);
  // Without a generator rng() is null, and EccContext hands that null on to makeEccParams.
  if (randomness == WithoutRng) return;

  Secret seed(32, '\0');
  // The size goes in by address, and qe_RngCreate below takes whatever value the call has left in
  // it.
  std::uint32_t size = length(seed);
  checkResult(qe_SeedFromSystem(&size, bytes(seed), ctx), "Could not generate a seed");
  // The destroying function outlives this constructor, so it captures ctx by value. Since rng_ is
  // declared after context_, it is destroyed first, while ctx still exists.
  rng_.emplace(
      [&](auto out) { return qe_RngCreate(size, bytes(seed), nullptr, nullptr, 0, out, ctx); },
      [ctx](auto handle) { return qe_RngDestroy(handle, ctx); }, "Could not create RNG context");
}

EccContext::EccContext(Randomness randomness)
    : ToolkitContext(randomness),
      params_(makeEccParams(qe::secp521r1, rng(), context(), "Could not create ECC params")) {}

void EccContext::setCompressed() {
  constexpr std::uint32_t compressedPoints = 4;
  checkResult(qe_ECCParamsModeSet(0, compressedPoints, params(), context()),
              "Cannot set ECC compression mode");
}

void EccContext::prv_makeKeys(const EccKeyPair::Function& create, const char* failure) {
  // A handle that was not filled is passed as null, as happens when setKey got only one half. The
  // function captures this, so the pair depends on this object staying where it is.
  keys_.emplace(
      create,
      [this](auto privateKey, auto publicKey) {
        return qe_ECCKeyDestroy(params(), *privateKey ? privateKey : nullptr,
                                *publicKey ? publicKey : nullptr, context());
      },
      failure);
}

void EccContext::setKey(std::string_view privateKey, std::string_view publicKey) {
  const auto data = [](std::string_view key) { return key.empty() ? nullptr : bytes(key); };
  prv_makeKeys(
      [&](auto privateOut, auto publicOut) {
        // An empty half is passed with length 0 and null for both data and output. After
        // setKey("", publicKey) only the public handle is set, and getKeys throws.
        return qe_ECCKeySet(params(), length(privateKey), data(privateKey), length(publicKey),
                            data(publicKey), privateKey.empty() ? nullptr : privateOut,
                            publicKey.empty() ? nullptr : publicOut, context());
      },
      "Cannot set ECC key");
}

void EccContext::generate() {
  prv_makeKeys([this](auto... out) { return qe_ECCKeyGen(params(), out..., context()); },
               "Cannot generate ECC key objects");
}

PublicPrivateKeyPair EccContext::getKeys() const {
  if (!privateKey() || !publicKey()) throw crypto_error("Keys not available", 0);
  // 67 bytes are one prefix byte and a 66-byte x. An uncompressed point would need 1 + 66 + 66 =
  // 133, which is why setCompressed has to come first.
  std::uint32_t publicSize = publicKeySize, privateSize = privateKeySize;
  PublicPrivateKeyPair keys{std::string(publicSize, '\0'), std::string(privateSize, '\0')};
  checkResult(qe_ECCKeyGet(params(), privateKey(), publicKey(), &privateSize,
                           bytes(keys.privateKey), &publicSize, bytes(keys.publicKey), context()),
              "Cannot get ECC key values");
  return keys;
}

}  // namespace kgx::crypto
