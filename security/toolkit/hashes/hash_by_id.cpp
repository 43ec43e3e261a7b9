/*
 * Routes hash calls to the provider that serves the hash. An id picks a row of the families table
 * when a hash begins; afterwards bits of the object's type word find the same row, so callers
 * needn't keep the id. The row names the context's table to call through and the code to return
 * when an entry is absent. qe_KDFConcatDerive is built on these calls and derives key bytes by
 * hashing a counter, the secret and the info for each block.
 */
#include <cstring>
#include <iterator>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"
#include "security/toolkit/register.h"

// Hashes that are named by a number when they begin and by their type word from then on.
namespace qe {

namespace {

struct Family {
  u32 kind;  // in the type word
  Code missing;
  Table<HashEntries> Context::*table;
  const HashEntries* own = nullptr;  // serves while nobody has registered another
};

// The position is the id less one, so rows can't be reordered: id 4 is the fourth row, whose kind
// is 0x000.
constexpr Family families[] = {
    {0x200, hashId1Missing, &Context::hashId1},
    {0x600, hashId2Missing, &Context::hashId2},
    {0x100, md5Missing, &Context::md5},
    {0x000, sha1Missing, &Context::sha1},
    {0x700, sha224Missing, &Context::sha224, &software::sha224},
    {0x300, sha256Missing, &Context::sha256},
    {0x400, sha384Missing, &Context::sha384, &software::sha384},
    {0x500, sha512Missing, &Context::sha512},
    {0x800, hashId9Missing, &Context::hashId9},
};

// Calls one entry, with ctx added as the last argument. The row's own table steps in only while
// the context's has no id; a registered table that lacks the entry gives the missing code instead.
template <class... Parameters, class... Arguments>
u32 dispatch(const Family& family, u32 (*HashEntries::*entry)(Parameters...), Context* ctx,
             Arguments... arguments) {
  if (!ctx) return nullContext;
  const auto& table = ctx->*family.table;
  const HashEntries& entries = table.id || !family.own ? table : *family.own;
  const auto function = entries.*entry;
  return function ? function(arguments..., ctx) : family.missing;
}

// Returns null for a kind outside the table, such as 0x900, which callers report as wrongObject.
const Family* familyOf(const HashCtx& hash) {
  for (const Family& family : families) {
    if ((hash.type & 0xF00) == family.kind) return &family;
  }
  return nullptr;
}

}  // namespace
}  // namespace qe

using namespace qe;

u32 qe_HashBeginById(u32 id, u32 digestLength, u32 reserved, HashCtx** out, Context* ctx) {
  if (id < 1 || id > std::size(families)) return hashUnsupported;
  return dispatch(families[id - 1], &HashEntries::begin, ctx, digestLength, reserved, out);
}

u32 qe_HashUpdate(HashCtx* hash, u32 length, const u8* data, Context* ctx) {
  if (!hash) return nullObject;
  const Family* family = familyOf(*hash);
  return family ? dispatch(*family, &HashEntries::hash, ctx, hash, length, data) : wrongObject;
}

u32 qe_HashDigestGet(const HashCtx* hash, u8* output, Context* ctx) {
  if (!hash) return nullObject;
  const Family* family = familyOf(*hash);
  return family ? dispatch(*family, &HashEntries::digestGet, ctx, hash, output) : wrongObject;
}

u32 qe_HashCtxReset(HashCtx* hash, Context* ctx) {
  if (!hash) return nullObject;
  const Family* family = familyOf(*hash);
  return family ? dispatch(*family, &HashEntries::ctxReset, ctx, hash) : wrongObject;
}

// The output is passed on unchecked, as null serves to discard a hash.
u32 qe_HashEnd(HashCtx** handle, u8* output, Context* ctx) {
  if (!handle) return nullHandle;
  if (!*handle) return nullObject;
  const Family* family = familyOf(**handle);
  return family ? dispatch(*family, &HashEntries::end, ctx, handle, output) : wrongObject;
}

// Needing 40 bytes from a 32-byte digest, the loop writes one whole block and the tail copies 8
// bytes of a second. The caller gives the first counter value.
u32 qe_KDFConcatDerive(u32 selector, u32 secretLength, const u8* secret, u32 infoLength,
                       const u8* info, u32 counter, u32 outputLength, u8* output, Context* ctx) {
  if (!output) return nullOutput;
  if (!outputLength) return outputTooSmall;
  if (infoLength && !info) return nullOptionalData;
  if (!secret) return nullInput;
  if (!secretLength) return badInputLength;
  if (selector < 0x102 || selector > 0x107) return kdfUnsupported;
  constexpr u32 digestLengths[] = {20, 28, 32, 48, 64, 16};
  // Selectors 0x102 to 0x107 stand for ids 4 to 9: 0x104 gives 32 bytes and id 6, the SHA-256 row.
  const u32 digestLength = digestLengths[selector - 0x102];
  const u32 id = selector - 0x102 + 4;

  HashCtx* hash = nullptr;
  u32 code = qe_HashBeginById(id, digestLength, 0, &hash, ctx);
  if (code) return code;
  const Code missing = families[id - 1].missing;
  // Feeds one block's input and moves the counter on, so it must run exactly once per block.
  const auto absorb = [&] {
    u8 counterBytes[4];
    storeBig(counter++, counterBytes);
    u32 code = qe_HashUpdate(hash, sizeof counterBytes, counterBytes, ctx);
    if (!code) code = qe_HashUpdate(hash, secretLength, secret, ctx);
    if (!code && infoLength) code = qe_HashUpdate(hash, infoLength, info, ctx);
    return code;
  };

  for (; !code && outputLength >= digestLength; outputLength -= digestLength) {
    code = absorb();
    if (code) break;
    code = qe_HashDigestGet(hash, output, ctx);
    // Ending frees the object, so a new one has to begin for the next block; otherwise the same
    // object is reset and used again.
    if (code == missing) {  // a provider that can only end
      code = qe_HashEnd(&hash, output, ctx);
      if (!code) code = qe_HashBeginById(id, digestLength, 0, &hash, ctx);
    } else if (!code) {
      code = qe_HashCtxReset(hash, ctx);
    }
    output += digestLength;
  }
  if (!code && outputLength) {
    // A digest is written whole, so the last one goes to scratch memory lest it run past the
    // output.
    const Scratch<u8> last(digestLength, ctx);
    code = last ? absorb() : noMemory;
    if (!code) code = qe_HashEnd(&hash, last.get(), ctx);
    if (!code) std::memcpy(output, last.get(), outputLength);
  }
  // The object is still there when the length was a multiple of the digest or a step failed. The
  // code is ignored, as ending without an output may itself report an error.
  if (hash) qe_HashEnd(&hash, nullptr, ctx);
  return code;
}
