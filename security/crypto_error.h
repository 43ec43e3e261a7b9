#pragma once

#include <cstdint>
#include <stdexcept>
#include <string_view>

namespace yul::crypto {

class exception : public virtual std::runtime_error {
 public:
  exception();
};

// "yul::crypto::crypto_error: text; error=code"
class crypto_error : public virtual exception {
 public:
  // The code of errors that no toolkit result caused.
  static constexpr int32_t ownCode = 0xFFFF;

  explicit crypto_error(std::string_view text, int32_t code = ownCode);

  int32_t code() const noexcept { return code_; }

 private:
  int32_t code_;
};

// Throws `crypto_error` unless the toolkit's result is 0.
void checkResult(uint32_t result, std::string_view text);

}  // namespace yul::crypto
