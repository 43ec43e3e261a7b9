/*
 * Implements the cryptographic part of the key store interface and leaves the storage methods,
 * such as load, store and remove, abstract. A derived class supplies those, and the methods here
 * call load and store for every key they read or create. How the bytes are kept can therefore
 * change without touching the cryptography.
 */
#pragma once

#include "security/key_store/key_store.h"

namespace yul::crypto {
class KpCrypto;
}

namespace kmx::crypto {

// All cryptography of a key store; who derives from it keeps the bytes. A key pair is two of them,
// its name with "_public" and with "_private".
class KeyStore : public yul::crypto::KeyStore {
 public:
  // Keeps only a reference, so the crypto object must outlive the key store.
  explicit KeyStore(const yul::crypto::KpCrypto& crypto) : crypto_(crypto) {}
  KeyStore(const KeyStore&) = delete;
  KeyStore& operator=(const KeyStore&) = delete;

  void generateKeyPairs() override;
  void signingPublicKey(std::string& key) override;
  void encryptionPublicKey(std::string& key) override;
  void generateSpekeKeyPair(const std::string& publicName, const std::string& privateName,
                            std::string_view password) override;
  void generateSymmetricKey(const std::string& name) override;
  void signDigest(std::string_view digest, std::string& s, std::string& r) override;
  void sign(std::string_view prefix, std::string_view data, std::string& s,
            std::string& r) override;
  bool verifyDigest(const std::string& publicName, std::string_view digest, std::string_view s,
                    std::string_view r) override;
  bool verify(std::string_view s, std::string_view r, std::string_view prefix,
              std::string_view data, const std::string& publicName) override;
  void sharedSecret(const std::string& remoteName, std::string& secret) override;
  void sharedSecretOf(const std::string& publicName, const std::string& privateName,
                      std::string& secret) override;
  void encryptWithSecret(std::string_view input, std::string_view extraSecret, std::string_view iv,
                         std::string_view sharedInfo, const std::string& name,
                         std::string& output) override;
  void decryptWithSecret(std::string_view input, std::string_view extraSecret, std::string_view iv,
                         std::string_view sharedInfo, const std::string& name,
                         std::string& output) override;

 private:
  // Defined in the source file, which keeps the types of the qe library out of this header.
  struct PrivateKey;

  // Takes the name without a suffix, and replaces both halves if they exist.
  void prv_generateEccKeyPair(const std::string& name);
  // The one place where the key for encryptWithSecret and decryptWithSecret is made, so that the
  // two can't drift apart.
  void prv_deriveKey(std::string_view extraSecret, std::string_view sharedInfo,
                     const std::string& name, std::string& key);

  // Source of the library context, the random numbers, the hashes and the symmetric ciphers.
  const yul::crypto::KpCrypto& crypto_;
};

}  // namespace kmx::crypto
