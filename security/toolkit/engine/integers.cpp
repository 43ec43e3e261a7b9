/*
 * Arithmetic on numbers of any length, done word by word with 64-bit intermediates that carry from
 * one word into the next. Most work rests on a few helpers that trim leading zero words, shift by
 * whole words and then by the remaining bits, and count trailing zeros. Division, greatest common
 * divisor and the inverses work on copies in scratch memory, so their inputs survive until the
 * result is written. The running time of many routines depends on the values, as loops stop at the
 * first word that decides.
 */
#include "security/toolkit/engine/integers.h"

#include <algorithm>
#include <bit>

#include "security/toolkit/context.h"
#include "security/toolkit/engine/column.h"

using namespace qe;

namespace {

uint32_t significantWords(uint32_t n, const uint32_t* a) {
  while (n && !a[n - 1]) --n;
  return n;
}

// Shifts by any number of bits.
void shiftUp(uint32_t n, uint32_t bits, uint32_t* a) {
  // A shift by 70 bits moves two words here and leaves 6 bits to the word shift. Capped at n, a
  // shift past the end clears the number.
  const uint32_t words = std::min(bits / 32, n);
  // The ranges overlap and the words move up, so the copy has to start at the top.
  std::copy_backward(a, a + n - words, a + n);
  std::fill_n(a, words, 0);
  qe_MpShiftLeft(n, bits % 32, a);
}

void shiftDown(uint32_t n, uint32_t bits, uint32_t* a) {
  const uint32_t words = std::min(bits / 32, n);
  std::copy(a + words, a + n, a);
  std::fill_n(a + n - words, words, 0);
  qe_MpShiftRight(n, bits % 32, a);
}

uint32_t trailingZeros(const uint32_t* a) {  // of a number other than zero
  // The search has no bound: a zero would send it past the array.
  uint32_t i = 0;
  while (!a[i]) ++i;
  return 32 * i + std::countr_zero(a[i]);
}

}  // namespace

int qe_MpCompare(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b) {
  na = significantWords(na, a);
  nb = significantWords(nb, b);
  if (na != nb) return na > nb ? 1 : -1;
  while (na && a[na - 1] == b[na - 1]) --na;
  // n has run down to the highest word that differs, or to 0 when the numbers are equal.
  return na ? a[na - 1] > b[na - 1] ? 1 : -1 : 0;
}

void qe_MpCopy(uint32_t n, const uint32_t* source, uint32_t* destination) {
  std::copy_n(source, n, destination);
}

void qe_MpZero(uint32_t n, uint32_t* a) { std::fill_n(a, n, 0); }

void qe_MpSetOne(uint32_t n, uint32_t* a) {
  qe_MpZero(n, a);
  a[0] = 1;
}

bool qe_MpIsZero(uint32_t n, const uint32_t* a) { return significantWords(n, a) == 0; }

bool qe_MpIsOne(uint32_t n, const uint32_t* a) { return significantWords(n, a) == 1 && a[0] == 1; }

bool qe_MpIsPredecessor(uint32_t n, const uint32_t* a, const uint32_t* b) {
  bool carry = true;
  for (uint32_t i = 0; i < n; ++i) {
    const uint32_t next = a[i] + carry;
    if (next != b[i]) return false;
    // The carry lives on only while a + 1 wraps each word to 0; a 0 met after it has ended does
    // not revive it.
    carry = carry && !next;
  }
  // A carry left over means that a was all ones: a + 1 needs another word and cannot equal b.
  return !carry;
}

uint32_t qe_MpIncrement(uint32_t n, uint32_t* a) {
  for (uint32_t i = 0; i < n; ++i)
    if (++a[i]) return 0;
  return 1;
}

uint32_t qe_MpDecrement(uint32_t n, uint32_t* a) {
  for (uint32_t i = 0; i < n; ++i)
    if (a[i]--) return 0;
  return 1;
}

uint32_t qe_MpAdd(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t* r) {
  uint64_t sum = 0;
  for (uint32_t i = 0; i < na; ++i) {
    sum += uint64_t{a[i]} + (i < nb ? b[i] : 0);
    r[i] = static_cast<uint32_t>(sum);
    sum >>= 32;
  }
  return static_cast<uint32_t>(sum);
}

uint32_t qe_MpSub(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t* r) {
  uint32_t borrow = 0;
  for (uint32_t i = 0; i < na; ++i) {
    const uint64_t difference = uint64_t{a[i]} - (i < nb ? b[i] : 0) - borrow;
    r[i] = static_cast<uint32_t>(difference);
    // A negative difference wraps around to just below 2^64, so its top bit is the borrow.
    borrow = difference >> 63;
  }
  return borrow;
}

