/*
 * Runs AES over streams in the mode that processStream selects by the low bits of the mode word.
 * qe_AESModeIVSet must come first: it clears the state and fills in what the mode needs from the
 * IV and the mode word. Calls to qe_AESModeEncrypt or qe_AESModeDecrypt then pick up where the
 * last one stopped, since the chain, leftover keystream and XTS position live in AesModeState.
 * qe_AESMsgTemplate strings together begin, process and end functions given by its caller.
 */
#include "security/toolkit/ciphers/aes_modes.h"

#include <algorithm>
#include <cstring>

#include "security/toolkit/context.h"

namespace qe {

namespace {

// Both inputs are copied before the write, so output may be either of them, and no pointer needs
// alignment.
void exclusiveOr(u8* output, const u8* a, const u8* b) {
  uint64_t x[2], y[2];
  std::memcpy(x, a, sizeof x);
  std::memcpy(y, b, sizeof y);
  x[0] ^= y[0];
  x[1] ^= y[1];
  std::memcpy(output, x, sizeof x);
}

// Calls `process` for each block and moves on.
template <class Process>
void eachBlock(u32 length, const u8* input, u8* output, Process process) {
  // length must be a multiple of 16, or the unsigned subtraction would wrap past zero;
  // processStream checks this first.
  for (; length; length -= aesBlockLength) {
    process(input, output);
    input += aesBlockLength;
    output += aesBlockLength;
  }
}

void encryptCbc(AesModeState& state, const AesSchedule& key, u32 length, const u8* input,
                u8* output) {
  eachBlock(length, input, output, [&](const u8* in, u8* out) {
    exclusiveOr(state.chain, state.chain, in);
    aesEncrypt(key, state.chain, state.chain);
    std::memcpy(out, state.chain, aesBlockLength);
  });
}

void decryptCbc(AesModeState& state, const AesSchedule& key, u32 length, const u8* input,
                u8* output) {
  eachBlock(length, input, output, [&](const u8* in, u8* out) {
    // out may be in, so the ciphertext is saved before decryption overwrites it; the next block
    // needs it as its chain.
    u8 next[aesBlockLength];
    std::memcpy(next, in, sizeof next);
    aesDecrypt(key, in, out);
    exclusiveOr(out, out, state.chain);
    std::memcpy(state.chain, next, sizeof next);
  });
}

// Exclusive-ors the data with keystream; `refill` makes the next block of it.
template <class Refill>
void stream(AesModeState& state, u32 length, const u8* input, u8* output, Refill refill) {
  while (length) {
    if (!state.unused) {
      refill();
      // A whole block is used up at once, so unused stays 0.
      if (length >= aesBlockLength) {
        exclusiveOr(output, input, state.keystream);
        input += aesBlockLength;
        output += aesBlockLength;
        length -= aesBlockLength;
        continue;
      }
      state.unused = aesBlockLength;
    }
    // With 11 bytes unused the next one is keystream[5]; what the last call left over is spent
    // before a new block is made.
    const u8* keystream = state.keystream + aesBlockLength - state.unused;
    const u32 count = std::min(length, state.unused);
    for (u32 i = 0; i < count; ++i) output[i] = input[i] ^ keystream[i];
    state.unused -= count;
    length -= count;
    input += count;
    output += count;
  }
}

// Only the counter's own bits change.
void increment(u8* block, u32 counterBits) {
  u8* byte = block + aesBlockLength;
  for (; counterBits >= 8; counterBits -= 8) {
    if (++*--byte) return;
  }
  if (!counterBits) return;
  // For a counter of 12 bits, 4 are left here: the mask is 0x0F, and 0xEF becomes 0xE0 with its
  // upper half kept.
  const u8 mask = static_cast<u8>((1 << counterBits) - 1);
  --byte;
  *byte = static_cast<u8>((*byte & ~mask) | ((*byte + 1) & mask));
}

void processCtr(AesModeState& state, const AesSchedule& key, u32 length, const u8* input,
                u8* output) {
  stream(state, length, input, output, [&] {
    // chain holds the next counter to use, so it is encrypted before it is incremented.
    aesEncrypt(key, state.chain, state.keystream);
    increment(state.chain, state.counterBits);
  });
}

void processOfb(AesModeState& state, const AesSchedule& key, u32 length, const u8* input,
                u8* output) {
  stream(state, length, input, output, [&] {
    aesEncrypt(key, state.chain, state.chain);
    std::memcpy(state.keystream, state.chain, aesBlockLength);
  });
}

// The ciphertext takes the keystream's place in the chain, byte by byte.
template <bool encrypts>
void processCfb128(AesModeState& state, const AesSchedule& key, u32 length, const u8* input,
                   u8* output) {
  for (u32 i = 0; i < length; ++i) {
    if (!state.unused) {
      aesEncrypt(key, state.chain, state.chain);
      state.unused = aesBlockLength;
    }
    // chain is keystream and feedback at once: a fresh block has unused = 16 and starts at
    // chain[0].
    u8& link = state.chain[aesBlockLength - state.unused--];
    const u8 in = input[i];
    output[i] = in ^ link;
    link = encrypts ? output[i] : in;
  }
}

template <bool encrypts>
void processCfb8(AesModeState& state, const AesSchedule& key, u32 length, const u8* input,
                 u8* output) {
  for (u32 i = 0; i < length; ++i) {
    // One block encryption yields a single byte of keystream; the ciphertext byte then enters at
    // the end of chain.
    aesEncrypt(key, state.chain, state.keystream);
    const u8 in = input[i];
    output[i] = in ^ state.keystream[0];
    std::memmove(state.chain, state.chain + 1, aesBlockLength - 1);
    state.chain[aesBlockLength - 1] = encrypts ? output[i] : in;
  }
}

// Multiplies by x in GF(2^128), lowest byte first.
void doubleTweak(u8* tweak) {
  u32 carry = 0;
  for (u32 i = 0; i < aesBlockLength; ++i) {
    carry |= u32{tweak[i]} << 1;
    tweak[i] = static_cast<u8>(carry);
    carry >>= 8;
  }
  // The bit lost beyond x^127 returns as 0x87, which is x^7 + x^2 + x + 1.
  if (carry) tweak[0] ^= 0x87;
}

template <auto processBlock>
u32 processXts(AesModeState& state, const AesKeys& keys, u32 length, const u8* input, u8* output) {
  for (; length; length -= aesBlockLength) {
    // The unit number, lowest byte first, is encrypted with the tweak key and then doubled once
    // for each block skipped: starting at block 3 takes three doublings.
    if (!state.hasTweak) {
      std::memset(state.chain, 0, sizeof state.chain);
      for (int i = 0; i < 4; ++i) state.chain[i] = static_cast<u8>(state.dataUnit >> 8 * i);
      aesEncrypt(keys.tweak, state.chain, state.chain);
      for (u32 i = 0; i < state.blockIndex; ++i) doubleTweak(state.chain);
      state.hasTweak = true;
    }
    exclusiveOr(output, input, state.chain);
    processBlock(keys.data, output, output);
    exclusiveOr(output, output, state.chain);
    doubleTweak(state.chain);
    input += aesBlockLength;
    output += aesBlockLength;
    if (++state.blockIndex == state.unitBlocks) {
      state.blockIndex = 0;
      state.hasTweak = false;
      // After unit 0xFFFFFFFF the number would start again at 0, so the call stops with
      // badInputLength; the blocks up to there are already written.
      if (++state.dataUnit == 0) return badInputLength;
    }
  }
  return success;
}

bool wantsWholeBlocks(u32 mode) { return mode == modeEcb || mode == modeCbc || mode == modeXts; }

template <bool encrypts>
u32 processStream(u32 modeWord, AesModeState& state, const AesKeys& keys, u32 length,
                  const u8* input, u8* output) {
  constexpr auto processBlock = encrypts ? aesEncrypt : aesDecrypt;
  const u32 mode = modeNumber(modeWord);
  // Refused before state or output is touched. Key wrap and unknown modes go on to badMode
  // instead.
  if (wantsWholeBlocks(mode) && length % aesBlockLength) return badInputLength;
  switch (mode) {
    case modeEcb:
      eachBlock(length, input, output,
                [&](const u8* in, u8* out) { processBlock(keys.data, in, out); });
      return success;
    case modeCbc:
      (encrypts ? encryptCbc : decryptCbc)(state, keys.data, length, input, output);
      return success;
    case modeCfb128:
      processCfb128<encrypts>(state, keys.data, length, input, output);
      return success;
    case modeOfb:
      processOfb(state, keys.data, length, input, output);
      return success;
    case modeCfb8:
      processCfb8<encrypts>(state, keys.data, length, input, output);
      return success;
    case modeCtr:
      processCtr(state, keys.data, length, input, output);
      return success;
    case modeXts:
      return processXts<processBlock>(state, keys, length, input, output);
    default:
      return badMode;
  }
}

}  // namespace

}  // namespace qe

