/*
 * Computes HMAC tags over the toolkit's hashes for two families of calls: plain ones that take raw
 * key bytes, and V2 ones that take a key object. A context holds three hash states, two that have
 * absorbed the padded key and one that runs over the message. Opening a context fills them, data
 * goes to the running one, and a tag is computed on copies, so the context can take more data or
 * be reset afterwards. The V2 calls wrap the plain code, and tables of function pointers at the
 * end expose both.
 */
#include <algorithm>
#include <cstring>

#include "security/toolkit/api.h"
#include "security/toolkit/hashes/sha.h"
#include "security/toolkit/register.h"

// HMAC (RFC 2104) over the toolkit's own hashes.
namespace qe {

namespace {

// The three types are tags kept in the objects. They are compared before a cast, so an object made
// for another hash is refused instead of being read with the wrong layout.
template <class Hash, u32 id, Type macType, Type macV2Type, Type keyType>
struct Provider {
  static constexpr u32 fullLength = Hash::digestLength;
  // Half a digest is the shortest tag that is written: 16 bytes for SHA-256, 32 for SHA-512.
  static constexpr u32 leastLength = fullLength / 2;

  struct Mac : MacCtx {
    Hash running;
    Hash inner, outer;  // after the padded key
  };
  struct Key : MacKey {
    u32 hashId;
    // Valid bytes in the array below; at most a block, since fitKey has already shortened a longer
    // key.
    u32 length;
    u8 bytes[Hash::blockLength];
  };
  // Holds a complete plain context with its own type tag, which is why updateV2 and ctxResetV2 can
  // pass it on to hash and ctxReset.
  struct MacV2 : MacCtxV2 {
    Mac mac;
  };

  // A key that is longer than a block is replaced by its digest.
  static u32 fitKey(u32 length, const u8* key, u8* block, Context* ctx) {
    // With SHA-256 a key of 64 bytes is copied and one of 65 becomes a digest of 32. The rest of
    // the block is not touched, so a caller that relies on zero padding must clear it first.
    if (length <= Hash::blockLength) {
      if (length) std::memcpy(block, key, length);
      return length;
    }
    Hash hash;
    const Wiper wiper(hash, ctx);
    hash.reset();
    hash.update(length, key);
    hash.finish(block);
    return Hash::digestLength;
  }

  static void start(Mac& mac, u32 keyLength, const u8* key, Context* ctx) {
    u8 block[Hash::blockLength] = {};
    const Wiper wiper(block, ctx);
    fitKey(keyLength, key, block, ctx);
    // The block is changed in place, so the two calls below must keep their order: the second pad
    // is 0x6A, which turns key ^ 0x36 into key ^ 0x5C.
    const auto absorb = [&](Hash& hash, u8 pad) {
      for (u8& byte : block) byte ^= pad;
      hash.reset();
      hash.update(sizeof block, block);
    };
    mac.type = macType;
    absorb(mac.inner, 0x36);
    absorb(mac.outer, 0x36 ^ 0x5C);
    mac.running = mac.inner;
  }

  // Hashes the message under the inner key, then that digest under the outer key. It works on
  // copies, so the context can go on afterwards. The caller must have made sure that length is at
  // most fullLength.
  static void readTag(const Mac& mac, u32 length, u8* tag, Context* ctx) {
    struct {
      Hash hash;
      u8 digest[fullLength];
    } work;
    const Wiper wiper(work, ctx);
    work.hash = mac.running;
    work.hash.finish(work.digest);
    work.hash = mac.outer;
    // The digest is input here and output on the next line; update has taken its bytes before
    // finish overwrites them.
    work.hash.update(fullLength, work.digest);
    work.hash.finish(work.digest);
    std::memcpy(tag, work.digest, length);
  }

  // A null tag passes, because the callers answer that case themselves.
  static bool refuses(u32 tagLength, const u8* tag) {
    return tag && (tagLength < leastLength || tagLength > fullLength);
  }

  // The handle is cleared before the key is checked, so a later failure leaves null in it. On
  // success the caller owns the context until end releases it.
  static u32 begin(u32 keyLength, const u8* key, u32, MacCtx** out, Context* ctx) {
    if (!out) return nullHandle;
    *out = nullptr;
    if (keyLength && !key) return nullInput;
    auto* mac = create<Mac>(ctx);
    if (!mac) return noMemory;
    start(*mac, keyLength, key, ctx);
    *out = mac;
    return success;
  }

  static u32 hash(MacCtx* object, u32 length, const u8* data, Context*) {
    if (!object) return nullObject;
    if (length && !data) return nullInput;
    if (object->type != macType) return wrongObject;
    if (length) static_cast<Mac*>(object)->running.update(length, data);
    return success;
  }

