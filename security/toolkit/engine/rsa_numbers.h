#pragma once

#include <cstdint>

#include "security/toolkit/objects.h"

// The records behind the software provider's RSA objects, and the arithmetic on them.
namespace qe::rsa {

// The numbers of a key, in the order of all argument lists and of exported data.
enum Number : uint32_t { e, n, d, p, q, dp, dq, qinv, numberCount };

struct Params : RsaParams {
  uint32_t bits;  // of the modulus
  uint32_t blinding;
  Rng* rng;                  // may be null
  const Progress* progress;  // may be null

  uint32_t length() const { return bits / 8 + (bits % 8 != 0); }
};

// A key's numbers are word arrays of the modulus's length (integers.h), behind the record.
template <class Handle, Type handleType, uint32_t count>
struct Key : Handle {
  static constexpr Type keyType = handleType;
  static constexpr uint32_t numbersHeld = count;

  uint32_t words;    // of each number
  uint32_t eLength;  // in bytes, as it was given
  uint32_t* numbers;

  uint32_t* operator[](Number number) { return numbers + number * words; }
  const uint32_t* operator[](Number number) const { return numbers + number * words; }
};

using PublicKey = Key<RsaPublicKey, typeRsaPublicKey, 2>;

struct PrivateKey : Key<RsaPrivateKey, typeRsaPrivateKey, numberCount> {
  uint32_t pBits, qBits;
  uint32_t hasD;
};

}  // namespace qe::rsa

// output = input^d or input^e mod n, for byte strings of the modulus's length. 0xE11E: the input
// isn't below n.
uint32_t qe_RSAPrivateOp(const qe::RsaParams* params, const qe::RsaPrivateKey* key,
                         const uint8_t* input, uint8_t* output, qe::Context* ctx);
uint32_t qe_RSAPublicOp(const qe::RsaParams* params, const qe::RsaPublicKey* key,
                        const uint8_t* input, uint8_t* output, qe::Context* ctx);

// Computes those of dp, dq and qinv that are zero, from d, p and q.
uint32_t qe_RSACrtParams(qe::rsa::PrivateKey& key, qe::Context* ctx);

// Computes p and q, with p > q, from n, e and d; 0xFC01 when these don't belong together.
uint32_t qe_RSAFactorModulus(const qe::rsa::Params& params, qe::rsa::PrivateKey& key,
                             qe::Context* ctx);
