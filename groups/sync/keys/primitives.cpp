#include "groups/sync/keys/primitives.h"

#include "runtime/unbuilt.h"

namespace kgx::crypto {

std::optional<PublicPrivateKeyPair> generateRandomKeyPair() {
  yul::unbuilt("kgx::crypto::generateRandomKeyPair");
}

std::optional<std::string> calculateMessageSignature(const std::string& privateKey,
                                                     std::string_view message) {
  yul::unbuilt("kgx::crypto::calculateMessageSignature", privateKey, message);
}

bool verifyMessageSignature(const std::string& publicKey, std::string_view message,
                            std::string_view signature) {
  yul::unbuilt("kgx::crypto::verifyMessageSignature", publicKey, message, signature);
}

std::optional<std::string> calculateMessageDigest(std::string_view key, std::string_view message) {
  yul::unbuilt("kgx::crypto::calculateMessageDigest", key, message);
}

std::optional<std::string> findHash(std::string_view password, std::string_view uniqueName,
                                    std::string_view salt) {
  yul::unbuilt("kgx::crypto::findHash", password, uniqueName, salt);
}

}  // namespace kgx::crypto
