#pragma once

#include <memory>
#include <type_traits>

#include "security/toolkit/context.h"
#include "security/toolkit/engine/curve.h"

// What the sources of the software ECC provider share: its objects, encodings of points and
// numbers, and the entries by group.
namespace qe::ecc {

struct Params : EccParams {
  u32 mode;  // bit 0: imported points must have the format that bits 1 and 2 tell
  EcCurve* curve;
  Rng* rng;  // may be null

  u32 fieldLength() const { return curve->prime->bytes(); }
  u32 orderLength() const { return curve->order->bytes(); }
};

struct PrivateKey : EccPrivateKey {
  u32 d[EcField::maxWords];  // not always below the order
};

struct PublicKey : EccPublicKey {
  EcPoint point;
};

inline const Params& get(const EccParams* object) { return *static_cast<const Params*>(object); }
inline const PrivateKey& get(const EccPrivateKey* object) {
  return *static_cast<const PrivateKey*>(object);
}
inline const PublicKey& get(const EccPublicKey* object) {
  return *static_cast<const PublicKey*>(object);
}

// What most operations check of a key and its parameters, in this order.
template <class Key>
u32 check(const EccParams* params, const Key* key) {
  constexpr bool isPrivate = std::is_same_v<Key, EccPrivateKey>;
  if (!key) return isPrivate ? nullPrivateKey : nullPublicKey;
  if (!params) return nullParams;
  if (params->type != typeEccParams) return wrongParams;
  if (isPrivate) return key->type == typeEccPrivateKey ? success : wrongPrivateKey;
  return key->type == typeEccPublicKey ? success : wrongPublicKey;
}

// Wipes and releases keys.
struct Destroyer {
  Context* ctx;
  void operator()(PrivateKey* key) const { destroy(key, ctx); }
  void operator()(PublicKey* key) const {
    if (key->point.ownedLength) qe_CtxSecureFree(key->point.table, key->point.ownedLength, ctx);
    destroy(key, ctx);
  }
};
template <class Key>
using Owner = std::unique_ptr<Key, Destroyer>;

// A new key, all zero but its type; null when memory is short.
Owner<PrivateKey> createPrivateKey(Context*);
Owner<PublicKey> createPublicKey(Context*);

// A scalar that is wiped at the end of its scope.
class SecretScalar {
 public:
  explicit SecretScalar(Context* ctx) : ctx_(ctx) {}
  ~SecretScalar() { qe_CtxMemSet(words_, 0, sizeof words_, ctx_); }
  SecretScalar(const SecretScalar&) = delete;
  SecretScalar& operator=(const SecretScalar&) = delete;

  operator u32*() { return words_; }

 private:
  u32 words_[EcField::maxWords] = {};
  Context* ctx_;
};

// The leftmost `bits` bits of a digest as a number.
void digestToScalar(u32 bits, u32 digestLength, const u8* digest, u32* scalar);

// The operations, each source file's in a row.
EccEntries::Sign dsaSign, nrSign;
EccEntries::Verify dsaVerify, nrVerify;

EccEntries::RawShared dhRaw, dhCofacRaw;
EccEntries::Shared dh, dhCofac, dhKdfIeee;
Entry<decltype(EccEntries::dhCofacRawXySharedGen)> dhCofacRawXy;
Entry<decltype(EccExtEntries::mqvSharedGen)> mqv;
Entry<decltype(EccExtEntries::mqvRawSharedGen)> mqvRaw;

Entry<decltype(EccEntries::iesEncrypt)> iesEncrypt;
Entry<decltype(EccEntries::iesDecrypt)> iesDecrypt;
Entry<decltype(EccEntries::iesKdfXorEncrypt)> iesKdfXorEncrypt;
Entry<decltype(EccEntries::iesKdfXorDecrypt)> iesKdfXorDecrypt;

Entry<decltype(EccExtEntries::qvPubKeyReconstGen)> qvPubKeyReconstGen;
EccExtEntries::DerivePrivate qvPriKeyReconstGen, qvPriKeyDerive;
Entry<decltype(EccExtEntries::qvPriKeyValidate)> qvPriKeyValidate;
Entry<decltype(EccExtEntries::qvPubKeyConv)> qvPubKeyConv;

Entry<decltype(EccExtEntries::spekeKeyGen)> spekeKeyGen;

}  // namespace qe::ecc

enum class EcFormat { uncompressed, compressed, hybrid };

// The format in which the parameters encode points, and its length.
EcFormat qe_ECFormatOfMode(const qe::ecc::Params&, uint32_t* length);
// Those of an encoded point, by its first byte. 0xE11E: there is no such format, or the parameters
// are strict and have another.
uint32_t qe_ECFormatCheck(const qe::ecc::Params&, uint8_t first, EcFormat*, uint32_t* length);
// 0xE129: the output is too short. 0xFF00: the point is infinity, which has no encoding.
uint32_t qe_ECPointEncode(const qe::EcCurve&, const qe::EcPoint&, EcFormat, uint32_t length,
                          uint8_t* out);
// Checks that the point is on the curve. 0xE129: there are fewer bytes than the format needs; more
// are ignored.
uint32_t qe_ECPointDecode(const qe::EcCurve&, uint32_t length, const uint8_t* bytes,
                          qe::EcPoint& out);

// Cuts a digest to its leftmost `bits` bits as a number; a shorter one stays.
void qe_ECHashToInteger(uint32_t bits, uint32_t* length, uint8_t* digest);

// Makes one key or both. The private key is the given one, or random; the public key is the given
// one, or that of the private key, which needn't be asked for. Handles get null on failure.
uint32_t qe_ECKeyPairGen(const qe::EccParams*, uint32_t privateLength, const uint8_t* privateKey,
                         uint32_t publicLength, const uint8_t* publicKey, qe::EccPrivateKey**,
                         qe::EccPublicKey**, qe::Context*);
