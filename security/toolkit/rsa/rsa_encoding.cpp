/*
 * Builds and opens the blocks that RSA operations work on: the two PKCS #1 v1.5 paddings, the
 * digest with its algorithm's name, PSS and OAEP. PSS and OAEP both rest on the mask generation
 * function, which masks by XOR, so the same call also takes a mask off. Opening an encryption
 * block gathers every defect in one word and branches once at the end, while opening a signature
 * block may stop at the first defect. The encoders for encryption and for block type 1 don't check
 * the message length, so callers must keep to the limits first.
 */
#include "security/toolkit/rsa/rsa_encoding.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <utility>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"

using namespace qe;
using namespace std::literals;

namespace {

// Two leading bytes, eight bytes of padding and the closing 00 make 11.
constexpr int overhead = 11;  // of a block of type 1 or 2, at least

struct DigestKind {
  std::string_view algorithm;  // the content of its object identifier
  u32 length;

  // Five pairs of two bytes surround the identifier: four headers and the NULL. SHA-256 has an
  // identifier of 9 bytes, which gives 19, the size of the array below; shorter prefixes leave its
  // tail unused.
  u32 prefixLength() const { return algorithm.size() + 10; }
  // SEQUENCE { SEQUENCE { OBJECT IDENTIFIER, NULL }, OCTET STRING }, up to the digest.
  std::array<u8, 19> prefix() const {
    // What follows the outer length: for SHA-256, 19 - 2 + 32 = 49 bytes. The largest total, 81
    // for SHA-512, still fits the short form of a length, which ends at 127.
    const u8 size = algorithm.size(), total = prefixLength() - 2 + length;
    std::array<u8, 19> bytes{0x30, total, 0x30, u8(size + 4), 0x06, size};
    const auto rest = std::copy(algorithm.begin(), algorithm.end(), bytes.begin() + 6);
    std::ranges::copy(std::array<u8, 4>{0x05, 0x00, 0x04, u8(length)}, rest);
    return bytes;
  }
};

// The position in this table is the id that qe_DigestInfoEncode takes, so the order must stay.
constexpr DigestKind digestKinds[] = {
    {"\x2B\x0E\x03\x02\x1A"sv, 20},
    {"\x2A\x86\x48\x86\xF7\x0D\x02\x05"sv, 16},
    {"\x2A\x86\x48\x86\xF7\x0D\x02\x02"sv, 16},
    {"\x60\x86\x48\x01\x65\x03\x04\x02\x04"sv, 28},
    {"\x60\x86\x48\x01\x65\x03\x04\x02\x01"sv, 32},
    {"\x60\x86\x48\x01\x65\x03\x04\x02\x02"sv, 48},
    {"\x60\x86\x48\x01\x65\x03\x04\x02\x03"sv, 64},
};

// Comparisons that don't branch: all bits set where they hold.
u32 maskIfZero(u32 value) { return ((value | -value) >> 31) - 1; }
// The difference wraps when a is smaller, which sets its top bit: 9 and 10 give 0xFFFFFFFF, then
// 1, then all bits set.
u32 maskIfLess(u32 a, u32 b) { return -((a - b) >> 31); }  // both below 2^31

// Stores the needed size before comparing it with the room, so a caller whose buffer is too small
// learns what to provide. The move allows the output to overlap the block.
u32 deliver(u32 size, const u8* message, u32* length, u8* output) {
  const u32 room = std::exchange(*length, size);
  if (room < size) return outputTooSmall;
  if (size) std::memmove(output, message, size);
  return success;
}

// The top bits of the first byte of a PSS block that stay clear: the block is a number of one bit
// less than the modulus, in as many bytes as that takes.
struct PssShape {
  // For 2048 bits the number has 2047, so 256 bytes with a first mask of 0x7F. For 2049 bits it
  // has 2048, so 256 bytes with a mask of 0xFF, in a block of 257 bytes.
  u32 length;
  u8 firstMask;
  explicit PssShape(u32 modulusBits)
      : length((modulusBits + 6) / 8), firstMask(0xFF >> (8 * length - (modulusBits - 1))) {}
};

// The 9 bits over are the closing BC and the 1 that marks the start of the salt. With 1024 bits
// and a 64-byte hash, a salt of 62 bytes needs 1017 of the 1023 bits and fits, one of 64 needs
// 1033 and doesn't. The sum has 64 bits so that a huge salt length can't wrap.
bool pssFits(u32 modulusBits, u32 h, u32 saltLength) {
  return modulusBits - 1 >= 8 * (uint64_t{h} + saltLength) + 9;
}

// The digest of eight zero bytes, the message's digest and the salt.
u32 pssDigest(const HashEntries& hash, u32 h, const u8* digest, u32 saltLength, const u8* salt,
              u8* output, Context* ctx) {
  const Scratch<u8> input(8 + h + saltLength, ctx);
  if (!input) return noMemory;
  std::memcpy(input.get() + 8, digest, h);
  if (saltLength) std::memcpy(input.get() + 8 + h, salt, saltLength);
  return hash.msg(h, 0, 8 + h + saltLength, input.get(), output, ctx);
}

}  // namespace

