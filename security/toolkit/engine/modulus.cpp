/*
 * Reduces, multiplies, raises to powers and inverts numbers modulo a long m. `create` works out
 * `fold` first, since `reduce` needs it, even to find `square` for Montgomery arithmetic. The
 * public functions for products and powers copy their operands into limbs in scratch memory, work
 * there through `Multiplier`, and write the result back last, so it may replace an operand.
 * Whether `inverse` is zero decides how to multiply. The two inverses stay in words and take just
 * m and its length from the context.
 */
#include "security/toolkit/engine/modulus.h"

#include <algorithm>
#include <bit>
#include <new>
#include <utility>

#include "security/toolkit/context.h"
#include "security/toolkit/engine/column.h"
#include "security/toolkit/engine/integers.h"

using namespace qe;

// R is 2^(limbBits * limbs).
struct qe_ZMod {
  static constexpr uint32_t minimumBits = 128;

  uint32_t type = 0x8102;
  // `bits` counts from the top set bit of m, and the others follow from it: 130 bits make 5 words,
  // and 3 limbs of 64 bits or 5 of 32.
  uint32_t words, bits, limbs;
  Limb inverse = 0;  // -m^-1 modulo a limb; 0 in a classical context

  // Behind the record, `limbs` limbs each:
  Limb* modulus = nullptr;
  Limb* fold = nullptr;    // R * 2^limbBits mod m
  Limb* square = nullptr;  // R^2 mod m

  static uint32_t sizeFor(uint32_t limbs) { return sizeof(qe_ZMod) + 3 * limbs * sizeof(Limb); }
};

namespace {

constexpr uint32_t limbsFor(uint32_t words) { return (words * 32 + limbBits - 1) / limbBits; }

void toLimbs(uint32_t words, const uint32_t* a, uint32_t limbs, Limb* r) {
  std::fill_n(r, limbs, 0);
  for (uint32_t i = 0; i < words; ++i) r[i * 32 / limbBits] |= Limb{a[i]} << i * 32 % limbBits;
}

void toWords(const Limb* a, uint32_t words, uint32_t* r) {
  for (uint32_t i = 0; i < words; ++i)
    r[i] = static_cast<uint32_t>(a[i * 32 / limbBits] >> i * 32 % limbBits);
}

// a - b for one limb, with the borrow in and out.
Limb subtract(Limb a, Limb b, Limb& borrow) {
  const LimbProduct difference = static_cast<LimbProduct>(a) - b - borrow;
  borrow = static_cast<Limb>(difference >> limbBits) & 1;
  return static_cast<Limb>(difference);
}

// Subtracts m from x, which has `top` above its n limbs, unless x is the smaller.
void subtractOnce(uint32_t n, Limb top, const Limb* m, Limb* x) {
  Limb smaller = 0, borrow = 0;
  for (uint32_t i = 0; i < n; ++i) subtract(x[i], m[i], smaller);
  // The mask is zero, and m stays out, just when the low limbs are smaller and `top` is 0; a `top`
  // of 1 outweighs the borrow. Both passes run in either case, so the time doesn't tell them
  // apart. From x below 2m comes a result below m.
  const Limb mask = (smaller & ~top) - 1;
  for (uint32_t i = 0; i < n; ++i) x[i] = subtract(x[i], m[i] & mask, borrow);
}

// x = 2x mod m
void twice(const qe_ZMod& z, Limb* x) {
  Limb carry = 0;
  for (uint32_t i = 0; i < z.limbs; ++i) {
    const Limb limb = x[i];
    x[i] = limb << 1 | carry;
    carry = limb >> (limbBits - 1);
  }
  subtractOnce(z.limbs, carry, z.modulus, x);
}

// x mod m in place. x has at least one limb more than m; so has `work`.
void reduce(const qe_ZMod& z, uint32_t length, Limb* x, Limb* work) {
  const uint32_t n = z.limbs;
  // The top limb times `fold`, added n + 1 places lower, keeps the value modulo m. A carry has the
  // weight of the limb just cleared, so it's folded likewise. That can't carry again: after an
  // overflow less than (2^limbBits - 1) * m is left, and `fold` is below m.
  for (; length > n + 1; --length) {
    Limb* const below = x + length - n - 2;
    const Limb carry = addProduct(n, z.fold, std::exchange(x[length - 1], 0), below);
    addProduct(n, z.fold, carry, below);
  }
  // The last limb goes bit by bit: m is moved to the top, then back down.
  const uint32_t shift = limbBits * (n + 1) - z.bits;
  const uint32_t up = shift / limbBits, bits = shift % limbBits;
  std::fill_n(work, n + 1, 0);
  for (uint32_t i = 0; i + up <= n; ++i) {
    if (i < n) work[i + up] |= z.modulus[i] << bits;
    if (i && bits) work[i + up] |= z.modulus[i - 1] >> (limbBits - bits);
  }
  // Before each step x is below twice `work`: at first because the top bit of `work` is set, later
  // because x was brought below `work`, which was then halved. The last step subtracts m itself.
  // For 130 bits in 64-bit limbs, `shift` is 256 - 130 = 126, which makes 127 steps.
  for (uint32_t step = 0; step <= shift; ++step) {
    subtractOnce(n + 1, 0, work, x);
    for (uint32_t i = 0; i < n; ++i) work[i] = work[i] >> 1 | work[i + 1] << (limbBits - 1);
    work[n] >>= 1;
  }
}

// Products modulo m. A Montgomery context's are a * b / R, in which `enter` and `leave` translate.
// At least one operand is below m.
class Multiplier {
 public:
  static uint32_t workFor(const qe_ZMod& z) { return 3 * z.limbs + 2; }

