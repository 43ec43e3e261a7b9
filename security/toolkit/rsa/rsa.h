#pragma once

#include <array>
#include <memory>

#include "security/toolkit/context.h"
#include "security/toolkit/engine/rsa_numbers.h"

// The entries of the software RSA providers that make, read and destroy objects, and what those
// share with the operations. The two providers differ only in whether their parameters make private
// operations blind the input.
namespace qe::rsa {

Entry<decltype(RsaEntries::paramsCreate)> paramsCreate, paramsCreateBlinding;
Entry<decltype(RsaEntries::paramsGet)> paramsGet;
Entry<decltype(RsaEntries::paramsDestroy)> paramsDestroy;
Entry<decltype(RsaEntries::keyGen)> keyGen;
Entry<decltype(RsaEntries::keySet)> keySet;
Entry<decltype(RsaEntries::keyGetV2)> keyGetV2;
Entry<decltype(RsaEntries::keyDestroy)> keyDestroy;
Entry<decltype(RsaEntries::keyPairCopy)> keyPairCopy;
Entry<decltype(RsaEntries::keyPairExportData)> keyPairExportData;
Entry<decltype(RsaEntries::keyPairImportData)> keyPairImportData;
Entry<decltype(RsaEntries::nSizeGet)> nSizeGet;

// A key's numbers as callers give and take them: big-endian, each with its length. One without a
// length isn't there, or isn't asked for.
struct NumberIn {
  u32 length;
  const u8* bytes;
  explicit operator bool() const { return length && bytes; }
};
struct NumberOut {
  u32* length;
  u8* bytes;
};
using KeyIn = std::array<NumberIn, numberCount>;
using KeyOut = std::array<NumberOut, numberCount>;

u32 setKeys(const RsaParams*, const KeyIn&, RsaPrivateKey**, RsaPublicKey**, Context*);
u32 getKeys(const RsaParams*, const RsaPrivateKey*, const RsaPublicKey*, const KeyOut&);

struct KeyDestroyer {
  Context* ctx;
  void operator()(PrivateKey* key) const;
  void operator()(PublicKey* key) const;
};
template <class AnyKey>
using KeyOwner = std::unique_ptr<AnyKey, KeyDestroyer>;

// An empty key for the parameters' modulus; null where memory is short.
template <class AnyKey>
KeyOwner<AnyKey> createKey(const Params& params, Context* ctx);

// Takes an exponent over, or 65537 where none is given.
template <class AnyKey>
u32 setExponent(AnyKey& key, const NumberIn& exponent);

}  // namespace qe::rsa