void qe_MpNegate(uint32_t n, uint32_t* a) {
  for (uint32_t i = 0; i < n; ++i) a[i] = ~a[i];
  qe_MpIncrement(n, a);
}

void qe_MpShiftLeft(uint32_t n, uint32_t bits, uint32_t* a) {
  // A shift by 0 would need the neighbour shifted by 32, which is undefined for 32-bit words; n -
  // 1 would wrap for no words.
  if (!n || !bits || bits > 31) return;
  // Goes from the top down, as each word needs the old value of the one below. The right shift
  // goes the other way for the same reason.
  for (uint32_t i = n - 1; i; --i) a[i] = a[i] << bits | a[i - 1] >> (32 - bits);
  a[0] <<= bits;
}

void qe_MpShiftRight(uint32_t n, uint32_t bits, uint32_t* a) {
  if (!n || !bits || bits > 31) return;
  for (uint32_t i = 0; i < n - 1; ++i) a[i] = a[i] >> bits | a[i + 1] << (32 - bits);
  a[n - 1] >>= bits;
}

uint32_t qe_MpBitLength(uint32_t n, const uint32_t* a) {
  n = significantWords(n, a);
  // For the words {0, 1} this is 64 - 31 = 33.
  return n ? 32 * n - std::countl_zero(a[n - 1]) : 0;
}

void qe_MpSetTopBit(uint32_t n, uint32_t bits, uint32_t* a) {
  const uint32_t top = uint32_t{1} << (bits - 1) % 32;
  a[n - 1] = (a[n - 1] & (top - 1)) | top;
}

uint32_t qe_MpFromBytes(uint32_t length, const uint8_t* bytes, uint32_t n, uint32_t* a) {
  qe_MpZero(n, a);
  // Surplus leading bytes may only be zeros. The result was cleared before, so a failure leaves
  // zero behind.
  for (; length > 4 * n; --length)
    if (*bytes++) return valueTooLarge;
  for (uint32_t i = 0; i < length; ++i) a[i / 4] |= uint32_t{bytes[length - 1 - i]} << i % 4 * 8;
  return success;
}

uint32_t qe_MpToBytes(bool pad, uint32_t n, const uint32_t* a, uint32_t size, uint8_t* out) {
  // 0x102 has 9 bits and so takes (9 + 7) / 8 = 2 bytes.
  if (!pad) size = std::min(size, std::max(1u, (qe_MpBitLength(n, a) + 7) / 8));
  for (uint32_t i = 0; i < size; ++i)
    out[size - 1 - i] = i < 4 * n ? static_cast<uint8_t>(a[i / 4] >> i % 4 * 8) : 0;
  return size;
}

uint32_t qe_MpMulAddWord(uint32_t n, const uint32_t* a, uint32_t w, uint32_t* r) {
  return addProduct(n, a, w, r);
}

void qe_MpMulLow(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t nr,
                 uint32_t* r) {
  qe_MpZero(nr, r);
  for (uint32_t i = 0; i < std::min(na, nr); ++i) {
    uint64_t sum = 0;
    // Runs on past the end of b to carry the rest of the sum upwards; whatever would land at word
    // nr or above is dropped.
    for (uint32_t j = 0; i + j < nr; ++j) {
      // Cannot overflow: (2^32 - 1)^2 + 2 * (2^32 - 1) is exactly 2^64 - 1.
      sum += (j < nb ? uint64_t{a[i]} * b[j] : 0) + r[i + j];
      r[i + j] = static_cast<uint32_t>(sum);
      sum >>= 32;
    }
  }
}

uint32_t qe_MpModWord(uint32_t n, const uint32_t* a, uint32_t divisor) {
  // Folds word after word into the two below, as 2^64 leaves the remainder `fold`. Divisions of 32
  // bits are all that small processors have.
  const uint32_t above = UINT32_MAX % divisor + 1;
  // `above` is 2^32 modulo the divisor, or the divisor itself in place of 0. At most 2^16 - 1, its
  // square still fits a word. For 7 it is 4, and fold is 16 % 7 = 2.
  const uint32_t fold = above * above % divisor;
  uint64_t rest = 0;
  while (n) {
    const uint64_t folded = (rest >> 32) * fold;
    rest = (rest << 32 | a[--n]) + folded;
    // The sum wrapped and lost 2^64, which is worth `fold`. What remains is below 2^48, so this
    // cannot wrap again.
    if (rest < folded) rest += fold;
  }
  const uint32_t high = static_cast<uint32_t>(rest >> 32) % divisor;
  const uint32_t low = static_cast<uint32_t>(rest);
  // A remainder below 2^16 leaves room for 16 more bits in a word, which is why the divisor must
  // stay below 2^16.
  const uint32_t middle = (high << 16 | low >> 16) % divisor;
  return (middle << 16 | (low & 0xFFFF)) % divisor;
}