  // A refused length returns before anything is released, so the caller can try again with the
  // same handle. A null tag releases the context and still returns nullOutput.
  static u32 end(MacCtx** handle, u32 tagLength, u8* tag, Context* ctx) {
    if (refuses(tagLength, tag)) return outputTooSmall;
    if (!handle) return nullHandle;
    if (!*handle) return nullObject;
    if ((*handle)->type != macType) return wrongObject;
    auto* mac = static_cast<Mac*>(*handle);
    if (tag) readTag(*mac, tagLength, tag, ctx);
    destroy(mac, ctx);
    *handle = nullptr;
    return tag ? success : nullOutput;
  }

  static u32 msg(u32 keyLength, const u8* key, u32 reserved, u32 length, const u8* data,
                 u32 tagLength, u8* tag, Context* ctx) {
    MacCtx* mac = nullptr;
    if (const u32 code = begin(keyLength, key, reserved, &mac, ctx)) return code;
    u32 code = hash(mac, length, data, ctx);
    if (!code) code = end(&mac, tagLength, tag, ctx);
    // The handle is still set only if hash or end refused its arguments. The context must be
    // released then, and the result is dropped so that the first code reaches the caller.
    if (mac) end(&mac, 0, nullptr, ctx);
    return code;
  }

  static u32 ctxReset(MacCtx* object, u32, u32, Context*) {
    if (!object) return nullObject;
    if (object->type != macType) return wrongObject;
    auto* mac = static_cast<Mac*>(object);
    mac->running = mac->inner;
    return success;
  }

  static u32 tagGet(MacCtx* object, u32 tagLength, u8* tag, Context* ctx) {
    if (refuses(tagLength, tag)) return outputTooSmall;
    if (!object) return nullObject;
    if (object->type != macType) return wrongObject;
    if (!tag) return nullOutput;
    readTag(*static_cast<Mac*>(object), tagLength, tag, ctx);
    return success;
  }

  // Stores the new key in the caller's handle at once; the caller of this function must still fill
  // in length and bytes.
  static u32 newKey(MacKey** out, Key*& key, Context* ctx) {
    key = create<Key>(ctx);
    if (!key) return noMemory;
    key->type = keyType;
    key->hashId = id;
    *out = key;
    return success;
  }

  // Unlike begin, this refuses a null pointer even when the length is zero.
  static u32 keySet(u32 keyLength, const u8* bytes, MacKey** out, Context* ctx) {
    if (!out) return nullKeyHandle;
    *out = nullptr;
    if (!bytes) return nullInput;
    Key* key;
    if (const u32 code = newKey(out, key, ctx)) return code;
    key->length = fitKey(keyLength, bytes, key->bytes, ctx);
    return success;
  }

  static u32 keyGen(Rng* rng, MacKey** out, Context* ctx) {
    if (!out) return nullKeyHandle;
    *out = nullptr;
    if (!rng) return nullRng;
    Key* key;
    if (const u32 code = newKey(out, key, ctx)) return code;
    key->length = fullLength;
    const u32 code = qe_RngGetBytes(rng, fullLength, key->bytes, ctx);
    // newKey has already handed out the key, so it is taken back and the handle becomes null
    // again.
    if (code) keyDestroy(out, ctx);
    return code;
  }

  static u32 keyGet(const MacKey* object, u32* hashId, u32* keyLength, u8* bytes, Context*) {
    if (!object) return nullKey;
    if (object->type != keyType) return wrongKey;
    const auto* key = static_cast<const Key*>(object);
    // Written before the size check, so the caller learns the hash even when the buffer is too
    // small.
    if (hashId) *hashId = key->hashId;
    if (!bytes) {
      if (keyLength) *keyLength = key->length;
      return success;
    }
    if (!keyLength) return nullKeyLength;
    if (*keyLength < key->length) {
      *keyLength = key->length;
      return outputTooSmall;
    }
    // On success keyLength keeps the caller's value and is not lowered to the real length.
    std::memcpy(bytes, key->bytes, key->length);
    return success;
  }

  static u32 keyDestroy(MacKey** handle, Context* ctx) {
    if (!handle) return nullKeyHandle;
    if (!*handle) return nullKey;
    if ((*handle)->type != keyType) return wrongKey;
    destroy(static_cast<Key*>(*handle), ctx);
    *handle = nullptr;
    return success;
  }

  // The stored key fits a block, so start copies it without hashing it again. The context keeps no
  // pointer to the key, which may be destroyed first.
  static u32 beginV2(const MacKey* object, MacCtxV2** out, Context* ctx) {
    if (!object) return nullKey;
    if (object->type != keyType) return wrongKey;
    if (!out) return nullHandle;
    *out = nullptr;
    auto* mac = create<MacV2>(ctx);
    if (!mac) return noMemory;
    mac->type = macV2Type;
    const auto* key = static_cast<const Key*>(object);
    start(mac->mac, key->length, key->bytes, ctx);
    *out = mac;
    return success;
  }

