#pragma once

#include <cstdint>

// The objects that providers create and callers only hold. Each begins with a word that tells its
// type; providers derive their records from these.
namespace qe {

struct Context;

enum Type : uint32_t {
  typeRsaParams = 0x103,
  typeRsaPublicKey = 0x104,
  typeRsaPrivateKey = 0x105,
  typeEccParams = 0x2001,
  typeEccPrivateKey = 0x2002,
  typeEccPublicKey = 0x2003,
  typeAesParams = 0x3200,
  typeAesEncryptKey = 0x3201,
  typeAesDecryptKey = 0x3202,
  typeAesKey = 0x3203,
  typeAesCtx = 0x3204,
  typePaddedStream = 0x3F00,
  typeSha1 = 0x4001,
  typeMd5 = 0x4101,
  typeSha256 = 0x4301,
  typeSha384 = 0x4401,
  typeSha512 = 0x4501,
  typeSha224 = 0x4701,
  typeHmacSha1 = 0x4A01,
  typeHmacSha256 = 0x4A03,
  typeHmacSha512 = 0x4A05,
  typeHmacSha256V2 = 0x4B03,
  typeHmacSha512V2 = 0x4B05,
  typeHmacSha256Key = 0x4B0A,
  typeHmacSha512Key = 0x4B0C,
  typeRng = 0x5000,
  typeRngState = 0x5001,
  typeFipsRngState = 0x5002,
  typeCcm = 0x6000,
  typeCcmStar = 0x6001,
  typeCcmCtx = 0x6003,
  typeCcmStarCtx = 0x6004,
  typeProgress = 0xE000,
};

struct Object {
  uint32_t type;
};

struct SymParams : Object {};
struct SymKey : Object {};
struct SymCtx : Object {};  // refers to its parameters and key, which must outlive it
struct PadStream : Object {};
struct ModeKey : Object {};
struct ModeCtx : Object {};
struct HashCtx : Object {};
struct MacKey : Object {};
struct MacCtx : Object {};
struct MacCtxV2 : Object {};  // refers to its key
struct RsaParams : Object {};
struct RsaPrivateKey : Object {};
struct RsaPublicKey : Object {};
struct EccParams : Object {};
struct EccPrivateKey : Object {};
struct EccPublicKey : Object {};

// A random generator as its provider makes it and `qe_RngGetBytes` uses it. With the guard flag
// set, the state lies in `parked` between calls.
struct RngState : Object {};
struct Rng : Object {
  void (*destroy)(RngState*, Context*);
  uint32_t (*generate)(RngState*, uint32_t seedLength, const uint8_t* seed, uint32_t length,
                       uint8_t* output, Context*);
  uint32_t (*reseed)(RngState*, uint32_t seedLength, const uint8_t* seed, Context*);
  uint32_t guarded;
  RngState* active;
  RngState* parked;
};

// What a caller may hand to long operations, which call it between their steps.
struct Progress : Object {
  void* argument;
  void (*function)(void* argument);
};

inline void report(const Progress* progress) {
  if (progress && progress->type == typeProgress) progress->function(progress->argument);
}

}  // namespace qe
