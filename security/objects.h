#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "security/resource.h"
#include "security/toolkit/api.h"

// What the facade's operations share: toolkit objects with their owners, and strings as the toolkit
// takes them.
namespace yul::crypto {

inline const uint8_t* bytes(std::string_view text) {
  return reinterpret_cast<const uint8_t*>(text.data());
}
inline uint8_t* bytes(std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); }

// The toolkit counts with 32 bits.
inline uint32_t length(std::string_view text) {
  if (!std::in_range<uint32_t>(text.size()))
    throw crypto_error("Data too long", qe::badInputLength);
  return static_cast<uint32_t>(text.size());
}

inline constexpr uint32_t counterMode = 0x8007;  // with a counter of 128 bits

using AesParams = Resource<qe::SymParams>;
using AesKey = Resource<qe::SymKey>;
using EccParams = Resource<qe::EccParams>;
using EccKeyPair = Resource<qe::EccPrivateKey, qe::EccPublicKey>;

inline AesParams makeAesParams(uint32_t mode, qe::Rng* rng, qe::Context* ctx,
                               std::string_view text) {
  return {[=](auto out) { return qe_AESParamsCreate(mode, 128, rng, 0, out, ctx); },
          [=](auto handle) { return qe_AESParamsDestroy(handle, ctx); }, text};
}

// `create` makes the key from the parameters.
template <class Create>
AesKey makeAesKey(const AesParams& params, Create create, qe::Context* ctx, std::string_view text) {
  return {
      create,
      [params = params.get(), ctx](auto handle) { return qe_AESKeyDestroy(params, handle, ctx); },
      text};
}

inline EccParams makeEccParams(uint32_t curveId, qe::Rng* rng, qe::Context* ctx,
                               std::string_view text) {
  return {[=](auto out) { return qe_ECCParamsCreate(curveId, rng, nullptr, out, ctx); },
          [=](auto handle) { return qe_ECCParamsDestroy(handle, ctx); }, text};
}

template <class Create>
EccKeyPair makeEccKeyPair(const EccParams& params, Create create, qe::Context* ctx,
                          std::string_view text) {
  return {create,
          [params = params.get(), ctx](auto privateKey, auto publicKey) {
            return qe_ECCKeyDestroy(params, privateKey, publicKey, ctx);
          },
          text};
}

// How many bytes the curve's numbers take.
struct EccLengths {
  uint32_t field, order;
};
inline EccLengths lengthsOf(const EccParams& params, qe::Context* ctx, std::string_view text) {
  EccLengths lengths{};
  checkResult(qe_ECCParamsGet(params.get(), nullptr, &lengths.field, nullptr, nullptr, nullptr,
                              nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &lengths.order,
                              nullptr, nullptr, nullptr, nullptr, nullptr, ctx),
              text);
  return lengths;
}

// IVs of other lengths than AES takes are cut or filled with zeros.
inline std::string fitIv(std::string_view iv) {
  constexpr size_t ivLength = 16;
  std::string fitted(iv.substr(0, ivLength));
  fitted.resize(ivLength);
  return fitted;
}

}  // namespace yul::crypto
