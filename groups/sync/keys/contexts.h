#pragma once

#include <optional>
#include <string_view>

#include "groups/storage/device/key_pair.h"
#include "security/objects.h"

namespace kgx::crypto {

// An instance of the toolkit with its software providers only, for the length of one operation.
// Everything here throws yul::crypto::crypto_error.
class ToolkitContext {
 public:
  enum Randomness { WithoutRng, WithRng };

  explicit ToolkitContext(Randomness randomness);

  qe::Context* context() const { return context_.get(); }
  qe::Rng* rng() const { return rng_ ? rng_->get() : nullptr; }

 private:
  yul::crypto::Resource<qe::Context> context_;
  std::optional<yul::crypto::Resource<qe::Rng>> rng_;
};

// The same with the curve secp521r1 and one key pair on it.
class EccContext : public ToolkitContext {
 public:
  static constexpr std::uint32_t privateKeySize = 66, publicKeySize = 67;

  explicit EccContext(Randomness randomness);

  void setCompressed();
  void setKey(std::string_view privateKey, std::string_view publicKey);  // either may be empty
  void generate();
  PublicPrivateKeyPair getKeys() const;  // after setCompressed

  qe::EccParams* params() const { return params_.get(); }
  qe::EccPrivateKey* privateKey() const { return keys_ ? keys_->get<0>() : nullptr; }
  qe::EccPublicKey* publicKey() const { return keys_ ? keys_->get<1>() : nullptr; }

 private:
  void prv_makeKeys(const yul::crypto::EccKeyPair::Function& create, const char* failure);

  yul::crypto::EccParams params_;
  std::optional<yul::crypto::EccKeyPair> keys_;
};

}  // namespace kgx::crypto