uint32_t qe_MpDivExact(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t nq,
                       uint32_t* q, const Progress* progress, Context* ctx) {
  const uint32_t bitsA = qe_MpBitLength(na, a), bitsB = qe_MpBitLength(nb, b);
  if (bitsA < bitsB || !bitsB) {
    qe_MpZero(nq, q);
    return bitsB ? invalidValue : divisionByZero;
  }
  uint32_t shift = bitsA - bitsB;
  // Bit `shift` is the highest the quotient can have, so its word must exist even if the bit turns
  // out to be 0. q is still untouched here.
  if (nq <= shift / 32) return outputTooSmall;

  const Scratch<uint32_t> rest(na, ctx), divisor(na, ctx);
  if (!rest || !divisor) return noMemory;
  qe_MpCopy(na, a, rest.get());
  // b may have more words than a, but its significant ones fit. Those above them are not written
  // here and have to be zero already.
  qe_MpCopy(significantWords(nb, b), b, divisor.get());
  shiftUp(na, shift, divisor.get());
  qe_MpZero(nq, q);
  // The rest stays below twice the divisor, so one subtraction for each bit is enough. For 91 / 7
  // the divisor runs through 112, 56, 28, 14 and 7; it is subtracted at 56, 28 and 7, which gives
  // 8 + 4 + 1 = 13.
  for (;; --shift) {
    if (qe_MpCompare(na, rest.get(), na, divisor.get()) >= 0) {
      qe_MpSub(na, rest.get(), na, divisor.get(), rest.get());
      q[shift / 32] |= uint32_t{1} << shift % 32;
    }
    qe_MpShiftRight(na, 1, divisor.get());
    if (shift % 32 == 0) report(progress);
    if (!shift) return qe_MpIsZero(na, rest.get()) ? success : invalidValue;
  }
}

uint32_t qe_MpGcd(uint32_t na, const uint32_t* a, uint32_t nb, const uint32_t* b, uint32_t nr,
                  uint32_t* r, const Progress* progress, Context* ctx) {
  const Scratch<uint32_t> memory(na + nb, ctx);
  if (!memory) return noMemory;
  uint32_t *x = memory.get(), *y = x + na;
  qe_MpCopy(na, a, x);
  qe_MpCopy(nb, b, y);
  na = significantWords(na, x);
  nb = significantWords(nb, y);

  uint32_t twos = 0;
  if (na && nb) {
    // The common factors of two are set aside and put back at the end: for 12 and 18 that is one,
    // the loop finds 3, and the result is 6.
    twos = std::min(trailingZeros(x), trailingZeros(y));
    shiftDown(nb, trailingZeros(y), y);
    nb = significantWords(nb, y);
    for (;;) {
      // x is not zero here: it starts so, and equal numbers leave the loop before the subtraction.
      // With y odd, dropping the twos of x loses no common factor.
      shiftDown(na, trailingZeros(x), x);
      na = significantWords(na, x);
      const int order = qe_MpCompare(na, x, nb, y);
      report(progress);
      if (!order) break;
      if (order < 0) {
        std::swap(x, y);
        std::swap(na, nb);
      }
      // Both are odd, so the difference is even and the next round shortens x by at least one bit.
      qe_MpSub(na, x, nb, y, x);
    }
  } else if (nb) {  // gcd(0, y) = y
    std::swap(x, y);
    std::swap(na, nb);
  }

  const uint32_t length = (qe_MpBitLength(na, x) + twos + 31) / 32;
  if (!r || nr < length) return !twos && qe_MpIsOne(na, x) ? success : outputTooSmall;
  qe_MpZero(nr, r);
  qe_MpCopy(na, x, r);
  shiftUp(nr, twos, r);
  return success;
}

uint32_t qe_MpInversePow2(const uint32_t* a, uint32_t bits, uint32_t* r, Context* ctx) {
  const uint32_t n = (bits + 31) / 32;
  if (!n) return success;
  if (a[0] % 2 == 0) {
    qe_MpZero(n, r);
    return notInvertible;
  }
  const Scratch<uint32_t> memory(3 * n, ctx);
  if (!memory) return noMemory;
  uint32_t *x = memory.get(), *error = x + n, *next = error + n;
  x[0] = inverseOf(a[0]);
  // x (2 - a x) has twice as many right bits as x.
  for (uint32_t right = 1; right < n;) {
    // The last step may be shorter than a doubling: 5 words are reached by way of 1, 2 and 4.
    right = std::min(2 * right, n);
    qe_MpMulLow(right, a, right, x, right, error);
    // Negating a x and adding 1 twice gives 2 - a x. In small: for a = 3, x = 3 is right modulo 8,
    // and 3 * (2 - 9) = -21 is 43 modulo 64, where 3 * 43 = 129 leaves 1.
    qe_MpNegate(right, error);
    qe_MpIncrement(right, error);
    qe_MpIncrement(right, error);
    qe_MpMulLow(right, x, right, error, right, next);
    std::swap(x, next);
  }
  // For whole words the mask would be 0 and wipe the top word, hence the condition.
  if (bits % 32) x[n - 1] &= (uint32_t{1} << bits % 32) - 1;
  qe_MpCopy(n, x, r);
  return success;
}