using namespace qe;

u32 qe_AESModeIVSet(u32 modeWord, u32 ivLength, const u8* iv, AesModeState* state, Context* ctx) {
  // The mode functions rely on the zeros: no keystream left over and no tweak made yet.
  qe_CtxMemSet(state, 0, sizeof *state, ctx);
  const u32 mode = modeNumber(modeWord);
  if (mode == modeEcb) return success;
  if (!iv) return nullIv;
  if (ivLength != aesBlockLength) return badIvLength;
  if (mode == modeXts) {
    // Rounded up to blocks: 32 bytes give (32 + 15) / 16 = 2. The block index from IV bytes 8 to
    // 10 must lie below this, so a unit length of 0 fails with badBlockIndex.
    state->unitBlocks = (modeParameter(modeWord) + aesBlockLength - 1) / aesBlockLength;
    state->dataUnit = iv[0] | iv[1] << 8 | iv[2] << 16 | u32{iv[3]} << 24;
    state->blockIndex = iv[8] | iv[9] << 8 | iv[10] << 16;
    return state->blockIndex < state->unitBlocks ? success : badBlockIndex;
  }
  std::memcpy(state->chain, iv, aesBlockLength);
  // This matters to CTR: the mode word 0x8007 gives 0x80 = 128 bits.
  state->counterBits = modeParameter(modeWord);
  return success;
}

u32 qe_AESModeEncrypt(u32 modeWord, AesModeState& state, const AesKeys& keys, u32 length,
                      const u8* input, u8* output) {
  return processStream<true>(modeWord, state, keys, length, input, output);
}

u32 qe_AESModeDecrypt(u32 modeWord, AesModeState& state, const AesKeys& keys, u32 length,
                      const u8* input, u8* output) {
  return processStream<false>(modeWord, state, keys, length, input, output);
}

u32 qe_AESMsgTemplate(decltype(AesEntries::begin) begin, decltype(AesEntries::encrypt) process,
                      decltype(AesEntries::end) end, const SymParams* params, SymKey* key,
                      u32 ivLength, const u8* iv, u32 length, const u8* input, u8* output,
                      Context* ctx) {
  SymCtx* object = nullptr;
  if (const u32 code = begin(params, key, ivLength, iv, &object, ctx)) return code;
  const u32 code = process(object, length, input, output, ctx);
  // end runs even if process failed, and the caller gets the code of process, not of end. A
  // failing begin has returned before this.
  end(&object, ctx);
  return code;
}
