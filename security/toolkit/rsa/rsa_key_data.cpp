/*
 * Turns key pairs into bytes and back, and copies them between contexts by way of those bytes.
 * Export asks getKeys twice, first for the lengths and then for the numbers, which are written
 * straight to their places. Import only notes where each number lies in the input, then leaves
 * building and checking to setKeys. A copy therefore consists of new objects made in the
 * destination context.
 */
#include <numeric>
#include <utility>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"
#include "security/toolkit/rsa/rsa.h"

// Key pairs as bytes: the format's version, the bits of the modulus, then each number behind its
// length in two bytes. A number that isn't there has the length 0.
namespace qe::rsa {

namespace {

constexpr uint16_t version = 0x0101;
constexpr u32 headerLength = 6;

}  // namespace

u32 keyPairExportData(const RsaParams* params, const RsaPrivateKey* privateKey,
                      const RsaPublicKey* publicKey, u32* length, u8* data, Context* ctx) {
  if (!length) return nullOutputLength;
  std::array<u32, numberCount> lengths;
  KeyOut wanted;
  // Without buffers getKeys only fills in the lengths.
  for (u32 i = 0; i < numberCount; ++i) wanted[i] = {&lengths[i], nullptr};
  if (const u32 code = getKeys(params, privateKey, publicKey, wanted)) return code;
  // Lengths are stored in two bytes, so a modulus of 65536 bytes is one byte too long.
  if (lengths[n] > UINT16_MAX) return valueTooLarge;

  // A public key of 2048 bits with the exponent 65537 takes 6 + 16 + 3 + 256 = 281 bytes; the six
  // numbers it lacks cost two bytes each.
  const u32 total = std::accumulate(lengths.begin(), lengths.end(), headerLength + 2 * numberCount);
  // The needed length is stored even without a buffer or with one that is too small.
  const u32 room = std::exchange(*length, total);
  if (!data) return success;
  if (room < total) return outputTooSmall;
  u32 bits;
  if (const u32 code = paramsGet(params, &bits, ctx)) return code;
  storeBig(version, data);
  storeBig(bits, data + 2);
  data += headerLength;
  for (u32 i = 0; i < numberCount; ++i) {
    storeBig(static_cast<uint16_t>(lengths[i]), data);
    // The length from the first pass stays in lengths[i] and serves as the room for the second.
    wanted[i].bytes = data + 2;
    data += 2 + lengths[i];
  }
  return getKeys(params, privateKey, publicKey, wanted);
}

u32 keyPairImportData(u32 length, const u8* data, Rng* rng, const Progress* progress,
                      RsaParams** params, RsaPrivateKey** privateKey, RsaPublicKey** publicKey,
                      Context* ctx) {
  if (length < headerLength) return inputTooShort;
  if (!data) return nullInput;
  if (loadBig<uint16_t>(data) != version) return keyPairVersionUnsupported;
  const u32 bits = loadBig<u32>(data + 2);
  const u8* const end = data + length;
  data += headerLength;
  KeyIn numbers;
  for (NumberIn& number : numbers) {
    if (end - data < 2) return invalidValue;
    // Points into the caller's bytes, which must last until setKeys has read them.
    number = {loadBig<uint16_t>(data), data + 2};
    // The check above guarantees that number.bytes isn't beyond the end, so the difference can't
    // be negative.
    if (static_cast<u32>(end - number.bytes) < number.length) return invalidValue;
    data = number.bytes + number.length;
  }
  // Through the context's own provider, which knows whether its keys blind.
  if (const u32 code = qe_RSAParamsCreate(bits, rng, progress, params, ctx)) return code;
  // Data of a public key alone can't give a private one: asking for it ends in invalidValue.
  const u32 code = setKeys(*params, numbers, privateKey, publicKey, ctx);
  // Parameters without keys are of no use to the caller, so they go, and the handle becomes null
  // again.
  if (code) paramsDestroy(params, ctx);
  return code;
}

u32 keyPairCopy(Context* source, const RsaParams* params, const RsaPrivateKey* privateKey,
                const RsaPublicKey* publicKey, Context* destination, Rng* rng,
                const Progress* progress, RsaParams** paramsOut, RsaPrivateKey** privateOut,
                RsaPublicKey** publicOut) {
  if (!source || !destination) return nullContext;
  if (!params) return nullParams;
  if (!paramsOut) return nullParamsHandle;
  if (privateOut && !privateKey) return nullPrivateKey;
  if (publicOut && !publicKey) return nullPublicKey;
  // A key whose copy isn't wanted is left out of the export, so asking for the public key alone
  // keeps private numbers out of the buffer.
  if (!privateOut) privateKey = nullptr;
  if (!publicOut) publicKey = nullptr;

  u32 length;
  const u32 code = keyPairExportData(params, privateKey, publicKey, &length, nullptr, source);
  if (code) return code;
  // Scratch memory, since it may hold the private numbers in plain form.
  const Scratch<u8> data(length, destination);
  if (!data) return noMemory;
  keyPairExportData(params, privateKey, publicKey, &length, data.get(), source);
  return keyPairImportData(length, data.get(), rng, progress, paramsOut, privateOut, publicOut,
                           destination);
}

}  // namespace qe::rsa