u32 qe_PKCS1v15EncPad(Rng* rng, u32 length, const u8* data, u32 k, u8* output, Context* ctx) {
  // With k = 256 and a message of 48 bytes, 205 random bytes lie from index 2 to 206 and the
  // closing 00 at 207. A length above k - 3 would put end before the padding.
  u8 *const padding = output + 2, *const end = output + k - length - 1;
  if (const u32 code = qe_RngGetBytes(rng, end - padding, padding, ctx)) return code;
  // A zero in the padding would be taken for its end on opening, so each one is drawn again until
  // it is something else.
  for (u8* byte = padding; byte < end; ++byte) {
    while (!*byte)
      if (const u32 code = qe_RngGetBytes(rng, 1, byte, ctx)) return code;
  }
  output[0] = 0;
  output[1] = 2;
  *end = 0;
  if (length) std::memcpy(end + 1, data, length);
  return success;
}

u32 qe_PKCS1v15EncUnpad(u32 k, const u8* block, u32* length, u8* output) {
  if (k < overhead) return badPadding;
  // searching has all bits set until the first 00 is met, then none, so later zeros in the message
  // leave separator alone. The loop runs through the whole block wherever that 00 is.
  u32 separator = 0, searching = ~0u;
  for (u32 i = 2; i < k; ++i) {
    const u32 found = searching & maskIfZero(block[i]);
    separator |= found & i;
    searching &= ~found;
  }
  // Any bit that is set means a defect: wrong leading bytes, no 00 found, or one before index 10,
  // which would leave fewer than eight bytes of padding.
  const u32 bad = block[0] | (block[1] ^ 2) | searching | maskIfLess(separator, overhead - 1);
  if (bad) return badPadding;
  return deliver(k - 1 - separator, block + separator + 1, length, output);
}

void qe_PKCS1v15SigPad(u32 length, const u8* data, u32 k, u8* output) {
  u8* const end = output + k - length - 1;
  std::fill(output + 2, end, 0xFF);
  output[0] = 0;
  output[1] = 1;
  *end = 0;
  if (length) std::memcpy(end + 1, data, length);
}

u32 qe_PKCS1v15SigUnpad(u32 k, const u8* block, u32* length, u8* output) {
  if (k < overhead || block[0] != 0 || block[1] != 1) return badPadding;
  const u8* const end = block + k;
  const u8* const separator = std::find_if(block + 2, end, [](u8 byte) { return byte != 0xFF; });
  // Three defects: nothing but FF up to the end, padding that ends in something other than 00, or
  // fewer than eight FF bytes.
  if (separator == end || *separator || separator - block < overhead - 1) return badPadding;
  return deliver(end - separator - 1, separator + 1, length, output);
}

u32 qe_DigestInfoEncode(u32 id, u32 digestLength, const u8* digest, u32* length, u8* output) {
  if (id >= std::size(digestKinds)) return hashUnsupported;
  const DigestKind& kind = digestKinds[id];
  if (digestLength != kind.length) return badInputLength;
  const u32 size = kind.prefixLength() + kind.length;
  if (size > *length) return outputTooSmall;
  std::memcpy(output, kind.prefix().data(), kind.prefixLength());
  std::memcpy(output + kind.prefixLength(), digest, digestLength);
  *length = size;
  return success;
}

u32 qe_MGF1(const HashEntries& hash, u32 h, u32 seedLength, const u8* seed, u32 length, u8* data,
            Context* ctx) {
  // Holds the seed, the counter and one block of mask in a row, so that the first two can be
  // hashed in one call and only the counter changes between rounds.
  const Scratch<u8> work(seedLength + 4 + h, ctx);
  if (!work) return noMemory;
  u8 *const counterBytes = work.get() + seedLength, *const mask = counterBytes + 4;
  std::memcpy(work.get(), seed, seedLength);
  for (u32 counter = 0; length; ++counter) {
    storeBig(counter, counterBytes);
    if (const u32 code = hash.msg(h, 0, seedLength + 4, work.get(), mask, ctx)) return code;
    // The last block of mask may be used in part: 223 bytes with a 32-byte hash take seven rounds,
    // the last using 31 bytes.
    const u32 count = std::min(length, h);
    for (u32 i = 0; i < count; ++i) *data++ ^= mask[i];
    length -= count;
  }
  return success;
}

