#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "security/crypto_error.h"

namespace qe {
struct Context;
struct Rng;
}  // namespace qe
namespace yul::pin {
class Pin;
}

namespace yul::crypto {

// The cryptography of the whole system. There is one object, made by the root object and used on
// the main-loop thread. Every failure is a `crypto_error`; what the output of a failed operation
// holds is to be thrown away. Strings hold bytes.
class KpCrypto {
 public:
  KpCrypto();
  KpCrypto(const KpCrypto&) = delete;
  KpCrypto& operator=(const KpCrypto&) = delete;

  // Random numbers. No count may be 0.
  void generateRandom(size_t count, void* destination) const;
  void randomBytes(size_t count, std::string& output) const;  // replaces the output
  uint32_t randomUint32() const;

  // Each appends the digest to the output, which a failure leaves as it was.
  void md5(std::string_view input, std::string& output) const;
  void sha1(std::string_view input, std::string& output) const;
  void sha256(std::string_view input, std::string& output) const;
  void sha512(std::string_view input, std::string& output) const;

  // AES. Encryption appends to the output, decryption replaces it; an empty input gives nothing.
  // The mode words are the toolkit's; IVs have 16 bytes.
  void generateAes256Key(std::string& key) const;
  void symEncrypt(std::string_view key, std::string_view input, std::string_view iv, bool padded,
                  uint32_t aesMode, uint32_t cipherMode, std::string& output) const;
  void symDecrypt(std::string_view key, std::string_view input, size_t offset, std::string_view iv,
                  bool padded, uint32_t aesMode, uint32_t cipherMode, std::string& output) const;
  // Counter mode: the output is as long as the input.
  void encrypt(std::string_view key, std::string_view input, std::string_view iv,
               std::string& output) const;
  void decrypt(std::string_view key, std::string_view input, std::string_view iv,
               std::string& output) const;

  // The same with a tag over all that the output then holds. The IV may have any length.
  void encryptAndMac(std::string_view key, std::string_view iv, std::string_view macKey,
                     std::string_view input, std::string& output, std::string& tag) const;
  void decryptAndVerifyMac(std::string_view key, std::string_view iv, std::string_view macKey,
                           std::string_view input, std::string_view tag, std::string& output) const;

  // An envelope that begins with its number, which also makes the IV.
  void encryptWithCounterIv(std::string_view key, std::string_view input,
                            std::string& output) const;
  void decryptWithCounterIv(std::string_view key, std::string_view envelope,
                            std::string& output) const;

  // Base64 text, with the plaintext's length inside or without; both sides must agree on that.
  void encryptToBase64(std::string_view key, std::string_view text, std::string& output,
                       bool withLength) const;
  void decryptFromBase64(std::string_view key, std::string_view base64, std::string& output,
                         bool withLength) const;
  pin::Pin decryptPin(std::string_view key, std::string_view base64) const;

  void hmacSha256(std::string_view key, std::string_view data,
                  std::string& tag) const;  // the first 16 bytes
  // ANSI X9.63 over SHA-512.
  void deriveKey(std::string_view sharedInfo, std::string_view secret, size_t length,
                 std::string& output) const;

  // The x-coordinate of the shared point. Curves are the toolkit's (qe::Curve).
  void ecdhSharedSecret(std::string_view publicKey, std::string_view privateKey, uint32_t curveId,
                        std::string& output) const;
  void ecdhSecp521r1(std::string_view publicKey, std::string_view privateKey,
                     std::string& output) const;
  void ecdhSecp160r1(std::string_view publicKey, std::string_view privateKey,
                     std::string& output) const;
  // A new key pair on secp160r1 whose base point comes from a password: two who know it reach the
  // same secret with `ecdhSecp160r1`.
  void ecdhSha1Key(std::string_view password, std::string& publicValue,
                   std::string& privateValue) const;
  // The same on secp521r1, by SPEKE.
  void generateSpekeKeyPair(std::string_view password, std::string& publicKey,
                            std::string& privateKey) const;

  // Under the key of a DER SubjectPublicKeyInfo.
  void rsaPkcs1Encrypt(std::string_view publicKeyInfo, std::string_view plaintext,
                       std::string& output) const;
  // Whether the signature over the SHA-256 of the data is that of the DER certificate's key. Throws
  // when it is no signature of that key's form.
  bool verifyPkcs1Signature(std::string_view signature, std::string_view data,
                            std::string_view certificate) const;

  // For the toolkit's own operations.
  qe::Context* context() const { return state_.context; }
  qe::Rng* rng() const { return state_.rng; }

 private:
  struct State {
    qe::Context* context = nullptr;
    qe::Rng* rng = nullptr;
    ~State();
  };
  State state_;
};

// What a log line shows of a secret value: its MD5 in hexadecimal digits.
std::string sensitive(const KpCrypto&, std::string_view secret);

}  // namespace yul::crypto
