#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "security/secret.h"

namespace yul::crypto {

// Keeps the user's secret material by name, and does what needs his own long-term key pairs: one
// for signing, one for encryption, both on secp521r1. Strings hold bytes; failures are
// crypto_error. A prefix (security/prefix.h) ties a signature to its context.
class KeyStore {
 public:
  virtual ~KeyStore() = default;

  virtual void generateKeyPairs() = 0;  // the long-term pairs; replaces existing ones
  virtual void signingPublicKey(std::string& key) = 0;
  virtual void encryptionPublicKey(std::string& key) = 0;

  // New keys, stored under the names.
  virtual void generateSpekeKeyPair(const std::string& publicName, const std::string& privateName,
                                    std::string_view password) = 0;
  virtual void generateSymmetricKey(const std::string& name) = 0;

  virtual void store(const std::string& name, std::string_view value) = 0;
  virtual void load(const std::string& name, std::string& value) = 0;
  virtual void remove(const std::string& name) = 0;  // also when there is none
  virtual void removeAll() = 0;
  // Many at once, in one write; those without a value are removed.
  using Changes = std::map<std::string, std::optional<Secret>>;
  virtual void change(const Changes& changes) = 0;
  virtual std::int32_t keyNotFoundCode() const = 0;  // of load's error for a missing name

  // A signature is two numbers, of which s always comes first.
  virtual void signDigest(std::string_view digest, std::string& s, std::string& r) = 0;
  virtual void sign(std::string_view prefix, std::string_view data, std::string& s,
                    std::string& r) = 0;
  // By a public key that is stored under the name.
  virtual bool verifyDigest(const std::string& publicName, std::string_view digest,
                            std::string_view s, std::string_view r) = 0;
  virtual bool verify(std::string_view s, std::string_view r, std::string_view prefix,
                      std::string_view data, const std::string& publicName) = 0;

  // What the user and the owner of a stored public key share, or two stored keys.
  virtual void sharedSecret(const std::string& remoteName, std::string& secret) = 0;
  virtual void sharedSecretOf(const std::string& publicName, const std::string& privateName,
                              std::string& secret) = 0;

  // Under a key derived from a stored one. Encryption appends to the output, decryption replaces
  // it.
  virtual void encryptWithSecret(std::string_view input, std::string_view extraSecret,
                                 std::string_view iv, std::string_view sharedInfo,
                                 const std::string& name, std::string& output) = 0;
  virtual void decryptWithSecret(std::string_view input, std::string_view extraSecret,
                                 std::string_view iv, std::string_view sharedInfo,
                                 const std::string& name, std::string& output) = 0;
};

}  // namespace yul::crypto
