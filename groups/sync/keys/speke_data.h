#pragma once

#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/storage/device/key_pair.h"

namespace kgx::crypto {

// A key pair that is tied to a password: two of the same password agree on a key. The constructors
// throw utils::group_error.
class SpekeData {
 public:
  SpekeData(const std::string& password, bool isProtected, const yul::crypto::KpCrypto& crypto);
  SpekeData(const std::optional<PublicPrivateKeyPair>& keys, const yul::crypto::KpCrypto& crypto);

  const PublicPrivateKeyPair& keys() const { return keys_; }
  const std::string& publicKey() const { return keys_.publicKey; }
  // 64 bytes.
  std::optional<std::string> calculateSharedKey(const std::string& remotePublicKey) const;

 private:
  PublicPrivateKeyPair keys_;
  const yul::crypto::KpCrypto* crypto_;
};

}  // namespace kgx::crypto