  Multiplier(const qe_ZMod& z, Limb* work) : z_(z), work_(work) {}

  void multiply(const Limb* a, const Limb* b, Limb* r) const {
    if (z_.inverse)
      multiplyMontgomery(a, b, r);
    else
      multiplyClassical(a, b, r);
  }
  void enter(Limb* x) const {
    // x * R^2 / R is x * R. As `square` is below m, any x of n limbs comes out reduced.
    if (z_.inverse) multiply(x, z_.square, x);
  }
  void leave(Limb* x) const {
    if (!z_.inverse) return;
    Limb* const one = work_ + z_.limbs;
    std::fill_n(one, z_.limbs, 0);
    one[0] = 1;
    multiply(x, one, x);
  }

 private:
  // Adds, column by column, the multiple q of m that makes the lower half zero.
  void multiplyMontgomery(const Limb* a, const Limb* b, Limb* r) const {
    const uint32_t n = z_.limbs;
    const Limb* const m = z_.modulus;
    Limb* const q = work_;
    Column column;
    for (uint32_t k = 0; k < n; ++k) {
      column.add(k + 1, a, b + k);
      column.add(k, q, m + k);
      // This q[k] makes the lowest limb of the column zero, since low + low * inverse * m[0] is
      // low - low. So `next` drops nothing but zeros, and n columns divide the sum by R.
      q[k] = column.low() * z_.inverse;
      column.add(q[k], m[0]);
      column.next();
    }
    for (uint32_t k = 1; k < n; ++k) {
      // This column reads a and b from index k on, so r[k - 1] can overwrite an operand without
      // harm.
      column.add(n - k, a + k, b + n - 1);
      column.add(n - k, q + k, m + n - 1);
      r[k - 1] = column.next();
    }
    r[n - 1] = column.next();
    // With one operand below R and the other below m, (a * b + q * m) / R is below 2m, so one
    // subtraction is enough.
    subtractOnce(n, column.low(), m, r);
  }

  void multiplyClassical(const Limb* a, const Limb* b, Limb* r) const {
    const uint32_t n = z_.limbs;
    Limb* const product = work_;
    Column column;
    for (uint32_t k = 0; k < 2 * n; ++k) {
      const uint32_t first = k < n ? 0 : k - n + 1;
      column.add(std::min(k + 1, 2 * n - 1 - k), a + first, b + k - first);
      product[k] = column.next();
    }
    reduce(z_, 2 * n, product, work_ + 2 * n);
    std::copy_n(product, n, r);
  }

