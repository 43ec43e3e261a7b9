/*
 * Implements SHA-1 and the SHA-2 family on one buffering class. Data passes through update, which
 * compresses whole blocks straight from the caller's memory and keeps the remainder, and finish
 * pads that remainder and writes the digest. The compression functions work on a state and a run
 * of blocks: one serves SHA-1, and a template serves SHA-2 with 32-bit and 64-bit words. An object
 * must be reset before its first update and again after finish, unless another state is assigned
 * to it. The tables at the end expose the hashes.
 */
#include "security/toolkit/hashes/sha.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "security/toolkit/bytes.h"
#include "security/toolkit/hashes/hash_provider.h"
#include "security/toolkit/register.h"

// The rounds are written once and must become one stretch of code.
#define ALWAYS_INLINE __attribute__((always_inline))

namespace qe {

namespace {

using State160 = std::array<u32, 5>;
template <class Word>
using State8 = std::array<Word, 8>;

// The first 64 bits of the fractional parts of the cube roots of the first 80 primes. SHA-256 uses
// their upper halves; the same holds for its initial state.
constexpr uint64_t constants[] = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc,
    0x3956c25bf348b538, 0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118,
    0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694,
    0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5,
    0x983e5152ee66dfab, 0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4,
    0xc6e00bf33da88fc2, 0xd5a79147930aa725, 0x06ca6351e003826f, 0x142929670a0e6e70,
    0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df,
    0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30,
    0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8,
    0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8,
    0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3,
    0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b,
    0xca273eceea26619c, 0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178,
    0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b,
    0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc, 0x431d67c49c100d4c,
    0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817};
constexpr State8<uint64_t> initial512{0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b,
                                      0xa54ff53a5f1d36f1, 0x510e527fade682d1, 0x9b05688c2b3e6c1f,
                                      0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
constexpr State8<uint64_t> initial384{0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17,
                                      0x152fecd8f70e5939, 0x67332667ffc00b31, 0x8eb44a8768581511,
                                      0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4};

// A shift of 32 takes the upper halves, so 0x6a09e667f3bcc908 gives 0x6a09e667 for SHA-256. A
// shift of 0 keeps the lower halves, which is how SHA-224 gets its start from that of SHA-384.
template <unsigned shift>
constexpr State8<u32> half(const State8<uint64_t>& state) {
  State8<u32> result{};
  for (size_t i = 0; i < state.size(); ++i) result[i] = static_cast<u32>(state[i] >> shift);
  return result;
}

constexpr State160 initial1{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};

void compress160(State160& state, const u8* blocks, size_t count) {
  for (; count; --count, blocks += 64) {
    // A ring of the last 16 schedule words. The 80 rounds overwrite it as they go, so the four
    // groups below must run in order.
    u32 w[16];
    u32 a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
    const auto rounds = [&](int first, u32 constant, auto mix) ALWAYS_INLINE {
      const auto round = [&](u32 a, u32& b, u32 c, u32 d, u32& e, int i) ALWAYS_INLINE {
        u32& word = w[i & 15];
        word = i < 16 ? loadBig<u32>(blocks + 4 * i)
                      : std::rotl(w[(i + 13) & 15] ^ w[(i + 8) & 15] ^ w[(i + 2) & 15] ^ word, 1);
        e += std::rotl(a, 5) + mix(b, c, d) + constant + word;
        b = std::rotl(b, 30);
      };
      // Rather than moving five variables after each round, the calls shift their roles. After
      // five rounds each name is back in its place, so the count must stay a multiple of five.
      for (int i = first; i < first + 20; i += 5) {
        round(a, b, c, d, e, i);
        round(e, a, b, c, d, i + 1);
        round(d, e, a, b, c, i + 2);
        round(c, d, e, a, b, i + 3);
        round(b, c, d, e, a, i + 4);
      }
    };
    const auto parity = [](u32 x, u32 y, u32 z) { return x ^ y ^ z; };
    // Picks the bit of y where x is 1 and the bit of z where x is 0. The third group takes the
    // majority of the three bits.
    rounds(0, 0x5A827999, [](u32 x, u32 y, u32 z) { return z ^ (x & (y ^ z)); });
    rounds(20, 0x6ED9EBA1, parity);
    rounds(40, 0x8F1BBCDC, [](u32 x, u32 y, u32 z) { return (x & y) | (z & (x | y)); });
    rounds(60, 0xCA62C1D6, parity);

    // The right side is complete before the assignment, so each sum still uses the old state.
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d, state[4] + e};
  }
}

// The four functions of SHA-2 that differ between its word sizes: two rotations, and a third or a
// shift.
template <class Word, int a, int b, int c>
Word rotations(Word x) {
  return std::rotr(x, a) ^ std::rotr(x, b) ^ std::rotr(x, c);
}
template <class Word, int a, int b, int shift>
Word rotationsAndShift(Word x) {
  return std::rotr(x, a) ^ std::rotr(x, b) ^ (x >> shift);
}
u32 sum0(u32 x) { return rotations<u32, 2, 13, 22>(x); }
u32 sum1(u32 x) { return rotations<u32, 6, 11, 25>(x); }
u32 schedule0(u32 x) { return rotationsAndShift<u32, 7, 18, 3>(x); }
u32 schedule1(u32 x) { return rotationsAndShift<u32, 17, 19, 10>(x); }
uint64_t sum0(uint64_t x) { return rotations<uint64_t, 28, 34, 39>(x); }
uint64_t sum1(uint64_t x) { return rotations<uint64_t, 14, 18, 41>(x); }
uint64_t schedule0(uint64_t x) { return rotationsAndShift<uint64_t, 1, 8, 7>(x); }
uint64_t schedule1(uint64_t x) { return rotationsAndShift<uint64_t, 19, 61, 6>(x); }

// The word type decides the rest: 32-bit words give blocks of 64 bytes and 64 rounds, 64-bit words
// give 128 bytes and 80 rounds.
template <class Word>
void compress2(State8<Word>& state, const u8* blocks, size_t count) {
  constexpr int roundCount = sizeof(Word) == 4 ? 64 : 80;
  for (; count; --count, blocks += 16 * sizeof(Word)) {
    Word w[16];
    const auto load = [&](int i) { return w[i] = loadBig<Word>(blocks + i * sizeof(Word)); };
    // The slots hold the words 2, 7 and 15 rounds back, and += adds the one from 16 back. It
    // changes the ring, so it must run exactly once per round and in order.
    const auto schedule = [&](int i) {
      return w[i & 15] +=
             schedule1(w[(i + 14) & 15]) + w[(i + 9) & 15] + schedule0(w[(i + 1) & 15]);
    };

    Word a = state[0], b = state[1], c = state[2], d = state[3];
    Word e = state[4], f = state[5], g = state[6], h = state[7];
    const auto rounds = [&](int i, auto word) ALWAYS_INLINE {
      const auto round = [&](Word a, Word b, Word c, Word& d, Word e, Word f, Word g,
                             Word& h) ALWAYS_INLINE {
        // Shifts by 32 for 32-bit words and by 0 for 64-bit ones, so the first constant becomes
        // 0x428a2f98 in SHA-256.
        const Word constant = static_cast<Word>(constants[i] >> (64 - 8 * sizeof(Word)));
        h += sum1(e) + (g ^ (e & (f ^ g))) + constant + word(i);
        // Has to stand between the two additions to h: d receives only the first sum, without the
        // part that comes from a, b and c.
        d += h;
        h += sum0(a) + ((a & b) | (c & (a | b)));
        // Advances the index of the enclosing call, so the eight rounds below use consecutive
        // constants and words. After eight the shifted names are back in place.
        ++i;
      };
      round(a, b, c, d, e, f, g, h);
      round(h, a, b, c, d, e, f, g);
      round(g, h, a, b, c, d, e, f);
      round(f, g, h, a, b, c, d, e);
      round(e, f, g, h, a, b, c, d);
      round(d, e, f, g, h, a, b, c);
      round(c, d, e, f, g, h, a, b);
      round(b, c, d, e, f, g, h, a);
    };
    rounds(0, load);
    rounds(8, load);
    for (int i = 16; i < roundCount; i += 8) rounds(i, schedule);

    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d,
             state[4] + e, state[5] + f, state[6] + g, state[7] + h};
  }
}

}  // namespace

