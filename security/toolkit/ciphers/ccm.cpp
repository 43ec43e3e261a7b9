/*
 * Encrypts the text with one cipher context in counter mode and chains the plaintext through a
 * second one, whose last output block becomes the tag. A caller begins by telling the lengths of
 * aad, text and tag, feeds the aad, then the text, and ends; the one-shot functions walk the same
 * path. One buffer gathers blocks for the aad first and for the text afterwards. The lengths are
 * needed at the beginning because they go into the chain's first blocks, and the end fails when
 * the input didn't match them.
 */
#include <algorithm>
#include <cstring>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"
#include "security/toolkit/register.h"

// CCM (RFC 3610), and CCM* that also goes without a tag, on whichever AES the context has.
namespace qe {

namespace {

constexpr u32 blockLength = 16;

struct Mode : ModeKey {
  // Borrowed: paramsDestroy leaves it alone, so the key must still exist whenever begin is called.
  SymKey* key;
};

struct Ctx : ModeCtx {
  SymCtx* cbc;  // for the tag; null without one
  SymCtx* ctr;
  u32 aadDone, lengthDone;
  u32 aadLength, length;  // as told at the beginning
  u32 tagLength;
  bool aadClosed;
  u32 buffered;
  u8 buffer[blockLength];
  // Each block of the chain overwrites the one before, so the last remains as the raw tag.
  u8 mac[blockLength];
  u8 mask[blockLength];  // the keystream's first block
};

void release(Ctx* object, Context* ctx) {
  if (object->cbc) qe_SymEnd(&object->cbc, ctx);
  if (object->ctr) qe_SymEnd(&object->ctr, ctx);
  destroy(object, ctx);
}

u32 flush(Ctx& object, Context* ctx) {
  // An empty buffer adds no block, so missing aad or an empty text puts no zeros into the chain.
  if (!object.buffered) return success;
  std::memset(object.buffer + object.buffered, 0, blockLength - object.buffered);
  object.buffered = 0;
  return qe_SymEncrypt(object.cbc, blockLength, object.buffer, object.mac, ctx);
}

// The last block, even a whole one, waits for what comes next.
u32 absorb(Ctx& object, u32 length, const u8* data, Context* ctx) {
  // Twenty bytes into an empty buffer: 16 are copied, the next turn flushes them, and 4 stay for a
  // later call or for flush to pad with 12 zeros.
  while (length) {
    if (object.buffered == blockLength) {
      if (const u32 code = flush(object, ctx)) return code;
    }
    const u32 count = std::min(length, blockLength - object.buffered);
    std::memcpy(object.buffer + object.buffered, data, count);
    object.buffered += count;
    data += count;
    length -= count;
  }
  return success;
}

// Pads the aad to a block's end so that the text starts in a fresh block. It takes effect once, at
// the first text or else in finish, so the aad has to be complete by then.
u32 closeAad(Ctx& object, Context* ctx) {
  if (!object.tagLength || object.aadClosed) return success;
  object.aadClosed = true;
  return flush(object, ctx);
}

u32 start(Ctx& object, const SymParams* params, SymKey* key, u32 nonceLength, const u8* nonce,
          Context* ctx) {
  // Nonce and length field share 15 bytes: a nonce of 13 leaves 2 for the length, one of 7 leaves
  // 8.
  const u32 lengthSize = blockLength - 1 - nonceLength;
  u8 block[blockLength] = {};
  std::memcpy(block + 1, nonce, nonceLength);

  if (object.tagLength) {
    const u8 zeros[blockLength] = {};
    // With aad, a tag of 8 and a nonce of 13 this is 0x40 + 3 * 8 + 1 = 0x59.
    block[0] = static_cast<u8>((object.aadLength ? 0x40 : 0) + (object.tagLength - 2) / 2 * 8 +
                               lengthSize - 1);
    for (u32 i = 0; i < std::min(lengthSize, 4u); ++i) {
      block[blockLength - 1 - i] = static_cast<u8>(object.length >> 8 * i);
    }
    u32 code = qe_SymBeginV2(params, key, 2, blockLength, zeros, &object.cbc, ctx);
    if (!code) code = qe_SymEncrypt(object.cbc, blockLength, block, object.mac, ctx);
    if (code) return code;
    // The aad's own length precedes it in the buffer: 8 bytes of aad begin with 00 08, while
    // 0xFF00 bytes begin with FF FE 00 00 FF 00.
    if (object.aadLength >= 0xFF00) {
      storeBig<uint16_t>(0xFFFE, object.buffer);
      storeBig(object.aadLength, object.buffer + 2);
      object.buffered = 6;
    } else if (object.aadLength) {
      storeBig(static_cast<uint16_t>(object.aadLength), object.buffer);
      object.buffered = 2;
    }
  }

  block[0] = static_cast<u8>(lengthSize - 1);
  std::memset(block + 1 + nonceLength, 0, lengthSize);
  // The counter need only count this text's blocks: 65535 bytes take 4096, which 16 bits hold.
  // Because begin has made sure that length fits its field, the width chosen never reaches into
  // the nonce.
  const u32 counterBits = object.length >= 1 << 24 ? 32 : object.length >= 1 << 16 ? 24 : 16;
  u32 code = qe_SymBeginV2(params, key, counterBits << 8 | 7, blockLength, block, &object.ctr, ctx);
  // Uses up counter value 0 for the tag, so the text starts at 1, with or without a tag. mask has
  // to be zeros beforehand for the result to be the bare keystream.
  if (!code) code = qe_SymEncrypt(object.ctr, blockLength, object.mask, object.mask, ctx);
  return code;
}

// CCM and CCM* differ here only in whether a tag of length 0 passes. Their separate type numbers
// make each refuse the other's modes and contexts.
template <Type modeType, Type ctxType, bool allowsNoTag>
struct Provider {
  static u32 paramsCreate(const SymParams*, SymKey* key, ModeKey** out, Context* ctx) {
    if (!out) return nullKeyHandle;
    auto* mode = create<Mode>(ctx);
    *out = mode;
    if (!mode) return noMemory;
    mode->type = modeType;
    mode->key = key;
    return success;
  }

