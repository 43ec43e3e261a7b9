/*
 * Encrypts and decrypts single 16-byte blocks with lookup tables worked out at compile time.
 * aesExpand turns a key into round keys for encryption, and aesInvert rewrites them in place for
 * decryption. aesEncrypt and aesDecrypt run one template, process, with different tables and
 * column order. A schedule does not record its direction, so the caller must pass the right one.
 */
#include "security/toolkit/ciphers/aes_block.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "security/toolkit/bytes.h"

namespace qe {

namespace {

using u8 = uint8_t;
using u32 = uint32_t;

// The bit shifted out at the top returns as 0x1B, since x^8 reduces to that in the AES field: 0x80
// becomes 0x1B.
constexpr u8 twice(u8 x) { return static_cast<u8>(x << 1 ^ (x >> 7) * 0x1B); }

constexpr u8 multiply(u8 a, u8 b) {
  u8 product = 0;
  for (; b; b >>= 1, a = twice(a)) {
    if (b & 1) product ^= a;
  }
  return product;
}

struct Direction {
  std::array<u8, 256> box{};
  // The substituted byte times the first column of the mixing matrix; rotated, the table serves the
  // other three columns.
  std::array<u32, 256> round{};
};

constexpr auto directions = [] {
  Direction encryption, decryption;
  const auto column = [](u8 x, u8 a, u8 b, u8 c, u8 d) {
    return u32{multiply(x, a)} << 24 | u32{multiply(x, b)} << 16 | u32{multiply(x, c)} << 8 |
           multiply(x, d);
  };
  // 3 generates the field and 0xF6 is its inverse, so x and y are inverse to each other throughout.
  u8 x = 1, y = 1;
  // 1 is its own inverse; its five rotations combine to 0x1F, so box[1] is 0x1F ^ 0x63 = 0x7C.
  const auto enter = [&](u8 from, u8 inverse) {
    const u8 to = inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^ std::rotl(inverse, 3) ^
                  std::rotl(inverse, 4) ^ 0x63;
    encryption.box[from] = to;
    encryption.round[from] = column(to, 2, 1, 1, 3);
    decryption.box[to] = from;
    decryption.round[to] = column(from, 14, 9, 13, 11);
  };
  // Zero has no inverse and the powers of 3 never reach it, so it gets its own entry.
  enter(0, 0);
  do {
    enter(x, y);
    x = multiply(x, 3);
    y = multiply(y, 0xF6);
  } while (x != 1);
  return std::pair(encryption, decryption);
}();
constexpr Direction encryption = directions.first, decryption = directions.second;

// One column after a round's substitution, shift of rows and mixing of columns.
u32 mix(const Direction& direction, u32 a, u32 b, u32 c, u32 d) {
  const auto& round = direction.round;
  // The second matrix column 3, 2, 1, 1 is the first, 2, 1, 1, 3, turned by one byte, hence the
  // rotations.
  return round[a >> 24] ^ std::rotr(round[b >> 16 & 0xFF], 8) ^
         std::rotr(round[c >> 8 & 0xFF], 16) ^ std::rotr(round[d & 0xFF], 24);
}

u32 substitute(const Direction& direction, u32 a, u32 b, u32 c, u32 d) {
  const auto& box = direction.box;
  return u32{box[a >> 24]} << 24 | u32{box[b >> 16 & 0xFF]} << 16 | u32{box[c >> 8 & 0xFF]} << 8 |
         box[d & 0xFF];
}

// Both directions take the same steps: decryption shifts the rows the other way, which is the same
// when the columns stand in reverse order, in the block as in the round keys.
template <const Direction& direction, bool reverse>
void process(const AesSchedule& schedule, const u8* input, u8* output) {
  constexpr auto at = [](int column) { return 4 * (reverse ? 3 - column : column); };
  const u32* key = schedule.words;
  u32 a = loadBig<u32>(input + at(0)) ^ key[0], b = loadBig<u32>(input + at(1)) ^ key[1];
  u32 c = loadBig<u32>(input + at(2)) ^ key[2], d = loadBig<u32>(input + at(3)) ^ key[3];
  // A pass covers two rounds, which needs an even count. With 10 rounds the fifth pass ends with
  // key at word 40, the last round key.
  for (u32 round = schedule.rounds / 2;;) {
    key += 8;
    const u32 e = mix(direction, a, b, c, d) ^ key[-4], f = mix(direction, b, c, d, a) ^ key[-3];
    const u32 g = mix(direction, c, d, a, b) ^ key[-2], h = mix(direction, d, a, b, c) ^ key[-1];
    if (--round == 0) {
      // The input has been read in full by now, so output may overwrite it.
      storeBig(substitute(direction, e, f, g, h) ^ key[0], output + at(0));
      storeBig(substitute(direction, f, g, h, e) ^ key[1], output + at(1));
      storeBig(substitute(direction, g, h, e, f) ^ key[2], output + at(2));
      storeBig(substitute(direction, h, e, f, g) ^ key[3], output + at(3));
      return;
    }
    a = mix(direction, e, f, g, h) ^ key[0], b = mix(direction, f, g, h, e) ^ key[1];
    c = mix(direction, g, h, e, f) ^ key[2], d = mix(direction, h, e, f, g) ^ key[3];
  }
}

}  // namespace

// 128 bits give 4 key words, 10 rounds and 44 schedule words; 256 bits give 8, 14 and 60, which
// fills the array. Other key lengths are not caught here.
void aesExpand(const u8* key, u32 keyBits, AesSchedule& schedule) {
  const u32 keyWords = keyBits / 32;
  schedule.rounds = aesRounds(keyBits);
  u32* words = schedule.words;
  for (u32 i = 0; i < keyWords; ++i) words[i] = loadBig<u32>(key + 4 * i);
  u8 constant = 1;
  for (u32 i = keyWords; i < 4 * (schedule.rounds + 1); ++i) {
    u32 word = words[i - 1];
    if (i % keyWords == 0) {
      word = std::rotl(word, 8);
      word = substitute(encryption, word, word, word, word) ^ u32 { constant } << 24;
      constant = twice(constant);
    } else if (keyWords > 6 && i % keyWords == 4) {
      word = substitute(encryption, word, word, word, word);
    }
    words[i] = words[i - keyWords] ^ word;
  }
}

// Reversing the words puts the last round key first and the columns in the order that process
// reads for decryption. The outermost two round keys stay unmixed. A second call does not lead
// back.
void aesInvert(AesSchedule& schedule) {
  u32* const end = schedule.words + 4 * (schedule.rounds + 1);
  std::reverse(schedule.words, end);
  for (u32* word = schedule.words + 4; word < end - 4; ++word) {
    // The decryption table undoes the S-box before it mixes, so substituting first cancels that
    // and leaves the inverse mixing alone.
    const u32 boxed = substitute(encryption, *word, *word, *word, *word);
    *word = mix(decryption, boxed, boxed, boxed, boxed);
  }
}

void aesEncrypt(const AesSchedule& schedule, const u8* input, u8* output) {
  process<encryption, false>(schedule, input, output);
}

void aesDecrypt(const AesSchedule& schedule, const u8* input, u8* output) {
  process<decryption, true>(schedule, input, output);
}

}  // namespace qe
