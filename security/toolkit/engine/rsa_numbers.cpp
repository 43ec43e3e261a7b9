/*
 * Raises numbers to RSA exponents and recovers the parts of a private key that a caller left out.
 * A key given as n, e and d passes through qe_RSAFactorModulus, which finds p, q and their bit
 * lengths; qe_RSACrtParams then derives dp, dq and qinv from them. qe_RSAPrivateOp needs all of
 * these, because it works modulo p and modulo q and joins the halves, while qe_RSAPublicOp uses
 * only n and e. Working numbers live in one Scratch block per call, cut up by pointer arithmetic,
 * so its size must change along with the pointers.
 */
#include "security/toolkit/engine/rsa_numbers.h"

#include <algorithm>
#include <bit>

#include "security/toolkit/context.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/engine/modulus.h"
#include "security/toolkit/hashes/sha.h"

using namespace qe;
using namespace qe::rsa;

namespace {

// 5 words are 20 bytes, exactly one SHA-1 digest.
constexpr uint32_t blindWords = 5;

// Rounds up: 1024 bits take 32 words, 1025 take 33.
uint32_t wordsFor(uint32_t bits) { return (bits + 31) / 32; }

// Counts only the words that e fills, not the key's full width: 65537 has 17 bits and takes one
// word, which keeps exponentiations by e short.
template <class AnyKey>
uint32_t exponentWords(const AnyKey& key) {
  return wordsFor(qe_MpBitLength(key.words, key[e]));
}

// Leaves the input in x as key.words words and refuses values of n or more, which have no place
// among the residues.
template <class AnyKey>
uint32_t readInput(const Params& params, const AnyKey& key, const uint8_t* input, uint32_t* x) {
  if (const uint32_t code = qe_MpFromBytes(params.length(), input, key.words, x)) return code;
  return qe_MpCompare(key.words, x, key.words, key[n]) < 0 ? success : invalidValue;
}

// A number that nobody can foresee who doesn't know the prime.
void makeBlind(uint32_t words, const uint32_t* prime, const uint32_t* input, uint32_t* blind,
               Context* ctx) {
  struct {
    uint32_t folded[16];
    uint8_t block[64], digest[4 * blindWords];
  } work = {};
  const Wiper wiper(work, ctx);
  // XOR folds numbers of any length into the 16 words of one hash block; word 16 lands on word 0
  // again. The result depends on nothing but prime and input.
  for (uint32_t i = 0; i < words; ++i) work.folded[i % 16] ^= prime[i] ^ input[i];
  qe_MpToBytes(true, 16, work.folded, sizeof work.block, work.block);
  sha1Compress(work.block, work.digest);
  qe_MpFromBytes(sizeof work.digest, work.digest, blindWords, blind);
}

// x = x^exponent modulo the prime of z, by powers of x * blind^e only: as e * exponent is 1 modulo
// prime - 1, x^exponent = (x blind^e)^(exponent - 1) * x blind^(e - 1).
uint32_t qe_RSACrtHalfBlinded(const qe_ZMod* z, uint32_t words, const uint32_t* exponent,
                              const PrivateKey& key, const uint32_t* blind, uint32_t* x,
                              const Progress* progress, Context* ctx) {
  // With prime 11, e = 3, exponent = 7, x = 2 and blind = 5: blind^2 is 3, so x becomes 6 and base
  // 6 * 5 = 8; 8^6 is 3, and 3 * 6 = 7, which is 2^7 modulo 11.
  const uint32_t eWords = exponentWords(key);
  // The last part, less, holds first e - 1 and later exponent - 1, hence the larger of the two
  // lengths.
  const Scratch<uint32_t> memory(std::max(words, eWords) + 2 * words, ctx);
  if (!memory) return noMemory;
  uint32_t *const factor = memory.get(), *const base = factor + words, *const less = base + words;

  qe_MpCopy(eWords, key[e], less);
  qe_MpDecrement(eWords, less);
  uint32_t code = qe_ZModExpo(z, blindWords, blind, eWords, less, factor, progress, ctx);
  // From here on x holds x * blind^(e - 1), which is needed once more for the last multiplication.
  if (!code) code = qe_ZModMul(z, x, factor, x, ctx);
  // The multiplication reads a full-length operand, so the words above the blind must be zero and
  // not left from the power before.
  qe_MpZero(words, factor);
  qe_MpCopy(std::min(words, blindWords), blind, factor);
  if (!code) code = qe_ZModMul(z, x, factor, base, ctx);
  qe_MpCopy(words, exponent, less);
  qe_MpDecrement(words, less);
  if (!code) code = qe_ZModExpo(z, words, base, words, less, factor, progress, ctx);
  if (!code) code = qe_ZModMul(z, x, factor, x, ctx);
  return code;
}

}  // namespace

