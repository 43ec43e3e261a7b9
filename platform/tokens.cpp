/*
 * Signs text with HMAC-SHA-256 under the caller's key and checks a token by signing its text
 * again, so no token has to be stored.
 */
#include "platform/tokens.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace platform::tokens {
namespace {

std::string mac(const std::string& text, const std::string& key) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
       reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest, &size);
  std::string digits;
  for (unsigned i = 0; i < size; ++i) {
    // High half first: the byte 0xa7 becomes a7, and 32 bytes become 64 digits.
    digits += "0123456789abcdef"[digest[i] >> 4];
    digits += "0123456789abcdef"[digest[i] & 15];
  }
  return digits;
}

}  // namespace

std::string make(const std::string& account, const std::string& scope, std::time_t expiry,
                 const std::string& key) {
  const std::string text = account + ';' + scope + ';' + std::to_string(expiry);
  return text + ';' + mac(text, key);
}

bool isGenuine(const std::string& token, const std::string& key) {
  // The last semicolon is the one that counts, since account and scope may hold others while the
  // hex digits hold none.
  const auto end = token.rfind(';');
  return end != std::string::npos && token.substr(end + 1) == mac(token.substr(0, end), key);
}

std::string secretOf(const std::string& token, const std::string& key) {
  return mac("secret of " + token, key);
}

}  // namespace platform::tokens