u32 qe_PSSEncode(const HashEntries& hash, u32 h, const u8* digest, u32 saltLength, Rng* rng,
                 u32 modulusBits, u8* block, Context* ctx) {
  if (!pssFits(modulusBits, h, saltLength)) return badInputLength;
  const PssShape shape(modulusBits);
  std::memset(block, 0, (modulusBits + 7) / 8);
  // Where the modulus has one bit more than a multiple of 8, the encoding is a byte shorter than
  // the block, and the byte before it stays 0.
  u8* const encoded = block + (modulusBits + 7) / 8 - shape.length;
  // With 2048 bits, a 32-byte hash and a 32-byte salt, check starts at 223, the salt at 191 and
  // the 1 before it at 190.
  u8 *const check = encoded + shape.length - 1 - h, *const salt = check - saltLength;
  if (saltLength)
    if (const u32 code = qe_RngGetBytes(rng, saltLength, salt, ctx)) return code;
  if (const u32 code = pssDigest(hash, h, digest, saltLength, salt, check, ctx)) return code;
  salt[-1] = 1;
  // The digest above needs the plain salt, so masking comes after it. Masking covers everything
  // before check, and the top bits can be cleared only once it is done.
  if (const u32 code = qe_MGF1(hash, h, h, check, check - encoded, encoded, ctx)) return code;
  encoded[0] &= shape.firstMask;
  check[h] = 0xBC;
  return success;
}

u32 qe_PSSCheck(const HashEntries& hash, u32 h, const u8* digest, u32 saltLength, u32 modulusBits,
                const u8* block, u32* valid, Context* ctx) {
  *valid = 0;
  if (!pssFits(modulusBits, h, saltLength)) return badInputLength;
  const PssShape shape(modulusBits);
  const u32 dataLength = shape.length - 1 - h;
  const u8* const encoded = block + (modulusBits + 7) / 8 - shape.length;
  const u8* const check = encoded + dataLength;
  // A signature that doesn't match is no error: the call succeeds and valid stays 0. Error codes
  // are for checks that couldn't be carried out.
  if (check[h] != 0xBC || encoded[0] & ~shape.firstMask) return success;

  const Scratch<u8> work(dataLength + h, ctx);
  if (!work) return noMemory;
  u8 *const data = work.get(), *const salt = data + dataLength - saltLength;
  std::memcpy(data, encoded, dataLength);
  if (const u32 code = qe_MGF1(hash, h, h, check, dataLength, data, ctx)) return code;
  // Taking the mask off fills the top bits that the encoder had cleared, so they are cleared again
  // before the zeros are checked.
  data[0] &= shape.firstMask;
  // The 1 is expected at one place only, so a signature with a salt of another length fails here.
  if (salt[-1] != 1 || std::any_of(data, salt - 1, [](u8 byte) { return byte; })) return success;
  u8* const expected = data + dataLength;
  if (const u32 code = pssDigest(hash, h, digest, saltLength, salt, expected, ctx)) return code;
  *valid = !std::memcmp(expected, check, h);
  return success;
}

u32 qe_OAEPEncode(const HashEntries& hash, u32 h, u32 labelLength, const u8* label, u32 length,
                  const u8* message, Rng* rng, u32 k, u8* block, Context* ctx) {
  // The block is 00, the seed, then data: the label's digest, zeros, 01 and the message at the
  // very end.
  u8 *const seed = block + 1, *const data = seed + h, *const end = block + k;
  std::fill(block, end, 0);
  if (const u32 code = qe_RngGetBytes(rng, h, seed, ctx)) return code;
  if (const u32 code = hash.msg(h, 0, labelLength, label, data, ctx)) return code;
  *(end - length - 1) = 1;
  if (length) std::memcpy(end - length, message, length);
  // The seed masks the data, then the masked data masks the seed. Opening has to undo the two in
  // the opposite order.
  if (const u32 code = qe_MGF1(hash, h, h, seed, end - data, data, ctx)) return code;
  return qe_MGF1(hash, h, end - data, data, h, seed, ctx);
}

u32 qe_OAEPDecode(const HashEntries& hash, u32 h, u32 labelLength, const u8* label, u32 k,
                  u8* block, u32* length, u8* output, Context* ctx) {
  if (k < 2 * h + 2) return badOaep;
  u8 *const seed = block + 1, *const data = seed + h;
  const u32 dataLength = k - 1 - h;
  const Scratch<u8> labelHash(h, ctx);
  if (!labelHash) return noMemory;
  if (const u32 code = qe_MGF1(hash, h, dataLength, data, h, seed, ctx)) return code;
  if (const u32 code = qe_MGF1(hash, h, h, seed, dataLength, data, ctx)) return code;
  if (const u32 code = hash.msg(h, 0, labelLength, label, labelHash.get(), ctx)) return code;

  u32 bad = block[0], separator = 0, searching = ~0u;
  for (u32 i = 0; i < h; ++i) bad |= data[i] ^ labelHash[i];
  for (u32 i = h; i < dataLength; ++i) {
    const u32 found = searching & maskIfZero(data[i] ^ 1);
    separator |= found & i;
    searching &= ~found;
    // Between the label's digest and the 01 only zeros may stand. The 01 itself doesn't count, as
    // searching is already cleared when it is reached.
    bad |= searching & data[i];
  }
  if (bad | searching) return badOaep;
  // With k = 256, a 32-byte hash and a message of 10 bytes, data has 223 bytes and the 01 is at
  // 212, so 223 - 1 - 212 = 10.
  return deliver(dataLength - 1 - separator, data + separator + 1, length, output);
}
