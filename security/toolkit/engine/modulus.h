#pragma once

#include <cstdint>

namespace qe {
struct Context;
struct Progress;
}  // namespace qe

// Arithmetic modulo a number of at least 128 bits. A context holds what is computed once for a
// modulus; it never changes, so several readers may share it.
//
// Numbers are word arrays (integers.h). Results, and operands without a length, have n words, n
// being the modulus's own count; operands needn't be below the modulus, results are. A result may
// be an operand's storage. All return a code of codes.h.
//
// Except for inverses, the time and the memory that an operation touches depend on the lengths of
// the numbers alone: they tell nothing about secret ones.
struct qe_ZMod;

// A classical context serves every modulus; one for Montgomery arithmetic is quicker with powers
// and needs an odd one (else 0xFB02). 0xE129: m has fewer than 128 significant bits.
uint32_t qe_ZModCreate(uint32_t bits, const uint32_t* m, qe_ZMod** out, qe::Context* ctx);
uint32_t qe_ZModCreateMont(uint32_t bits, const uint32_t* m, qe_ZMod** out, qe::Context* ctx);
uint32_t qe_ZModDestroy(qe_ZMod** context, qe::Context* ctx);

// x = x mod m, for `length` words; those above the result become zero.
uint32_t qe_ZModReduce(const qe_ZMod* context, uint32_t length, uint32_t* x, qe::Context* ctx);
uint32_t qe_ZModMul(const qe_ZMod* context, const uint32_t* a, const uint32_t* b, uint32_t* r,
                    qe::Context* ctx);
uint32_t qe_ZModSqr(const qe_ZMod* context, const uint32_t* a, uint32_t* r, qe::Context* ctx);

// r = base^e mod m. An exponent of a single word is taken for a public one: its bits do show.
uint32_t qe_ZModExpo(const qe_ZMod* context, uint32_t nb, const uint32_t* base, uint32_t ne,
                     const uint32_t* e, uint32_t* r, const qe::Progress* progress,
                     qe::Context* ctx);

// r = a^-1 mod m; where there is none, r = 0 and the code is 0xFB02.
uint32_t qe_ZModInverse(const qe_ZMod* context, const uint32_t* a, uint32_t* r,
                        const qe::Progress* progress, qe::Context* ctx);
uint32_t qe_ZModInverse65537(const qe_ZMod* context, uint32_t* r, qe::Context* ctx);

namespace qe {

// Holds a modulus context until the end of the scope.
class Modulus {
 public:
  explicit Modulus(Context* ctx) : ctx_(ctx) {}
  ~Modulus() {
    if (context_) qe_ZModDestroy(&context_, ctx_);
  }
  Modulus(const Modulus&) = delete;
  Modulus& operator=(const Modulus&) = delete;

  qe_ZMod** out() { return &context_; }
  operator const qe_ZMod*() const { return context_; }

 private:
  qe_ZMod* context_ = nullptr;
  Context* ctx_;
};

}  // namespace qe
