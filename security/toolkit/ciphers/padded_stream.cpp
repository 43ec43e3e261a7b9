/*
 * Encrypts and decrypts in pieces that needn't be whole blocks. For ECB and CBC, update passes on
 * whole blocks and keeps the rest in the stream, and the final call adds or removes padding whose
 * bytes each hold the padding's length; the other modes accepted pass straight through. An update
 * can't know whether more will come, so decryption holds back the last whole block for the final
 * call. The one-shot functions run create, update and final on a stream of their own.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "security/toolkit/api.h"
#include "security/toolkit/ciphers/aes_modes.h"

namespace qe {

namespace {

constexpr u32 maxBlock = aesBlockLength;

struct Stream : PadStream {
  SymCtx* cipher;
  u32 block;  // 0: no padding
  // Up to 15 bytes when encrypting, but up to a full 16 when decrypting.
  u32 buffered;
  u8 buffer[maxBlock];
  // Set by a decrypting update and kept for the final call; a stream without updates ends as an
  // encryption.
  bool decrypts;
};

void release(Stream* stream, Context* ctx) {
  if (stream->cipher) qe_SymEnd(&stream->cipher, ctx);
  destroy(stream, ctx);
}

// Only AES has a provider, so only AES gets as far as this.
u32 blockOf(const SymParams* params, u32& block, Context* ctx) {
  u32 mode = 0, bits = 0;
  if (const u32 code = qe_AESParamsGet(params, &mode, &bits, ctx)) return code;
  mode = modeNumber(mode);
  if (mode == modeKeyWrap || mode == modeXts) return symmetricSizeUnsupported;
  if (bits != 8 * aesBlockLength) return symmetricAlgorithmUnsupported;
  if (mode == modeNone || mode == modeCtr) return badMode;
  // The modes that get 0 turn out as many bytes as they take, so they need neither buffering nor
  // padding.
  block = mode == modeEcb || mode == modeCbc ? aesBlockLength : 0;
  return success;
}

u32 update(PadStream* object, bool decrypts, u32 length, const u8* input, u32* outputLength,
           u8* output, Context* ctx) {
  if (!ctx) return nullContext;
  if (!object) return nullObject;
  if (!length) return badInputLength;
  if (!input) return nullInput;
  if (!outputLength) return nullOutputLength;
  if (object->type != typePaddedStream) return wrongObject;
  Stream& stream = *static_cast<Stream*>(object);
  const auto process = decrypts ? qe_SymDecrypt : qe_SymEncrypt;
  // Keeps buffered + length from wrapping, as buffered is at most maxBlock.
  if (length > UINT32_MAX - maxBlock) return badInputLength;

  const u32 buffered = stream.buffered, total = buffered + length;
  u32 ready = total;
  if (stream.block) {
    stream.decrypts |= decrypts;
    // With 5 bytes buffered and 30 new ones, 32 are ready and 3 stay. Decrypting a total of 32
    // gives out only 16, as the second block may hold the padding; a total of 35 gives out 32,
    // since more has followed.
    ready -= total % stream.block;
    if (decrypts && ready == total) ready -= stream.block;
  }
  // Only asks for the size: no input is consumed, so the caller passes it again.
  if (!output) {
    *outputLength = ready;
    return success;
  }
  if (ready > *outputLength) return outputTooSmall;
  *outputLength = ready;
  if (!stream.block) return process(stream.cipher, length, input, output, ctx);
  if (!ready) {
    std::memcpy(stream.buffer + buffered, input, length);
    stream.buffered = total;
    return success;
  }

  // Input and output may overlap: what is to be kept goes first.
  u8 kept[maxBlock];
  const Wiper wiper(kept, ctx);
  const u32 rest = total - ready;
  std::memcpy(kept, input + length - rest, rest);
  // Moves the input up by the buffered bytes, which then fill the gap. ready is at least a whole
  // block here and so never less than buffered.
  std::memmove(output + buffered, input, ready - buffered);
  std::memcpy(output, stream.buffer, buffered);
  std::memcpy(stream.buffer, kept, rest);
  stream.buffered = rest;
  return process(stream.cipher, ready, output, output, ctx);
}

// How many bytes of the last block are padding, 0 when they aren't. Takes the same time for all.
u32 paddingOf(const u8* last, u32 block) {
  const u32 padding = last[block - 1];
  u32 wrong = padding == 0 || padding > block;
  // i + padding >= block picks the padding's bytes: 13, 14 and 15 for a padding of 3. & instead of
  // && evaluates both sides for each byte, so the work doesn't depend on the plaintext.
  for (u32 i = 0; i < block; ++i) wrong |= (i + padding >= block) & (last[i] != padding);
  return wrong ? 0 : padding;
}

u32 process(bool decrypts, const SymParams* params, SymKey* key, u32 ivLength, const u8* iv,
            u32 length, const u8* input, u32* outputLength, u8* output, Context* ctx) {
  if (!ctx) return nullContext;
  if (!length) return badInputLength;
  if (!input) return nullInput;
  if (!outputLength) return nullOutputLength;
  const u32 capacity = std::exchange(*outputLength, 0);

  PadStream* object = nullptr;
  if (const u32 code = qe_PadStreamCreate(params, key, ivLength, iv, &object, ctx)) return code;
  const u32 block = static_cast<Stream*>(object)->block;
  u32 code = success, needed = length;
  if (block && decrypts && length % block) code = badInputLength;
  if (block && !decrypts) {
    if (length > UINT32_MAX - block) code = badInputLength;
    // 17 bytes need 32, and so do 16, since at least one byte is added. For decryption needed
    // stays at length, an upper bound.
    needed = (length / block + 1) * block;
  }
  if (!code && output && capacity < needed) code = outputTooSmall;

  if (!code && !output) {
    *outputLength = needed;
  } else if (!code) {
    // Goes in as the room for update and comes out as what it wrote; the remainder is the room for
    // the final call.
    u32 updated = needed;
    code = update(object, decrypts, length, input, &updated, output, ctx);
    u32 last = needed - updated;
    if (!code) code = qe_PadStreamFinal(&object, &last, output + updated, ctx);
    if (!code) {
      *outputLength = updated + last;
    } else if (decrypts) {
      // update may already have written plaintext before the padding turned out wrong.
      qe_CtxMemSet(output, 0, needed, ctx);
    }
  }
  // A successful final call has nulled object; after a failure the stream is still here.
  if (object) release(static_cast<Stream*>(object), ctx);
  return code;
}

}  // namespace
}  // namespace qe

using namespace qe;

u32 qe_PadStreamCreate(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv,
                       PadStream** out, Context* ctx) {
  if (!ctx) return nullContext;
  if (!out) return nullHandle;
  *out = nullptr;
  auto* stream = create<Stream>(ctx);
  if (!stream) return noMemory;
  stream->type = typePaddedStream;
  u32 code = qe_SymBegin(params, key, ivLength, iv, &stream->cipher, ctx);
  if (!code) code = blockOf(params, stream->block, ctx);
  if (code) {
    release(stream, ctx);
  } else {
    *out = stream;
  }
  return code;
}

u32 qe_PadStreamEncryptUpdate(PadStream* stream, u32 length, const u8* input, u32* outputLength,
                              u8* output, Context* ctx) {
  return update(stream, false, length, input, outputLength, output, ctx);
}

u32 qe_PadStreamDecryptUpdate(PadStream* stream, u32 length, const u8* input, u32* outputLength,
                              u8* output, Context* ctx) {
  return update(stream, true, length, input, outputLength, output, ctx);
}

u32 qe_PadStreamFinal(PadStream** handle, u32* outputLength, u8* output, Context* ctx) {
  if (!ctx) return nullContext;
  if (!handle) return nullHandle;
  if (!*handle) return nullObject;
  // Both null means giving up: the stream is released without a result. That is also the way out
  // after the errors below, which leave the stream with the caller.
  const bool aborts = !outputLength && !output;
  if (!aborts && !outputLength) return nullOutputLength;
  if ((*handle)->type != typePaddedStream) return wrongObject;
  auto* stream = static_cast<Stream*>(*handle);

  if (!aborts && !stream->block) *outputLength = 0;
  if (!aborts && stream->block) {
    const u32 block = stream->block;
    // Holds only if the ciphertext was a whole, nonzero number of blocks.
    if (stream->decrypts && stream->buffered != block) return badInputLength;
    if (!output) {
      *outputLength = block;
      return success;
    }
    // Decrypting writes less than a block, but how much isn't known yet.
    if (*outputLength < block) return outputTooSmall;
    if (stream->decrypts) {
      u8 last[maxBlock];
      const Wiper wiper(last, ctx);
      const u32 code = qe_SymDecrypt(stream->cipher, block, stream->buffer, last, ctx);
      if (code) return code;
      const u32 padding = paddingOf(last, block);
      if (!padding) return badPadding;
      std::memcpy(output, last, block - padding);
      *outputLength = block - padding;
    } else {
      // 5 bytes left get 11 bytes of value 11; with none left, a whole block of 16s is added.
      const u32 padding = block - stream->buffered;
      std::memset(stream->buffer + stream->buffered, static_cast<int>(padding), padding);
      const u32 code = qe_SymEncrypt(stream->cipher, block, stream->buffer, output, ctx);
      if (code) return code;
      *outputLength = block;
    }
  }
  release(stream, ctx);
  *handle = nullptr;
  return success;
}

u32 qe_PadEncrypt(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv, u32 length,
                  const u8* input, u32* outputLength, u8* output, Context* ctx) {
  return process(false, params, key, ivLength, iv, length, input, outputLength, output, ctx);
}

u32 qe_PadDecrypt(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv, u32 length,
                  const u8* input, u32* outputLength, u8* output, Context* ctx) {
  return process(true, params, key, ivLength, iv, length, input, outputLength, output, ctx);
}