template <>
const State160 Sha1Algorithm::initial = initial1;
template <>
const State8<u32> Sha224Algorithm::initial = half<0>(initial384);
template <>
const State8<u32> Sha256Algorithm::initial = half<32>(initial512);
template <>
const State8<uint64_t> Sha384Algorithm::initial = initial384;
template <>
const State8<uint64_t> Sha512Algorithm::initial = initial512;

template <>
void Sha1Algorithm::compress(State& state, const u8* blocks, size_t count) {
  compress160(state, blocks, count);
}
// Shared by the SHA-2 variants; those of one word size differ in their initial state and digest
// length, not here.
template <class Word, u32 words, u32 digestLength, Type type>
void ShaAlgorithm<Word, words, digestLength, type>::compress(State& state, const u8* blocks,
                                                             size_t count) {
  compress2<Word>(state, blocks, count);
}

// Runs one 64-byte block through the compression from the initial state, with no padding or
// length. The result is therefore not the SHA-1 digest of those 64 bytes.
void sha1Compress(const u8* block, u8* digest) {
  State160 state = initial1;
  compress160(state, block, 1);
  for (size_t i = 0; i < state.size(); ++i) storeBig(state[i], digest + 4 * i);
}

// The block buffer is not cleared, as only its first buffered_ bytes count and finish zeroes the
// others before use.
template <class Algorithm>
void Sha<Algorithm>::reset() {
  type = objectType;
  state_ = Algorithm::initial;
  length_ = lengthHigh_ = 0;
  buffered_ = 0;
}

