#include "groups/sync/keys/speke_data.h"

#include "runtime/unbuilt.h"

namespace kgx::crypto {

SpekeData::SpekeData(const std::string& password, bool isProtected,
                     const yul::crypto::KpCrypto& crypto) {
  yul::unbuilt("kgx::crypto::SpekeData::SpekeData", password, isProtected, crypto);
}

SpekeData::SpekeData(PublicPrivateKeyPair keys, const yul::crypto::KpCrypto& crypto) {
  yul::unbuilt("kgx::crypto::SpekeData::SpekeData", keys, crypto);
}

std::optional<std::string> SpekeData::calculateSharedKey(const std::string& remotePublicKey) const {
  yul::unbuilt("kgx::crypto::SpekeData::calculateSharedKey", remotePublicKey);
}

}  // namespace kgx::crypto