int qe_MpAlmostInverse(uint32_t n, uint32_t* a, const uint32_t* m, uint32_t* work,
                       const Progress* progress) {
  if (qe_MpIsZero(n, a)) return -1;
  // With v for what is left of a: a * r = -u * 2^k and a * s = v * 2^k modulo m, and u * s + v * r
  // stays m, so that nothing outgrows it.
  uint32_t *u = work, *v = a, *r = u + n, *s = r + n;
  qe_MpCopy(n, m, u);
  qe_MpZero(n, r);
  qe_MpSetOne(n, s);
  uint32_t k = 0;
  const auto halve = [&](uint32_t* even, uint32_t* other) {
    const uint32_t zeros = trailingZeros(even);
    shiftDown(n, zeros, even);
    shiftUp(n, zeros, other);
    k += zeros;
  };
  // Both u, which is the odd m, and v must be odd before the loop, so that each difference is even
  // and k grows.
  halve(v, r);
  for (;;) {
    const int order = qe_MpCompare(n, u, n, v);
    report(progress);
    if (!order) break;
    if (order > 0) {
      // Taking v from u while adding s to r keeps u * s + v * r. For m = 7 and a = 3 the loop ends
      // with s = 5 and k = 3: 3 * 5 and 2^3 both leave 1.
      qe_MpSub(n, u, n, v, u);
      qe_MpAdd(n, r, n, s, r);
      halve(u, s);
    } else {
      qe_MpSub(n, v, n, u, v);
      qe_MpAdd(n, s, n, r, s);
      halve(v, r);
    }
  }
  // u and v have met at the greatest common divisor of a and m.
  const bool invertible = qe_MpIsOne(n, v);
  qe_MpCopy(n, s, a);
  return invertible ? static_cast<int>(k) : -1;
}

uint32_t qe_MpInverseOdd(uint32_t na, const uint32_t* a, uint32_t n, const uint32_t* m, uint32_t* r,
                         const Progress* progress, Context* ctx) {
  const Scratch<uint32_t> memory(4 * n + 1, ctx);
  if (!memory) return noMemory;
  uint32_t* const x = memory.get();
  qe_MpCopy(na, a, x);
  int k = qe_MpAlmostInverse(n, x, m, x + n + 1, progress);
  qe_MpZero(n, r);
  if (k < 0) return notInvertible;

  // Divides by 2^k: adds the multiple of m that clears the low bits, then drops them.
  const uint32_t inverse = -inverseOf(m[0]);
  // The extra word takes the carry of the added multiple. With 5, k = 3 and m = 7, five times m is
  // added and 40 / 8 = 5 is the inverse of 3.
  x[n] = 0;
  while (k) {
    const uint32_t bits = std::min(k, 32);
    qe_MpMulAddWord(n, m, x[0] * inverse & UINT32_MAX >> (32 - bits), x);
    shiftDown(n + 1, bits, x);
    k -= bits;
  }
  qe_MpCopy(n, x, r);
  return success;
}

void qe_MpTestFill(uint32_t n, uint32_t* r, uint32_t* state) {
  // From zero the register would never leave zero.
  if (!*state) *state = UINT32_MAX;
  for (uint32_t i = 0; i < n; ++i) r[i] = *state = *state << 1 ^ (*state >> 31 ? 0xC5 : 0);
}

void qe_MpSieveMark(uint32_t bits, uint32_t* map, uint32_t r, uint32_t p) {
  uint32_t offset = r ? p - r : 0;
  // The map holds even offsets only; p is odd, so one more p makes the offset even. With base
  // 100001 and p = 7, r is 6 and the offset 1 becomes 8: bit 4, for 100009 = 7 * 14287.
  if (offset % 2) offset += p;
  // A step of p bits is 2p in numbers. If p itself lies in the range, it is marked as well.
  for (uint32_t i = offset / 2; i < bits; i += p) map[i / 32] |= uint32_t{1} << i % 32;
}

bool qe_MpSieveNext(uint32_t bits, uint32_t* map, uint32_t* position) {
  for (uint32_t i = *position / 2; i < bits; ++i) {
    const uint32_t bit = uint32_t{1} << i % 32;
    if (map[i / 32] & bit) continue;
    // Marking the find lets the next call start from the same position and still move on.
    map[i / 32] |= bit;
    *position = 2 * i;
    return true;
  }
  return false;
}