  static u32 paramsDestroy(ModeKey** handle, Context* ctx) {
    if (!handle) return nullHandle;
    if (!*handle) return nullObject;
    if ((*handle)->type != modeType) return wrongKey;
    destroy(static_cast<Mode*>(*handle), ctx);
    *handle = nullptr;
    return success;
  }

  static u32 begin(const SymParams* params, ModeKey* mode, u32 nonceLength, const u8* nonce,
                   u32 aadLength, u32 length, u32 tagLength, ModeCtx** out, Context* ctx) {
    if (!out) return nullHandle;
    *out = nullptr;
    if (!allowsNoTag && !tagLength) return bufferTooShort;
    if (!mode) return nullKey;
    if (mode->type != modeType) return wrongKey;
    if (nonceLength < 7 || nonceLength > 13) return badInputLength;
    if (!nonce) return nullInput;
    if (tagLength > 16 || tagLength % 2 || tagLength == 2) return bufferTooShort;
    const u32 lengthSize = blockLength - 1 - nonceLength;
    // With a nonce of 13, 65535 bytes pass and 65536 don't. Fields of four bytes or more hold any
    // u32, and testing for that first avoids a shift by 32 or more.
    if (lengthSize < 4 && length >> 8 * lengthSize) return badInputLength;

    auto* object = create<Ctx>(ctx);
    if (!object) return noMemory;
    // start and release rely on the fields not set here being zero already.
    object->type = ctxType;
    object->aadLength = aadLength;
    object->length = length;
    object->tagLength = tagLength;
    if (const u32 code =
            start(*object, params, static_cast<Mode*>(mode)->key, nonceLength, nonce, ctx)) {
      release(object, ctx);
      return code;
    }
    *out = object;
    return success;
  }

  static u32 check(const ModeCtx* object) {
    return !object ? nullObject : object->type != ctxType ? wrongObject : success;
  }

  static u32 aadUpdate(ModeCtx* object, u32 length, const u8* data, Context* ctx) {
    if (const u32 code = check(object)) return code;
    Ctx& ccm = *static_cast<Ctx*>(object);
    // Without a tag nothing would authenticate the aad, so only an empty call is accepted.
    if (!ccm.tagLength) return length ? badInputLength : success;
    if (length && !data) return nullInput;
    ccm.aadDone += length;
    return absorb(ccm, length, data, ctx);
  }

  static u32 encryptUpdate(ModeCtx* object, u32 length, const u8* input, u8* output, Context* ctx) {
    if (const u32 code = check(object)) return code;
    if (length && !input) return nullInput;
    if (length && !output) return nullOutput;
    Ctx& ccm = *static_cast<Ctx*>(object);
    u32 code = closeAad(ccm, ctx);
    // The tag covers the plaintext, so it is read before encryption in place would overwrite it.
    if (!code && ccm.tagLength) code = absorb(ccm, length, input, ctx);
    if (!code) code = qe_SymEncrypt(ccm.ctr, length, input, output, ctx);
    ccm.lengthDone += length;
    return code;
  }

  static u32 decryptUpdate(ModeCtx* object, u32 length, const u8* input, u8* output, Context* ctx) {
    if (const u32 code = check(object)) return code;
    Ctx& ccm = *static_cast<Ctx*>(object);
    u32 code = closeAad(ccm, ctx);
    if (!code) code = qe_SymDecrypt(ccm.ctr, length, input, output, ctx);
    if (code) return code;
    ccm.lengthDone += length;
    return ccm.tagLength ? absorb(ccm, length, output, ctx) : success;
  }