template <class Algorithm>
void Sha<Algorithm>::update(size_t length, const u8* data) {
  if (!length) return;
  length_ += length;
  // Counts a carry: a sum that wrapped is smaller than what was added. The total is in bytes.
  lengthHigh_ += length_ < length;
  if (buffered_) {
    // With 60 bytes waiting in a 64-byte block and 100 arriving, 4 complete the block, the next 64
    // are compressed in place and 32 are kept.
    const size_t count = std::min<size_t>(length, blockLength - buffered_);
    std::memcpy(block_ + buffered_, data, count);
    buffered_ += count;
    // Between calls buffered_ stays below blockLength, and finish relies on that for its padding
    // byte.
    if (buffered_ < blockLength) return;
    Algorithm::compress(state_, block_, 1);
    data += count;
    length -= count;
  }
  Algorithm::compress(state_, data, length / blockLength);
  buffered_ = length % blockLength;
  if (buffered_) std::memcpy(block_, data + length - buffered_, buffered_);
}

template <class Algorithm>
void Sha<Algorithm>::finish(u8* digest) {
  constexpr u32 lengthSize = blockLength / 8;
  // There is room for this byte because a full block never stays in the buffer.
  block_[buffered_++] = 0x80;
  std::memset(block_ + buffered_, 0, blockLength - buffered_);
  // The length field takes the last 8 bytes of a 64-byte block. A remainder of 55 bytes just fits
  // with its marker; one of 56 makes buffered_ 57, and the length moves to a further block.
  if (buffered_ > blockLength - lengthSize) {
    Algorithm::compress(state_, block_, 1);
    std::memset(block_, 0, blockLength);
  }
  // The length is stored in bits, so the byte count is multiplied by 8 and its top three bits move
  // to the upper word. Only the 128-byte blocks have a place for that word.
  if (lengthSize == 16) storeBig(lengthHigh_ << 3 | length_ >> 61, block_ + blockLength - 16);
  storeBig(length_ << 3, block_ + blockLength - 8);
  Algorithm::compress(state_, block_, 1);

  u8 words[sizeof state_];
  for (size_t i = 0; i < state_.size(); ++i) storeBig(state_[i], words + i * sizeof state_[0]);
  // Shorter variants cut the state off: SHA-224 copies 28 of 32 bytes and SHA-384 copies 48 of 64.
  std::memcpy(digest, words, digestLength);
}

// The member bodies are defined in this source, so these lines generate the code that other
// sources link to. A new variant needs a line here as well.
template class Sha<Sha1Algorithm>;
template class Sha<Sha224Algorithm>;
template class Sha<Sha256Algorithm>;
template class Sha<Sha384Algorithm>;
template class Sha<Sha512Algorithm>;

namespace software {

constinit const HashEntries sha1 = HashProvider<Sha1>::entries;
constinit const HashEntries sha224 = HashProvider<Sha224>::entries;
constinit const HashEntries sha256 = HashProvider<Sha256>::entries;
constinit const HashEntries sha384 = HashProvider<Sha384>::entries;
constinit const HashEntries sha512 = HashProvider<Sha512>::entries;

}  // namespace software
}  // namespace qe
