#include "security/crypto_error.h"

#include <string>

namespace yul::crypto {

exception::exception() : std::runtime_error("yul::crypto::exception") {}

crypto_error::crypto_error(std::string_view text, int32_t code)
    : std::runtime_error("yul::crypto::crypto_error: " + std::string(text) +
                         "; error=" + std::to_string(code)),
      code_(code) {}

void checkResult(uint32_t result, std::string_view text) {
  if (result) throw crypto_error(text, static_cast<int32_t>(result));
}

}  // namespace yul::crypto
