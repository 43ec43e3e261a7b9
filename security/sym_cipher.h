#pragma once

#include <string>
#include <string_view>

#include "security/kp_crypto.h"
#include "security/resource.h"

namespace qe {
struct SymCtx;
struct SymKey;
struct SymParams;
}  // namespace qe

namespace yul::crypto {

// AES in counter mode over a long stream that comes in pieces of any size, in one direction. Every
// output is as long as its input and goes behind what the string holds.
class SymCipher {
 public:
  SymCipher(const KpCrypto&, std::string_view key);  // with a random IV
  SymCipher(const KpCrypto&, std::string_view key, std::string iv);

  const std::string& iv() const { return iv_; }

  void encrypt(std::string_view input, std::string& output);
  void decrypt(std::string_view input, std::string& output);

 private:
  Resource<qe::SymParams> params_;
  Resource<qe::SymKey> key_;
  std::string iv_;
  const KpCrypto& crypto_;
  Resource<qe::SymCtx> cipher_;
};

}  // namespace yul::crypto
