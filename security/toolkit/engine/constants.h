/*
 * Gives the numbers of two curves as compile-time arrays of 32-bit words, together with the types
 * that calculate modulo them. createCurve in curve.cpp puts pointers to the arrays into an EcCurve
 * and builds its arithmetic from Field and Scalar. The arrays are the same for every Limb, which
 * only goes into those two types.
 */
#pragma once

#include "security/toolkit/engine/field521.h"
#include "security/toolkit/engine/residue.h"

namespace qe {

// The constants of SEC 2. Both curves have a = p - 3 and as many points as their order: the
// cofactor is 1.
template <class Limb = NativeLimb>
struct Secp160r1 {
  // The text starts with the highest digits, the array with the lowest word.
  static constexpr auto p = wordsOf<5>("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF 7FFFFFFF");
  static constexpr auto a = wordsOf<5>("FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF 7FFFFFFC");
  static constexpr auto b = wordsOf<5>("1C97BEFC 54BD7A8B 65ACF89F 81D4D4AD C565FA45");
  static constexpr auto x = wordsOf<5>("4A96B568 8EF57328 46646989 68C38BB9 13CBFC82");
  static constexpr auto y = wordsOf<5>("23A62855 3168947D 59DCC912 04235137 7AC5FB32");
  // The order needs 161 bits and so a sixth word, while coordinates have five. Code that handles
  // scalars has to take their length from n, not from p.
  static constexpr auto n = wordsOf<6>("01 00000000 00000000 0001F4C8 F927AED3 CA752257");
  // Six words like n, so that it can be passed as a scalar too.
  static constexpr auto cofactor = wordsOf<6>("1");
  static constexpr uint32_t fieldBits = 160, orderBits = 161;
  // createCurve takes the length with sizeof, so this has to stay an array.
  static constexpr uint8_t oid[] = {0x06, 0x05, 0x2B, 0x81, 0x04, 0x00, 0x08};
  static constexpr uint8_t seed[] = {0x10, 0x53, 0xCD, 0xE4, 0x2C, 0x14, 0xD6, 0x96, 0xE6, 0x76,
                                     0x87, 0x56, 0x15, 0x17, 0x53, 0x3B, 0xF3, 0xF8, 0x33, 0x45};
  using Field = Residue<p, fieldBits, Limb>;
  using Scalar = Residue<n, orderBits, Limb>;
};

template <class Limb = NativeLimb>
struct Secp521r1 {
  // Field521 takes no modulus as a parameter, unlike Residue, so this constant has to agree with
  // it.
  static constexpr auto p = prime521;
  // The two literals join without a blank, so blanks can't be what parts the words. The top word
  // holds 9 bits: 16 * 32 + 9 = 521.
  static constexpr auto a = wordsOf<17>(
      "01FF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF"
      "FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFC");
  static constexpr auto b = wordsOf<17>(
      "0051 953EB961 8E1C9A1F 929A21A0 B68540EE A2DA725B 99B315F3 B8B48991 8EF109E1"
      "56193951 EC7E937B 1652C0BD 3BB1BF07 3573DF88 3D2C34F1 EF451FD4 6B503F00");
  static constexpr auto x = wordsOf<17>(
      "00C6 858E06B7 0404E9CD 9E3ECB66 2395B442 9C648139 053FB521 F828AF60 6B4D3DBA"
      "A14B5E77 EFE75928 FE1DC127 A2FFA8DE 3348B3C1 856A429B F97E7E31 C2E5BD66");
  static constexpr auto y = wordsOf<17>(
      "0118 39296A78 9A3BC004 5C8A5FB4 2C7D1BD9 98F54449 579B4468 17AFBD17 273E662C"
      "97EE7299 5EF42640 C550B901 3FAD0761 353C7086 A272C240 88BE9476 9FD16650");
  static constexpr auto n = wordsOf<17>(
      "01FF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFF FFFFFFFA"
      "51868783 BF2F966B 7FCC0148 F709A5D0 3BB5C9B8 899C47AE BB6FB71E 91386409");
  static constexpr auto cofactor = wordsOf<17>("1");
  static constexpr uint32_t fieldBits = 521, orderBits = 521;
  static constexpr uint8_t oid[] = {0x06, 0x05, 0x2B, 0x81, 0x04, 0x00, 0x23};
  static constexpr uint8_t seed[] = {0xD0, 0x9E, 0x88, 0x00, 0x29, 0x1C, 0xB8, 0x53, 0x96, 0xCC,
                                     0x67, 0x17, 0x39, 0x32, 0x84, 0xAA, 0xA0, 0xDA, 0x64, 0xBA};
  using Field = Field521<Limb>;
  using Scalar = Residue<n, orderBits, Limb>;
};

}  // namespace qe