// Computes the power modulo p and modulo q separately and joins them. The output is written only
// at the end, so a failing call leaves it alone.
uint32_t qe_RSAPrivateOp(const RsaParams* paramsObject, const RsaPrivateKey* keyObject,
                         const uint8_t* input, uint8_t* output, Context* ctx) {
  // The type words have to be checked before the casts below, which check nothing themselves.
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (keyObject->type != typeRsaPrivateKey) return wrongPrivateKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  const auto& key = static_cast<const PrivateKey&>(*keyObject);
  const uint32_t n = key.words, pWords = wordsFor(key.pBits), qWords = wordsFor(key.qBits);

  Modulus modP(ctx), modQ(ctx);
  if (const uint32_t code = qe_ZModCreateMont(key.pBits, key[p], modP.out(), ctx)) return code;
  if (const uint32_t code = qe_ZModCreateMont(key.qBits, key[q], modQ.out(), ctx)) return code;
  const Scratch<uint32_t> memory(4 * n + blindWords, ctx);
  if (!memory) return noMemory;
  uint32_t *const x = memory.get(), *const y = x + n, *const h = y + n, *const result = h + n;
  uint32_t* const blind = result + n;

  if (const uint32_t code = readInput(params, key, input, x)) return code;
  // Each half reduces its copy in place, so the full input is needed twice.
  qe_MpCopy(n, x, y);
  // This has to come before the first power, which overwrites x. Both halves share the one blind.
  if (params.blinding) makeBlind(n, key[p], x, blind, ctx);
  const auto power = [&](const qe_ZMod* z, uint32_t words, const uint32_t* exponent, uint32_t* r) {
    if (const uint32_t code = qe_ZModReduce(z, n, r, ctx)) return code;
    return params.blinding
               ? qe_RSACrtHalfBlinded(z, words, exponent, key, blind, r, params.progress, ctx)
               : qe_ZModExpo(z, words, r, words, exponent, r, params.progress, ctx);
  };
  if (const uint32_t code = power(modP, pWords, key[dp], x)) return code;
  if (const uint32_t code = power(modQ, qWords, key[dq], y)) return code;

  // The result is y + q h, where h = (x - y) / q modulo p.
  qe_MpCopy(n, y, h);
  // y is below q but not always below p; once reduced, a single addition of p is enough to mend a
  // negative difference.
  if (const uint32_t code = qe_ZModReduce(modP, n, h, ctx)) return code;
  // A borrow of 1 becomes a mask of all ones. p or zero is then added in either case, so no branch
  // tells which half was larger.
  const uint32_t below = -qe_MpSub(pWords, x, pWords, h, h);
  for (uint32_t i = 0; i < pWords; ++i) result[i] = key[p][i] & below;
  qe_MpAdd(pWords, h, pWords, result, h);
  // For p = 11, q = 5, x = 2 and y = 4: the difference -2 becomes 9, times qinv = 9 gives h = 4,
  // and 4 + 5 * 4 = 24, which is 2 modulo 11 and 4 modulo 5.
  if (const uint32_t code = qe_ZModMul(modP, h, key[qinv], h, ctx)) return code;
  // Cutting to n words loses nothing: h is at most p - 1 and y at most q - 1, so q h + y stays
  // below p q.
  qe_MpMulLow(pWords, h, qWords, key[q], n, result);
  qe_MpAdd(n, result, qWords, y, result);
  qe_MpToBytes(true, n, result, params.length(), output);
  return success;
}

// Reads the input, raises it to e in place and writes the output only when every step succeeded.
uint32_t qe_RSAPublicOp(const RsaParams* paramsObject, const RsaPublicKey* keyObject,
                        const uint8_t* input, uint8_t* output, Context* ctx) {
  if (paramsObject->type != typeRsaParams) return wrongParams;
  if (keyObject->type != typeRsaPublicKey) return wrongPublicKey;
  const auto& params = static_cast<const Params&>(*paramsObject);
  const auto& key = static_cast<const PublicKey&>(*keyObject);

  Modulus modN(ctx);
  if (const uint32_t code = qe_ZModCreateMont(32 * key.words, key[n], modN.out(), ctx)) return code;
  const Scratch<uint32_t> x(key.words, ctx);
  if (!x) return noMemory;
  uint32_t code = readInput(params, key, input, x.get());
  if (!code)
    code = qe_ZModExpo(modN, key.words, x.get(), exponentWords(key), key[e], x.get(),
                       params.progress, ctx);
  if (!code) qe_MpToBytes(true, key.words, x.get(), params.length(), output);
  return code;
}

