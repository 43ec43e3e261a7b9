#pragma once

#include <cstdint>

// Arithmetic modulo a number of at least 128 bits. A context holds the constants of one modulus and
// never changes, so several readers may share it. Numbers are word arrays as in integers.h; inputs
// named x, a or b and all results have the modulus's word count, `words`, and are below it, unless
// a function says otherwise. Functions return 0 or a result code, 0xF001 when memory runs out.

namespace qe {
struct Context;
struct Progress;
}  // namespace qe

struct qe_ZMod {
  static constexpr uint32_t kTag = 0x8102;

  using Multiply = void (*)(uint32_t n, const uint32_t* a, const uint32_t* b, uint32_t columns,
                            uint32_t* r);
  using Square = void (*)(uint32_t n, const uint32_t* a, uint32_t columns, uint32_t* r);

  uint32_t tag;
  uint32_t words;         // n = ceil(bits / 32)
  uint32_t bits;          // significant bits of the modulus
  uint32_t* modulus;      // n' = n rounded up to an even count
  uint32_t* fold;         // 2^(32 (n + 1)) mod m, n + 1 words
  uint32_t* montInverse;  // -m^-1 mod R, with R = 2^(32 n'); null in a classical context
  uint32_t* montSquare;   // R^2 mod m; null in a classical context
  Multiply multiply;      // the products for n' words
  Square square;
};

// A classical context serves any modulus, one for Montgomery arithmetic odd ones only (0xFB02) and
// can do all that a classical one does. 0xE129: m has fewer than 128 significant bits.
uint32_t qe_ZModCreate(uint32_t bits, const uint32_t* m, qe_ZMod** out, qe::Context* ctx);
uint32_t qe_ZModCreateMont(uint32_t bits, const uint32_t* m, qe_ZMod** out, qe::Context* ctx);
uint32_t qe_ZModDestroy(qe_ZMod** context, qe::Context* ctx);  // wipes it and clears the handle

// x mod m in place, for x of any length; the result fills the low words, the others become zero.
uint32_t qe_ZModReduce(const qe_ZMod* context, uint32_t length, uint32_t* x, qe::Context* ctx);

// Products; r may be an operand. `work` holds 2n' words, or is null: then they are allocated.
uint32_t qe_ZModMul(const qe_ZMod* context, const uint32_t* a, const uint32_t* b, uint32_t* r,
                    uint32_t* work, qe::Context* ctx);
uint32_t qe_ZModSqr(const qe_ZMod* context, const uint32_t* a, uint32_t* r, uint32_t* work,
                    qe::Context* ctx);
// a * b / R and a * a / R mod m, in a time that depends on the word count alone. All arrays have n'
// words, `work` 4n'.
void qe_ZModMontMul(const qe_ZMod* context, const uint32_t* a, const uint32_t* b, uint32_t* r,
                    uint32_t* work);
void qe_ZModMontSqr(const qe_ZMod* context, const uint32_t* a, uint32_t* r, uint32_t* work);

// r = base^e mod m, for a base of any length.
uint32_t qe_ZModExpo(const qe_ZMod* context, uint32_t nb, const uint32_t* base, uint32_t ne,
                     const uint32_t* e, uint32_t* r, const qe::Progress* progress,
                     qe::Context* ctx);
// The same by Montgomery arithmetic. For exponents of more than a word the time and the memory
// touched depend on the lengths alone, so this is the one for secret exponents.
uint32_t qe_ZModMontExpo(const qe_ZMod* context, uint32_t nb, const uint32_t* base, uint32_t ne,
                         const uint32_t* e, uint32_t* r, const qe::Progress* progress,
                         qe::Context* ctx);
uint32_t qe_ZModExpoWord(const qe_ZMod* context, uint32_t nb, const uint32_t* base, uint32_t e,
                         uint32_t* r, qe::Context* ctx);
uint32_t qe_ZModPow2(const qe_ZMod* context, uint32_t ne, const uint32_t* e, uint32_t* r,
                     const qe::Progress* progress, qe::Context* ctx);  // r = 2^e mod m

// r = a^-1 mod m, for odd and even m; 0xFB02 and r = 0 when there is none. a has na <= n words.
uint32_t qe_ZModInverse(const qe_ZMod* context, uint32_t na, const uint32_t* a, uint32_t* r,
                        const qe::Progress* progress, qe::Context* ctx);
uint32_t qe_ZModInverse65537(const qe_ZMod* context, uint32_t* r, qe::Context* ctx);
