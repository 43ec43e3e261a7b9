#pragma once

#include <openssl/evp.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace server {

// The server's side of key negotiation, with the private key of the development certificate.
class KeyNegoServer {
 public:
  KeyNegoServer();

  // The answer to any Nego, and the content of the client's answer to that.
  std::string serx(std::int64_t now) const;
  std::string decrypt(std::string_view devy) const;

  // For other answers: signs any fields.
  std::string serx(const std::string& fields) const;
  std::string keyField() const;
  static std::string timeField(std::uint8_t tag, std::uint64_t seconds);  // 19 from, 20 until

 private:
  struct Free {
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  };
  std::unique_ptr<EVP_PKEY, Free> shortTermKey_, certificateKey_;
};

}  // namespace server
