/*
 * Makes RSA key pairs. Two random odd starting points are drawn whose product has exactly the
 * wanted bits; from each, a sieve over small primes and then the Miller-Rabin test look upwards
 * for a prime. When a stretch holds none, both points are drawn again. The modulus, the private
 * exponent and the CRT values follow in that order, each built from the ones before, and the
 * caller gets the keys only when everything has succeeded.
 */
#include <algorithm>
#include <array>

#include "security/toolkit/api.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/engine/modulus.h"
#include "security/toolkit/rsa/rsa.h"

namespace qe::rsa {

namespace {

// Bounds the draws for one product of full length as well as the searches that start from such a
// pair.
constexpr int attempts = 20;
constexpr u32 sieveBits = 2496;

// They rule out nearly all candidates.
constexpr auto smallPrimes = [] {
  // The odd primes up to the limit number exactly 2047. With a larger count the last entry would
  // stay 0 and fail the assertion below; with a smaller one the write past the end wouldn't
  // compile.
  constexpr u32 count = 2047, limit = 17863;
  std::array<uint16_t, count> primes{};
  std::array<bool, limit + 1> composite{};
  u32 found = 0;
  for (u32 i = 3; i <= limit; i += 2) {
    if (composite[i]) continue;
    primes[found++] = static_cast<uint16_t>(i);
    for (u32 multiple = i * i; multiple <= limit; multiple += 2 * i) composite[multiple] = true;
  }
  return primes;
}();
static_assert(smallPrimes.back() == 17863);

// A view of a number that lies in the key or in scratch memory; it owns nothing.
struct Prime {
  u32 bits;
  u32 words;
  u32* number;
};

u32 drawNumber(const Params& params, const Prime& prime, Context* ctx) {
  const u32 length = (prime.bits + 7) / 8;
  const Scratch<u8> bytes(length, ctx);
  if (!bytes) return noMemory;
  const u32 code = qe_RngGetBytes(params.rng, length, bytes.get(), ctx);
  return code ? code : qe_MpFromBytes(length, bytes.get(), prime.words, prime.number);
}

// Odd numbers from which the search for both primes starts, whose product has all its bits.
u32 drawPair(const Params& params, const Prime& first, const Prime& second, Context* ctx) {
  // Two numbers of 1024 bits can have a product of 2047 bits, when both are little more than
  // 2^1023, so the length is checked on the full product.
  const u32 words = first.words + second.words;
  const Scratch<u32> product(words, ctx);
  if (!product) return noMemory;
  for (int attempt = 0; attempt < attempts; ++attempt) {
    for (const Prime& prime : {second, first}) {
      if (const u32 code = drawNumber(params, prime, ctx)) return code;
      qe_MpSetTopBit(prime.words, prime.bits, prime.number);
      prime.number[0] |= 1;
      // The search adds to the lowest word only: a carry must end in the next.
      if (prime.number[1] == UINT32_MAX) --prime.number[1];
    }
    qe_MpMulLow(first.words, first.number, second.words, second.number, words, product.get());
    // The search later only adds, and its carry ends in the second word, so neither prime outgrows
    // its bits and the product keeps this length.
    if (qe_MpBitLength(words, product.get()) == params.bits) return success;
    report(params.progress);
  }
  return noPrimePair;
}

// The test of Miller and Rabin with random bases; 0xFE01 for a composite number.
u32 checkPrime(const Params& params, const Prime& candidate, Context* ctx) {
  constexpr u8 roundsBySize[] = {27, 18, 15, 12, 9, 8, 7, 6, 6, 5, 5, 4, 4, 4, 4, 3};
  // Larger candidates need fewer rounds: 256 bits give index 3 and 12 rounds, 1024 bits give 18,
  // held at 15, and 3 rounds.
  const u32 rounds = roundsBySize[std::min(candidate.bits / 50 - 2, 15u)];
  const u32 words = candidate.words;
  Modulus modulus(ctx);
  if (const u32 code = qe_ZModCreateMont(candidate.bits, candidate.number, modulus.out(), ctx))
    return code;
  const Scratch<u32> memory(2 * words, ctx);
  if (!memory) return noMemory;
  u32 *const odd = memory.get(), *const x = odd + words;
  qe_MpCopy(words, candidate.number, odd);
  u32 twos = 0;
  // Splits the candidate less one into an odd number times a power of two: for 13, 12 becomes 3
  // with twos = 2.
  for (qe_MpDecrement(words, odd); odd[0] % 2 == 0; ++twos) qe_MpShiftRight(words, 1, odd);

  for (u32 round = 0; round < rounds; ++round) {
    u32 code = drawNumber(params, {candidate.bits, words, x}, ctx);
    if (!code) code = qe_ZModExpo(modulus, words, x, words, odd, x, params.progress, ctx);
    if (code) return code;
    if (qe_MpIsOne(words, x)) continue;
    // A prime must reach its predecessor within twos - 1 squarings. For 13 and the base 2, x
    // starts as 2^3 = 8, and one squaring gives 64 mod 13 = 12, so the round passes.
    for (u32 i = 1; !qe_MpIsPredecessor(words, x, candidate.number); ++i) {
      if (i == twos) return noPrimePair;
      if ((code = qe_ZModSqr(modulus, x, x, ctx))) return code;
    }
  }
  return success;
}

// Goes up to the next prime that suits the exponent; 0xFE01 when there is none within the sieve.
u32 findPrime(const Params& params, const PrivateKey& key, const Prime& prime, Context* ctx) {
  u32 sieve[(sieveBits + 31) / 32] = {};
  // The marks tell the remainders of a secret prime, so they don't stay on the stack.
  const Wiper wiper(sieve, ctx);
  for (const u32 small : smallPrimes) {
    qe_MpSieveMark(sieveBits, sieve, qe_MpModWord(prime.words, prime.number, small), small);
    report(params.progress);
  }
  u32 position = 0;
  for (u32 last = 0; qe_MpSieveNext(sieveBits, sieve, &position); last = position) {
    // The number has already moved to the last position, so only the step from there is added.
    const u32 distance = position - last;
    qe_MpAdd(prime.words, prime.number, 1, &distance, prime.number);
    prime.number[0] ^= 1;  // the number less one
    u32 code =
        qe_MpGcd(prime.words, prime.number, key.words, key[e], 0, nullptr, params.progress, ctx);
    prime.number[0] ^= 1;
    // The number less one shares a factor with e. Such a prime would leave e without an inverse
    // modulo (p - 1) (q - 1), so the search moves on.
    if (code == outputTooSmall) continue;
    if (!code) code = checkPrime(params, prime, ctx);
    // Leaves with success or a real error; only a composite candidate lets the loop go on.
    if (code != noPrimePair) return code;
  }
  return noPrimePair;
}

u32 findPrimes(const Params& params, PrivateKey& key, Context* ctx) {
  // With an odd number of bits p gets the extra one: 1025 splits into 513 and 512.
  key.pBits = params.bits - params.bits / 2;
  key.qBits = params.bits / 2;
  // The primes use just the low words of their places in the key. createKey has zeroed the rest,
  // which the calls over key.words rely on.
  const Prime first{key.pBits, (key.pBits + 31) / 32, key[p]};
  const Prime second{key.qBits, (key.qBits + 31) / 32, key[q]};
  u32 code = noPrimePair;
  for (int attempt = 0; code == noPrimePair && attempt < attempts; ++attempt) {
    if ((code = drawPair(params, first, second, ctx))) return code;
    code = findPrime(params, key, second, ctx);
    if (!code) code = findPrime(params, key, first, ctx);
  }
  // Puts the larger prime into p. A swap can only happen when both have the same number of bits,
  // so pBits and qBits stay right.
  if (!code && qe_MpCompare(key.words, key[p], key.words, key[q]) < 0)
    std::swap_ranges(key[p], key[p] + key.words, key[q]);
  return code;
}

// d is the inverse of e modulo (p - 1) (q - 1).
u32 findExponent(const Params& params, PrivateKey& key, Context* ctx) {
  const u32 words = key.words;
  const Scratch<u32> order(words, ctx);
  if (!order) return noMemory;
  // Computes (p - 1) (q - 1) as n - p - q + 1, so n must be set by now. With 11 and 5: 55 - 11 - 5
  // + 1 = 40.
  qe_MpSub(words, key[n], words, key[p], order.get());
  qe_MpSub(words, order.get(), words, key[q], order.get());
  qe_MpIncrement(words, order.get());
  Modulus modulus(ctx);
  // Not the Montgomery form that checkPrime uses, since that needs an odd modulus and this one is
  // even.
  if (const u32 code = qe_ZModCreate(params.bits, order.get(), modulus.out(), ctx)) return code;
  key.hasD = true;
  constexpr u32 usualExponent = 65537;
  return qe_MpCompare(words, key[e], 1, &usualExponent)
             ? qe_ZModInverse(modulus, key[e], key[d], params.progress, ctx)
             : qe_ZModInverse65537(modulus, key[d], ctx);
}

}  // namespace

u32 keyGen(const RsaParams* object, u32 eLength, const u8* eBytes, RsaPrivateKey** privateOut,
           RsaPublicKey** publicOut, Context* ctx) {
  if (!object) return nullParams;
  if (!privateOut || !publicOut) return nullBuffer;
  *privateOut = nullptr;
  *publicOut = nullptr;
  if (object->type != typeRsaParams) return wrongParams;
  const auto& params = static_cast<const Params&>(*object);
  if (!params.rng) return nullRng;
  if (eLength > params.length()) return exponentTooLong;

  // The owners destroy both keys on every early return below, while the caller's handles stay
  // null.
  auto privateKey = createKey<PrivateKey>(params, ctx);
  auto publicKey = createKey<PublicKey>(params, ctx);
  if (!privateKey || !publicKey) return noMemory;
  PrivateKey& key = *privateKey;
  if (const u32 code = setExponent(key, {eLength, eBytes})) return code;
  if (const u32 code = setExponent(*publicKey, {eLength, eBytes})) return code;
  if (const u32 code = findPrimes(params, key, ctx)) return code;
  // The low words hold the whole product, since drawPair made sure of its length.
  qe_MpMulLow(key.words, key[p], key.words, key[q], key.words, key[n]);
  qe_MpCopy(key.words, key[n], (*publicKey)[n]);
  if (const u32 code = findExponent(params, key, ctx)) return code;
  if (const u32 code = qe_RSACrtParams(key, ctx)) return code;
  *privateOut = privateKey.release();
  *publicOut = publicKey.release();
  return success;
}

}  // namespace qe::rsa
