#pragma once

#include <cstdint>

// Unsigned integers of any length: arrays of 32-bit words, least significant word first, passed as
// a word count and a pointer. Leading zero words are allowed everywhere. Byte strings are unsigned
// and big-endian. Nothing here checks its arguments; a result may be its first operand's own
// storage, and no other, unless a function says otherwise. Functions that take a context return a
// code of codes.h; they draw temporary memory from the context and wipe it.

namespace qe {
struct Context;
struct Progress;
}  // namespace qe

// Comparison, copies, tests.
int qe_MpCompare(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b);  // 1, 0, -1
void qe_MpCopy(uint32_t n, const uint32_t* source, uint32_t* destination);
void qe_MpZero(uint32_t n, uint32_t* a);
void qe_MpSetOne(uint32_t n, uint32_t* a);
bool qe_MpIsZero(uint32_t n, const uint32_t* a);
bool qe_MpIsOne(uint32_t n, const uint32_t* a);
bool qe_MpIsPredecessor(uint32_t n, const uint32_t* a, const uint32_t* b);  // a + 1 == b

// Sums. Each returns the carry or borrow out of the top word; with no words, that is 1 for
// increment and decrement. Sum and difference need nb <= na and fill na words.
uint32_t qe_MpIncrement(uint32_t n, uint32_t* a);
uint32_t qe_MpDecrement(uint32_t n, uint32_t* a);
uint32_t qe_MpAdd(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t* r);
uint32_t qe_MpSub(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t* r);
void qe_MpNegate(uint32_t n, uint32_t* a);  // two's complement

// Bits. A shift by anything but 1 to 31 bits leaves the number as it is.
void qe_MpShiftLeft(uint32_t n, uint32_t bits, uint32_t* a);
void qe_MpShiftRight(uint32_t n, uint32_t bits, uint32_t* a);
uint32_t qe_MpBitLength(uint32_t n, const uint32_t* a);  // the number of significant bits
// Makes the top word of a random number fit a length: sets bit (bits - 1) mod 32 and clears those
// above.
void qe_MpSetTopBit(uint32_t n, uint32_t bits, uint32_t* a);

// Byte strings. Reading gives 0xE12A, and zero, when the number needs more than n words. Writing
// returns the length written: the significant bytes (one for zero) or, with `pad`, exactly `size`
// with zeros in front; where `size` is too small, the low bytes.
uint32_t qe_MpFromBytes(uint32_t length, const uint8_t* bytes, uint32_t n, uint32_t* a);
uint32_t qe_MpToBytes(bool pad, uint32_t n, const uint32_t* a, uint32_t size, uint8_t* out);

// r = a * b mod 2^(32 nr); r lies apart from both.
void qe_MpMulLow(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t nr,
                 uint32_t* r);
// r[0..n] += a * w; returns the carry out of r[n].
uint32_t qe_MpMulAddWord(uint32_t n, const uint32_t* a, uint32_t w, uint32_t* r);

// a mod a divisor below 2^16.
uint32_t qe_MpModWord(uint32_t n, const uint32_t* a, uint32_t divisor);
// q = a / b. 0xE11E: there is a remainder (q holds the quotient) or a has fewer bits (q = 0);
// 0xFB01: b is zero (q = 0); 0xE123: q is too short.
uint32_t qe_MpDivExact(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t nq,
                       uint32_t* q, const qe::Progress* progress, qe::Context* ctx);
// r = the greatest common divisor. Without r, or when r is too short: 0 when it is 1, else 0xE123.
uint32_t qe_MpGcd(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t nr,
                  uint32_t* r, const qe::Progress* progress, qe::Context* ctx);

// Inverses. Where there is none, r = 0 and the code is 0xFB02.
// r = a^-1 mod 2^bits; a and r hold as many words as the bits need.
uint32_t qe_MpInversePow2(const uint32_t* a, uint32_t bits, uint32_t* r, qe::Context* ctx);
// r = a^-1 mod m for an odd m of n words; na <= n.
uint32_t qe_MpInverseOdd(uint32_t na, const uint32_t* a, uint32_t n, const uint32_t* m, uint32_t* r,
                         const qe::Progress* progress, qe::Context* ctx);
// Replaces a by a^-1 * 2^k mod m, for an odd m, and returns k; negative when there is no inverse.
// `work` holds 3n words, which the caller wipes.
int qe_MpAlmostInverse(uint32_t n, uint32_t* a, const uint32_t* m, uint32_t* work,
                       const qe::Progress* progress);

// n words from a shift register, for numbers that need variety but no secrecy.
void qe_MpTestFill(uint32_t n, uint32_t* r, uint32_t* state);

// A sieve for primes: bit i of the map stands for the odd number base + 2i. Mark rules out the
// multiples of the odd prime p, where the base leaves the remainder r.
void qe_MpSieveMark(uint32_t bits, uint32_t* map, uint32_t r, uint32_t p);
// Moves *position to the offset of the next number that is left, from *position on, and rules that
// out in turn. False at the end of the map.
bool qe_MpSieveNext(uint32_t bits, uint32_t* map, uint32_t* position);