// Needs d, p, q and both bit lengths. For p = 11, q = 5 and d = 27 it gives dp = 27 mod 10 = 7, dq
// = 27 mod 4 = 3 and qinv = 9, as 5 * 9 = 45 is 1 modulo 11.
uint32_t qe_RSACrtParams(PrivateKey& key, Context* ctx) {
  const uint32_t words = key.words;
  const Scratch<uint32_t> x(words, ctx);
  if (!x) return noMemory;
  const struct {
    Number prime, exponent;
    uint32_t bits;
  } halves[] = {{p, dp, key.pBits}, {q, dq, key.qBits}};
  for (const auto& half : halves) {
    if (!qe_MpIsZero(words, key[half.exponent])) continue;
    qe_MpCopy(words, key[half.prime], x.get());
    qe_MpDecrement(words, x.get());
    Modulus less(ctx);
    // The modulus prime - 1 is even, and Montgomery's method needs an odd one, hence the plain
    // create here.
    if (const uint32_t code = qe_ZModCreate(half.bits, x.get(), less.out(), ctx)) return code;
    qe_MpCopy(words, key[d], key[half.exponent]);
    if (const uint32_t code = qe_ZModReduce(less, words, key[half.exponent], ctx)) return code;
  }
  if (!qe_MpIsZero(words, key[qinv])) return success;
  Modulus modP(ctx);
  if (const uint32_t code = qe_ZModCreateMont(key.pBits, key[p], modP.out(), ctx)) return code;
  qe_MpCopy(words, key[q], x.get());
  if (const uint32_t code = qe_ZModReduce(modP, words, x.get(), ctx)) return code;
  return qe_ZModInverse(modP, x.get(), key[qinv], nullptr, ctx);
}

uint32_t qe_RSAFactorModulus(const Params& params, PrivateKey& key, Context* ctx) {
  constexpr int attempts = 20;
  // The product e d can be longer than n by the words of e; all of it is needed for e d - 1 to be
  // exact.
  const uint32_t words = key.words, longer = words + exponentWords(key);
  Modulus modN(ctx);
  if (const uint32_t code = qe_ZModCreateMont(32 * words, key[n], modN.out(), ctx)) return code;
  const Scratch<uint32_t> memory(2 * words + longer, ctx);
  if (!memory) return noMemory;
  uint32_t *const x = memory.get(), *const root = x + words, *const odd = root + words;

  // e d - 1 = 2^twos * odd is a multiple of the order of all numbers that have an inverse. So on
  // the way from x^odd to x^(e d - 1) = 1, squaring passes a root of 1; half of all roots betray p
  // and q.
  qe_MpMulLow(words, key[d], longer - words, key[e], longer, odd);
  qe_MpDecrement(longer, odd);
  // Zero would never become odd, and the shifting loop below wouldn't end.
  if (qe_MpIsZero(longer, odd)) return noSquareRoot;
  uint32_t twos = 0, state = 0xCBDA;
  for (; odd[0] % 2 == 0; ++twos) qe_MpShiftRight(longer, 1, odd);

  for (int attempt = 0; attempt < attempts; ++attempt) {
    qe_MpTestFill(words, x, &state);
    // If x^odd is 1 at once, the loop below doesn't run and root stays 1, which counts as a
    // useless attempt.
    qe_MpSetOne(words, root);
    uint32_t code = qe_ZModExpo(modN, words, x, longer, odd, x, params.progress, ctx);
    // Keeps in root the value before the last squaring. For n = 55, e = 3, d = 27: e d - 1 = 80 =
    // 2^4 * 5, and x = 2 runs through 32, 34, 1, so root is 34.
    for (uint32_t i = 0; !code && i < twos && !qe_MpIsOne(words, x); ++i) {
      qe_MpCopy(words, x, root);
      code = qe_ZModSqr(modN, x, x, ctx);
    }
    if (code) return code;
    // For numbers that belong together the power e d - 1 of an invertible x is 1, so another try
    // wouldn't help.
    if (!qe_MpIsOne(words, x)) return noSquareRoot;
    // The roots 1 and n - 1 exist for every n and share no single prime with it, so another x is
    // drawn.
    if (qe_MpIsOne(words, root) || qe_MpIsPredecessor(words, root, key[n])) continue;

    // n divides (root - 1)(root + 1) but neither factor, so root - 1 has one prime in common with
    // n: gcd(33, 55) = 11, and 55 / 11 = 5.
    qe_MpDecrement(words, root);
    code = qe_MpGcd(words, root, words, key[n], words, key[p], params.progress, ctx);
    if (!code)
      code = qe_MpDivExact(words, key[n], words, key[p], words, key[q], params.progress, ctx);
    if (code) return code;
    if (qe_MpCompare(words, key[p], words, key[q]) < 0)
      std::swap_ranges(key[p], key[p] + words, key[q]);
    // Measured after the swap, so that each length belongs to its final prime.
    key.pBits = qe_MpBitLength(words, key[p]);
    key.qBits = qe_MpBitLength(words, key[q]);
    return success;
  }
  return noSquareRoot;
}
