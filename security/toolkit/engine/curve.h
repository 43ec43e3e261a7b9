#pragma once

#include <cstdint>

// The elliptic curves that the toolkit knows, and the arithmetic on them. Numbers are word arrays
// as in integers.h: inputs may be any numbers of their field's length, results are reduced, and a
// result may be an operand. Unless a function says otherwise, its time tells nothing about numbers.
namespace qe {

struct Context;
struct Progress;

// Arithmetic modulo one of a curve's two primes: that of the coordinates, or the order of its
// points, by which private keys and signatures are counted.
class EcField {
 public:
  static constexpr uint32_t maxWords = 17;

  const uint32_t words, bits;
  const uint32_t* const modulus;

  uint32_t bytes() const { return (bits + 7) / 8; }

  virtual void normalise(uint32_t* x) const = 0;
  // The remainder of a number of twice the words.
  virtual void reduceProduct(const uint32_t* product, uint32_t* r) const = 0;
  virtual void add(const uint32_t* a, const uint32_t* b, uint32_t* r) const = 0;
  virtual void sub(const uint32_t* a, const uint32_t* b, uint32_t* r) const = 0;
  virtual void mul(const uint32_t* a, const uint32_t* b, uint32_t* r) const = 0;
  virtual uint32_t invert(const uint32_t* x, uint32_t* r) const = 0;  // 0xFB01 for zero
  // For the prime of coordinates. 0xFC01: there is no root.
  virtual uint32_t sqrt(const uint32_t* x, uint32_t* r, const Progress*) const = 0;
  virtual bool isZero(const uint32_t* x) const = 0;
  virtual bool equal(const uint32_t* a, const uint32_t* b) const = 0;

 protected:
  constexpr EcField(uint32_t words, uint32_t bits, const uint32_t* modulus)
      : words(words), bits(bits), modulus(modulus) {}
  ~EcField() = default;
};

struct EcPoint {
  uint32_t x[EcField::maxWords], y[EcField::maxWords];  // both 0 at infinity
  uint32_t* table;       // multiples that speed up multiplication, or null
  uint32_t ownedLength;  // the table's bytes, when it belongs to the point
};

// What differs from curve to curve in sums of points.
class EcPoints {
 public:
  virtual void add(const EcPoint& p, const EcPoint& q, EcPoint& r) const = 0;
  // r = k * p; 0xFF00 at infinity.
  virtual uint32_t mul(const uint32_t* k, const EcPoint& p, EcPoint& r, const Progress*,
                       Context*) const = 0;
  // r = k1 * p1 + k2 * p2, in a time that depends on all of them.
  virtual uint32_t twinMul(const uint32_t* k1, const EcPoint& p1, const uint32_t* k2,
                           const EcPoint& p2, EcPoint& r, const Progress*) const = 0;
  // The bytes that a table of the mode takes, 0 for a mode other than 1 (small) and 2 (quick).
  virtual uint32_t tableSize(uint32_t mode) const = 0;
  virtual void tableBuild(uint32_t mode, const EcPoint& p, uint32_t* table,
                          const Progress*) const = 0;

 protected:
  ~EcPoints() = default;
};

// A curve y^2 = x^3 + ax + b. What it points to is constant and shared by all contexts.
struct EcCurve {
  static constexpr uint32_t kTag = 0xD000;

  uint32_t tag;
  uint32_t tableMode;  // of the tables that public keys are expanded with
  uint32_t oidLength;
  const uint8_t* oid;   // DER
  const uint8_t* seed;  // 20 bytes
  const Progress* progress;
  const EcField* prime;
  const EcField* order;
  const EcPoint* generator;
  const uint32_t* cofactor;  // as long as the order
  const uint32_t* a;
  const uint32_t* b;
  const EcPoints* points;

  void ySquare(const uint32_t* x, uint32_t* r) const;  // r = x^3 + ax + b
};

}  // namespace qe

// The first curve of a kind in the process computes the table of its generator.
uint32_t qe_ECCurveCreateSecp160r1(const qe::Progress*, qe::EcCurve** out, qe::Context*);
uint32_t qe_ECCurveCreateSecp521r1(const qe::Progress*, qe::EcCurve** out, qe::Context*);
uint32_t qe_ECCurveDestroy(qe::EcCurve**, qe::Context*);

// What `EcPoints` does.
void qe_ECPointAdd(const qe::EcCurve*, const qe::EcPoint*, const qe::EcPoint*, qe::EcPoint* r);
uint32_t qe_ECScalarMul(const qe::EcCurve*, const uint32_t* k, const qe::EcPoint*, qe::EcPoint* r,
                        qe::Context*);
uint32_t qe_ECTwinScalarMul(const qe::EcCurve*, const uint32_t* k1, const qe::EcPoint* p1,
                            const uint32_t* k2, const qe::EcPoint* p2, qe::EcPoint* r);
