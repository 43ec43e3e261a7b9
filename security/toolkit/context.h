#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <type_traits>

#include "security/toolkit/codes.h"
#include "security/toolkit/providers.h"

// The toolkit's global context: the hooks through which all of the toolkit reaches memory and
// time, and the table of entries of each algorithm family. One thread uses a context at a time.
namespace qe {

// The entries that a provider registered, and the id it gave.
template <class Entries>
struct Table : Entries {
  uint32_t id = 0;
};

struct Context {
  void* (*alloc)(uint32_t size, void* userData);
  void (*release)(void* pointer, void* userData);
  int (*compare)(const void* a, const void* b, uint32_t length, void* userData);
  void (*copy)(void* destination, const void* source, uint32_t length, void* userData);
  void (*fill)(void* pointer, int value, uint32_t length, void* userData);
  time_t (*time)(void* userData);
  void* userData;
  void (*finaliser)(Context*);  // called first by destruction when set

  Table<AesEntries> aes;
  Table<ModeEntries> mode1, mode2;  // CCM and CCM*
  Table<CurveEntries> curves;
  Table<EccEntries> ecc;
  Table<EccExtEntries> eccExt;
  Table<RsaEntries> rsa;
  Table<HashEntries> sha1, sha256, sha512, md5;
  Table<HashEntries> sha224, sha384, hashId1, hashId2, hashId9;  // for providers of others
  Table<HmacEntries> hmacSha256, hmacSha512;
  Table<KdfEntries> kdf;
  Table<ZModEntries> zmod;
  Table<RngEntries> rng;
};

}  // namespace qe

// Without one of the hooks: 0xE119, without a handle: 0xEF02.
uint32_t qe_GlobalCtxCreate(decltype(qe::Context::alloc), decltype(qe::Context::release),
                            decltype(qe::Context::copy), decltype(qe::Context::compare),
                            decltype(qe::Context::fill), decltype(qe::Context::time),
                            void* userData, qe::Context** out);
// With malloc, free and their like.
uint32_t qe_GlobalCtxCreateDefault(qe::Context** out);
uint32_t qe_GlobalCtxDestroy(qe::Context** handle);

// Memory through the hooks. A fill goes through a pointer, so no optimiser drops the one that
// wipes a secret.
inline void* qe_CtxAlloc(uint32_t size, qe::Context* ctx) {
  return ctx->alloc(size, ctx->userData);
}
inline void qe_CtxFree(void* pointer, qe::Context* ctx) { ctx->release(pointer, ctx->userData); }
inline void qe_CtxMemCopy(void* to, const void* from, uint32_t length, qe::Context* ctx) {
  ctx->copy(to, from, length, ctx->userData);
}
inline int qe_CtxMemCompare(const void* a, const void* b, uint32_t length, qe::Context* ctx) {
  return ctx->compare(a, b, length, ctx->userData);
}
inline void qe_CtxMemSet(void* pointer, int value, uint32_t length, qe::Context* ctx) {
  ctx->fill(pointer, value, length, ctx->userData);
}
inline void qe_CtxSecureFree(void* pointer, uint32_t length, qe::Context* ctx) {
  if (pointer) qe_CtxMemSet(pointer, 0, length, ctx);
  qe_CtxFree(pointer, ctx);
}

namespace qe {

// A new zero-filled object or null. T is a plain record.
template <class T>
T* create(Context* ctx) {
  static_assert(std::is_trivially_destructible_v<T> && sizeof(T) < UINT32_MAX);
  void* memory = qe_CtxAlloc(sizeof(T), ctx);
  if (!memory) return nullptr;
  qe_CtxMemSet(memory, 0, sizeof(T), ctx);
  return static_cast<T*>(memory);
}

// Wipes and releases what `create` made.
template <class T>
void destroy(T* object, Context* ctx) {
  qe_CtxSecureFree(object, sizeof(T), ctx);
}

// `count` zero-filled elements that are wiped and released at the end of the scope. False when
// there was no memory for them.
template <class T>
class Scratch {
 public:
  Scratch(uint32_t count, Context* ctx) : ctx_(ctx) {
    if (count > UINT32_MAX / sizeof(T)) return;
    size_ = count ? static_cast<uint32_t>(count * sizeof(T)) : 1;  // not every hook allocates 0
    data_ = static_cast<T*>(qe_CtxAlloc(size_, ctx));
    if (data_) qe_CtxMemSet(data_, 0, size_, ctx);
  }
  ~Scratch() {
    if (data_) qe_CtxSecureFree(data_, size_, ctx_);
  }
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;

  explicit operator bool() const { return data_; }
  T* get() const { return data_; }
  T& operator[](size_t i) const { return data_[i]; }

 private:
  T* data_ = nullptr;
  uint32_t size_ = 0;
  Context* ctx_;
};

// Wipes a local variable at the end of its scope.
template <class T>
class Wiper {
 public:
  Wiper(T& value, Context* ctx) : value_(value), ctx_(ctx) {}
  ~Wiper() { qe_CtxMemSet(&value_, 0, sizeof(T), ctx_); }
  Wiper(const Wiper&) = delete;
  Wiper& operator=(const Wiper&) = delete;

 private:
  T& value_;
  Context* ctx_;
};

// Compares tags and other secrets in a time that tells nothing about them.
inline bool equalSecrets(const uint8_t* a, const uint8_t* b, uint32_t length) {
  uint8_t difference = 0;
  for (uint32_t i = 0; i < length; ++i) difference |= a[i] ^ b[i];
  return difference == 0;
}

}  // namespace qe