  const qe_ZMod& z_;
  Limb* const work_;
};

// power = x^e, bit by bit, for e other than zero.
void publicPower(const Multiplier& multiplier, uint32_t n, const Limb* x, uint32_t e, Limb* power,
                 const Progress* progress) {
  std::copy_n(x, n, power);
  // The copy stands for the top bit of e. For e = 5, binary 101, the loop squares to x^2, squares
  // to x^4 and multiplies to x^5. For e = 1 it doesn't run, so x must come in reduced.
  for (int bit = std::bit_width(e) - 2; bit >= 0; --bit) {
    multiplier.multiply(power, power, power);
    if (e >> bit & 1) multiplier.multiply(power, x, power);
    report(progress);
  }
}

// The same by windows of the exponent, each of which takes the same steps and reads all of the
// table, for which there must be room. Uses x up.
constexpr uint32_t windowBits = 4, tableSize = 1 << windowBits;
void secretPower(const Multiplier& multiplier, uint32_t n, Limb* x, uint32_t ne, const uint32_t* e,
                 Limb* table, Limb* power, const Progress* progress) {
  // The other limbs must be zero already. This 1 becomes table entry 0, by which a window of zeros
  // multiplies, and is the result for an exponent without words.
  power[0] = 1;
  multiplier.enter(power);
  std::copy_n(power, n, table);
  for (uint32_t i = 1; i < tableSize; ++i) {
    multiplier.multiply(table + (i - 1) * n, x, table + i * n);
    report(progress);
  }
  for (uint32_t bit = 32 * ne; bit; bit -= windowBits) {
    for (uint32_t i = 0; i < windowBits; ++i) multiplier.multiply(power, power, power);
    // No window straddles two words, as 32 is a multiple of 4: for bit = 32 this is the top four
    // bits of e[0].
    const uint32_t window = e[(bit - 1) / 32] >> (bit - windowBits) % 32 & (tableSize - 1);
    std::fill_n(x, n, 0);
    for (uint32_t i = 0; i < tableSize; ++i) {
      const Limb mask = static_cast<Limb>(maskOfEqual(i, window));
      for (uint32_t j = 0; j < n; ++j) x[j] |= table[i * n + j] & mask;
    }
    multiplier.multiply(power, x, power);
    report(progress);
  }
}

uint32_t create(bool montgomery, uint32_t bits, const uint32_t* m, qe_ZMod** out, Context* ctx) {
  *out = nullptr;
  bits = qe_MpBitLength((bits + 31) / 32, m);
  if (bits < qe_ZMod::minimumBits) return bufferTooShort;
  if (montgomery && m[0] % 2 == 0) return notInvertible;

  const uint32_t words = (bits + 31) / 32, n = limbsFor(words);
  const Scratch<Limb> work(3 * n + 2, ctx);
  void* const memory = work ? qe_CtxAlloc(qe_ZMod::sizeFor(n), ctx) : nullptr;
  if (!memory) return noMemory;
  qe_ZMod& z = *(*out = new (memory) qe_ZMod{.words = words, .bits = bits, .limbs = n});
  z.modulus = reinterpret_cast<Limb*>(&z + 1);
  z.fold = z.modulus + n;
  z.square = z.fold + n;
  toLimbs(words, m, n, z.modulus);

  // From the top bit of m on, doubled until it is where it folds.
  std::fill_n(z.fold, n, 0);
  z.fold[(bits - 1) / limbBits] = Limb{1} << (bits - 1) % limbBits;
  subtractOnce(n, 0, z.modulus, z.fold);
  // With 130 bits and 64-bit limbs, 127 doublings lead from 2^129 to 2^256 modulo m.
  for (uint32_t bit = bits - 1; bit < limbBits * (n + 1); ++bit) twice(z, z.fold);

  if (montgomery) {
    // The inverse of an odd limb is odd, so this can't be 0, the mark of a classical context.
    z.inverse = -inverseOf(z.modulus[0]);
    work[2 * n] = 1;
    reduce(z, 2 * n + 1, work.get(), work.get() + 2 * n + 1);
    std::copy_n(work.get(), n, z.square);
  }
  return success;
}

}  // namespace

uint32_t qe_ZModCreate(uint32_t bits, const uint32_t* m, qe_ZMod** out, Context* ctx) {
  return create(false, bits, m, out, ctx);
}

uint32_t qe_ZModCreateMont(uint32_t bits, const uint32_t* m, qe_ZMod** out, Context* ctx) {
  return create(true, bits, m, out, ctx);
}

uint32_t qe_ZModDestroy(qe_ZMod** context, Context* ctx) {
  if (!context || !*context) return nullParams;
  qe_CtxSecureFree(*context, qe_ZMod::sizeFor((*context)->limbs), ctx);
  *context = nullptr;
  return success;
}

uint32_t qe_ZModReduce(const qe_ZMod* context, uint32_t length, uint32_t* x, Context* ctx) {
  const uint32_t n = context->limbs, limbs = std::max(limbsFor(length), n + 1);
  const Scratch<Limb> memory(limbs + n + 1, ctx);
  if (!memory) return noMemory;
  toLimbs(length, x, limbs, memory.get());
  reduce(*context, limbs, memory.get(), memory.get() + limbs);
  // The remainder is no larger than x was, so it fits in `length` words even when m is longer.
  toWords(memory.get(), length, x);
  return success;
}

uint32_t qe_ZModMul(const qe_ZMod* context, const uint32_t* a, const uint32_t* b, uint32_t* r,
                    Context* ctx) {
  const uint32_t n = context->limbs;
  const Scratch<Limb> memory(2 * n + Multiplier::workFor(*context), ctx);
  if (!memory) return noMemory;
  Limb *const x = memory.get(), *const y = x + n;
  const Multiplier multiplier(*context, y + n);
  toLimbs(context->words, a, n, x);
  toLimbs(context->words, b, n, y);
  // One operand is enough: x * R * y / R is x * y modulo m, so the product needs no `leave`.
  multiplier.enter(x);
  multiplier.multiply(x, y, x);
  toWords(x, context->words, r);
  return success;
}

uint32_t qe_ZModSqr(const qe_ZMod* context, const uint32_t* a, uint32_t* r, Context* ctx) {
  return qe_ZModMul(context, a, a, r, ctx);
}

