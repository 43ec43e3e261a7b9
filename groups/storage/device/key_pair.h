#pragma once

#include <optional>
#include <string>

namespace kgx::utils {
class DataBuffer;
}

namespace kgx::crypto {

// Keys on the curve of the groups engine; either may be missing.
struct PublicPrivateKeyPair {
  std::string publicKey;
  std::string privateKey;

  void serialize(utils::DataBuffer& out) const;
  // Nothing, with the position as it was, when the buffer holds no whole pair.
  static std::optional<PublicPrivateKeyPair> create(utils::DataBuffer& in);

  friend bool operator==(const PublicPrivateKeyPair&, const PublicPrivateKeyPair&) = default;
};

}  // namespace kgx::crypto
