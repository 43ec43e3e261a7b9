#include "programs/server/services/messaging/keys.h"

#include <openssl/evp.h>

#include <memory>

#include "runtime/text/base64.h"
#include "runtime/text/hex.h"
#include "security/shared_values.h"

namespace server::keys {
namespace {

namespace base64 = yul::string::base64;
using Byte = unsigned char;

std::string digest(const EVP_MD* algorithm, const std::string& text) {
  std::string result(EVP_MD_get_size(algorithm), '\0');
  EVP_Digest(text.data(), text.size(), reinterpret_cast<Byte*>(result.data()), nullptr, algorithm,
             nullptr);
  return result;
}

std::string cipher(const std::string& key, const std::string& input, bool encrypts) {
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
      EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  const Byte iv[16] = {};
  std::string output(input.size() + 32, '\0');
  auto* const out = reinterpret_cast<Byte*>(output.data());
  int body = 0, end = 0;
  const bool isDone =
      key.size() == 32 &&
      EVP_CipherInit(context.get(), EVP_aes_256_cbc(), reinterpret_cast<const Byte*>(key.data()),
                     iv, encrypts) &&
      EVP_CipherUpdate(context.get(), out, &body, reinterpret_cast<const Byte*>(input.data()),
                       static_cast<int>(input.size())) &&
      EVP_CipherFinal(context.get(), out + body, &end);
  output.resize(isDone ? body + end : 0);
  return output;
}

std::string sealed(const std::string& key, const std::string& bytes) {
  std::string text;
  base64::encode(base64::standard, text, cipher(key, bytes, true));
  return text;
}

}  // namespace

std::string readyContactKey(const std::string& ecoId) {
  const auto key = digest(EVP_sha256(), ecoId + std::string(yul::crypto::shared::contactKeySalt));
  return sealed(key, std::string(16, 'c'));
}

std::string registrationKey(std::int64_t registrationId) {
  return "registration key of " + std::to_string(registrationId);
}

std::string encrypt(const std::string& key, const std::string& text) {
  const std::string length{static_cast<char>(text.size() >> 8), static_cast<char>(text.size())};
  return sealed(key, length + text);
}

std::string decrypt(const std::string& key, const std::string& text) {
  std::string bytes;
  base64::decode(base64::standard, bytes, text);
  return cipher(key, bytes, false).erase(0, 2);
}

std::string proofOf(const std::string& password) {
  std::string text;
  yul::string::hex::encode(text, digest(EVP_md5(), password));
  return text;
}

}  // namespace server::keys