uint32_t qe_ZModExpo(const qe_ZMod* context, uint32_t nb, const uint32_t* base, uint32_t ne,
                     const uint32_t* e, uint32_t* r, const Progress* progress, Context* ctx) {
  const uint32_t n = context->limbs, baseLimbs = std::max(limbsFor(nb), n + 1);
  const Scratch<Limb> memory(baseLimbs + (tableSize + 1) * n + Multiplier::workFor(*context), ctx);
  if (!memory) return noMemory;
  Limb *const x = memory.get(), *const power = x + baseLimbs, *const table = power + n;
  Limb* const work = table + tableSize * n;
  const Multiplier multiplier(*context, work);

  toLimbs(nb, base, baseLimbs, x);
  // A base of more than n limbs must be cut down. A shorter one is reduced by `enter` in a
  // Montgomery context; in a classical one `enter` does nothing, and e = 1 would give the base
  // back unreduced.
  if (!context->inverse || limbsFor(nb) > n) reduce(*context, baseLimbs, x, work);
  multiplier.enter(x);
  if (ne == 1 && *e)
    publicPower(multiplier, n, x, *e, power, progress);
  else
    secretPower(multiplier, n, x, ne, e, table, power, progress);
  multiplier.leave(power);
  toWords(power, context->words, r);
  return success;
}

uint32_t qe_ZModInverse(const qe_ZMod* context, const uint32_t* a, uint32_t* r,
                        const Progress* progress, Context* ctx) {
  const uint32_t n = context->words;
  const Scratch<uint32_t> memory(5 * n, ctx);
  if (!memory) return noMemory;
  uint32_t *const odd = memory.get(), *const x = odd + n;
  toWords(context->modulus, n, odd);
  uint32_t twos = 0;
  for (; odd[0] % 2 == 0; ++twos) qe_MpShiftRight(n, 1, odd);
  uint32_t code =
      twos && a[0] % 2 == 0 ? notInvertible : qe_MpInverseOdd(n, a, n, odd, x, progress, ctx);
  if (!code && twos) {
    // x is right modulo the odd part; with h times that part added, modulo the power of two as
    // well.
    uint32_t *const y = x + n, *const inverse = y + n, *const h = inverse + n;
    const uint32_t low = (twos + 31) / 32;
    code = qe_MpInversePow2(a, twos, y, ctx);
    if (!code) code = qe_MpInversePow2(odd, twos, inverse, ctx);
    // h is (y - x) / odd modulo 2^twos. In small numbers, for a = 5 and m = 3 * 4: x = 2, y = 1, h
    // = -1 * 3 mod 4 = 1, and 2 + 3 * 1 = 5 is the inverse, as 25 mod 12 is 1.
    qe_MpSub(low, y, low, x, y);
    qe_MpMulLow(low, y, low, inverse, low, h);
    // h has to be below 2^twos for x + odd * h to stay below m. If `twos` is a multiple of 32,
    // whole words do that, and this mask would clear the top one.
    if (twos % 32) h[low - 1] &= (uint32_t{1} << twos % 32) - 1;
    qe_MpMulLow(n, odd, low, h, n, y);
    qe_MpAdd(n, y, n, x, x);
  }
  if (code) qe_MpZero(n, x);
  qe_MpCopy(n, x, r);
  return code;
}

uint32_t qe_ZModInverse65537(const qe_ZMod* context, uint32_t* r, Context* ctx) {
  constexpr uint32_t e = 65537;
  const uint32_t n = context->words;
  const Scratch<uint32_t> memory(2 * n + 1, ctx);
  if (!memory) return noMemory;
  uint32_t *const m = memory.get(), *const x = m + n;
  toWords(context->modulus, n, m);
  uint64_t rest = 0;
  for (uint32_t i = n; i; --i) rest = (rest << 32 | m[i - 1]) % e;
  qe_MpZero(n, r);
  if (!rest) return notInvertible;

  // (1 + t m) / e is the inverse when t = -1 / m modulo e. As e is prime, 1 / m is m^(e - 2).
  uint64_t t = e - 1;
  // The exponents 1, 2, 4 up to 2^15 add up to e - 2. If m is 2 modulo e, t ends as 32768, and 1 +
  // 32768 * 2 is 65537.
  for (int i = 0; i < 16; ++i) {
    t = t * rest % e;
    rest = rest * rest % e;
  }
  x[0] = 1;
  qe_MpMulAddWord(n, m, static_cast<uint32_t>(t), x);
  // t is below e, so this top word is too, and each quotient below fits in a word.
  rest = x[n];
  for (uint32_t i = n; i; --i) {
    rest = rest << 32 | x[i - 1];
    r[i - 1] = static_cast<uint32_t>(rest / e);
    rest %= e;
  }
  return success;
}
