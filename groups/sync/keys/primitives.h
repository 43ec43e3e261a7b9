#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "groups/forward.h"
#include "groups/storage/device/key_pair.h"

namespace kgx::crypto {

// The engine's own cryptography, on the curve secp521r1. Unless a line says otherwise, a failure is
// logged and answers nothing.
std::optional<PublicPrivateKeyPair> generateRandomKeyPair();
// For a join to a plain group: the base point of the pair comes from the secret.
std::optional<PublicPrivateKeyPair> generateEncryptionKeysUnprotected(
    std::string_view secret, const yul::crypto::KpCrypto& crypto);

// R, then s.
std::optional<std::string> calculateMessageSignature(const std::string& privateKey,
                                                     std::string_view message);
// Throws yul::crypto::crypto_error for what is no signature.
bool verifyMessageSignature(const std::string& publicKey, std::string_view message,
                            std::string_view signature);

// HMAC-SHA512.
std::optional<std::string> calculateMessageDigest(std::string_view key, std::string_view message);
// What is kept of a group's admin password: 64 bytes.
std::optional<std::string> findHash(std::string_view password, std::string_view uniqueName,
                                    std::string_view salt);

}  // namespace kgx::crypto
