/*
 * Computes a modular power on byte strings: the inputs are checked and turned into words, trivial
 * powers are answered at once, and the rest goes through a Montgomery context. The table at the
 * end makes the function available to registration.
 */
#include <algorithm>

#include "security/toolkit/context.h"
#include "security/toolkit/engine/integers.h"
#include "security/toolkit/engine/modulus.h"
#include "security/toolkit/register.h"

namespace qe {

namespace {

// output = base^exponent modulo an odd modulus, in as many bytes as that has.
u32 calcExpo(u32 baseLength, const u8* base, u32 exponentLength, const u8* exponent,
             u32 modulusLength, const u8* modulus, u8* output, const Progress* progress,
             Context* ctx) {
  const struct {
    u32 length;
    const u8* bytes;
  } inputs[] = {{baseLength, base}, {exponentLength, exponent}, {modulusLength, modulus}};
  for (const auto& input : inputs) {
    if (!input.length) return inputTooShort;
    if (!input.bytes) return nullArgument;
  }
  // Montgomery arithmetic needs an odd modulus. A leading zero is refused, so the modulus really
  // fills the length that the output gets.
  const bool isOne = modulusLength == 1 && *modulus == 1;
  if (isOne || (modulusLength > 1 && !*modulus) || modulus[modulusLength - 1] % 2 == 0)
    return invalidValue;
  if (!output) return nullOutput;

  // One word more than the whole ones, which also holds a remainder: 16 bytes take 5 words, 18
  // bytes too.
  const u32 n = modulusLength / 4 + 1, nb = baseLength / 4 + 1, ne = exponentLength / 4 + 1;
  const Scratch<u32> memory(n + nb + ne, ctx);
  if (!memory) return noMemory;
  u32 *const m = memory.get(), *const b = m + n, *const e = b + nb;
  qe_MpFromBytes(modulusLength, modulus, n, m);
  qe_MpFromBytes(baseLength, base, nb, b);
  qe_MpFromBytes(exponentLength, exponent, ne, e);
  const u32 exponentBits = qe_MpBitLength(ne, e);
  if (qe_MpIsZero(nb, b) && !exponentBits) return invalidValue;
  // The modulus exceeds 1, so 0 and 1 are already reduced. Zero to the power zero was refused
  // above.
  if (qe_MpIsZero(nb, b) || qe_MpIsOne(nb, b) || !exponentBits) {
    std::fill_n(output, modulusLength, 0);
    output[modulusLength - 1] = !qe_MpIsZero(nb, b);
    return success;
  }
  Modulus context(ctx);
  u32 code = qe_ZModCreateMont(32 * n, m, context.out(), ctx);
  // Leading zero words of the exponent are left out: 33 bits make 2 words. The result replaces the
  // modulus in m.
  if (!code) code = qe_ZModExpo(context, nb, b, (exponentBits + 31) / 32, e, m, progress, ctx);
  if (!code) qe_MpToBytes(true, n, m, modulusLength, output);
  return code;
}

}  // namespace

namespace software {

constinit const ZModEntries zmod{.calcExpo = calcExpo};

}  // namespace software
}  // namespace qe