  static u32 updateV2(MacCtxV2* object, u32 length, const u8* data, Context* ctx) {
    if (!object) return nullObject;
    if (object->type != macV2Type) return wrongObject;
    return hash(&static_cast<MacV2*>(object)->mac, length, data, ctx);
  }

  // The rules that the V2 operations share for the length of a tag. True when the tag can be
  // written; otherwise `code` is the answer.
  static bool fitTag(u32* tagLength, const u8* tag, u32& code) {
    // For SHA-256 a length of 100 is lowered to 32, 20 is kept and 15 is refused. A null tag asks
    // for the size and gets 32.
    if (!tagLength) {
      code = tag ? nullOutputLength : nullOutput;
    } else if (!tag) {
      *tagLength = fullLength;
      code = success;
    } else if (*tagLength < leastLength) {
      code = outputTooSmall;
    } else {
      *tagLength = std::min(*tagLength, fullLength);
      return true;
    }
    return false;
  }

  static u32 endV2(MacCtxV2** handle, u32* tagLength, u8* tag, Context* ctx) {
    if (!handle) return nullHandle;
    if (!*handle) return nullObject;
    if ((*handle)->type != macV2Type) return wrongObject;
    auto* mac = static_cast<MacV2*>(*handle);
    u32 code = success;
    // Without a tag the context is released only when both pointers are null; a size query or a
    // refused length leaves it usable.
    if (fitTag(tagLength, tag, code)) {
      readTag(mac->mac, *tagLength, tag, ctx);
    } else if (tagLength || tag) {
      return code;  // the context stays open
    }
    destroy(mac, ctx);
    *handle = nullptr;
    return code;
  }

  static u32 msgV2(const MacKey* object, u32 length, const u8* data, u32* tagLength, u8* tag,
                   Context* ctx) {
    if (!object) return nullKey;
    if (object->type != keyType) return wrongKey;
    if (!tagLength) return nullOutputLength;
    if (!tag) {
      *tagLength = fullLength;
      return success;
    }
    if (*tagLength < leastLength) return outputTooSmall;
    const auto* key = static_cast<const Key*>(object);
    // A length above fullLength is not lowered here as in endV2: end refuses it with
    // outputTooSmall.
    return msg(key->length, key->bytes, 0, length, data, *tagLength, tag, ctx);
  }

  static u32 ctxResetV2(MacCtxV2* object, Context* ctx) {
    if (!object) return nullObject;
    if (object->type != macV2Type) return wrongObject;
    return ctxReset(&static_cast<MacV2*>(object)->mac, 0, 0, ctx);
  }

  static u32 tagGetV2(MacCtxV2* object, u32* tagLength, u8* tag, Context* ctx) {
    if (!object) return nullObject;
    if (object->type != macV2Type) return wrongObject;
    u32 code = success;
    if (fitTag(tagLength, tag, code)) {
      readTag(static_cast<MacV2*>(object)->mac, *tagLength, tag, ctx);
    }
    return code;
  }

  static constexpr HmacEntries entries{.begin = begin,
                                       .hash = hash,
                                       .end = end,
                                       .msg = msg,
                                       .ctxReset = ctxReset,
                                       .tagGet = tagGet,
                                       .keySet = keySet,
                                       .keyGen = keyGen,
                                       .keyGet = keyGet,
                                       .keyDestroy = keyDestroy,
                                       .beginV2 = beginV2,
                                       .updateV2 = updateV2,
                                       .endV2 = endV2,
                                       .msgV2 = msgV2,
                                       .ctxResetV2 = ctxResetV2,
                                       .tagGetV2 = tagGetV2};
};

using HmacSha1 = Provider<Sha1, 4, typeHmacSha1, Type{}, Type{}>;

}  // namespace

namespace software {

// Only these three entries are set for SHA-1; the others stay null from the empty braces.
constinit const HmacEntries hmacSha1 = [] {
  HmacEntries entries{};
  entries.begin = HmacSha1::begin;
  entries.hash = HmacSha1::hash;
  entries.end = HmacSha1::end;
  return entries;
}();
constinit const HmacEntries hmacSha256 =
    Provider<Sha256, 6, typeHmacSha256, typeHmacSha256V2, typeHmacSha256Key>::entries;
constinit const HmacEntries hmacSha512 =
    Provider<Sha512, 8, typeHmacSha512, typeHmacSha512V2, typeHmacSha512Key>::entries;

}  // namespace software
}  // namespace qe
