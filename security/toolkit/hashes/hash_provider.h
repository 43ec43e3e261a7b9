/*
 * Makes a table of C-style entries from a hash class, so that one set of argument checks serves
 * each such class. begin creates the object, update feeds it, and end writes the digest and
 * destroys it; msg runs the three in a row. The object's type is compared before each cast to the
 * class.
 */
#pragma once

#include "security/toolkit/context.h"

namespace qe {

// The entries of a hash whose class is a record with `objectType`, `digestLength`, `reset`,
// `update` and `finish`, as those of sha.h.
template <class Hash>
struct HashProvider {
  // The handle is cleared before anything else can fail, so after an error it is null. Only the
  // hash's exact digest length is accepted.
  static u32 begin(u32 digestLength, u32, HashCtx** out, Context* ctx) {
    if (!out) return nullHandle;
    *out = nullptr;
    if (digestLength != Hash::digestLength) return badDigestLength;
    auto* hash = create<Hash>(ctx);
    if (!hash) return noMemory;
    hash->reset();
    *out = hash;
    return success;
  }

  static u32 update(HashCtx* object, u32 length, const u8* data, Context*) {
    if (!object) return nullObject;
    // Empty input succeeds even with null data, so this test has to precede the next.
    if (!length) return success;
    if (!data) return nullInput;
    if (object->type != Hash::objectType) return wrongObject;
    static_cast<Hash*>(object)->update(length, data);
    return success;
  }

  // A null digest discards the hash: the object is still destroyed and the handle cleared, but
  // nullOutput is returned.
  static u32 end(HashCtx** handle, u8* digest, Context* ctx) {
    if (!handle) return nullHandle;
    if (!*handle) return nullObject;
    if ((*handle)->type != Hash::objectType) return wrongObject;
    auto* hash = static_cast<Hash*>(*handle);
    if (digest) hash->finish(digest);
    destroy(hash, ctx);
    *handle = nullptr;
    return digest ? success : nullOutput;
  }

  static u32 digestGet(const HashCtx* object, u8* digest, Context* ctx) {
    if (!object) return nullObject;
    if (!digest) return nullOutput;
    if (object->type != Hash::objectType) return wrongObject;
    // Finishing alters the state, so it is done on a copy and the caller can go on feeding the
    // original. The wiper is declared after the copy and so runs while the copy still exists.
    Hash copy = *static_cast<const Hash*>(object);
    const Wiper wiper(copy, ctx);
    copy.finish(digest);
    return success;
  }

  static u32 ctxReset(HashCtx* object, Context* ctx) {
    if (!object) return nullObject;
    if (object->type != Hash::objectType) return wrongObject;
    auto* hash = static_cast<Hash*>(object);
    // This clears the type word as well, so reset() must restore it for later calls to accept the
    // object.
    qe_CtxMemSet(hash, 0, sizeof *hash, ctx);
    hash->reset();
    return success;
  }

  static u32 ctxDuplicate(const HashCtx* object, HashCtx** out, Context* ctx) {
    if (!object) return nullObject;
    if (!out) return nullHandle;
    if (object->type != Hash::objectType) return wrongObject;
    auto* hash = create<Hash>(ctx);
    if (!hash) return noMemory;
    *hash = *static_cast<const Hash*>(object);
    *out = hash;
    return success;
  }

  static u32 msg(u32 digestLength, u32 reserved, u32 length, const u8* data, u8* digest,
                 Context* ctx) {
    HashCtx* hash = nullptr;
    if (const u32 code = begin(digestLength, reserved, &hash, ctx)) return code;
    const u32 code = update(hash, length, data, ctx);
    // Runs even when update failed, or the object would leak. It then gets no digest to write, and
    // update's code is the one returned.
    const u32 ended = end(&hash, code ? nullptr : digest, ctx);
    return code ? code : ended;
  }

  static constexpr HashEntries entries{.begin = begin,
                                       .hash = update,
                                       .end = end,
                                       .digestGet = digestGet,
                                       .ctxReset = ctxReset,
                                       .ctxDuplicate = ctxDuplicate,
                                       .msg = msg};
};

}  // namespace qe
