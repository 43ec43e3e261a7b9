/*
 * Builds and tears down the context whose hooks carry memory and time for the toolkit. Creation
 * takes the object's own memory from the caller's allocator, zero-fills it and then stores the
 * hooks, so the tables and the finaliser start out null. Destruction works through the hooks that
 * are stored in the object itself.
 */
#include "security/toolkit/context.h"

#include <cstdlib>
#include <cstring>

#include "security/toolkit/register.h"

using qe::Context;

uint32_t qe_GlobalCtxCreate(decltype(Context::alloc) alloc, decltype(Context::release) release,
                            decltype(Context::copy) copy, decltype(Context::compare) compare,
                            decltype(Context::fill) fill, decltype(Context::time) time,
                            void* userData, Context** out) {
  if (!alloc || !release || !copy || !compare || !fill || !time) return qe::nullArgument;
  if (!out) return qe::nullContextHandle;
  *out = static_cast<Context*>(alloc(sizeof(Context), userData));
  // The handle is already null here, so a failed allocation costs the caller its former value.
  if (!*out) return qe::noMemory;
  fill(*out, 0, sizeof(Context), userData);
  (*out)->alloc = alloc;
  (*out)->release = release;
  (*out)->compare = compare;
  (*out)->copy = copy;
  (*out)->fill = fill;
  (*out)->time = time;
  (*out)->userData = userData;
  return qe::success;
}

uint32_t qe_GlobalCtxCreateDefault(Context** out) {
  return qe_GlobalCtxCreate(
      [](uint32_t size, void*) { return std::malloc(size); },
      [](void* pointer, void*) { std::free(pointer); },
      [](void* to, const void* from, uint32_t length, void*) { std::memcpy(to, from, length); },
      [](const void* a, const void* b, uint32_t length, void*) {
        return std::memcmp(a, b, length);
      },
      [](void* pointer, int value, uint32_t length, void*) { std::memset(pointer, value, length); },
      [](void*) { return std::time(nullptr); }, nullptr, out);
}

uint32_t qe_GlobalCtxDestroy(Context** handle) {
  if (!handle) return qe::nullContextHandle;
  Context* ctx = *handle;
  if (!ctx) return qe::nullContext;
  if (ctx->finaliser) ctx->finaliser(ctx);
  // The wipe below clears the hooks too, so the two values that the release needs are copied out
  // first.
  const auto release = ctx->release;
  void* const userData = ctx->userData;
  qe_CtxMemSet(ctx, 0, sizeof(Context), ctx);
  release(ctx, userData);
  *handle = nullptr;
  return qe::success;
}
