#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <optional>
#include <string>

// How every source of tokens answers.
namespace yul::qaid {

struct Status {
  enum type : std::uint32_t { Ok, TemporaryFailure, PermanentFailure };
};

std::ostream& operator<<(std::ostream& out, Status::type status);

// With Ok come the token and its secret, and perhaps how long they last; with a failure nothing.
using TokenCallback = std::function<void(
    Status::type status, const std::optional<std::string>& token,
    const std::optional<std::string>& secret, std::optional<std::chrono::milliseconds> lifetime)>;

// Starts a request for a token, and tells whether it could: only then the callback will be called,
// once and later. The flag says that a server has refused the last token.
using TokenFetcher = std::function<bool(TokenCallback callback, bool serverRejected)>;

}  // namespace yul::qaid