  // Makes the tag and releases the context.
  static u32 finish(ModeCtx** handle, u8* tag, Context* ctx) {
    Ctx* ccm = static_cast<Ctx*>(*handle);
    u32 code = closeAad(*ccm, ctx);
    if (!code && ccm->tagLength) code = flush(*ccm, ctx);
    // The promised lengths are already in the chain, so a tag over more or less input would be
    // wrong.
    if (!code && ccm->tagLength && ccm->aadDone != ccm->aadLength) code = bufferTooShort;
    if (!code && ccm->lengthDone != ccm->length) code = bufferTooShort;
    if (!code) {
      for (u32 i = 0; i < ccm->tagLength; ++i) tag[i] = ccm->mac[i] ^ ccm->mask[i];
    }
    release(ccm, ctx);
    *handle = nullptr;
    return code;
  }

  static u32 encryptEnd(ModeCtx** handle, u32 tagLength, u8* tag, Context* ctx) {
    if (!handle) return nullHandle;
    if (const u32 code = check(*handle)) return code;
    // Checked before finish, so the caller keeps the context and can try again with the right
    // length.
    if (tagLength != static_cast<Ctx*>(*handle)->tagLength) return outputTooSmall;
    if (tagLength && !tag) return nullOutput;
    return finish(handle, tag, ctx);
  }

  static u32 decryptEnd(ModeCtx** handle, u32 tagLength, const u8* expected, Context* ctx) {
    if (!handle) return nullHandle;
    if (const u32 code = check(*handle)) return code;
    if (tagLength != static_cast<Ctx*>(*handle)->tagLength) return badInputLength;
    u8 tag[blockLength];
    const Wiper wiper(tag, ctx);
    if (const u32 code = finish(handle, tag, ctx)) return code;
    // expected may be null here; with a tag, null counts as a mismatch.
    if (!tagLength) return success;
    return expected && equalSecrets(tag, expected, tagLength) ? success : tagMismatch;
  }

  static u32 authEncrypt(const SymParams* params, u32, ModeKey* mode, u32 nonceLength,
                         const u8* nonce, u32 aadLength, const u8* aad, u32 length, const u8* input,
                         u32 tagLength, u8* tag, u8* output, Context* ctx) {
    ModeCtx* object = nullptr;
    u32 code = begin(params, mode, nonceLength, nonce, aadLength, length, tagLength, &object, ctx);
    if (!code) code = aadUpdate(object, aadLength, aad, ctx);
    if (!code) code = encryptUpdate(object, length, input, output, ctx);
    if (!code) code = encryptEnd(&object, tagLength, tag, ctx);
    // finish nulls the handle when it runs, so this catches only failures before it.
    if (object) release(static_cast<Ctx*>(object), ctx);
    return code;
  }

  // The output is touched only once the tag has proved right.
  static u32 authDecrypt(const SymParams* params, u32, ModeKey* mode, u32 nonceLength,
                         const u8* nonce, u32 aadLength, const u8* aad, u32 length, const u8* input,
                         u32 tagLength, const u8* tag, u8* output, Context* ctx) {
    if (length && !output) return nullOutput;
    const Scratch<u8> plaintext(length, ctx);
    if (!plaintext) return noMemory;
    ModeCtx* object = nullptr;
    u32 code = begin(params, mode, nonceLength, nonce, aadLength, length, tagLength, &object, ctx);
    if (!code) code = aadUpdate(object, aadLength, aad, ctx);
    if (!code) code = decryptUpdate(object, length, input, plaintext.get(), ctx);
    if (!code) code = decryptEnd(&object, tagLength, tag, ctx);
    if (object) release(static_cast<Ctx*>(object), ctx);
    if (!code && length) std::memcpy(output, plaintext.get(), length);
    return code;
  }

  static constexpr ModeEntries entries{.paramsCreate = paramsCreate,
                                       .paramsDestroy = paramsDestroy,
                                       .begin = begin,
                                       .aadUpdate = aadUpdate,
                                       .encryptUpdate = encryptUpdate,
                                       .decryptUpdate = decryptUpdate,
                                       .encryptEnd = encryptEnd,
                                       .decryptEnd = decryptEnd,
                                       .authEncrypt = authEncrypt,
                                       .authDecrypt = authDecrypt};
};

}  // namespace

namespace software {

constinit const ModeEntries ccm = Provider<typeCcm, typeCcmCtx, false>::entries;
constinit const ModeEntries ccmStar = Provider<typeCcmStar, typeCcmStarCtx, true>::entries;

}  // namespace software
}  // namespace qe
